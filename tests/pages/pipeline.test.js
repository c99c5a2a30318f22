const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

async function openRun(record, { answers = {}, query = "" } = {}) {
    const project = { id: "p1", name: "Talk", project_type: 3, status: 1, complete_step: 0, ...record };
    const page = await openPages({
        path: `/pipeline/p1${query}`,
        answers: { get_project: () => structuredClone(project), list_projects: () => ({ projects: [] }), ...answers },
    });
    await page.settle();
    page.send = (event, more) => page.emit("pipeline-event", { event, project_id: "p1", ...more });
    page.step = (key) => {
        const element = page.document.querySelector(`.timeline__step[data-step=${key}]`);
        return [
            element.dataset.state,
            element.querySelector(".timeline__text").textContent,
            element.querySelector(".progress-bar__fill").style.width,
        ];
    };
    page.hasStarted = () => page.calls.some(([command]) => command === "start_pipeline");
    page.canRetry = () =>
        [...page.document.querySelectorAll("[data-action=retry]:not([hidden])")].map((button) => button.dataset.step);
    return page;
}

test("What a record says of its run, and whether the page starts one", async () => {
    const done = ["completed", "Completed", "100%"];
    const waiting = ["waiting", "Waiting to start", "0%"];
    const cancelled = ["cancelled", "Cancelled", "0%"];
    const cases = [
        // record, [recognition, correction, burn], starts a run
        [{ status: 8, complete_step: 13 }, [done, waiting, waiting], true],
        [{ status: 21, complete_step: 15 }, [done, done, ["running", "Processing", "0%"]], false],
        [
            { status: 20, complete_step: 13, failed_step: "subtitle_correction" },
            [done, ["error", "Failed", "0%"], waiting],
            false,
        ],
        [
            { status: 20, complete_step: 13, failed_step: "subtitle_correction", error_message: "[ERR_NO_AUDIO] a.mp4" },
            [done, ["error", "Failed: The video has no sound, so there is no speech to recognize.", "0%"], waiting],
            false,
        ],
        [
            { status: 20, complete_step: 13, failed_step: "subtitle_burn", skipped_steps: { subtitle_correction: "Original" } },
            [done, ["skipped", "Original", "100%"], ["error", "Failed", "0%"]],
            false,
        ],
        [{ status: 19, complete_step: 13 }, [done, cancelled, cancelled], false],
        [{ status: 17, complete_step: 16 }, [done, done, done], false],
    ];
    for (const [record, steps, starts] of cases) {
        const page = await openRun(record);
        const shown = ["subtitle_recognition", "subtitle_correction", "subtitle_burn"].map(page.step);
        assert.deepEqual(shown, steps, JSON.stringify(record));
        assert.equal(page.hasStarted(), starts, JSON.stringify(record));
        const stopped = record.status === 19 ? "subtitle_correction" : record.failed_step;
        assert.deepEqual(page.canRetry(), stopped ? [stopped] : []);
    }
    assert.equal((await openRun({}, { query: "?fromRetry=1" })).hasStarted(), false);
});

test("A retried step that begins before the page listens shows as running", async () => {
    const states = [1, 23]; // the second once the page listens
    const get_project = () => ({ id: "p1", project_type: 3, complete_step: 13, status: states.shift() ?? 23 });
    const page = await openRun({}, { query: "?fromRetry=1", answers: { get_project } });
    assert.equal(page.step("subtitle_correction")[0], "running");
});

test("Another language reaches the whole page of a run", async () => {
    const page = await openRun({ status: 7, complete_step: 11 });
    await page.run("I18N").setLang("zh");
    page.send("status_updated", {
        ui_key: "subtitle_recognition",
        status: "running",
        message_id: "pipeline.engine.progress",
        params: ["Recognizing emotion 3/10...", "20"], // as an engine says it
    });
    await page.settle();
    assert.match(page.step("subtitle_recognition")[1], /3\/10/);
    assert.doesNotMatch(page.text(".pipeline-page__run") + page.text(".work-bar"), /[a-z]{3}/);
});

test("Live progress never goes back, and other projects' events change nothing", async () => {
    const page = await openRun({});
    page.send("status_updated", {
        ui_key: "subtitle_recognition",
        status: "running",
        message_id: "pipeline.subtitle_recognition.running",
        params: [],
    });
    for (const percent of [40, 35, 60]) {
        page.send("step_progress", { ui_key: "subtitle_recognition", percent });
        page.send("step_progress", { ui_key: "overall_progress", percent: percent / 2 });
    }
    page.send("flow_error", { project_id: "p2", error_message: "x", error_code: null });
    await page.settle(250);
    assert.deepEqual(page.step("subtitle_recognition"), ["running", "Recognizing speech...", "60%"]);
    assert.equal(page.text("#overallText"), "30%");
    assert.equal(page.document.querySelector(".modal"), null);

    page.send("status_updated", {
        ui_key: "subtitle_correction",
        status: "skipped",
        message_id: "pipeline.subtitle_correction.failed_fallback",
        params: [],
    });
    page.send("flow_finished");
    assert.equal(page.step("subtitle_burn")[0], "completed");
    assert.equal(page.step("subtitle_correction")[0], "skipped");
    await page.settle();
});

