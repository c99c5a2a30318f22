const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

const lastCall = (page, command) => page.calls.filter(([name]) => name === command).at(-1)?.[1];

test("The program asks once before it ends while work runs", async () => {
    const page = await openPages();
    page.emit("confirm-quit", "pipeline");
    page.emit("confirm-quit", "download");
    assert.equal(page.document.querySelectorAll(".modal").length, 1);
    page.click("[data-action=confirm]");
    await page.settle();
    assert.deepEqual(lastCall(page, "quit_answer"), { accept: true });
});

test("Whoever stays for unsaved words is asked about running work again the next time", async () => {
    const page = await openPages({ path: "/glossaries" });
    page.run("currentPage.onLeave = async () => false");
    assert.equal(await page.run("saveLastWords()"), false);
    page.click(".modal [data-action=cancel], .modal [data-modal-close]");
    await page.settle();
    assert.deepEqual(lastCall(page, "quit_answer"), { accept: false });
});

test("A model's download is announced once", async () => {
    const page = await openPages();
    const toasts = () => page.document.querySelectorAll(".toast").length;
    const report = (state) => page.emit("model-progress", { model: "m", modelTotal: 2048, state });
    for (let count = 0; count < 10; count++) report("progress");
    assert.equal(toasts(), 1);
    assert.match(page.text(".toast__text"), /2\.0 KB/);
    page.document.querySelector(".toast").remove();
    report("progress");
    assert.equal(toasts(), 0);
    report("done");
    report("progress");
    assert.equal(toasts(), 1);
});

test("Signing out waits for the native side and tells of a failure", async () => {
    let isBroken = true;
    const logout = () => {
        if (isBroken) throw "The token could not be deleted";
    };
    const answers = { get_auth_token: () => "t", get_user_info: () => ({ email: "maria@a.example", user_info: { nickname: " " } }), logout, list_projects: () => ({ projects: [] }) };
    const page = await openPages({ answers });
    const logOut = () => {
        page.click("#userAvatar");
        page.click(".user-menu [data-action=logOut]");
    };
    assert.equal(page.text("#sidebarUserEmail"), "maria");
    logOut();
    await page.settle();
    assert.equal(page.text("#sidebarUserEmail"), "maria");
    assert.match(page.text(".toast-error"), /could not be deleted/);
    isBroken = false;
    logOut();
    await page.settle();
    assert.equal(page.text("#sidebarUserEmail"), "Not logged in");
    await page.untilDrawn();
    assert.match(page.text(".projects-grid"), /Log in to see the projects of your account/); // which are not gone
});

test("A sign-in that has run out until the next start leaves no projects that seem gone", async () => {
    const first = await openPages({ answers: { get_auth_token: () => "t" } });
    const answers = { list_projects: () => ({ projects: [] }) };
    const page = await openPages({ answers, path: "/", storage: { ...first.window.localStorage } });
    await page.untilDrawn();
    assert.match(page.text(".projects-grid"), /Log in to see the projects of your account/);
});

test("What is changed while a save runs is saved as well", async () => {
    const stored = { set_config_batch: [], save_download_settings: [] };
    const slowly = (command) => async (args) => {
        await page.settle(30);
        stored[command].push(args);
    };
    const settings = { download_path: "/d", proxy: { enabled: false, http_proxy: null, socks_proxy: null },
                       theme: "dark", auto_check_update: true, cookies_source: null };
    const page = await openPages({ path: "/settings", answers: {
        get_all_config: () => ({ enable_video_download: true }),
        set_config_batch: slowly("set_config_batch"),
        get_download_settings: () => settings,
        save_download_settings: slowly("save_download_settings"),
    } });
    stored.set_config_batch.length = 0;
    const consent = page.document.querySelector("[name=error_reporting_consent]");
    consent.click();
    consent.click();
    const change = (id, value) => {
        const field = page.document.getElementById(id);
        field.value = value;
        field.dispatchEvent(new page.window.Event("change", { bubbles: true }));
    };
    change("httpProxy", "a:1");
    change("httpProxy", "b:1");
    change("cookiesSource", "file"); // which file comes next
    change("socksProxy", "c:1");
    await page.settle(200);
    assert.deepEqual(stored.set_config_batch.map(({ updates }) => updates.error_reporting_consent), [true, false]);
    assert.equal(consent.checked, false);
    const last = { ...settings, proxy: { enabled: false, http_proxy: "b:1", socks_proxy: "c:1" } };
    assert.deepEqual(JSON.parse(JSON.stringify(stored.save_download_settings.at(-1).settings)), last);

    page.document.getElementById("httpProxy").value = "d:1"; // and the program ends while the field has the focus
    await page.run("saveLastWords()");
    assert.equal(stored.save_download_settings.at(-1).settings.proxy.http_proxy, "d:1");
    page.unknownTexts.clear(); // the sites' names
});

