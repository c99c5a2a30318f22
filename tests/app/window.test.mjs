// The window as a user meets it. Each test has a screen and a home folder of its own.
import assert from "node:assert/strict";
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { PROGRAM, makeHome, openLumastra, until } from "./lumastra.mjs";

function makeFilm(file) {
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc2=s=320x180:d=20", "-f", "lavfi", "-i",
                            "sine=d=20", "-c:v", "libx264", "-preset", "ultrafast", "-c:a", "aac", "-shortest", file]);
    return file;
}

const PLAY = `
    const video = document.createElement("video");
    video.crossOrigin = "anonymous";
    video.src = lumastra.convertFileSrc(arguments[0]);
    document.body.append(video);
    const loads = new Promise((done) => {
        video.oncanplay = () => done("plays");
        video.onerror = () => done("refused");
    });
    if ((await loads) === "refused") return "refused";
    video.currentTime = 12;
    await new Promise((done) => (video.onseeked = done));
    await video.play();
    await new Promise((done) => (video.ontimeupdate = () => video.currentTime > 12.2 && done()));
    video.pause();
    document.createElement("canvas").getContext("2d").drawImage(video, 0, 0);
    return "plays";`;

test("Films of the user's folders play and seek; others are refused", async (t) => {
    const app = await openLumastra(t);
    const inside = makeFilm(path.join(app.home, "lumastra/film #1 ä.mp4"));
    const outside = makeFilm(path.join(app.home, "private.mp4"));
    assert.equal(await app.run(PLAY, inside), "plays");
    assert.equal(await app.run(PLAY, outside), "refused");
});

test("The preview opens in a window of its own and tells the page when it closes", async (t) => {
    const app = await openLumastra(t);
    const film = makeFilm(path.join(app.home, "film.mp4"));
    await app.run(`lumastra.listen("popout-window-closed", () => (window.previewClosed = true))`);
    await app.invoke("open_video_preview_window", { originalPath: film, currentTime: 5, wasPlaying: false,
                                                    origTitle: "Source", targTitle: "Dub" });
    await app.switchTo("video-preview-window.html");
    await app.waitForText("Source");
    await app.waitUntil("return document.getElementById('popoutOriginal').currentTime === 5");
    await app.click("#syncPlayBtn");
    await app.waitUntil("return document.getElementById('popoutOriginal').currentTime > 5.2");
    assert.match(await app.invoke("plugin:shell|open", { path: "x" }).catch(String), /not allowed by ACL/);

    await app.switchTo("index.html");
    await app.invoke("close_video_preview_window");
    await app.waitUntil("return window.previewClosed === true");
});

test("A second start shows the first window and hands its link over", async (t) => {
    const app = await openLumastra(t);
    await app.run(`lumastra.listen("deep-link-received", ({ payload }) => (window.link = payload))`);
    const second = spawnSync(PROGRAM, ["lumastra://about"], { env: app.env, timeout: 10000 });
    assert.equal(second.status, 0);
    await app.waitUntil("return window.link === 'lumastra://about'");
    assert.match(app.log(), /Second instance attempted to start/);
});

test("Size, place and what pages store outlive the program", async (t) => {
    const home = makeHome();
    const place = () => JSON.parse(readFileSync(path.join(home, "lumastra/config/window_state.json")));

    const first = await openLumastra(t, { home });
    await first.run("localStorage.setItem('kept', 'yes')");
    first.desktop("windowsize", "900", "650");
    first.desktop("windowmove", "120", "90");
    await first.waitUntil("return innerWidth === 900");
    assert.deepEqual(await first.invoke("plugin:window|inner_size"), { width: 900, height: 650 });
    await first.quit();
    const left = place();

    const again = await openLumastra(t, { home });
    assert.equal(await again.run("return localStorage.getItem('kept')"), "yes");
    assert.equal(await again.run("return innerWidth + 'x' + innerHeight"), "900x650");
    await again.quit();
    assert.deepEqual(place(), left);
});

// With a project whose run lasts as long as the test needs.
async function openBusyProgram(t) {
    const home = makeHome();
    const film = makeFilm(path.join(home, "film.mp4"));
    const slow = path.join(home, "ffmpeg");
    writeFileSync(slow, `#!/bin/sh\ncase "$*" in *.wav*) exec sleep 60;; *) exec ffmpeg "$@";; esac\n`, { mode: 0o755 });
    const app = await openLumastra(t, { home, env: { FFMPEG: slow } });
    const { id } = await app.invoke("create_project", {
        data: { name: "Holidays", project_type: 3, source_file: film, source_language: "en" },
    });
    await app.invoke("start_pipeline", { projectId: id });
    return app;
}

test("Closing the window while a project is processed asks first", async (t) => {
    const app = await openBusyProgram(t);
    app.desktop("windowminimize", "--sync");
    await app.invoke("quit_app"); // as by "Close" in the taskbar
    await app.waitForText("A task is still running. Quit anyway?");
    await app.waitUntil('return !(await lumastra.invoke("plugin:window|is_minimized"))');
    if (process.env.PICTURES) await app.screenshot(path.join(process.env.PICTURES, "quit.png"));
    await app.press("Escape");
    assert.equal(await app.run("return 1 + 1"), 2);

    app.closeWindow();
    await app.waitForText("A task is still running. Quit anyway?");
    app.closeWindow(); // the second request is honoured
    await app.waitForEnd();
});

test("A page that crashes again and again is not loaded for ever: the screen says so", async (t) => {
    const app = await openBusyProgram(t);
    const starts = () => app.log().split("] first page").length;
    await app.invoke("open_video_preview_window", { currentTime: 0, wasPlaying: false, origTitle: "Source", targTitle: "Dub" });
    await app.switchTo("video-preview-window.html");
    await app.waitForText("Source");
    for (let crash = 1; crash <= 4; crash++) {
        // WebKit ends the whole program when its process dies before it has answered.
        await until(() => starts() > crash, "The page does not come back");
        app.killPage();
    }
    await until(() => app.windows().length === 2, "No message shows");
    assert.match(app.log(), /Popout window destroyed/); // at its first crash, and alone
    spawnSync("xdotool", ["key", "Tab", "Return"], { env: app.env }); // to "Quit"
    await until(() => starts() > 5, "No page asks before the run is given up");
    await until(() => {
        app.desktop("key", "Return"); // the harmless button has the focus
        return app.log().includes("Quit declined; staying open");
    }, "No question shows");
});

test("An unusable data folder is told on the screen", async (t) => {
    const app = await openLumastra(t);
    const home = makeHome();
    writeFileSync(path.join(home, "lumastra"), "a file in its place");
    const second = spawn(PROGRAM, { env: { ...app.env, HOME: home }, stdio: "ignore" });
    const ended = once(second, "exit");
    await until(() => app.windows().length === 2, "No message shows");
    app.desktop("key", "Return"); // "Close"
    assert.deepEqual(await ended, [1, null]);
});
