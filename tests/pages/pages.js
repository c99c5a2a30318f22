// Loads the program's pages into a page without a window, with a stand-in for the program around them.
//
//     const page = await openPages({ answers: { get_project: () => ({ id: "p1" }) }, path: "/settings" });
//     page.run("displayError('[ERR_NETWORK] x')");   evaluates among the pages' own globals
//     page.calls                                      what the pages have asked for: [command, arguments]
//     page.announced                                  what a screen reader was to say
const assert = require("node:assert/strict");
const fs = require("node:fs");
const path = require("node:path");
const { afterEach } = require("node:test");
const vm = require("node:vm");

// Debian keeps its packages here; a Node.js from elsewhere does not look there by itself.
process.env.NODE_PATH = "/usr/share/nodejs";
require("node:module").Module._initPaths();
const { JSDOM, VirtualConsole } = require("jsdom");

const ROOT = path.join(__dirname, "../../web/static");
const FETCHED = { "js/lib/marked.js": "../../third_party/marked/lib/marked.umd.js" }; // packed beside the pages' own
const readPageFile = (name) => fs.readFileSync(path.join(ROOT, FETCHED[name] ?? name), "utf8");

const STANDARD_ANSWERS = {
    get_version: () => ({ version: "2.0.4", app_name: "Lumastra" }),
    get_auth_token: () => null,
    get_all_config: () => ({ default_system_language: "en", app_theme: "light" }),
    set_config_batch: () => null,
    get_theme: () => "light",
    get_sample_sync_status: () => ({ status: "done" }),
};

const opened = [];
const unknownTexts = new Set(); // what t() was asked for and no dictionary has
afterEach(() => {
    for (const window of opened.splice(0)) window.close(); // with its timers
    const unknown = [...unknownTexts];
    unknownTexts.clear();
    assert.deepEqual(unknown, [], 'Each of these needs tools/texts "English wording" "中文"');
});

// A failing command throws its error text.
async function openPages({ answers = {}, path: route = "/about", isBrowser = false, storage = {} } = {}) {
    const dom = new JSDOM(readPageFile("index.html"), {
        url: `http://lumastra.test/#${route}`,
        runScripts: "outside-only",
        pretendToBeVisual: true,
        virtualConsole: new VirtualConsole(),
    });
    const { window } = dom;
    opened.push(window);
    const known = { ...STANDARD_ANSWERS, ...answers };
    const calls = [];
    const announced = [];
    const listeners = {};

    Object.assign(window, { TextDecoder, structuredClone });
    window.matchMedia = () => ({ matches: false, addEventListener() {} });
    window.fetch = async (address) => ({ json: async () => JSON.parse(readPageFile(address)) });
    for (const [key, value] of Object.entries(storage)) window.localStorage.setItem(key, value);
    if (!isBrowser) {
        window.lumastra = {
            async invoke(command, args) {
                if (command === "log_message") return null;
                if (command === "announce") return void announced.push(args.text);
                calls.push([command, JSON.parse(JSON.stringify(args ?? {}))]);
                return known[command] ? known[command](args) : null;
            },
            async listen(event, handler) {
                (listeners[event] ??= []).push(handler);
                return () => {};
            },
            convertFileSrc: (file) => `file-server:${file}`,
        };
    }

    const context = dom.getInternalVMContext();
    const run = (code) => vm.runInContext(code, context);
    for (const script of window.document.querySelectorAll("script[src]")) {
        const name = script.getAttribute("src");
        vm.runInContext(readPageFile(name), context, { filename: name });
    }
    const translate = run("t");
    window.t = (key) => {
        if (key && run("I18N")._loaded && !run("hasText")(key)) unknownTexts.add(key);
        return translate(key);
    };
    const page = {
        window,
        document: window.document,
        calls,
        announced,
        run,
        unknownTexts,
        emit: (event, payload) => listeners[event]?.forEach((handler) => handler({ payload })),
        settle: (milliseconds = 20) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
        async open(address) {
            run("router").navigate(address);
            await page.untilDrawn();
        },
        async untilDrawn() {
            const isDrawn = () => {
                const { current, isDrawing } = run("router");
                return !isDrawing && window.location.hash === `#${current}`;
            };
            const end = Date.now() + 3000;
            do await page.settle(5);
            while (!isDrawn() && Date.now() < end);
        },
        click(selector) {
            const element = window.document.querySelector(selector);
            if (!element) throw new Error(`Nothing to click at ${selector}`);
            element.click();
        },
        text: (selector) => window.document.querySelector(selector)?.textContent.trim().replace(/\s+/g, " "),
    };
    while (window.document.querySelector(".app-layout--starting")) await page.settle(5);
    await page.untilDrawn();
    return page;
}

module.exports = { openPages, readPageFile, ROOT };
