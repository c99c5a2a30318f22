// Drives the real program as a user would, on a screen and in a home folder of its own.
//
//     import { openLumastra } from "./lumastra.mjs";
//     test("A project can be renamed", async (t) => {
//         const app = await openLumastra(t);            // ends with the test
//         await app.click("#rename");
//         await app.type("input[name=title]", "Holidays\n");
//         await app.waitForText("Holidays");
//         await app.screenshot("/tmp/renamed.png");
//     });
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";

export const SOURCE = fileURLToPath(new URL("../..", import.meta.url));
export const PROGRAM = path.join(SOURCE, "build/lumastra");
const ELEMENT = "element-6066-11e4-a52e-4f735466cecf"; // how WebDriver names an element in JSON
const PATIENCE_MS = 60000; // only a failure takes so long, or a film on a busy machine
const LOOK_MS = 5000; // for its progress

for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit(1)); // tidies up, too

// A home folder that stays until the tests of this file are done.
export function makeHome() {
    const home = mkdtempSync(path.join(tmpdir(), "lumastra-app-"));
    process.once("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
    return home;
}

// `t`: the test's context, or nothing: then call app.close(). Options: `home` (a folder that stays afterwards),
// `env`, `args`, `display` (":5" in place of a screen of its own).
export async function openLumastra(t, options = {}) {
    const app = new Lumastra(options);
    t?.after(() => app.close());
    try {
        await app.start();
    } catch (error) {
        await app.close();
        throw error;
    }
    return app;
}

class Lumastra {
    #options;
    #children = [];
    #driver; // the program is its child
    #session; // address of the WebDriver session

    constructor(options) {
        this.#options = options;
        this.home = options.home ?? makeHome();
        mkdirSync(`${this.home}/tmp`, { recursive: true });
        this.env = { ...process.env, HOME: this.home, XDG_CONFIG_HOME: `${this.home}/.config`,
                     XDG_DATA_HOME: `${this.home}/.local/share`, XDG_CACHE_HOME: `${this.home}/.cache`,
                     TMPDIR: `${this.home}/tmp`, GDK_BACKEND: "x11", LIBGL_ALWAYS_SOFTWARE: "1", ...options.env };
    }

    async start() {
        this.env.DISPLAY = this.#options.display ?? (await this.#openScreen());
        const port = await freePort();
        this.#driver = this.#spawn("WebKitWebDriver", [`--port=${port}`]);
        const driver = `http://127.0.0.1:${port}`;
        await until(() => fetch(`${driver}/status`).then(() => true, () => false), "WebKitWebDriver does not start");
        const args = ["--automation", ...(this.#options.args ?? [])];
        const session = await ask(`${driver}/session`, "POST", {
            capabilities: { alwaysMatch: { "webkitgtk:browserOptions": { binary: PROGRAM, args } } },
        });
        this.#session = `${driver}/session/${session.sessionId}`;
        await this.waitFor("body");
    }

    // As a crash or a power cut ends it; close() follows.
    kill() {
        for (const pid of childrenOf(this.#driver.pid)) process.kill(pid, "SIGKILL");
    }
    killPage() { // the process that draws it, as WebKit's own faults do
        for (const program of childrenOf(this.#driver.pid))
            for (const pid of childrenOf(program, "WebKitWebProces")) process.kill(pid, "SIGKILL");
    }

    async close() {
        if (this.#session) await ask(this.#session, "DELETE").catch(() => {});
        this.#session = undefined;
        for (const child of this.#children.splice(0).reverse()) {
            child.ref();
            child.kill();
            const force = setTimeout(() => child.kill("SIGKILL"), 2000);
            if (child.exitCode === null && child.signalCode === null)
                await new Promise((done) => child.once("exit", done));
            clearTimeout(force);
        }
    }

    // --- what a user does; `selector` is a CSS selector, and waits until something visible matches

    async click(selector) {
        // A dialog or a notice that is just leaving may still cover it.
        await until(async () => {
            const id = await this.#element(selector);
            return this.#ask(`element/${id}/click`, {}).then(() => true, (error) => {
                if (!/intercepted|not interactable|stale/.test(error.message)) throw error;
            });
        }, `Something covers ${selector}`);
    }
    async type(selector, text) { // in place of what stands there; "\n" presses Enter
        const words = text.replace(/\n$/, "");
        let id;
        await until(async () => { // on a busy machine the driver loses a key now and then
            id = await this.#element(selector);
            await this.#ask(`element/${id}/clear`, {}).catch(() => {});
            await this.#ask(`element/${id}/value`, { text: words });
            return this.run(`const [field, words] = arguments;
                return !field.matches("input, textarea") || field.value === words`, { [ELEMENT]: id }, words);
        }, `"${words}" cannot be typed into ${selector}`);
        if (text !== words) await this.#ask(`element/${id}/value`, { text: "\uE007" });
    }
    // Moves the mouse with its button held. A point is [share of the element's width, share of its height].
    async drag(selector, ...points) {
        const id = await this.#element(selector);
        const box = await this.run("return arguments[0].getBoundingClientRect().toJSON()", { [ELEMENT]: id });
        const [start, ...way] = points.map(([across, down]) => ({
            type: "pointerMove", duration: 50,
            x: Math.round(box.x + across * box.width), y: Math.round(box.y + down * box.height),
        }));
        const actions = [start, { type: "pointerDown", button: 0 }, ...way, { type: "pointerUp", button: 0 }];
        await this.#ask("actions", { actions: [{ type: "pointer", id: "mouse", actions }] });
    }
    async press(key) { // "Escape", "Enter", "Tab", or a letter
        const value = { Escape: "\uE00C", Enter: "\uE007", Tab: "\uE004" }[key] ?? key;
        const actions = [{ type: "keyDown", value }, { type: "keyUp", value }];
        await this.#ask("actions", { actions: [{ type: "key", id: "keyboard", actions }] });
    }
    // Gives a page's own <input type=file> its file, also one that only a button opens.
    async attachFile(selector, file) {
        const { [ELEMENT]: id } = await this.run("return document.querySelector(arguments[0])", selector);
        await this.#ask(`element/${id}/value`, { text: file });
    }
    // Types a path into the file dialog that the program has opened.
    async answerFileDialog(title, file) {
        const xdotool = (...args) => spawnSync("xdotool", args, { env: this.env, encoding: "utf8" }).stdout.trim();
        await until(() => xdotool("search", "--onlyvisible", "--name", `^${title}$`), `No dialog "${title}"`);
        const dialog = xdotool("search", "--onlyvisible", "--name", `^${title}$`).split("\n")[0];
        xdotool("windowactivate", "--sync", dialog);
        xdotool("key", "ctrl+a");
        xdotool("type", file[0]); // "/" opens a field for the path
        await sleep(300);
        xdotool("type", "--delay", "20", file.slice(1));
        await sleep(300); // the dialog looks the name up
        xdotool("key", "Return");
        await until(() => !xdotool("search", "--onlyvisible", "--name", `^${title}$`), `"${title}" stays open`);
    }

    // --- what a user sees

    async text(selector = "body") {
        return this.run("return document.querySelector(arguments[0])?.innerText ?? null", selector);
    }
    async progress() { // of what runs: the states of its steps and the lengths of its bars
        return this.run(`return [...document.querySelectorAll("[data-state], [data-status], [class*=__fill]")]
            .map(({ dataset, style }) => [dataset.state, dataset.status, style.width]).join()`).catch(() => "");
    }
    async waitForText(text, selector = "body") {
        const shows = async () => (await this.text(selector))?.includes(text);
        await until(() => shows().catch(ignoreNewPage), `"${text}" does not show`, this);
    }
    async waitFor(selector) {
        await this.#element(selector);
    }
    async waitUntil(script) { // a function body for the page that returns true in the end
        await until(() => this.run(script).catch(ignoreNewPage), `Never true: ${script}`, this);
    }
    async screenshot(file) {
        writeFileSync(file, Buffer.from(await ask(`${this.#session}/screenshot`, "GET"), "base64"));
    }

    // --- behind the page

    // Runs a function body in the page and gives what it returns, promises awaited.
    async run(script, ...args) {
        const body = `const done = arguments[arguments.length - 1];
            (async function () { ${script} }).apply(null, [...arguments].slice(0, -1))
                .then((value) => done({ value: value ?? null }), (error) => done({ error: String(error) }));`;
        const { value, error } = await this.#ask("execute/async", { script: body, args });
        if (error !== undefined) throw new Error(error);
        return value;
    }
    invoke(command, args = {}) { // a call as the page makes it
        return this.run("return lumastra.invoke(...arguments)", command, args);
    }
    // Everything from here on concerns the window that shows this page: "index.html", "video-preview-window.html".
    async switchTo(page) {
        await until(async () => {
            for (const handle of await ask(`${this.#session}/window/handles`, "GET")) {
                await this.#ask("window", { handle });
                if ((await this.run("return location.pathname")) === `/${page}`) return true;
            }
        }, `No window shows ${page}`);
    }
    log() {
        const folder = path.join(this.home, "lumastra/logs");
        return readdirSync(folder).map((name) => readFileSync(path.join(folder, name), "utf8")).join("");
    }
    windows() { // ids of those that bear the program's name, its native messages among them
        const named = ["search", "--onlyvisible", "--name", "^Lumastra$"];
        return spawnSync("xdotool", named, { env: this.env, encoding: "utf8" }).stdout.trim().split("\n").filter(Boolean);
    }
    // Moves, sizes or keys that reach the main window from outside: desktop("windowsize", "900", "600").
    desktop(action, ...args) {
        const [id] = this.windows();
        execFileSync("xdotool", [action, ...(args[0] === "--sync" ? [args.shift()] : []), id, ...args], { env: this.env });
    }
    closeWindow() { // by the window manager; on a busy machine it misses a key now and then
        const [id] = this.windows();
        execFileSync("wmctrl", ["-i", "-c", `0x${Number(id).toString(16)}`], { env: this.env });
    }
    async quit() { // as by the page's shortcut
        this.invoke("quit_app").catch(() => {});
        await this.waitForEnd();
    }
    async waitForEnd() {
        // The driver may never answer for a program that has gone; its lock on the data folder tells.
        const lock = path.join(this.home, "lumastra/running.lock");
        await until(() => spawnSync("flock", ["--nonblock", lock, "true"]).status === 0, "It does not quit");
        this.#session = undefined;
    }

    #ask(what, body) {
        return ask(`${this.#session}/${what}`, "POST", body);
    }
    async #element(selector) {
        let id;
        await until(async () => {
            const found = await this.#ask("elements", { using: "css selector", value: selector }).catch((error) => {
                if (!/stale/.test(error.message)) throw error;
                return []; // drawn anew meanwhile
            });
            for (const { [ELEMENT]: candidate } of found) {
                const shown = await this.run("return arguments[0].checkVisibility?.() ?? true", { [ELEMENT]: candidate })
                    .catch(() => false);
                if (shown) return (id = candidate);
            }
        }, `Nothing visible matches ${selector}`, this);
        return id;
    }
    async #openScreen() {
        // Without -noreset the server starts anew when its last client leaves, and refuses one that comes just then.
        const screen = this.#spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp",
                                             "-noreset"],
                                   ["ignore", "ignore", "ignore", "pipe"]);
        const number = await new Promise((done, fail) => {
            let said = "";
            screen.stdio[3].on("data", (data) => {
                said += data;
                if (!said.endsWith("\n")) return; // it writes twice, and dies if nobody listens any more
                screen.stdio[3].destroy();
                done(said.trim());
            });
            screen.once("error", fail);
        });
        this.env.DISPLAY = `:${number}`;
        if (existsSync("/usr/bin/openbox")) this.#spawn("openbox", []);
        return this.env.DISPLAY;
    }
    #spawn(program, args, stdio = ["ignore", "ignore", process.env.LUMASTRA_SHOW_LOG ? "inherit" : "ignore"]) {
        // Ends with this process, however that ends.
        const child = spawn("setpriv", ["--pdeathsig", "TERM", program, ...args], { env: this.env, stdio });
        child.on("error", () => {});
        child.unref();
        this.#children.push(child);
        return child;
    }
}

