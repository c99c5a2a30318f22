// What the pages ask for and repeat, against the program itself. COMMAND_LIST names what prints its tables.
const assert = require("node:assert/strict");
const { execFileSync } = require("node:child_process");
const fs = require("node:fs");
const path = require("node:path");
const { test } = require("node:test");
const { openPages, ROOT } = require("./pages.js");

const listing = process.env.COMMAND_LIST;
const skip = !listing && "COMMAND_LIST is not set";

const readTables = () => JSON.parse(execFileSync(listing, { encoding: "utf8" }));
const readCommands = () => new Map(readTables().commands.map((row) => [row.name, row.arguments]));

function checkCall(commands, where, name, keys) {
    const known = commands.get(name);
    assert.ok(known, `${where}: there is no command ${name}`);
    for (const key of keys) assert.ok(known.some((each) => each.key === key), `${where}: ${name} takes no ${key}`);
    for (const { key, optional } of known) assert.ok(optional || keys.includes(key), `${where}: ${name} needs ${key}`);
}

test("Every row of the call table fits its command", { skip }, async () => {
    const commands = readCommands();
    const page = await openPages();
    const anything = new Proxy({}, { get: () => "1" });
    for (const [method, route, command, makeArguments] of page.run("API_ROUTES")) {
        const names = [...route.matchAll(/:(\w+)/g)].map(([, name]) => [name, "1"]);
        const parts = { path: Object.fromEntries(names), query: anything, body: anything, options: {} };
        // Without a function the caller's own members go out; those the second test sees.
        const keys = makeArguments ? Object.keys(makeArguments(parts)) : (commands.get(command) ?? []).map(({ key }) => key);
        checkCall(commands, `${method} ${route}`, command, keys);
    }
});

test("Every call in the pages' own words fits its command", { skip }, () => {
    const commands = readCommands();
    const scripts = fs.readdirSync(path.join(ROOT, "js"), { recursive: true }).filter((name) => name.endsWith(".js"));
    for (const name of scripts) {
        const text = fs.readFileSync(path.join(ROOT, "js", name), "utf8");
        for (const [, command, members = ""] of text.matchAll(/\.invoke\(\s*"(\w+)"\s*(?:,\s*\{([^{}]*)\})?\s*\)/g)) {
            const keys = [...members.matchAll(/(?:^|,)\s*(\w+)/g)].map(([, key]) => key);
            checkCall(commands, name, command, keys);
        }
    }
});

test("The pages know each flow's steps, and when one runs and is done", { skip }, async () => {
    const page = await openPages();
    for (const [type, steps] of Object.entries(readTables().steps)) {
        const project = { project_type: Number(type) };
        for (const value of [undefined, true, false]) {
            for (const { setting } of steps) if (setting) project[setting] = value;
            const active = steps.filter((step) => !step.setting || (value ?? step.runs_when_missing));
            const known = [...page.run("computeActiveSteps")(project)];
            const facts = ({ key, running }) => `${key} ${running}`;
            assert.deepEqual(known.map(facts), active.map(facts));
        }
        const stages = page.run("getPipelineStages")(Number(type));
        for (const { key, mark } of steps) {
            const done = stages.filter((stage) => page.run("isStepDone")({ ...project, complete_step: mark }, stage));
            assert.equal(done.at(-1).key, key, `type ${type}, complete_step ${mark}`);
        }
    }
});

test("A setting that a form offers is known wherever it counts", { skip }, async () => {
    const known = readTables().settings;
    const page = await openPages({ path: "/about" });
    const check = (place, keys) => {
        for (const key of keys) assert.ok(known[place].includes(key), `${key} is missing in the list of the ${place}`);
    };

    page.run("shownProjectType = 2; showNewProjectForm()");
    await page.settle();
    check("queue", Object.keys(page.run("ProjectConfigForm.collectConfig()")));

    const voice = Object.keys(page.run('voiceSettings("clone", null)'));
    check("editor", [...voice, "custom_ref_audio_path"]);
    check("voice", [...voice, "tts_model", "custom_ref_audio_path"]);
    for (const type of [1, 2, 3, 4]) {
        const project = { project_type: type, tts_model: "fast", subtitle_lang: "bilingual" };
        page.document.getElementById("app").innerHTML = page.run("renderProjectParamsContent")(project, { editable: true });
        const keys = [...page.document.querySelectorAll("[data-param-key]")].map((field) => field.dataset.paramKey);
        check("editor", keys.filter((key) => !key.startsWith("__"))); // those are stored as the voice
    }
});

test("The pages offer the languages that can be spoken", { skip }, async () => {
    const { speech, own_voices: ownVoices } = readTables().languages;
    const page = await openPages();
    for (const [quality, languages] of Object.entries(speech)) {
        const offered = page.run("TTS_LANGUAGES")[quality] ?? []; // those without a list speak all
        assert.deepEqual([...offered].sort(), languages, quality);
    }
    assert.deepEqual(Object.keys(page.run("LANGUAGES")).sort(), ownVoices.sort());
});
