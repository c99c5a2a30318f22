const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("Errors in the user's words", async () => {
    const page = await openPages();
    const cases = [
        ["[ERR_PROJECT_NOT_FOUND] Project 7 not found", undefined, "Project not found"],
        ["translation: [ERR_NETWORK] timed out", "Save failed", "Save failed: Unable to connect to the server. Please check your network connection."],
        ["[ERR_TRANSLATION_FAILED] The service translated no line", undefined,
         "The translation service did not translate the subtitles. Please try again later."],
        ["[ERR_TRANSLATION_FAILED] Translation failed (HTTP 503)", undefined,
         "Translation failed. The service reported an error (503). Please try again later."],
        ["[ERR_TRANSLATION_FAILED] Translation failed (connection: refused)", undefined,
         "Translation failed. Unable to connect to the server. Please check your network connection."],
        ["[ERR_NOBODY_KNOWS] disk full", undefined, "disk full"],
        ["ERR_NOBODY_KNOWS", undefined, "An error occurred, please try again"],
    ];
    for (const [error, fallback, words] of cases) assert.equal(page.run("displayError")(error, fallback), words);
    assert.equal(page.run("errorTechnicalDetail")("translation: [ERR_NETWORK]  timed out"), "translation: timed out");
    assert.equal(page.run("errorTechnicalDetail")("no code"), "");
});

test("Dialogs answer however they are closed", async () => {
    const page = await openPages();
    const press = (key, more) =>
        page.document.body.dispatchEvent(new page.window.KeyboardEvent("keydown", { key, bubbles: true, ...more }));
    const cases = [
        ["showConfirm", () => press("Escape"), false],
        ["showConfirm", () => press("Enter"), true],
        ["showPrompt", () => press("Escape"), null],
        ["showPrompt", () => page.click("[data-action=confirm]"), ""],
    ];
    for (const [name, act, answer] of cases) {
        const dialog = page.run(name)("Sure?");
        act();
        assert.equal(await dialog, answer, `${name} ${act}`);
        await page.settle(200); // until it has faded
    }
    // Of two dialogs only the upper one hears the keys.
    page.run("showErrorModal")("one", "");
    page.run("showErrorModal")("two", "");
    press(",", { ctrlKey: true }); // opens the settings, were there no dialog
    assert.equal(page.run("router.path()"), "/about");
    press("Escape");
    await page.settle(200);
    assert.deepEqual([...page.document.querySelectorAll(".modal__title")].map((title) => title.textContent), ["one"]);
});

test("Enter alone destroys nothing", async () => {
    const page = await openPages();
    for (const question of [
        'showConfirm("Sure?", { type: "danger" })',
        'deleteProject({ id: "p1" })',
        'askBeforeQuitting("pipeline")',
        'showUpdateDialog({ version: "2.0.0" })', // comes on its own, while somebody types
        '(runningProjectId = "p1", startUpdateInstall())', // whose restart ends the run
    ]) {
        page.run(question);
        await page.settle(50);
        assert("modalClose" in page.document.activeElement.dataset, question);
        page.click(".modal-overlay:not(.modal-overlay--leaving) [data-modal-close]");
    }
});

test("A page's dialogs close with it, without an answer; one that concerns no page stays", async () => {
    const page = await openPages();
    const answer = page.run("showConfirm")("Delete it?");
    page.run("openFeedbackDialog")();
    await page.open("/terms");
    assert.equal(await answer, false);
    assert.deepEqual([...page.document.querySelectorAll(".modal__title")].map((title) => title.textContent), ["Submit Feedback"]);
    await page.settle(); // until its first field has the focus
    const field = page.document.activeElement;
    page.document.body.dispatchEvent(new page.window.KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    assert.notEqual(page.document.activeElement, field); // whoever types on is not heard
});

test("Toasts: five at most, and one for a burst of the same error", async () => {
    const page = await openPages();
    for (let number = 1; number <= 6; number++) page.run("toast")(`<b>${number}`);
    const shown = () => [...page.document.querySelectorAll(".toast__text")].map((text) => text.textContent);
    assert.deepEqual(shown(), ["<b>2", "<b>3", "<b>4", "<b>5", "<b>6"]);
    page.run("showError")("broken");
    page.run("showError")("broken");
    assert.equal(shown().filter((text) => text.startsWith("broken")).length, 1);
    // In a dialog, too; once it is closed the same failure shows again.
    const dialogs = () => page.document.querySelectorAll(".modal").length;
    for (let failure = 0; failure < 2; failure++) page.run("showError")("broken", "project", { level: "modal" });
    assert.equal(dialogs(), 1);
    page.click("[data-modal-close]");
    page.run("showError")("broken", "project", { level: "modal" });
    await page.settle(200);
    assert.equal(dialogs(), 1);
});

test("An announcement keeps its words and loses all that could act", async () => {
    const content = `**New** <script>stolen = 1</script><b onclick="x()">bold</b> [bad](javascript:x()) [good](https://a.example/)
        <a href=" java\nscript:x()">blanks</a> <img src=x onerror=x()>\n\n- [ ] task`;
    const page = await openPages({ answers: { get_announcement: () => ({ title: "t", content }) } });
    const panel = page.document.querySelector(".announcement-body");
    assert.deepEqual([...panel.querySelectorAll("a")].map((link) => link.href), ["https://a.example/"]);
    assert.match(panel.textContent, /New bold bad good/);
    assert.equal(panel.querySelectorAll("script, b, img, [onclick]").length, 0);
    assert.equal(panel.querySelector("input").disabled, true);
    panel.querySelector("a").click();
    assert.deepEqual(page.calls.at(-1), ["open_url", { url: "https://a.example/" }]);
});

test("Sizes, durations, fonts, passwords and voices", async () => {
    const page = await openPages();
    const cases = [
        ["formatSize", 0, ""], ["formatSize", 1023, "1023 B"], ["formatSize", 1536, "1.5 KB"], ["formatSize", 5 * 1024 ** 3, "5.0 GB"],
        ["formatDuration", 61.9, "1:01"], ["formatDuration", 3725, "1:02:05"], ["formatDuration", -5, ""],
        ["formatUptime", 3725, "1h 2m 5s"], ["formatUptime", 3605, "1h 5s"],
        ["sanitizeFontFamily", 'A"B;(C)', "ABC"],
        ["isWeakPassword", "abcdefg1", true], ["isWeakPassword", "Abcdefg1", false],
        ["passwordStrength", "abc", 0], ["passwordStrength", "abcdefgh", 1], ["passwordStrength", "abcdefghi1", 2],
        ["passwordStrength", "abcdefgh1234", 2], ["passwordStrength", "Abcdefgh123!", 3],
        ["resolveRoleLang", "tr", "en"], ["resolveRoleLang", "zh-TW", "zh"],
    ];
    for (const [name, value, result] of cases) assert.equal(page.run(name)(value), result, `${name}(${value})`);
});
