// What users keep: made by clicks, found again after a restart, and removed.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, readdirSync, writeFileSync } from "node:fs";
import { test } from "node:test";

import { makeHome, openLumastra } from "./lumastra.mjs";

test("A glossary of 1000 terms: imported, edited, exported and imported again", async (t) => {
    const app = await openLumastra(t);
    const newGlossary = async (name, file) => {
        await app.click("[data-action=create]");
        await app.type("#glossaryName", `${name}\n`);
        await app.waitForText(name, "#aidList .selected");
        await app.attachFile("#glossaryFile", file);
    };
    const entries = async (name) => (await app.invoke("list_glossaries")).find((each) => each.name === name).entries;
    const terms = Array.from({ length: 999 }, (_, number) => `"term ""${number}"", long";译文, ${number}`);
    writeFileSync(`${app.home}/terms.csv`, `\uFEFFSource;Target;case_sensitive;whole_word\r\nAPI;接口;true;false\r\n${terms.join("\r\n")}`);

    await app.click("[data-nav=advanced-translation]");
    await newGlossary("Film", `${app.home}/terms.csv`);
    await app.waitForText("1000 terms", "#aidList");
    await app.type("[data-place='0'] input", "interface");
    await app.click("[data-action=exportTerms]");
    await app.answerFileDialog("Export CSV", `${app.home}/exported.csv`);
    await app.waitForText("CSV exported");
    await newGlossary("Copy", `${app.home}/exported.csv`);
    await app.waitForText("1000 terms", "#aidList .selected");

    const kept = await entries("Film");
    assert.deepEqual(kept.slice(0, 2), [
        { source: "interface", target: "接口", case_sensitive: true, whole_word: false },
        { source: 'term "0", long', target: "译文, 0", case_sensitive: false, whole_word: true },
    ]);
    await app.waitUntil("return !shownAid().timer");
    assert.deepEqual(await entries("Copy"), kept);
});

test("A preset and a voice outlive the program and can be removed", async (t) => {
    const home = makeHome();
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "sine=d=3", `${home}/me.mp3`]);
    let app = await openLumastra(t, { home });
    await app.click("[data-nav=advanced-translation]");
    await app.click("[data-tab=custom-instructions]");
    await app.click("[data-action=create]");
    await app.type("#newPresetName", "Formal");
    await app.type("#newPresetText", "Use Sie.");
    await app.click(".modal [data-action=create]");
    await app.waitForText("Formal", "#aidList");
    await app.type("#presetTextField", "Use Sie, never du."); // saved because the page is left
    await app.click("[data-nav=custom-voice]");
    await app.click("a[href='#/custom-voice/new']");
    await app.click("#newVoiceForm [type=submit]");
    await app.waitForText("Please enter a role name");
    await app.type("#voiceName", "My Voice");
    await app.click("[data-action=browse]");
    await app.answerFileDialog("Open", `${home}/me.mp3`);
    await app.click("#newVoiceForm [type=submit]");
    await app.waitForText("Voice role created");
    await app.quit();

    app = await openLumastra(t, { home });
    await app.click("[data-nav=custom-voice]");
    await app.click("#customVoices summary svg");
    await app.waitForText("my_voice", "#customVoices");
    await app.click("[data-action=previewCustom]");
    await app.waitUntil("return voicePreview.audio?.currentTime > 0");
    await app.click("#customVoices [data-action=toggle]");
    await app.waitForText("Disabled", "#customVoices .voice-row");
    await app.click("#customVoices [data-action=delete]");
    await app.click(".modal .btn-danger");
    await app.waitForText("No Custom Roles");
    await app.click("[data-nav=advanced-translation]");
    await app.click("[data-tab=custom-instructions]");
    await app.waitUntil("return document.getElementById('presetTextField')?.value === 'Use Sie, never du.'");
    await app.click("#aidEditor [data-action=delete]");
    await app.click(".modal .btn-danger");
    await app.waitForText("Select a custom instruction");
    assert.deepEqual(await app.invoke("list_custom_instructions"), []);
    await app.close();
});

test("Feedback with a log and a picture, and without the secrets of the log", async (t) => {
    const home = makeHome();
    const logs = `${home}/lumastra/logs`;
    mkdirSync(logs, { recursive: true });
    const secrets = ["hunter2", "eyJabc.def", "sid=9f8e", "k-777"];
    writeFileSync(
        `${logs}/old.log`,
        `password: hunter2 password=hunter2\nAuthorization: Bearer eyJabc.def\nCookie: a=1; sid=9f8e\n{"api_key":"k-777"}\nkept\n`,
    );
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc2=s=64x48:d=1", "-frames:v", "1", `${home}/screen.png`]);
    const app = await openLumastra(t, { home });
    await app.click(".feedback-button");
    await app.waitForText("lumastra.log.", "[data-part=attachments]"); // today's comes by itself
    await app.click("[name=log][value='old.log']");
    await app.waitForText("old.log", "[data-part=attachments]");
    await app.attachFile("[data-part=file]", `${home}/screen.png`);
    await app.click(".modal--small [data-action=confirm]"); // no description
    await app.waitForText("screen.png", "[data-part=attachments]");
    await app.click("[name=log][value^='lumastra.log.']"); // taken off again
    await app.type("#feedback-title", "It broke");
    await app.type("#feedback-description", "While dubbing");
    await app.click(".modal [type=submit]");
    await app.waitForText("This is kept on your computer");
    await app.quit();

    const again = await openLumastra(t, { home });
    await again.run("router.navigate('/feedback-admin')");
    await again.waitForText("It broke", "#feedbackList");
    await again.close();
    const attachments = `${home}/lumastra/feedback/attachments`;
    const [id] = readdirSync(attachments);
    assert.deepEqual(readdirSync(`${attachments}/${id}`).sort(), ["file_3_screen.png", "old.log"]);
    const copy = readFileSync(`${attachments}/${id}/old.log`, "utf8");
    assert.match(copy, /kept/);
    for (const secret of secrets) assert(!copy.includes(secret), secret);
});
