// A translated film is put right in the editor, by clicks, and made anew: it says and shows what the user left there.
import assert from "node:assert/strict";
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import test from "node:test";

import { makeHomeForDubs, run } from "./films.mjs";
import { SOURCE, openLumastra } from "./lumastra.mjs";

const row = (place, rest) => `.editor-row[data-place="${place}"] ${rest}`;
const time = (second) => `00:00:${String(second).padStart(2, "0")},000`;

// Lines of 4 s, each in turn by a low voice and a high one.
function writeLines(file, texts) {
    const cues = texts.map((text, i) => `${i + 1}\n${time(i * 4)} --> ${time(i * 4 + 4)}\n${text}\n`);
    writeFileSync(file, cues.join("\n"));
}

function pitch(film, from) {
    const raw = run("ffmpeg", "-v", "error", "-ss", from, "-t", 0.3, "-i", film, "-ac", 1, "-ar", 16000, "-f", "s16le", "-");
    const samples = new Int16Array(raw.buffer.slice(raw.byteOffset, raw.byteOffset + raw.length));
    return samples.reduce((rises, sample, i) => rises + (i > 0 && samples[i - 1] < 0 && sample >= 0), 0) / 0.3;
}

test("A film says what was made of its lines", async (t) => {
    const home = makeHomeForDubs();
    mkdirSync(`${home}/lumastra/models/silero-vad`, { recursive: true });
    cpSync(`${SOURCE}/third_party/vad-web/dist/silero_vad_v5.onnx`, `${home}/lumastra/models/silero-vad/silero_vad.onnx`);
    const voices = [200, 400, 200, 400].flatMap((hertz) => ["-f", "lavfi", "-i", `sine=${hertz}:d=4`]);
    run("ffmpeg", "-v", "error", ...voices, "-filter_complex", "concat=n=4:v=0:a=1,volume=3", `${home}/vocals.wav`);
    run("ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=black:s=640x360:r=5:d=16", "-i", `${home}/vocals.wav`,
        `${home}/film.mp4`);

    const app = await openLumastra(t, { home });
    const { id } = await app.invoke("create_project", {
        data: { name: "Film", project_type: 1, source_file: `${home}/film.mp4`, original_lang: "en", target_language: "de",
                enable_multi_speaker: true, voice_clone_mode: 1, tts_model: "fast" },
    });
    await app.invoke("update_project_fields", { projectId: id, fields: { complete_step: 11 } });
    const { project_dir: folder } = await app.invoke("get_project", { projectId: id });
    for (const each of ["srt", "voice"]) mkdirSync(`${folder}/${each}`, { recursive: true });
    for (const each of ["vocals", "original"]) cpSync(`${home}/vocals.wav`, `${folder}/voice/${each}.wav`);
    run("ffmpeg", "-v", "error", "-f", "lavfi", "-i", "anullsrc", "-t", 16, `${folder}/voice/background.wav`);
    writeLines(`${folder}/srt/original.srt`, ["Good day", "Good day to you", "How are you", "Fine"]);
    writeLines(`${folder}/srt/target.srt`, ["Guten Tag", "Ihnen auch", "Wie geht es", "Gut"]);
    const speakers = ["SPEAKER_00", "SPEAKER_01", "SPEAKER_00", "SPEAKER_01"];
    writeFileSync(`${folder}/srt/speakers.json`, JSON.stringify({
        turns: speakers.map((speaker, i) => ({ start: i * 4, end: i * 4 + 4, speaker })),
        segment_speakers: Object.fromEntries(speakers.map((speaker, i) => [i + 1, speaker])),
    }));

    await app.run("location.hash = `#/editor/${arguments[0]}`", id);
    await app.type(row(0, "[data-column=target]"), "Hallo");
    for (const column of ["source", "target"]) { // the film's own sound, and the new word spoken at once
        await app.click(row(0, `[data-action=play][data-column=${column}]`));
        await app.waitUntil(`const sound = _editorState.sounds.${column};
            return !sound || sound.audio?.currentTime > 0;`); // none: a short one has ended
    }
    assert(existsSync(`${folder}/voice/clips/clip_0001.wav`));
    await app.click(row(2, "[data-action=mergeLine]")); // 2 and 3 become one, by the high voice
    await app.waitForText("Lines merged", "#toast-container");
    await app.click(row(2, "[data-action=speaker]")); // and the last line goes to the low one
    await app.click("[data-action=choose][data-id=SPEAKER_00]");
    await app.click("[data-action=generate]");
    await app.waitForText("Pipeline completed", "#toast-container");

    const film = `${folder}/video/target.mp4`;
    const texts = readFileSync(`${folder}/srt/target.srt`, "utf8").split("\n\n").map((cue) => cue.split("\n")[2]);
    assert.deepEqual(texts.slice(0, 3).map((text) => text.trim()), ["Hallo", "Ihnen auch Wie geht es", "Gut"]);
    for (const [from, expected] of [[0.2, 200], [4.2, 400], [12.1, 200]]) {
        const heard = pitch(film, from);
        assert(Math.abs(heard / expected - 1) < 0.2, `${heard} Hz at ${from} s`);
    }
});