test("What ends after its page was left is told as what it is", async () => {
    let finish;
    const slow = () => new Promise((...ends) => (finish = ends));
    const refuse = () => finish[1]("[ERR_NETWORK] x");
    const succeed = () => finish[0]({ presets: [] });
    const avatar = "fill(settingsPart('avatars'), html`<i class=avatar-grid></i><b data-action=pickAvatar data-value=a></b>`)";
    const cases = [
        ["/settings", "change_nickname", "", "[data-action=saveNickname]", "update_nickname", refuse, /Unable to connect/],
        ["/settings", "avatar", avatar, "[data-action=pickAvatar]", "set_avatar_current", refuse, /Unable to connect/],
        ["/glossaries", "glossary", "", "[data-action=delete]", "delete_glossary", succeed, /Glossary deleted/],
        ["/custom-voice", "voice", "", "[data-action=delete]", "delete_custom_voice", succeed, /Deleted/],
    ];
    for (const [path, name, prepare, place, command, end, words] of cases) {
        const page = await openPages({ path, answers: {
            get_auth_token: () => "t",
            get_custom_voices: () => ({ custom_voices: { en: { Me: 1 } } }),
            list_glossaries: () => [{ id: "g", name: "n", source_lang: "en", target_lang: "de", entries: [] }],
            [command]: slow,
        } });
        page.run(prepare);
        const element = page.document.querySelector(place);
        if (element.matches("form")) element.dispatchEvent(new page.window.Event("submit", { bubbles: true }));
        else element.click();
        await page.settle();
        page.document.querySelector(".modal [data-action=confirm]")?.click();
        await page.settle();
        await page.open("/about");
        end();
        await page.settle();
        const said = [...page.document.querySelectorAll(".toast, .modal")].map((each) => each.textContent).join();
        assert.match(said, words, name);
        assert.doesNotMatch(said, /null|undefined/, name);
    }
});

test("Cookies of a site that was signed in to while the settings were left and opened again stay in use", async () => {
    let finish;
    let settings = { proxy: { enabled: false }, cookies_source: null };
    const page = await openPages({ path: "/settings", answers: {
        get_all_config: () => ({ enable_video_download: true }),
        get_download_settings: () => settings,
        save_download_settings: (change) => void (settings = change.settings),
        start_cookie_login: () => new Promise((resolve) => (finish = resolve)),
    } });
    page.click("[data-action=siteLogin]");
    await page.open("/about");
    await page.open("/settings");
    const cookies_source = { type: "file", path: "/config/douyin_cookies.txt" };
    settings = { ...settings, cookies_source };
    finish();
    await page.settle();
    page.click("#proxyEnabled");
    await page.settle();
    assert.equal(settings.proxy.enabled, true);
    assert.deepEqual(JSON.parse(JSON.stringify(settings.cookies_source)), cookies_source);
    page.unknownTexts.clear(); // the sites' names
});

test("Settings that could not be read are never written back", async () => {
    const answers = {
        get_all_config: () => {
            throw "broken file";
        },
    };
    const page = await openPages({ answers, path: "/settings" });
    assert.equal(page.document.querySelector("[name=error_reporting_consent]").disabled, true);
    assert.equal(lastCall(page, "set_config_batch"), undefined);
});

