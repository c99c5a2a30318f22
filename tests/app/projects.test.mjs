// A project's life by clicks: made from a real film, listed with its picture, renamed, deleted.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";

import { startService } from "./films.mjs";
import { openLumastra } from "./lumastra.mjs";

const LONG_NAME = "影".repeat(67); // 201 bytes
const LISTS = [
    { nav: "expert", folder: "VideoTrans", film: "film.mp4", name: "Summer" },
    { nav: "quick", folder: "VideoTransQuick", film: `${LONG_NAME}.mp4`, name: `${LONG_NAME.slice(1)}片` },
    { nav: "subtitle", folder: "VideoSubtitle", film: `it's "new" 🎬 100%.mkv`, name: `it's "new" <b>🎬` },
    { nav: "remix", folder: "VideoDub", film: "a & b.mov", name: "a & b, again" },
];

// Each film lies alone in a folder, so that the dialog completes its name.
function makeFilm(home, place, name) {
    const folder = path.join(home, `films${place}`);
    mkdirSync(folder);
    const picture = ["-f", "lavfi", "-i", "testsrc2=s=640x360:d=2", "-pix_fmt", "yuv420p"];
    execFileSync("ffmpeg", ["-v", "error", ...picture, "-preset", "ultrafast", path.join(folder, name)]);
    return folder;
}

// In the system's own dialog, by keys.
async function chooseFilm(app, folder, name) {
    await app.click("[data-action=browse]");
    const xdotool = (...args) => execFileSync("xdotool", args, { env: app.env, encoding: "utf8", timeout: 5000 });
    const title = () => {
        try {
            return xdotool("getactivewindow", "getwindowname").trim();
        } catch {
            return ""; // no window has the keys at this moment
        }
    };
    for (let attempt = 0; title() !== "Open" && attempt < 100; attempt++) await sleep(100);
    await sleep(500);
    xdotool("key", "slash"); // opens the field for a path
    await sleep(500);
    xdotool("key", "ctrl+a");
    xdotool("type", "--delay", "20", `${folder}/`);
    await sleep(700);
    xdotool("key", "Tab"); // completes the name
    await sleep(300);
    xdotool("key", "Return");
    await app.waitUntil(`return document.getElementById("sourcePathDisplay").value.endsWith(${JSON.stringify(name)})`);
}

// The new project is processed at once, which is not this test's subject; a dialog may tell that it failed.
async function endRun(app) {
    await app.waitUntil(`
        if (!pipelineRun.ended) await lumastra.invoke("cancel_pipeline", { projectId: pipelineRun.projectId });
        document.querySelector("[data-modal-close]")?.click();
        return Boolean(pipelineRun.ended) && !document.querySelector(".modal-overlay")`);
}

// SHOTS=/tmp/shots keeps pictures of what showed.
async function shoot(app, name) {
    if (process.env.SHOTS) await app.screenshot(path.join(process.env.SHOTS, `${name}.png`));
}

test("A project of each type is made, listed with its picture, renamed and deleted", async (t) => {
    const app = await openLumastra(t, { env: { LUMASTRA_BACKEND_URL: (await startService(t)).address } });
    await app.invoke("set_config_batch", { updates: { enable_video_subtitle: true, enable_video_dub: true } });
    await app.run("await loadSettingsData(); updateSidebar()");
    for (const [place, { nav, folder, film, name }] of LISTS.entries()) {
        const films = makeFilm(app.home, place, film);
        await app.click(`[data-nav=${nav}]`);
        await app.click("[data-action=new]");
        await app.waitFor("#projectName");
        await app.run(`document.getElementById("projectName").value = arguments[0]`, name); // keys know no 🎬
        await chooseFilm(app, films, film);
        await shoot(app, `form-${nav}`);
        await app.click("#createProjectBtn");
        if (place === 0) { // a translation needs an account, and the form waits for it
            await app.type("#gate-login-email", "ann@example.org");
            await app.type("#gate-login-password", "Secret12\n");
        }
        await app.waitFor(".pipeline-page");
        const stored = path.join(app.home, "lumastra/users/ann_at_example.org/projects", folder, name);
        assert.deepEqual(readdirSync(path.join(stored, "video")), [film]);
        await endRun(app);
        await app.click(".work-bar [data-action=projects]"); // to the expert translations
        if (nav !== "expert") await app.click(`[data-nav=${nav}]`);
        await app.waitUntil(`return document.querySelector(".project-card img")?.naturalWidth > 0`);
        assert.equal(await app.text(".project-card__title"), name);
        await shoot(app, `list-${nav}`);

        await app.click(".project-card [data-action=rename]");
        await app.type("#newProjectName", "Renamed\n");
        await app.waitForText("Renamed", ".project-card");
        assert.ok(existsSync(path.join(path.dirname(stored), "Renamed/video", film)));
        await app.waitUntil(`return !document.querySelector(".modal-overlay")`);
        await app.click(".project-card [data-action=delete]");
        await app.click(".modal [data-action=confirm]");
        await app.waitUntil(`return !document.querySelector(".project-card")`);
        assert.deepEqual(readdirSync(path.dirname(stored)), []);
        await app.run(`for (const button of document.querySelectorAll(".toast-close")) button.click()`);
    }
});
