// What the editor's page shows of the lines and settings that it has.
const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

const PROJECT = { id: "p1", name: "Talk", project_type: 1, target_language: "en", voice_clone_mode: 0, target_role: "en|me", tts_model: "fast" };
const ANSWERS = {
    get_project: () => structuredClone(PROJECT),
    editor_init_edit: () => ({ settings: {} }),
    editor_load_srt: () => ({ success: true, entries: [] }),
    get_custom_voices: () => ({ custom_voices: { en: { me: 1 } } }),
    get_system_roles: () => ({}),
    bytedance_voices: () => ({ voices: [{ speaker_id: "max", display_name: "Max" }] }),
    download_system_role_audio: () => ({ local_path: "/anna.wav" }),
    list_system_fonts: () => [],
};

async function openEditor(settings) {
    const project = { ...PROJECT, ...settings };
    const page = await openPages({ path: "/editor/p1", answers: { ...ANSWERS, get_project: () => structuredClone(project) } });
    await page.settle();
    return page;
}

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
            editor_save_srt: () => {
                throw new Error("[ERR_PIPELINE_BUSY] The project is being processed");
            },
        },
    });
    const showsLines = () => Boolean(page.document.getElementById("editorRows"));
    assert(showsLines());
    isRunning = true;
    page.emit("pipeline-event", { project_id: "p2", event: "active_steps" });
    await page.untilDrawn();
    assert(showsLines());
    page.run('_editorState.document.change([{ source: { text: "typed a moment ago" }, target: null }])');
    page.emit("pipeline-event", { project_id: "p1", event: "active_steps" });
    await page.untilDrawn();
    assert(!showsLines());
    assert.match(page.text("#toast-container"), /Save failed: This video is being processed/);
    assert.match(page.text("[role=status]"), /being processed/);
    isRunning = false;
    for (let wait = 0; wait < 100 && !showsLines(); wait++) await page.settle(50);
    assert(showsLines());
});

test("Each column names its language, which shapes its characters", async () => {
    const entries = [{ index: 1, start: 0, end: 1000, text: "直" }];
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            ...ANSWERS,
            get_project: () => ({ ...PROJECT, original_lang: "ja", target_language: "zh-TW" }),
            editor_load_srt: () => ({ success: true, entries }),
        },
    });
    await page.untilDrawn();
    assert.deepEqual([...page.document.querySelectorAll(".editor-row textarea")].map((box) => box.lang), ["ja", "zh-TW"]);
});

test("Before a run has written lines, the editor's address opens that run", async () => {
    for (const [written, opened] of [[[], "#/pipeline/p1?autoEditor=1"], [["source"], "#/editor/p1"], [["target"], "#/editor/p1"]]) {
        const page = await openPages({
            path: "/editor/p1",
            answers: {
                ...ANSWERS,
                get_project: () => ({ ...PROJECT, status: 20, failed_step: "audio_extract", error_message: "[ERR_DISK_FULL]" }),
                editor_load_srt: ({ srtType }) => ({ success: written.includes(srtType), entries: [] }),
            },
        });
        await page.untilDrawn();
        assert.equal(page.window.location.hash, opened);
        if (written.length > 0) continue;
        assert.match(page.text("[data-step=audio_extract]"), /Failed: .*disk/i);
        assert(page.document.querySelector("[data-action=editor]").disabled);
    }
});

test("A remix speaks with the voice that was chosen before its language was known, and with no other", async () => {
    const remix = { project_type: 4, source_language: "auto", original_lang: "zh", enable_multi_speaker: true };
    const page = await openEditor({ ...remix, target_role: "en|me" });
    assert.equal(page.document.querySelector("[data-param-key=__voice_role__]").value, "en|me");

    const other = await openEditor({ ...remix, target_role: "en-anna" });
    assert.equal(other.run("_editorState.project.target_role"), "zh-anna");
    assert.equal(other.run("lacksVoice(_editorState)"), false);
    await other.run('_editorState.speakers = ["A"], onEditorVoiceModeChange("builtin")');
    assert.equal(other.run("lacksVoice(_editorState)"), true);
});

test("The kind of voice that was chosen shows while its voice is still to be chosen", async () => {
    const page = await openEditor();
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
    assert.deepEqual(shown(), ["custom_role", "en|me", false]);
});

test("The volume and a speaker's voice are stored as they are chosen", async () => {
    const page = await openEditor({ enable_multi_speaker: true, speaker_voice_map: { A: { role: "" }, B: { role: "" } } });
    const [volume] = page.document.querySelectorAll("[data-param-key=volume_adjustment]");
    const [speaker] = page.document.querySelectorAll("[data-speaker]");
    const send = (field, type) => field.dispatchEvent(new page.window.Event(type, { bubbles: true }));
    volume.value = "20";
    send(volume, "input");
    assert.equal(volume.nextElementSibling.textContent, "+20%");
    send(volume, "change");
    assert(speaker.nextElementSibling.disabled);
    speaker.value = "en|me";
    send(speaker, "change");
    assert(!speaker.nextElementSibling.disabled);
    await page.settle();
    const stored = page.run("_editorState.project");
    assert.deepEqual([stored.volume_adjustment, stored.speaker_voice_map.A.role], [20, "en|me"]);
});

test("Subtitles that are switched on have the background that the panel shows", async () => {
    for (const [style, expected] of [[null, "none"], [{ bg_color: "white" }, "white"], [{ back_color: "&H40000000" }, undefined]]) {
        const page = await openEditor({ subtitle_lang: "none", subtitle_style: style });
        await page.run('onEditorParamChange("subtitle_lang", "target")');
        assert.equal(page.run("_editorState.project.subtitle_style?.bg_color"), expected);
    }
});