test("Leaving the settings stores what the user has changed, and nothing else", async () => {
    let trouble = "[ERR_INTERNAL] download_settings.json could not be read";
    const stored = { download_path: "/d", proxy: { enabled: true, http_proxy: "http://u:secret@p:1", socks_proxy: "" },
                     theme: "system", auto_check_update: true, cookies_source: { type: "browser", browser: "chromium" } };
    const answer = (result) => () => {
        if (trouble) throw trouble;
        return result;
    };
    const page = await openPages({ path: "/settings", answers: {
        get_all_config: () => ({ enable_video_download: true }),
        get_download_settings: answer(stored),
        save_download_settings: answer(true),
    } });
    await page.open("/about");
    await page.open("/settings");
    trouble = "";
    page.click("[data-action=readDownloads]");
    await page.settle();
    assert.equal(page.document.getElementById("httpProxy").value, "http://u:secret@p:1");
    assert.equal(page.document.getElementById("cookiesBrowser").value, "chromium");
    await page.open("/about");
    assert.equal(lastCall(page, "save_download_settings"), undefined);

    await page.open("/settings");
    trouble = "[ERR_SETTINGS_SAVE_FAILED]";
    page.click("#proxyEnabled");
    await page.settle();
    trouble = "";
    await page.open("/about");
    const saves = page.calls.filter(([name]) => name === "save_download_settings");
    assert.deepEqual(saves.map(([, { settings }]) => settings.proxy.enabled), [false, false]);
    page.unknownTexts.clear(); // the sites' names
});

test("The chosen looks hold against the system's", async () => {
    const config = { app_theme: "midnight", app_accent: "green", app_font: "font:Noto Sans" };
    const answers = {
        get_all_config: () => config,
        set_config_batch: ({ updates }) => void Object.assign(config, updates),
    };
    const page = await openPages({ answers });
    const root = page.document.documentElement;
    assert.deepEqual({ ...root.dataset }, { theme: "dark", accent: "green" });
    assert.match(root.style.getPropertyValue("--font"), /^"Noto Sans"/);
    assert.equal(config.app_theme, "dark"); // the name that is used now
    page.emit("theme-changed", "light");
    await page.settle();
    assert.equal(root.dataset.theme, "dark");
    page.run("setTheme")("default");
    await page.settle();
    assert.equal(root.dataset.theme, undefined);
});

test("Errors are reported with consent only, and not in bursts", async () => {
    for (const consent of [true, false]) {
        const answers = { get_all_config: () => ({ error_reporting_consent: consent }) };
        const page = await openPages({ answers });
        for (const message of ["one", "two"]) {
            await page.window.autoErrorCollector.handleError({ type: "error", message, timestamp: "now" });
        }
        const reports = page.calls.filter(([name]) => name === "report_error");
        assert.deepEqual(reports.map(([, { data }]) => data.error_message), consent ? ["one"] : []);
    }
});

test("A run that the program's end broke off is offered at the next start", async () => {
    const first = await openPages();
    first.emit("pipeline-event", { event: "step_progress", project_id: "p1" });
    const kept = () => first.window.localStorage.getItem("app_recovery_data");
    const snapshot = kept();
    first.emit("pipeline-event", { event: "flow_completed", project_id: "p1" });
    assert.equal(JSON.parse(kept()).pipelineState, null);

    const openAgain = (status) =>
        openPages({ storage: { app_recovery_data: snapshot }, answers: { get_project: () => ({ id: "p1", status }) } });
    const second = await openAgain(19);
    second.window.renderPipeline = ([id]) => (second.opened = id);
    const field = second.document.body.appendChild(second.document.createElement("input"));
    field.focus();
    await second.settle(2100);
    assert.equal(second.document.querySelector(".modal"), null); // Enter would answer it
    field.blur();
    await second.settle(600);
    assert.match(second.text(".modal__message"), /unfinished video processing task/);
    second.click("[data-action=confirm]");
    await second.settle(100);
    assert.equal(second.opened, "p1");

    const others = await Promise.all([openAgain(19), openAgain(21)]); // the other's run goes on
    others[0].emit("pipeline-event", { event: "step_progress", project_id: "p1" }); // the queue has taken it up
    await others[0].settle(2100);
    for (const { document } of others) assert.equal(document.querySelector(".modal"), null);
});

test("An error is collected once, also where the web view has no room left", async () => {
    const page = await openPages({ storage: { error_logs: '[{"message":"earlier"}]' } });
    const collect = (message) => page.run("window.autoErrorCollector").handleError({ message });
    const kept = () => page.run("window.errorRecovery.getErrorLogs().map(({ message }) => message).join()");
    page.run("window.errorRecovery").showError(new Error("shown"));
    await collect("uncaught");
    assert.equal(kept(), "shown,earlier,uncaught");
    page.window.Storage.prototype.setItem = () => {
        throw new Error("The quota has been exceeded");
    };
    await collect("one too many");
    assert.equal(kept(), "shown,earlier,uncaught");
});

