// What the editor's page shows of the lines and settings that it has.
const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("The kind of voice that was chosen shows while its voice is still to be chosen", async () => {
    const project = { id: "p1", name: "Talk", project_type: 1, target_language: "en", voice_clone_mode: 0, target_role: "en|me", tts_model: "fast" };
    const page = await openPages({
        path: "/editor/p1",
        answers: {
            get_project: () => structuredClone(project),
            editor_init_edit: () => ({ settings: {} }),
            editor_load_srt: () => ({ entries: [] }),
            get_custom_voices: () => ({ custom_voices: { en: { me: 1 } } }),
            get_system_roles: () => ({}),
            list_system_fonts: () => [],
        },
    });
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
