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

test("A page that is asked for while another still loads comes next", async () => {
    const page = await openPages();
    let finish;
    page.window.renderProjects = () => new Promise((resolve) => (finish = resolve));
    for (const address of ["/quick", "/about"]) {
        page.run("router").navigate(address);
        await page.settle();
    }
    assert.equal(page.text("#pageName"), "Quick Video Translation");
    finish();
    await page.untilDrawn();
    assert.equal(page.text("#pageName"), "About");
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
