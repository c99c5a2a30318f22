// What a run of the program needs beside its window: small models, films, and a stand-in of the maker's service.
import { execFileSync, spawn } from "node:child_process";
import { mkdirSync } from "node:fs";

import { SOURCE, makeHome } from "./lumastra.mjs";

export const run = (program, ...args) => execFileSync(program, args, { maxBuffer: 1 << 24 });

// A home folder with all models that a dub in English or German needs, and "talk.mp4", in which somebody speaks.
export function makeHomeForDubs() {
    const home = makeHome();
    const models = `${home}/lumastra/models`;
    mkdirSync(`${models}/whisper-ggml-base`, { recursive: true });
    const make = (script, ...args) => run("/usr/bin/python3", `${SOURCE}/tests/${script}`, ...args);
    make("speech/make_whisper_model.py", `${models}/whisper-ggml-base/ggml-base.bin`, "en", " We choose to go to the moon", "3");
    make("separation/make_separation_models.py", models);
    make("voices/make_moss_model.py", models);
    run("espeak-ng", "-w", `${home}/talk.wav`, "We choose to go to the moon. We choose to go to the moon in this decade.");
    run("ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=640x360", "-i", `${home}/talk.wav`, "-shortest",
        `${home}/talk.mp4`);
    return home;
}

// Gives its address and `control`, which makes it slow, wrong or silent.
export async function startService(t) {
    const program = spawn(`${SOURCE}/build/tests/service/service_program`, { stdio: ["ignore", "pipe", "inherit"] });
    t.after(() => program.kill());
    const address = await new Promise((done) => program.stdout.once("data", (data) => done(String(data).trim())));
    const control = (order) => fetch(`${address}/control`, { method: "POST", body: JSON.stringify(order) });
    return { address, control };
}
