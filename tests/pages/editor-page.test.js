// What the editor's page shows of the lines and settings that it has.
const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

const PROJECT = { id: "p1", name: "Talk", project_type: 1, target_language: "en", voice_clone_mode: 0, target_role: "en|me", tts_model: "fast" };
const ANSWERS = {
    get_project: () => structuredClone(PROJECT),
    editor_init_edit: () => ({ settings: {} }),
    editor_load_srt: () => ({ entries: [] }),
    get_custom_voices: () => ({ custom_voices: { en: { me: 1 } } }),
    get_system_roles: () => ({}),
    list_system_fonts: () => [],
};

test("The editor gives way to a run, and fills itself when that ends", async () => {
    let isRunning = false;
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            ...ANSWERS,
            editor_init_edit: () => {
                if (isRunning) throw new Error("[ERR_PIPELINE_BUSY] The project is being processed");
                return { settings: {} };
            },
        },
    });
    const showsLines = () => Boolean(page.document.getElementById("editorRows"));
    assert(showsLines());
    isRunning = true;
    page.emit("pipeline-event", { project_id: "p2", event: "active_steps" });
    await page.untilDrawn();
    assert(showsLines());
    page.emit("pipeline-event", { project_id: "p1", event: "active_steps" });
    await page.untilDrawn();
    assert(!showsLines());
    assert.match(page.text("[role=status]"), /being processed/);
    isRunning = false;
    for (let wait = 0; wait < 100 && !showsLines(); wait++) await page.settle(50);
    assert(showsLines());
});

test("The kind of voice that was chosen shows while its voice is still to be chosen", async () => {
    const page = await openPages({ path: "/editor/p1", answers: ANSWERS });
    await page.settle();
    const field = (key) => page.document.querySelector(`[data-param-key=${key}]`);
    const choose = async (key, value) => {
        field(key).value = value;
        field(key).dispatchEvent(new page.window.Event("change", { bubbles: true }));
        await page.settle();
    };
    const shown = () => [field("__voice_mode__").value, field("__voice_role__").value, field("__voice_role__").closest(".params-row").hidden];
    assert.deepEqual(shown(), ["custom_role", "en|me", false]);
    await choose("__voice_mode__", "clone");
    assert.deepEqual(shown(), ["clone", "", true]);
    await choose("__voice_mode__", "custom_role");
    await choose("tts_model", "quality"); // draws the panel anew
    assert.deepEqual(shown(), ["custom_role", "", false]);
    await choose("__voice_role__", "en|me");
    const [, { settings }] = page.calls.filter(([command]) => command === "editor_update_settings").at(-1);
    assert.deepEqual(settings, { target_role: "en|me", custom_ref_audio_path: "" });
});

test("A new film that is refused has committed nothing", async () => {
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            ...ANSWERS,
            editor_has_edits: () => ({ has_srt_edit: true }),
            retry_pipeline_step: () => {
                throw new Error("[ERR_PIPELINE_BUSY] Pipeline is already running");
            },
        },
    });
    const before = page.calls.length;
    page.click("[data-action=generate]");
    await page.settle(100);
    assert.match(page.text(".modal"), /already running/);
    assert.equal(page.window.location.hash, "#/editor/p1");
    const asked = page.calls.slice(before).map(([command]) => command);
    assert(asked.includes("retry_pipeline_step"));
    assert(!asked.some((command) => command.startsWith("editor_apply")));
});

test("Speakers are counted as people, also after an undo", async () => {
    const line = (place, speaker) => ({ start: `00:00:0${place},000`, end: `00:00:0${place + 1},000`, text: `line ${place}`, speaker });
    const speakers = ["SPEAKER_00", "SPEAKER_01", "SPEAKER_00__FEMALE"];
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            ...ANSWERS,
            get_project: () => ({ ...PROJECT, enable_multi_speaker: true }),
            editor_load_srt: ({ srtType }) => ({ entries: srtType === "source" ? speakers.map((name, place) => line(place, name)) : [] }),
        },
    });
    await page.settle();
    const badges = () => [...page.document.querySelectorAll(".editor-row .speaker-badge")].map(({ textContent }) => textContent).join();
    const voices = () => page.document.querySelectorAll("#editorParamsPanel [data-params-speaker]").length;
    assert.deepEqual([badges(), voices()], ["S1,S2,S1", 2]);
    page.click(".editor-row [data-action=speaker]");
    page.click(".floating-menu [data-id=SPEAKER_02]");
    assert.deepEqual([badges(), voices()], ["S3,S2,S1", 3]);
    page.click("[data-action=undo]");
    assert.deepEqual([badges(), voices()], ["S1,S2,S1", 2]);
});