test("An uncaught error counts once", async () => {
    const page = await openPages();
    const error = new page.window.Error("It broke");
    page.window.dispatchEvent(new page.window.ErrorEvent("error", { message: "It broke", error }));
    assert.equal(page.text("#error-badge"), "Errors: 1");
    assert.match(page.text("#debug-lines"), /It broke/);
});

test("Feedback that was typed is there again after Escape, until it is submitted", async () => {
    const page = await openPages({ answers: { submit_feedback: () => ({ status: "success" }) } });
    const open = async () => {
        page.run("openFeedbackDialog")();
        await page.settle();
        return page.document.getElementById("feedback-title");
    };
    (await open()).value = "It broke";
    page.click("[data-type=feedback]");
    page.run("feedbackDialog").close();
    assert.equal((await open()).value, "It broke");
    page.document.getElementById("feedbackForm").dispatchEvent(new page.window.Event("submit", { bubbles: true, cancelable: true }));
    await page.settle();
    assert.equal(lastCall(page, "submit_feedback").data.type, "feedback");
    await page.settle(200); // until it has faded
    assert.equal((await open()).value, "");
});

test("Feedback that is cancelled while its files are on their way is not submitted", async () => {
    let arrive;
    const uploaded = new Promise((resolve) => (arrive = resolve));
    const log = { filename: `lumastra.log.${new Date().toISOString().slice(0, 10)}`, size: 1 };
    const page = await openPages({
        answers: { list_feedback_logs: () => ({ logs: [log] }), upload_feedback_log: () => uploaded },
    });
    page.run("openFeedbackDialog")();
    await page.settle();
    page.document.getElementById("feedbackForm").dispatchEvent(new page.window.Event("submit", { bubbles: true, cancelable: true }));
    page.click("[data-modal-close]");
    arrive({ filename: "copy.log", file_size: 1 });
    await page.settle();
    assert.equal(lastCall(page, "submit_feedback"), undefined);
    assert.equal(page.document.querySelector(".toast-error"), null);
});

test("Ctrl+Z takes back what was typed in this field, and changes no other", async () => {
    const { document, window, run } = await openPages();
    document.body.insertAdjacentHTML("beforeend", "<input id=one value=first><textarea id=two>second</textarea>");
    const [one, two] = ["one", "two"].map((id) => document.getElementById(id));
    const type = (field, text) => {
        for (const letter of text) {
            const event = { bubbles: true, inputType: "insertText" };
            field.dispatchEvent(new window.InputEvent("beforeinput", event));
            field.value += letter;
            field.dispatchEvent(new window.InputEvent("input", event));
        }
    };
    const press = (field, key) => {
        field.dispatchEvent(new window.KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true }));
        return `${one.value} ${two.value}`;
    };
    type(one, "-a");
    type(two, "-b");
    assert.equal(press(two, "z"), "first-a second");
    assert.equal(press(two, "z"), "first-a second");
    assert.equal(press(two, "y"), "first-a second-b");
    two.value = "drawn anew"; // nothing of before comes back into it
    assert.equal(press(two, "z"), "first-a drawn anew");
    assert.equal(press(one, "z"), "first drawn anew");
});

test("A film that was left, or whose address comes later, keeps no decoder", async () => {
    let tellPath;
    const path = new Promise((resolve) => (tellPath = resolve));
    const answers = {
        get_project: () => ({ id: "p1", name: "Sea", project_type: 2, status: 17, source_file: "/sea.mp4" }),
        get_project_video_path: ({ videoType }) => (videoType === "original" ? { path: "/sea.mp4" } : path),
    };
    const page = await openPages({ answers });
    const released = [];
    Object.assign(page.window.HTMLMediaElement.prototype, {
        pause() {},
        load() {
            released.push(this.id);
        },
    });
    await page.open("/preview/p1");
    const [original, target] = page.document.querySelectorAll("video");
    while (!original.src) await page.settle(5);
    original.dispatchEvent(new page.window.Event("loadeddata"));
    await page.settle();
    await page.open("/about");
    tellPath({ path: "/target.mp4" });
    await page.settle();
    assert.deepEqual([original.hasAttribute("src"), target.hasAttribute("src")], [false, false]);
    assert(released.includes("originalVideo"));
});