test("A model's download shows on the step that waits for it", async () => {
    const page = await openRun({ status: 7, complete_step: 11 });
    const MB = 1024 * 1024;
    const download = async (more) => {
        page.emit("model-progress", { model: "m", modelReceived: 0, modelTotal: 466 * MB, ...more });
        await page.settle(220);
        return page.step("subtitle_recognition");
    };
    assert.equal((await download({ state: "start", modelTotal: 0 }))[1], "Preparing to download the model...");
    assert.equal((await download({ state: "file_start", fileCount: 1 }))[1], "Downloading model for first use (466.0 MB)");
    const [, text, width] = await download({ state: "progress", fileCount: 2, fileIndex: 1, modelReceived: 233 * MB });
    assert.match(text, /^Downloading model... 233.0 MB of 466.0 MB \(50%\) · File 1 of 2 · Remaining 0:0\d$/);
    assert.equal(width, "50%");
    assert.deepEqual(await download({ state: "done" }), ["running", "Processing", "0%"]);
});

test("A run that is refused or fails says why, and a retry follows it again", async () => {
    let isBusy = true;
    const busy = () => {
        if (isBusy) throw "[ERR_PIPELINE_BUSY] Pipeline is already running";
    };
    const refused = await openRun({}, { answers: { start_pipeline: busy } });
    assert.match(refused.text(".modal"), /A task is already running/);
    refused.click("[data-action=start]"); // a second message so soon would be held back
    await refused.settle();
    assert.match(refused.text(".run-refusal:not([hidden])"), /A task is already running/);
    isBusy = false;
    refused.click("[data-action=start]");
    await refused.settle();
    assert.equal(refused.document.querySelector(".run-refusal").hidden, true);

    const page = await openRun({});
    page.send("status_updated", { ui_key: "subtitle_burn", status: "error", message_id: "pipeline.subtitle_burn.failed" });
    page.send("step_retry_available", { step_key: "subtitle_burn" });
    page.send("flow_error", { error_message: "[ERR_PIPELINE_FAILED] x", error_code: "ERR_PIPELINE_FAILED" });
    assert.match(page.text(".modal"), /Subtitle Burn/);
    assert.equal(page.document.querySelector("[data-action=cancel]").hidden, true);
    page.click("[data-action=retry]:not([hidden])");
    await page.settle();
    assert.deepEqual(page.calls.at(-1), ["retry_pipeline_step", { projectId: "p1", stepKey: "subtitle_burn" }]);
    assert.equal(page.step("subtitle_burn")[0], "waiting");
    assert.equal(page.document.querySelector("[data-action=cancel]").hidden, false);
});

test("After a run the page goes on by itself, unless the user has", async () => {
    const cases = [
        // type, query, event, where the user goes meanwhile, where the page is in the end
        [2, "", "flow_finished", [], "#/preview/p1"],
        [3, "", "flow_finished", [], "#/editor/p1"],
        [1, "?autoEditor=1", "flow_finished", [], "#/editor/p1"],
        [1, "", "flow_paused", [], "#/editor/p1"],
        [1, "", "flow_paused", ["/about"], "#/about"],
        [1, "", "flow_paused", ["/about", "/pipeline/p1"], "#/pipeline/p1"],
    ];
    await Promise.all(cases.map(async ([project_type, query, event, elsewhere, address]) => {
        const editor = { editor_load_srt: () => ({ success: true, entries: [] }), get_system_roles: () => ({}), list_system_fonts: () => [] };
        const page = await openRun({ project_type }, { query, answers: editor });
        page.send(event);
        for (const path of elsewhere) await page.open(path);
        await page.settle(1700);
        assert.equal(page.window.location.hash, address);
    }));
});

test("Five silent minutes let a run seem stuck, a computer that slept does not", async () => {
    const page = await openRun({ status: 21 });
    page.run("Date.now = () => 9e12"); // a night later
    const lookAgain = page.run("warnOfSilence"); // every ten seconds
    for (let look = 1; look <= 30; look++) lookAgain();
    assert.equal(page.text(".toast"), undefined);
    lookAgain();
    assert.match(page.text(".toast"), /seems to be stuck/);
});
