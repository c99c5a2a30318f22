const assert = require("node:assert/strict");
const test = require("node:test");
const { openPages } = require("./pages.js");

// Fills a form in and sends it; answers what then stands at `place`.
async function submit(page, form, values, place) {
    for (const [id, value] of Object.entries(values)) page.document.getElementById(id).value = value;
    page.document.getElementById(form).dispatchEvent(new page.window.Event("submit", { bubbles: true, cancelable: true }));
    await page.settle();
    return page.text(place);
}

const refusal = (status, body) => () => {
    throw `Backend error (${status}): ${JSON.stringify(body)}`;
};

test("A refused request says what is wrong where it is wrong", async () => {
    const login = { "login-email": "ann@example.org", "login-password": "x" };
    const register = { regEmail: "ann@example.org", regPassword: "Secret12", regPasswordConfirm: "Secret12", regCode: "1" };
    const cases = [
        ["/login", "loginForm", login, 401, { error_code: "ERR_INVALID_EMAIL_OR_PASSWORD" }, ".modal__message", /Invalid email or password/],
        ["/login", "loginForm", login, 403, { error: "Account not found" }, "#loginError", /^Account not found$/],
        ["/login", "loginForm", login, 500, {}, ".modal__message", /reported an error \(500\)/],
        ["/register", "registerForm", register, 409, { error_code: "ERR_EMAIL_ALREADY_REGISTERED" }, "#regEmailError", /already/],
        ["/register", "registerForm", register, 400, { error: "Code expired" }, "#regCodeError", /expired/],
        ["/register", "registerForm", register, 400, { error: "Invalid code" }, "#regCodeError", /^Incorrect/],
        ["/register", "registerForm", register, 400, { error_code: "ERR_NEW", error: "Invalid email" }, ".modal__message", /^Invalid email$/],
        ["/register", "registerForm", register, 404, { error_code: "ERR_NEW", error: "Service not found" }, ".modal__message", /^Service/],
    ];
    for (const [path, form, values, status, body, place, words] of cases) {
        const page = await openPages({ path, answers: { login: refusal(status, body), register: refusal(status, body) } });
        assert.match(await submit(page, form, values, place), words, `${path} ${status}`);
        assert.equal(page.run("router.path()"), path);
    }
});

test("A sign-in through the browser follows the user, not the other way round", async () => {
    let answer;
    const oauth_login = () => new Promise((resolve) => (answer = resolve));
    const page = await openPages({ path: "/login", answers: { oauth_login } });
    page.click("#oauth-google");
    await page.open("/about");
    answer({ token: "t", email: "ann@example.org" });
    await page.settle();
    assert.equal(page.run("api.token"), "t");
    assert.equal(page.run("router.path()"), "/about");
});

test("What the service answers late for one account does not concern the next", async () => {
    const replies = [];
    const answers = {
        login: ({ email }) => ({ token: `token of ${email}` }),
        get_user_info: () => new Promise((...ends) => replies.push(ends)),
    };
    const page = await openPages({ answers });
    const signIn = (email) => page.run(`api.post("/auth/login", { email: "${email}" })
        .then(({ token }) => welcomeUser(token, { email: "${email}" }))`);
    for (const end of [([answer]) => answer({ user_info: { email: "ann@example.org" } }),
                       ([, refuse]) => refuse("Backend error (401): {}")]) {
        await signIn("ann@example.org");
        page.run("forgetUser()");
        await signIn("bo@example.org");
        end(replies.at(-2));
        await page.settle();
        assert.deepEqual([page.run("api.token"), page.text("#sidebarUserEmail")], ["token of bo@example.org", "bo"]);
    }
});

test("Whoever registers in the middle of a form types the address once and comes back to it", async () => {
    const answers = { login: () => ({ token: "t" }), register: () => ({}), list_projects: () => ({ projects: [] }) };
    const page = await openPages({ path: "/quick", answers });
    const value = (id) => page.document.getElementById(id).value;
    page.run("showNewProjectForm()");
    await page.settle();
    page.document.getElementById("projectName").value = "Sea";
    page.run("requireLogin()");
    assert.ok(page.document.querySelector(".modal [data-action=forgot]"));
    page.document.getElementById("gate-login-email").value = "ann@example.org";
    page.click("#gateRegisterLink");
    await page.untilDrawn();
    assert.equal(value("regEmail"), "ann@example.org");
    await submit(page, "registerForm", { regPassword: "Secret12", regPasswordConfirm: "Secret12", regCode: "1" });
    await page.untilDrawn();
    assert.equal(value("login-email"), "ann@example.org");
    await submit(page, "loginForm", { "login-password": "Secret12" });
    await page.untilDrawn();
    await page.settle();
    assert.deepEqual([page.run("router.path()"), value("projectName")], ["/quick", "Sea"]);
});

test("The account's pages take each other's place, and another language keeps what was typed", async () => {
    const page = await openPages({ path: "/login" });
    const shown = () => [...page.document.querySelectorAll("#auth-container form")].map(({ id }) => id);
    await page.open("/register");
    assert.deepEqual(shown(), ["registerForm"]);
    page.document.getElementById("regEmail").value = "ann@example.org";
    await page.run("I18N").setLang("zh");
    assert.deepEqual(shown(), ["registerForm"]);
    assert.equal(page.document.getElementById("regEmail").value, "ann@example.org");
});
