// The subtitle editor as a user works in it, with the files that a run has left.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import test from "node:test";

import { makeHome, openLumastra } from "./lumastra.mjs";

const LINES = 40; // two blocks of the table, the second of which no click has drawn
const line = (place) => `.editor-row[data-place="${place}"]`;
const box = (place, column) => `${line(place)} textarea[data-column=${column}]`;

// A film whose subtitles count through their seconds. The sixth translation holds the words of two lines.
async function makeTranslatedProject(app) {
    const film = `${app.home}/film.mp4`;
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=d=2:s=320x180", film]);
    const { id } = await app.invoke("create_project", { data: {
        name: "Film", project_type: 1, source_file: film, source_language: "en", target_language: "de",
    } });
    await app.invoke("update_project_fields", { projectId: id, fields: { status: 14, enable_multi_speaker: true } });
    const { project_dir: folder } = await app.invoke("get_project", { projectId: id });
    const stamp = (second) => `00:00:${String(second).padStart(2, "0")},000`;
    const numbers = Array.from({ length: LINES - 1 }, (_, place) => place);
    const srt = (cues) => cues.map(([from, to, text], place) => `${place + 1}\n${stamp(from)} --> ${stamp(to)}\n${text}\n`).join("\n");
    mkdirSync(`${folder}/srt`, { recursive: true });
    writeFileSync(`${folder}/srt/original.srt`, srt(numbers.map((number) => [number, number + 1, `line ${number}`])));
    writeFileSync(`${folder}/srt/target.srt`, srt(numbers.flatMap((number) => {
        if (number === 6) return [];
        return [[number, number + (number === 5 ? 2 : 1), `Zeile ${number}`]];
    })));
    const speakers = Object.fromEntries(numbers.map((number) => [number + 1, `SPEAKER_0${number % 2}`]));
    writeFileSync(`${folder}/srt/speakers.json`, JSON.stringify({ turns: [], segment_speakers: speakers }));
    return { id, folder };
}

// The texts of a file, or "" while there is none.
function texts(file) {
    try {
        return readFileSync(file, "utf8").split("\n\n").map((cue) => cue.split("\n").slice(2).join(" ").trim());
    } catch {
        return [];
    }
}

async function eventually(isTrue, complaint) {
    for (let attempt = 0; !isTrue(); attempt++) {
        assert.ok(attempt < 200, complaint());
        await new Promise((resolve) => setTimeout(resolve, 50));
    }
}

test("What was edited is on disk at every moment, and a discard takes it all back", async (t) => {
    const home = makeHome();
    let app = await openLumastra(t, { home });
    const { id, folder } = await makeTranslatedProject(app);
    const source = () => texts(`${folder}/srt/original.srt`);
    const target = () => texts(`${folder}/srt/target_edit.srt`);
    const speakers = () => JSON.parse(readFileSync(`${folder}/srt/speakers.json`)).segment_speakers;
    const shows = (file, place, text) => eventually(() => file()[place] === text, () => `${file()[place]} is not ${text}`);
    const before = source();
    await app.run("router.navigate(arguments[0])", `/editor/${id}`);

    await app.click(`${line(2)} [data-action=mergeLine]`);
    await shows(source, 1, "line 1 line 2");
    await shows(target, 1, "Zeile 1 Zeile 2");
    assert.deepEqual([speakers()[2], speakers()[3]], ["SPEAKER_01", "SPEAKER_01"]); // all later ones moved along

    // By keys alone: the gap behind the first character has the focus.
    await app.run("document.querySelector(arguments[0]).focus()", `${line(3)} [data-action=splitLine]`);
    await app.press("Enter");
    await app.waitFor(".split-picker button:focus");
    await app.press("Enter");
    await shows(source, 3, "l");
    await shows(target, 4, "4");
    await app.click("[data-action=undo]");
    await shows(source, 3, "line 4");

    await app.click(`${line(0)} [data-action=speaker]`);
    await app.click('.floating-menu [data-id="SPEAKER_02"]');
    await eventually(() => speakers()[1] === "SPEAKER_02", () => "The speaker is not stored");

    // Its words stand in the translation above; typing here gives it one of its own. Then the power fails.
    await app.type(box(5, "target"), "Eigene Zeile");
    await shows(target, 5, "Eigene Zeile");
    app.kill();
    await app.close();

    app = await openLumastra(t, { home });
    await app.run("router.navigate(arguments[0])", `/editor/${id}`);
    await app.waitFor(box(5, "target"));
    assert.equal(await app.run("return document.querySelector(arguments[0]).value", box(5, "target")), "Eigene Zeile");

    await app.click(".work-bar [data-action=back]");
    await app.waitFor(".modal [data-modal-close]:focus");
    await app.press("Enter");
    await app.waitUntil('return !document.querySelector(".modal-overlay")');
    assert.equal(await app.run("return location.hash"), `#/editor/${id}`);
    await app.click(".work-bar [data-action=back]");
    await app.click(".modal [data-action=confirm]");
    await app.waitFor("#new-project, .project-card, .page-title");
    assert.deepEqual(source(), before);
    assert.deepEqual(target(), []);
    assert.equal(speakers()[1], "SPEAKER_00");
});

test("The window stays open while it holds words that cannot be saved", async (t) => {
    const app = await openLumastra(t);
    const { id, folder } = await makeTranslatedProject(app);
    await app.run("router.navigate(arguments[0])", `/editor/${id}`);
    await app.waitFor(box(1, "target"));
    renameSync(`${folder}/srt`, `${folder}/away`);
    writeFileSync(`${folder}/srt`, "a file in its place");
    await app.type(box(1, "target"), "Mühe");
    app.closeWindow();
    await app.waitForText("You have unsaved changes. Discard them and leave?");
    await app.waitFor(".modal [data-autofocus]:focus");
    await app.press("Enter");
    await app.waitUntil('return !document.querySelector(".modal [data-autofocus]")');

    rmSync(`${folder}/srt`);
    renameSync(`${folder}/away`, `${folder}/srt`);
    app.closeWindow();
    await app.waitForEnd();
    assert.equal(texts(`${folder}/srt/target_edit.srt`)[1], "Mühe");
});
