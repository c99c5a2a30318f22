const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("A call becomes a command with its arguments", async () => {
    const page = await openPages();
    const cases = [
        ["POST", "/projects/p1/retry", null, "retry_pipeline_step", { projectId: "p1", stepKey: "reset" }],
        ["POST", "/pipeline/retry", { project_id: "p1", step_key: "translation" }, "retry_pipeline_step", { projectId: "p1", stepKey: "translation" }],
        ["GET", "/feedback/list?page=2", null, "list_feedbacks", { page: 2, limit: 20, filterType: null, status: null, priority: null, sort: "created_at", order: "desc" }],
        ["GET", "/projects/?type=3", null, "list_projects", { projectType: 3 }],
        ["PUT", "/projects/p1", { name: "New" }, "rename_project", { projectId: "p1", newName: "New" }],
        ["POST", "/editor/generate_clip/p1/12", null, "editor_generate_clip", { projectId: "p1", index: 12 }],
        ["DELETE", "/custom-voice/zh/%E5%B0%8F%20a", null, "delete_custom_voice", { language: "zh", name: "小 a" }],
        ["POST", "/user/login", { email: "a@b.c", password: "x" }, "login", { email: "a@b.c", password: "x" }],
    ];
    for (const [method, path, body, command, args] of cases) {
        const call = page.run("api").routeToCommand(method, path, body);
        assert.deepEqual(JSON.parse(JSON.stringify(call)), { command, args }, `${method} ${path}`);
    }
    assert.equal(page.run("api").routeToCommand("GET", "/nowhere"), null);
    await assert.rejects(page.run("api").get("/nowhere"), /No command answers/);
});

test("Errors carry the code and the status that their text holds", async () => {
    const page = await openPages();
    const cases = [
        ["translation: [ERR_TRANSLATION_FAILED] too short", "ERR_TRANSLATION_FAILED", undefined],
        ['Backend error (401): {"error_code": "ERR_AUTH_REQUIRED"}', "ERR_AUTH_REQUIRED", 401],
        ["Backend error (502): <html>", undefined, 502],
        ["ERR_NETWORK no route", "ERR_NETWORK", undefined],
        ["disk full", undefined, undefined],
    ];
    for (const [text, code, status] of cases) {
        const error = page.run("apiError")(text);
        assert.deepEqual([error.error_code, error.status], [code, status]);
    }
});

test("Only a real refusal by the service ends the sign-in, and once", async () => {
    const failures = {
        get_project: "[ERR_PROJECT_NOT_FOUND] Project 3f401a not found",
        login: "Backend error (401): {}",
        list_projects: "Backend error (401): {}",
    };
    const answers = { get_auth_token: () => "secret-token", get_user_info: () => ({ email: "a@b.c" }) };
    for (const [command, text] of Object.entries(failures)) {
        answers[command] = () => {
            throw text;
        };
    }
    const page = await openPages({ answers, storage: { auth_token: "left by an earlier version" } });
    const api = page.run("api");
    assert.equal(api.token, "secret-token");
    assert.equal(page.window.localStorage.getItem("auth_token"), null);
    assert.doesNotMatch(page.run("FrontendLogger").getBuffer().join(), /secret-token/);

    await assert.rejects(api.get("/projects/p1"));
    await assert.rejects(api.post("/user/login", { email: "a", password: "b" }));
    assert.equal(api.token, "secret-token");

    await Promise.allSettled([1, 2, 3].map(() => api.get("/projects/")));
    assert.equal(api.token, null);
    assert.equal(page.document.querySelectorAll(".modal").length, 1);
    assert.ok(page.document.getElementById("error-badge").hidden); // no fault of the program
    while (page.run("router.path()") !== "/login") await page.settle(5);
    page.run("leaveAccountPages()");
    await page.untilDrawn();
    assert.equal(page.run("router.path()"), "/about"); // where the user was
});

test("Passwords, codes and tokens stay out of the log", async () => {
    const refuse = (status, reply) => () => {
        throw `Backend error (${status}): ${reply}`;
    };
    const answers = {
        change_password: () => ({ token: "t0k" }),
        // What the service refuses it quotes.
        reset_password: refuse(422, '{"error": "s3cret is too short"}'),
        update_nickname: refuse(500, "GET with Authorization: Bearer t0k"),
        get_glossary: refuse(400, '{"error_code": "ERR_X n3w"}'),
    };
    const page = await openPages({ answers });
    const reset = page.run("api").post("/user/reset-password", { new_password: "s3cret" });
    const error = await reset.catch((reason) => reason);
    page.run("showError")(page.run("displayError")(error), "auth", { error });
    assert.match(page.text(".toast-error"), /s3cret is too short/); // the user knows it
    await assert.rejects(page.run("api").put("/user/nickname", {}));
    await assert.rejects(page.run("api")._invoke("get_glossary"));
    await page.run("api").post("/user/change-password", { old_password: "0ld", new_password: "n3w" });
    const log = page.run("FrontendLogger").getBuffer().join();
    assert.match(log, /change_password {"oldPassword":"\*\*\*","newPassword":"\*\*\*"}/);
    assert.match(log, /reset_password failed: Backend error \(422\)/);
    assert.doesNotMatch(log, /0ld|n3w|t0k|s3cret/);
    assert.doesNotMatch(JSON.stringify({ ...page.window.localStorage }), /t0k|s3cret/);
});
