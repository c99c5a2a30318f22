// The frame of the pages in the real window: sidebar, language, theme, dialogs by keyboard alone.
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import test from "node:test";

import { makeHome, openLumastra } from "./lumastra.mjs";

test("Every entry of the sidebar opens its page", async (t) => {
    const app = await openLumastra(t);
    await app.waitFor(".sidebar-link.active");
    const links = await app.run(
        `return [...document.querySelectorAll(".sidebar-link:not([hidden])")].map((link) => link.dataset.nav)`,
    );
    assert.ok(links.includes("settings"));
    for (const name of links) {
        await app.click(`[data-nav=${name}]`);
        await app.waitFor(`[data-nav=${name}].active`);
        assert.equal(await app.run(`return document.querySelector(".error-box")?.innerText`), null, name);
    }
});

test("Language and looks switch at once and outlast the program", async (t) => {
    const home = makeHome();
    mkdirSync(`${home}/.config/gtk-3.0`, { recursive: true });
    writeFileSync(`${home}/.config/gtk-3.0/settings.ini`, "[Settings]\ngtk-theme-name=Adwaita-dark\n");
    const looks = `const { theme, accent } = document.documentElement.dataset; return [theme, accent];`;

    const first = await openLumastra(t, { home, env: { DBUS_SESSION_BUS_ADDRESS: "" } });
    await first.waitFor(".sidebar-link.active");
    assert.deepEqual(await first.run(looks), ["dark", null]); // as the desktop
    await first.click("#quickSettingsBtn");
    await first.click("[data-value=theme]");
    await first.click("[data-action=theme][data-value=light]");
    await first.click("[data-value=main]");
    await first.click("[data-value=accent]");
    await first.click("[data-action=accent][data-value=green]");
    assert.deepEqual(await first.run(looks), [null, "green"]);
    await first.click("[data-value=main]");
    await first.click("[data-value=language]");
    await first.click("[data-action=language][data-value=zh]");
    await first.waitForText("设置", "#sidebar");
    await first.close();

    const second = await openLumastra(t, { home });
    await second.waitForText("设置", "#sidebar");
    assert.deepEqual(await second.run(looks), [null, "green"]);
    await second.close(); // before its home folder goes
});

test("A dialog works by keyboard alone", async (t) => {
    const app = await openLumastra(t);
    await app.waitFor(".sidebar-link.active");
    await app.run(`document.querySelector("[data-nav=settings]").focus()`);
    const cases = [
        [["Enter"], "warning", true],
        [["Escape"], "warning", false],
        [["Enter"], "danger", false], // the harmless button has the focus
        [["Tab", "Enter"], "danger", true],
        [["Tab", "Tab", "Tab", "Enter"], "danger", true], // round and round inside the dialog
    ];
    for (const [keys, type, expected] of cases) {
        await app.run(`window.answer = showConfirm("Sure?", { type: "${type}" })`);
        await app.waitFor(".modal .btn:focus");
        for (const key of keys) await app.press(key);
        assert.equal(await app.run("return window.answer"), expected, `${type} ${keys}`);
        await app.run(`while (document.querySelector(".modal")) await new Promise((done) => setTimeout(done, 20))`);
        assert.equal(await app.run("return document.activeElement.innerText.trim()"), "Settings");
    }
});

test("The focus stays where the user works", async (t) => {
    const app = await openLumastra(t);
    for (const name of ["Sea", "Hills"])
        await app.invoke("create_project", { data: { name, project_type: 1, source_file: `${app.home}/${name}.mp4` } });
    await app.click("[data-nav=expert]");
    const hasFocus = (selector) => app.waitUntil(`return document.activeElement.matches(${JSON.stringify(selector)})`);
    await app.click(".card-new-project");
    await hasFocus("#projectName");
    await app.run("targetLang.focus(); await new Promise((done) => setTimeout(done, 1000))"); // WebKit draws late after a start
    await hasFocus("#targetLang");
    await app.click("[data-action=back]");
    await app.click(".project-card [data-action=rename]");
    await app.type("#newProjectName", "Mountains\n");
    await app.waitForText("Mountains", ".project-card");
    await hasFocus(".project-card [data-action=rename]");
    await app.click(".project-card [data-action=delete]");
    await app.click(".modal [data-action=confirm]");
    await hasFocus(".project-card");
});

test("What was typed survives another language and a quick end", async (t) => {
    const home = makeHome();
    const first = await openLumastra(t, { home });
    const speak = async (language) => {
        await first.click("#quickSettingsBtn");
        await first.click("[data-value=language]");
        await first.click(`[data-action=language][data-value=${language}]`);
        await first.press("Escape");
    };
    await first.click("[data-nav=expert]");
    await first.click(".card-new-project");
    await first.type("#projectName", "Holidays");
    await first.type("#targetLang", "Deutsch");
    await first.click("#translationEnabled");
    await first.type("#translationCustomInstructions", "Be kind");
    await speak("zh");
    await first.waitForText("项目名称", "#newProjectForm");
    await first.waitUntil(`return document.getElementById("translationCustomInstructions").value === "Be kind"`);
    assert.deepEqual(await first.run(`return [projectName.value, targetLang.value, translationEnabled.checked]`),
                     ["Holidays", "de", true]);
    await speak("en");

    await first.click("[data-nav=expert]"); // where the form was opened
    await first.waitFor(".card-new-project");
    await first.invoke("create_custom_instruction", { data: { name: "Polite", instruction: "Be kind" } });
    await first.click("[data-nav=advanced-translation]");
    await first.click("[data-tab=custom-instructions]");
    await first.type("#aidEditor textarea", "Be very kind");
    await first.quit();
    const second = await openLumastra(t, { home });
    assert.equal((await second.invoke("list_custom_instructions"))[0].instruction, "Be very kind");
});