function childrenOf(pid, name = "") {
    return spawnSync("pgrep", ["--parent", pid, name], { encoding: "utf8" }).stdout.split("\n").filter(Boolean).map(Number);
}

function ignoreNewPage(error) { // asked while the page was loaded anew
    if (!/parse script result/.test(error.message)) throw error;
}

async function ask(address, method, body) {
    const signal = AbortSignal.timeout(method === "DELETE" ? 5000 : 60000);
    const answer = await fetch(address, { method, body: body && JSON.stringify(body), signal });
    const { value } = await answer.json();
    if (!answer.ok) throw new Error(`${value.error}: ${value.message}`);
    return value;
}

// `app`: on whose page it will show. While a run goes on there, however slowly, the wait goes on, too.
export async function until(isTrue, complaint, app) {
    let end = Date.now() + PATIENCE_MS;
    let look = Date.now() + LOOK_MS;
    let progress;
    while (!(await isTrue())) {
        if (app && Date.now() > look) {
            const before = progress;
            progress = await app.progress();
            look = Date.now() + LOOK_MS;
            if (progress !== before) end = Date.now() + PATIENCE_MS;
        }
        if (Date.now() > end) throw new Error(`${complaint}\n${app ? await app.text().catch(() => "") : ""}`);
        await sleep(50);
    }
}

function freePort() {
    return new Promise((done) => {
        const server = createServer().listen(0, "127.0.0.1", () => {
            const { port } = server.address();
            server.close(() => done(port));
        });
    });
}
