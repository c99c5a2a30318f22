// An account's life, by clicks beside the stand-in of the maker's service.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";

import { SOURCE, makeHome, openLumastra, until } from "./lumastra.mjs";

const SERVICE = path.join(SOURCE, "build/tests/service/service_program");

async function startService(t) {
    const program = spawn(SERVICE, { stdio: ["ignore", "pipe", "inherit"] });
    t.after(() => program.kill());
    const address = await new Promise((done) => program.stdout.once("data", (data) => done(String(data).trim())));
    const control = (order) =>
        fetch(`${address}/control`, { method: "POST", body: JSON.stringify(order) }).then((answer) => answer.json());
    return { address, control, program };
}

// A home folder whose browser follows redirects and shows nothing.
function makeHomeWithBrowser() {
    const home = makeHome();
    mkdirSync(`${home}/.local/share/applications`, { recursive: true });
    mkdirSync(`${home}/.config`);
    writeFileSync(
        `${home}/.local/share/applications/browser.desktop`,
        "[Desktop Entry]\nType=Application\nName=Browser\nExec=curl --silent --location %u\n" +
            "MimeType=x-scheme-handler/http;x-scheme-handler/https;\n",
    );
    writeFileSync(
        `${home}/.config/mimeapps.list`,
        "[Default Applications]\nx-scheme-handler/http=browser.desktop\nx-scheme-handler/https=browser.desktop\n",
    );
    return home;
}

async function openLoginPage(app) {
    await app.click("#sidebarUserPlan");
    await app.click("#gateRegisterLink");
    await app.click("a[href='#/login']");
}

async function logIn(app, email, password) {
    await app.type("#login-email", email);
    await app.type("#login-password", `${password}\n`);
}

async function logOut(app) {
    await app.click("#userAvatar");
    await app.click(".user-menu [data-action=logOut]");
    await app.waitForText("Not logged in", "#sidebarUserEmail");
}

test("Register, sign in, stay signed in, change the nickname, sign out, sign in through the browser", async (t) => {
    const service = await startService(t);
    const home = makeHomeWithBrowser();
    const open = () => openLumastra(t, { home, env: { LUMASTRA_BACKEND_URL: service.address, LUMASTRA_LOG: "trace" } });

    let app = await open();
    await app.click("#sidebarUserPlan");
    await app.click("#gateRegisterLink");
    await app.click("#regBtn"); // every problem at once
    for (const problem of ["Please enter email", "Please confirm password", "Please enter verification code"])
        await app.waitForText(problem);
    await app.type("#regNickname", "Bo");
    await app.type("#regEmail", "bo@example.org");
    await app.click("#sendCodeBtn");
    await app.waitForText("Verification code sent");
    await app.type("#regPassword", "Secret34");
    await app.type("#regPasswordConfirm", "Secret34");
    await app.type("#regCode", "123456\n");

    await app.waitForText("Welcome back");
    await logIn(app, "bo@example.org", "Secret34");
    await app.waitForText("Bo", "#sidebarUserEmail");
    await app.close();

    app = await open();
    await app.waitForText("Bo", "#sidebarUserEmail");
    await app.click("[data-nav=settings]");
    await app.click("[data-tab=account]");
    await app.click("[data-action=editNickname]");
    await app.type("[data-part=nicknameEditor] input", "Bodil\n");
    await app.waitForText("Bodil", "#sidebarUserEmail");
    await app.click("[data-action=changeAvatar]");
    await app.click("[data-value='fox-01.png']");
    await app.waitFor("#userAvatar[style*='fox-01.png']");
    let choice; // it shows before the service has heard of it
    await until(async () => ([choice] = await service.control({ requests: "avatar/current" })).length > 0, "No avatar is sent");
    assert.deepEqual(JSON.parse(choice.body), { avatar_type: "preset", avatar_value: "fox-01.png" });
    await logOut(app);

    await openLoginPage(app);
    await app.click("#oauth-google");
    await app.waitForText("google", "#sidebarUserEmail");
    await app.close();

    // Whoever reads the logs learns no secret.
    const token = JSON.parse(readFileSync(`${home}/lumastra/config/auth_token.json`, "utf8")).token;
    const logs = readdirSync(`${home}/lumastra/logs`).map((name) => readFileSync(`${home}/lumastra/logs/${name}`, "utf8"));
    assert.match(logs.join(), /Login succeeded/);
    assert.doesNotMatch(logs.join(), /Secret34|eyJ/);
    assert(token.startsWith("eyJ"));
});

test("With a service that is wrong, slow or gone the program stays usable and says so", async (t) => {
    const service = await startService(t);
    const app = await openLumastra(t, { env: { LUMASTRA_BACKEND_URL: service.address } });
    await openLoginPage(app);
    const failsWith = async (words) => {
        await logIn(app, "ann@example.org", "Secret12");
        await app.waitForText(words, ".modal");
        await app.click("[data-modal-close]");
        await app.run("while (document.querySelector('.modal-overlay')) await new Promise((done) => setTimeout(done, 20))");
    };
    await service.control({ answer: "login", status: 502, body: "<html>Bad gateway</html>" });
    await failsWith("The service reported an error (502)");
    await service.control({ answer: "login", status: 200, body: "<html>Welcome</html>" });
    await failsWith("Login failed");
    await service.control({ mend: true });

    // The sign-in stands while name and picture are waited for.
    await service.control({ silence: "user_info" });
    await logIn(app, "ann@example.org", "Secret12");
    await app.waitForText("Ann", "#sidebarUserEmail");
    await service.control({ mend: true });

    await logOut(app);

    // In place: the page that stood there then shows the account.
    await app.click("[data-nav=settings]");
    await app.click("[data-tab=account]");
    await app.click("[data-action=signIn]");
    await app.type("#gate-login-email", "ann@example.org");
    await app.type("#gate-login-password", "Secret12\n");
    await app.waitFor("[data-action=editNickname]");

    service.program.kill();
    await logOut(app);
    await openLoginPage(app);
    await failsWith("Login failed");
    await app.click("[data-action=leave]");
    await app.waitFor("#sidebar");
});
