// Watermarks and burned-in subtitles, removed by clicks.
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import test from "node:test";

import { run } from "./films.mjs";
import { SOURCE, makeHome, openLumastra } from "./lumastra.mjs";

// A film with a line of text at the bottom, and all models; the text detector is a real one. While there is a file
// "hold" in the home folder, a removal waits for its first picture.
async function openWithFilm(t) {
    const home = makeHome();
    const film = `${home}/film.mp4`;
    run("/usr/bin/python3", `${SOURCE}/tests/removal/make_removal_models.py`, `${home}/lumastra/models`,
        `${SOURCE}/third_party/ocr-models/assets/ch_PP-OCRv4_det_infer.onnx`);
    run("ffmpeg", "-v", "error", "-f", "lavfi", "-i",
        `color=0x204060:s=1280x720:r=10:d=4,drawtext=text='The train leaves at seven':fontsize=44:fontcolor=yellow:x=400:y=630`,
        film);
    const ffmpeg = `${home}/ffmpeg`;
    writeFileSync(ffmpeg, `#!/bin/sh\n[ -e "$HOME/hold" ] && case "$*" in *rawvideo*) exec sleep 600;; esac\nexec ffmpeg "$@"\n`,
                  { mode: 0o755 });
    const app = await openLumastra(t, { home, env: { FFMPEG: ffmpeg } });
    await app.invoke("set_config_batch", { updates: { enable_subtitle_remove: true } });
    await app.run("await loadSettingsData(); updateSidebar()");
    const create = (type) => app.invoke("create_project", { data: { name: "Film", project_type: type, source_file: film } });
    return { app, create };
}

test("A watermark is marked by hand or found, and removed", async (t) => {
    const { app, create } = await openWithFilm(t);
    const { id } = await create(101);
    await app.click("[data-nav=video-watermark]");
    await app.click("[data-action=detect]:not(:disabled)");
    await app.waitForText("#1 text");
    await app.click("[data-action=clear]");
    await app.waitFor("[data-action=remove]:disabled");
    await app.click("[data-tool=rectangle]");
    await app.drag("[data-part=stage]", [0.1, 0.1], [0.2, 0.2]);
    await app.waitForText("#1 template");
    const watermarks = () => app.invoke("watermark_list_templates");
    await app.waitForText("Watermark template extracted");
    assert.equal((await watermarks()).length, 1);
    await app.click("[data-action=undo]:not(:disabled)");
    await app.waitFor("[data-action=remove]:disabled");
    await app.waitUntil("return (await host.invoke('watermark_list_templates')).length === 0");
    await app.click("[data-tool=brush]");
    await app.click("[data-part=stage]"); // one dab
    await app.click("[data-action=remove]:not(:disabled)");
    await app.click("[data-action=mask]");
    await app.waitForText("Hide Mask");
    assert.match((await app.invoke("get_project", { projectId: id })).output_path, /\/output\/.*film_nowm\.mp4$/);
});

test("Subtitles are removed; doing it again can be cancelled and leaves the result", async (t) => {
    const { app, create } = await openWithFilm(t);
    const { id } = await create(102);
    await app.click("[data-nav=subtitle-remove]");
    await app.click("[data-action=start]");
    await app.click("[data-action=open]");
    writeFileSync(`${app.home}/hold`, "");
    await app.click("[data-action=start]");
    await app.click("[data-action=cancel]");
    await app.waitForText("Processing cancelled");
    await app.waitForText("Result");
    assert.match((await app.invoke("get_project", { projectId: id })).output_path, /\/output\/.*film_no_sub\.mp4$/);
});
