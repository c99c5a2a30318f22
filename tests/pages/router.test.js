const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("A page begins at its top, and another language leaves it where it is", async () => {
    const page = await openPages({ path: "/privacy" });
    const app = page.document.getElementById("app");
    app.scrollTop = 300;
    await page.run("I18N").setLang("zh");
    await page.untilDrawn();
    assert.equal(app.scrollTop, 300);
    await page.open("/terms");
    assert.equal(app.scrollTop, 0);
});

test("An address leads to its page", async () => {
    const page = await openPages();
    page.window.renderProjects = (type) => page.shown.push(`projects ${type}`);
    page.window.renderPipeline = ([id]) => page.shown.push(`pipeline ${id}`);
    page.window.renderEditor = ([id]) => page.shown.push(`editor ${id}`);
    const cases = [
        ["/pipeline/p-1?autoEditor=1", "pipeline p-1"],
        ["/nowhere", "projects 1"],
        ["/subtitle", "projects 1"], // switched off in the settings
        ["/review/7", "editor 7"],
        ["/quick", "projects 2"],
    ];
    for (const [address, shown] of cases) {
        page.shown = [];
        await page.open(address);
        assert.equal(page.shown.at(-1), shown, address);
    }
    page.run("openDeepLink")("lumastra://editor/42");
    await page.untilDrawn();
    assert.equal(page.window.location.hash, "#/editor/42");
});

test("A page opens at once, and what the one before still does is without effect", async () => {
    const answers = {};
    const slowly = (name) => () => new Promise((resolve) => (answers[name] = resolve));
    const page = await openPages({
        answers: { list_projects: slowly("projects"), get_project: slowly("project"), list_errors: slowly("errors") },
    });
    for (const [address, title] of [
        ["/pipeline/p1", "About"], // stays in view until the run is known
        ["/quick", "Quick Video Translation"],
        ["/errors", "Error Logs"],
        ["/about", "About"],
    ]) {
        page.run("router").navigate(address);
        while (page.run("router.current") !== address) await page.settle(1);
        assert.equal(page.text("#pageName"), title);
    }
    answers.project({ id: "p1", status: 17 });
    answers.projects({ projects: [{ id: "p1", name: "Late" }] });
    answers.errors({ errors: [], total: 0 });
    await page.settle();
    assert.ok(page.document.querySelector("#app > .about-page:only-child"));
    assert.equal(page.document.querySelector(".app-layout--fullscreen"), null);
});

test("A page that takes long says so, and one that cannot be opened offers a way on", async () => {
    let fail;
    const get_project = () => new Promise((resolve, reject) => (fail = reject));
    const page = await openPages({ answers: { get_project } });
    page.run("router").navigate("/pipeline/p1");
    await page.settle(400);
    assert.equal(page.text("#app"), "Loading...");
    fail("[ERR_PROJECT_NOT_FOUND] Project p1 not found");
    await page.settle();
    assert.equal(page.text(".error-box h2"), "Project not found");
    assert.equal(page.document.querySelector(".app-layout--fullscreen"), null);
    page.click("[data-action=again]");
    await page.settle();
    fail("[ERR_PROJECT_NOT_FOUND]");
    await page.settle();
    page.click("[data-action=projects]");
    await page.untilDrawn();
    assert.equal(page.run("router.path()"), "/");
});

test("What a page starts ends with it, and what it saves on leaving is waited for", async () => {
    const page = await openPages();
    const saved = [];
    page.window.renderProjects = () => {
        const { signal } = page.run("showPage")("<div class='page'></div>", {
            onLeave: async () => {
                await page.settle(30);
                saved.push("words");
            },
        });
        page.run("repeatUntil")(signal, 5, () => saved.push("tick"));
    };
    await page.open("/");
    await page.open("/about");
    saved.length = 0;
    await page.run("saveLastWords")();
    assert.deepEqual(saved, ["words"]);
});

test("An action runs once at a time, and its failure shows", async () => {
    const page = await openPages();
    const calls = [];
    let fail;
    const actions = {
        save: ({ nodeName }) => {
            calls.push(nodeName);
            return new Promise((resolve, reject) => (fail = reject));
        },
    };
    const markup = `<div><button data-action="save"><b>Save</b></button>
        <select data-action="save"></select><form data-action="save"><input></form></div>`;
    const { root } = page.run("showPage")(markup, { actions });
    for (let click = 0; click < 2; click++) page.click("#app b");
    page.click("#app input");
    assert.deepEqual(calls, ["BUTTON"]);
    fail(new Error("[ERR_NETWORK]"));
    await page.settle();
    assert.match(page.text(".toast-error"), /Unable to connect/);
    page.click("#app b");
    for (const [name, type] of [["select", "change"], ["form", "submit"]]) {
        root.querySelector(name).dispatchEvent(new page.window.Event(type, { bubbles: true, cancelable: true }));
    }
    assert.deepEqual(calls, ["BUTTON", "BUTTON", "SELECT", "FORM"]);
});

test("A page with unsaved work is left only with its consent", async () => {
    const page = await openPages({ path: "/about" });
    const router = page.run("router");
    let questions = 0;
    let answer = false;
    router.setLeaveGuard(async () => {
        questions++;
        return answer;
    });
    page.window.location.hash = "#/privacy"; // as by a link
    await page.settle();
    assert.deepEqual([questions, page.window.location.hash, page.text("#pageName")], [1, "#/about", "About"]);

    page.window.dispatchEvent(new page.window.Event("langchange")); // draws anew, leaves nothing
    await page.settle();
    assert.equal(questions, 1);

    answer = true;
    await page.open("/privacy");
    await page.open("/terms");
    assert.deepEqual([questions, page.text("#pageName")], [2, "Terms of Service"]);
});

test("What fails on a page shows as text, never as markup", async () => {
    const page = await openPages();
    page.window.renderPipeline = async () => {
        throw new Error("<img src=x onerror=alert(1)>");
    };
    await page.open("/pipeline/<b>x");
    assert.match(page.text(".error-box"), /<img src=x/);
    assert.equal(page.document.querySelectorAll(".error-box img, .error-box b").length, 0);
});
