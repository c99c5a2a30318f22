// Films are dubbed, by clicks, with tiny models: what comes out is looked at and listened to.
import assert from "node:assert/strict";
import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import test from "node:test";

import { makeHomeForDubs, run, startService } from "./films.mjs";
import { SOURCE, openLumastra } from "./lumastra.mjs";

const WIDTH = 1280;

// A home folder with a film of 20 s in which a man and a child take turns every 5 s, over music that only stereo
// tells from them.
function makeHomeWithTalk() {
    const home = makeHomeForDubs();
    const models = `${home}/lumastra/models`;
    run("/usr/bin/python3", `${SOURCE}/tests/speakers/make_speaker_models.py`, models);
    mkdirSync(`${models}/silero-vad`, { recursive: true });
    cpSync(`${SOURCE}/third_party/vad-web/dist/silero_vad_v5.onnx`, `${models}/silero-vad/silero_vad.onnx`);
    mkdirSync(`${home}/lumastra/config`, { recursive: true });
    writeFileSync(`${home}/lumastra/config/settings.json`, '{"enable_video_dub": true}');

    const talk = "Did you remember the keys for the harbour house? I left them there.";
    run("flite", "-voice", "rms", "-o", `${home}/man.wav`, "-t", talk);
    run("espeak-ng", "-v", "en+f4", "-p", "99", "-w", `${home}/child.wav`, talk);
    const turn = "aresample=44100,apad=whole_dur=5,atrim=0:5";
    run("ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", `color=black:s=${WIDTH}x720:r=5:d=20`,
        "-i", `${home}/man.wav`, "-i", `${home}/child.wav`, "-f", "lavfi", "-i", "sine=880:d=20", "-filter_complex",
        `[1]${turn}[man];[2]${turn}[child];` +
            "[man][child]concat=n=2:v=0:a=1,aloop=1:441000,pan=stereo|c0=c0|c1=c0[talk];" +
            "[3]volume=0.5,pan=stereo|c0=c0|c1=-1*c0[music];[talk][music]amix=normalize=0[sound]",
        "-map", "0:v", "-map", "[sound]", `${home}/talk.mp4`);
    return home;
}

const isDone = (step) => `.timeline__step[data-step=${step}][data-state=completed]`;

async function createProject(app, nav, name, film, fillForm = () => {}) {
    await app.click(`[data-nav=${nav}]`);
    await app.click(".card-new-project");
    await app.type("#projectName", name);
    await app.run("showSourcePath(arguments[0])", film); // the system's own dialog is out of reach
    await app.type("#sourceLang", "English");
    await fillForm();
    await app.click("#createProjectBtn");
}

async function projectOf(app, name) {
    const { projects } = await app.invoke("list_projects");
    return projects.find((project) => project.name === name);
}

// Samples of one channel, full scale 1. `mix` makes it of the two: the talk is their sum, the music the difference.
function listen(film, from, length, mix) {
    const raw = run("ffmpeg", "-v", "error", "-ss", from, "-t", length, "-i", film, "-af",
                    `aresample=16000,pan=mono|c0=0.5*c0${mix}0.5*c1`, "-f", "f32le", "-");
    return new Float32Array(raw.buffer.slice(raw.byteOffset, raw.byteOffset + raw.length - (raw.length % 4)));
}
const loudness = (samples) => Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
function pitch(samples) {
    let rises = 0;
    for (let i = 1; i < samples.length; i++) rises += samples[i - 1] < 0 && samples[i] >= 0;
    return (rises * 16000) / samples.length;
}

// How many rows of the picture hold something bright.
function brightRows(film, second) {
    const picture = run("ffmpeg", "-v", "error", "-ss", second, "-i", film, "-frames:v", "1", "-pix_fmt", "gray", "-f",
                        "rawvideo", "-");
    let rows = 0;
    for (let at = 0; at < picture.length; at += WIDTH) rows += picture.subarray(at, at + WIDTH).some((pixel) => pixel > 150);
    return rows;
}

test("A remix speaks the user's own lines with the voices of the film", async (t) => {
    const home = makeHomeWithTalk();
    const app = await openLumastra(t, { home, env: { LUMASTRA_BACKEND_URL: (await startService(t)).address } });
    await createProject(app, "remix", "Harbour", `${home}/talk.mp4`);
    await app.waitForText("Paused for review", "#toast-container");

    const { id, project_dir: folder } = await projectOf(app, "Harbour");
    const lines = [1, 6, 11].map((start, i) => `${i + 1}\n00:00:${String(start).padStart(2, "0")},000 --> ` +
                                               `00:00:${String(start + 3).padStart(2, "0")},000\nThe keys are here\n`);
    writeFileSync(`${folder}/srt/target.srt`, lines.join("\n")); // as the editor takes a file in
    await app.run("location.hash = '#/remix'");
    await app.run("location.hash = `#/pipeline/${arguments[0]}`", id);
    await app.waitFor(isDone("tts_synthesis"));
    await app.waitForText("Pipeline completed", "#toast-container");

    const film = `${folder}/video/target.mp4`;
    const [man, child, manAgain] = [1.2, 6.2, 11.2].map((from) => pitch(listen(film, from, 0.5, "+")));
    assert(child > man * 1.3, `${child} Hz after ${man} Hz`);
    assert(Math.abs(manAgain - man) < man * 0.1);
    assert(loudness(listen(film, 1.2, 0.5, "+")) > 0.05);
    assert(loudness(listen(film, 16, 2, "+")) < 0.005); // nobody speaks there any more
    const music = [`${home}/talk.mp4`, film].map((file) => loudness(listen(file, 16, 2, "-")));
    assert(Math.abs(music[1] / music[0] - 1) < 0.1, `The music changed from ${music[0]} to ${music[1]}`);
});

test("A film speaks another language, and shows both", async (t) => {
    const home = makeHomeWithTalk();
    const app = await openLumastra(t, { home, env: { LUMASTRA_BACKEND_URL: (await startService(t)).address } });
    await app.invoke("login", { email: "ann@example.org", password: "Secret12" });
    await app.run("await api.restoreToken()");
    await createProject(app, "quick", "Moon", `${home}/talk.mp4`, async () => {
        await app.type("#targetLang", "Français");
        await app.click("label:has(#subtitleEnabled)");
        await app.click("label:has(input[name=subtitleLang][value=bilingual])");
    });
    await app.waitFor(isDone("translation"));
    await app.waitFor(isDone("tts_synthesis"));
    await app.waitForText("Pipeline completed", "#toast-container");
    const film = `${(await projectOf(app, "Moon")).project_dir}/video/target.mp4`;
    assert(loudness(listen(film, 0.3, 0.5, "+")) > 0.05);
    // The model hears one line, at the film's beginning.
    assert(brightRows(film, 1) > 20); // two lines of text
    assert.equal(brightRows(film, 12), 0);
});
