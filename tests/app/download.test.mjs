// Films from a web server of our own, by clicks and through the real yt-dlp.
import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { createReadStream, existsSync, mkdtempSync, readdirSync, readlinkSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";

import { makeHome, openLumastra } from "./lumastra.mjs";

const TITLE = `100% "sure"? a/b $HOME %(id)s 🎬 ${"長い".repeat(150)}`;
const FORMATS = `(document.getElementById("downloadFormat") ?? document.body)`;
const TYPES = { ".mpd": "application/dash+xml", ".mp4": "video/mp4", ".m4s": "video/iso.segment" };

// Serves a film in separate streams (/film.mpd), a page with one (/page), and one that never ends (/endless.mp4).
async function openSite(t) {
    const folder = mkdtempSync(path.join(tmpdir(), "lumastra-site-"));
    const ffmpeg = (...args) => execFileSync("ffmpeg", ["-v", "error", ...args], { cwd: folder });
    ffmpeg("-f", "lavfi", "-i", "testsrc2=s=320x240:d=2", "-f", "lavfi", "-i", "sine=440:d=2", "whole.mp4");
    ffmpeg("-i", "whole.mp4", "-map", "0:v", "-map", "0:v", "-map", "0:a", "-s:v:0", "160x120", "-f", "dash", "film.mpd");
    const server = createServer((request, response) => {
        const name = request.url.split("?")[0];
        const file = path.join(folder, name);
        if (name === "/page") {
            response.setHeader("Content-Type", "text/html; charset=utf-8");
            response.end(`<title>${TITLE.replaceAll('"', "&quot;")}</title><video src="/whole.mp4"></video>`);
        } else if (name === "/endless.mp4") {
            response.writeHead(200, { "Content-Type": "video/mp4", "Content-Length": 1e9 });
            response.write(Buffer.alloc(5e6));
            const timer = setInterval(() => response.write(Buffer.alloc(1000)), 50);
            response.on("close", () => clearInterval(timer));
        } else if (existsSync(file) && statSync(file).isFile()) {
            response.setHeader("Content-Type", TYPES[path.extname(file)]);
            createReadStream(file).pipe(response);
        } else {
            response.writeHead(404).end();
        }
    }).listen(0, "127.0.0.1");
    await new Promise((done) => server.once("listening", done));
    t.after(() => {
        server.closeAllConnections();
        server.close();
        rmSync(folder, { recursive: true });
    });
    return `http://127.0.0.1:${server.address().port}`;
}

async function openDownloads(t, options) {
    const app = await openLumastra(t, options);
    await app.invoke("set_config_batch", { updates: { enable_video_download: true } });
    await app.run("await loadSettingsData(); updateSidebar()");
    await app.click("[data-nav=video-download]");
    return app;
}

async function addDownload(app, address) {
    await app.click(".tool-new-project");
    await app.type("#toolSource", address);
    await app.click(".modal .btn-primary");
}

test("A pasted address becomes a film that can be translated", async (t) => {
    const site = await openSite(t);
    const app = await openDownloads(t);
    await addDownload(app, `Watch this: ${site}/film.mpd !`);
    const chosen = "return document.getElementById('downloadFormat')?.selectedOptions[0].textContent";
    await app.waitUntil(`${chosen} === "240p - mp4 (Auto-merge audio)"`); // the best, of 120p and 240p
    await app.click("[data-action=download]");
    await app.waitForText("Download completed");
    await app.waitForText("Completed", "#toolProjects");
    await app.waitUntil("return document.querySelector('video').videoWidth === 320");

    await addDownload(app, `${site}/page`);
    await app.waitUntil(`return ${FORMATS}.textContent.includes("Best Quality - mp4")`);
    await app.waitForText('100% "sure"? a/b $HOME %(id)s 🎬');
    await app.click("[data-action=download]");
    await app.waitUntil("return document.querySelector('video')?.videoWidth === 320");
    await app.click("[data-action=translate]");
    const chosenFilm = "return document.getElementById('sourcePathDisplay')?.value";
    await app.waitUntil(chosenFilm); // once the form is complete
    const film = await app.run(chosenFilm);
    const streams = spawnSync("ffprobe", ["-v", "error", "-show_entries", "stream=codec_type", "-of", "csv=p=0", film]);
    assert.deepEqual(String(streams.stdout).trim().split("\n").sort(), ["audio", "video"]);
});

test("A download ends with a cancel, with its project and with the program", async (t) => {
    const site = await openSite(t);
    const home = makeHome();
    let app = await openDownloads(t, { home });
    const isFetching = () => // yt-dlp runs in the download's folder
        readdirSync("/proc").some((id) => {
            try {
                return readlinkSync(`/proc/${id}/cwd`).startsWith(`${home}/lumastra/`);
            } catch {
                return false; // no process, or one that has ended
            }
        });
    const begin = async () => {
        await addDownload(app, `${site}/endless.mp4`);
        await app.click("[data-action=download]");
        await app.waitUntil("return parseFloat(document.querySelector('.progress-bar__fill')?.style.width) >= 0");
        assert(isFetching());
    };
    await begin();
    await app.click("#toolEditor [data-action=cancel]");
    await app.waitForText("Cancelled", "#toolProjects");
    await app.waitFor("[data-action=chooseFormat]");
    assert(!isFetching());

    await begin();
    await app.click("#toolProjects .selected + [data-action=delete]");
    await app.click(".modal .btn-danger");
    await app.waitForText("Select a project or create a new one");
    assert(!isFetching());

    await begin();
    app.kill();
    await app.waitForEnd();
    await app.close();
    app = await openDownloads(t, { home });
    await app.waitForText("Failed", "#toolProjects");
    assert(!isFetching());
});

test("An address that no site knows says so, and can be tried again", async (t) => {
    const site = await openSite(t);
    const app = await openDownloads(t);
    await addDownload(app, `${site}/nothing`);
    await app.waitForText("Failed to parse video");
    await app.click("[data-action=parse]");
    await app.waitForText("Failed to parse video");
    assert.equal((await app.invoke("list_projects", { projectType: 103 })).projects.length, 1);
});

test("The settings for downloads are kept", async (t) => {
    const app = await openDownloads(t);
    await app.click("[data-nav=settings]");
    await app.click("[data-tab=video-download]");
    await app.click("#proxyEnabled");
    await app.type("#httpProxy", "http://proxy:3128\n");
    await app.run(`const select = document.getElementById("cookiesSource"); select.value = "browser";
        select.dispatchEvent(new Event("change", { bubbles: true }))`);
    await app.waitUntil(`return (await lumastra.invoke("get_download_settings")).cookies_source?.browser === "chrome"`);
    const { proxy } = await app.invoke("get_download_settings");
    assert.deepEqual(proxy, { enabled: true, http_proxy: "http://proxy:3128", socks_proxy: null });
    await app.click("[data-tab=general]");
    await app.click("input[name=enable_video_download]");
    await app.waitUntil(`return !document.querySelector("[data-tab=video-download]").checkVisibility()`);
});