test("The voice that was chosen last speaks, for all speakers or for none", async () => {
    const stored = (page) => {
        const { voice_clone_mode: isClone, target_role: role, bytedance_speaker: cloud } = page.run("_editorState.project");
        return [isClone, role, cloud];
    };
    for (const [mode, role, expected] of [
        ["clone", null, [1, null, null]],
        ["builtin", "en-anna", [0, "en-anna", null]],
        ["custom_role", "en|me", [0, "en|me", null]],
        ["builtin", "@bytedance/max", [0, null, "max"]],
    ]) {
        const page = await openEditor({ target_role: null, bytedance_speaker: "grace", tts_model: "professional" });
        await page.run(role ? `onEditorVoiceRoleChange("${mode}", "${role}")` : `onEditorVoiceModeChange("${mode}")`);
        assert.deepEqual(stored(page), expected);
        await page.run('onEditorParamChange("tts_model", "fast")');
        assert.equal(page.run("_editorState.project.tts_model"), expected[2] ? "professional" : "fast");
    }

    const page = await openEditor({
        enable_multi_speaker: true, voice_clone_mode: 1, target_role: null, tts_model: "professional",
        speaker_voice_map: { A: { role: "en-ben", auto: true }, B: { role: "__clone__" } },
    });
    const shown = () => [...page.document.querySelectorAll("[data-speaker]")].map(({ value }) => value);
    const choose = async (code, answer) => {
        const choosing = page.run(code);
        await page.settle();
        page.click(`.modal-overlay:not(.modal-overlay--leaving) ${answer}`);
        await choosing;
        return [...stored(page), ...shown()];
    };
    const [yes, no] = ["[data-action=confirm]", "[data-modal-close]"];
    assert.deepEqual(shown(), ["", "__clone__"]); // what a run chose does not speak in a cloned film
    const takeCloudVoice = 'onEditorVoiceRoleChange("builtin", "@bytedance/max")';
    assert.deepEqual(await choose(takeCloudVoice, no), [1, null, undefined, "", "__clone__"]);
    assert.deepEqual(await choose(takeCloudVoice, yes), [0, null, "max", "max", "max"]);
    await page.run('setSpeakerVoice("A", "")');
    assert.deepEqual(await choose('onEditorVoiceModeChange("clone")', no), [1, null, null, "", "max"]);
    assert.deepEqual(await choose('onEditorVoiceModeChange("clone")', yes), [1, null, null, "", ""]);
});

test("Settings that are changed quickly show as they are stored", async () => {
    let refusal = null;
    const page = await openPages({ path: "/editor/p1", answers: {
        ...ANSWERS,
        get_project: () => ({ ...structuredClone(PROJECT), subtitle_enabled: true, subtitle_lang: "target" }),
        editor_update_settings: async () => {
            await page.settle(30);
            if (refusal) throw refusal;
        },
    } });
    await page.settle();
    const field = (key) => page.document.querySelector(`[data-param-key="${key}"]`);
    const choose = (key, value) => {
        field(key).value = value;
        assert.equal(field(key).value, value);
        field(key).dispatchEvent(new page.window.Event("change", { bubbles: true }));
    };
    choose("subtitle_lang", "bilingual"); // has other fields, so all are drawn anew
    await page.settle(10);
    choose("subtitle_style.font_size", "large");
    await page.settle(28);
    assert.equal(field("subtitle_style.font_size").value, "large");
    await page.settle(60);
    refusal = "[ERR_DISK_FULL] x";
    choose("subtitle_style.font_size", "small");
    await page.settle(60);
    assert.equal(field("subtitle_style.font_size").value, "large");
});

test("Speech qualities that the language lacks cannot be chosen", async () => {
    const page = await openEditor({ target_language: "hu" });
    const options = [...page.document.querySelector("[data-param-key=tts_model]").options];
    assert.deepEqual(options.filter(({ disabled }) => disabled).map(({ value }) => value), ["quality", "professional"]);
});

test("Speakers who need another voice are named as the table names them", async () => {
    const voices = { SPEAKER_00: { role: "en-anna" }, SPEAKER_02: { role: "max" } };
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            ...ANSWERS,
            get_project: () => ({ ...PROJECT, enable_multi_speaker: true, tts_model: "professional", speaker_voice_map: voices }),
            check_clone_references: () => ["SPEAKER_02"],
        },
    });
    await page.settle();
    await page.run("generateVideo()");
    assert.match(page.text(".modal"), /no usable voice reference: S2\./);
    page.click("[data-modal-close]");
    assert.match(page.run("cloudVoiceRefusal(_editorState.project)"), /Professional TTS: S2\./);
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
            editor_load_srt: ({ srtType }) => ({ success: true, entries: srtType === "source" ? speakers.map((name, place) => line(place, name)) : [] }),
        },
    });
    await page.settle();
    const badges = () => [...page.document.querySelectorAll(".editor-row .speaker-badge")].map(({ textContent }) => textContent).join();
    const voices = () => page.document.querySelectorAll("#editorParamsPanel [data-speaker]").length;
    assert.deepEqual([badges(), voices()], ["S1,S2,S1", 2]);
    page.click(".editor-row [data-action=speaker]");
    page.click(".floating-menu [data-id=SPEAKER_02]");
    assert.deepEqual([badges(), voices()], ["S3,S2,S1", 3]);
    page.click("[data-action=undo]");
    assert.deepEqual([badges(), voices()], ["S1,S2,S1", 2]);
});
