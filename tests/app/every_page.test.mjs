// Every page of the route table, also those to come: nothing on it keeps anybody out, and longer languages fit.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import test from "node:test";

import { SOURCE, openLumastra } from "./lumastra.mjs";

const FEATURES = ["enable_subtitle_remove", "enable_video_dub", "enable_video_subtitle", "enable_video_download"];

// The program with one of each thing that pages show, and the addresses of all pages.
async function openWithContent(t) {
    const app = await openLumastra(t);
    const film = `${app.home}/film.mp4`;
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=d=1:s=320x180", film]);
    const { id } = await app.invoke("create_project", { data: {
        name: "Film", project_type: 1, source_file: film, source_language: "en", target_language: "de",
    } });
    await app.invoke("update_project_fields", { projectId: id, fields: { status: 20, failed_step: "audio_extract" } });
    const { project_dir: folder } = await app.invoke("get_project", { projectId: id });
    mkdirSync(`${folder}/srt`, { recursive: true });
    for (const name of ["original", "target"])
        writeFileSync(`${folder}/srt/${name}.srt`, "1\n00:00:00,000 --> 00:00:01,000\nA house\n\n2\n00:00:01,000 --> 00:00:02,000\nA tree\n");
    const video = await app.invoke("create_project", { data: { name: "Sea", project_type: 103, video_url: "https://a.org/b" } });
    const facts = { video_title: "A day at the sea", video_duration: 245, video_platform: "youtube", status: 20 };
    await app.invoke("update_project_fields", { projectId: video.id, fields: facts });
    const entries = [{ source: "house", target: "Haus" }];
    const voice = `${app.home}/me.mp3`;
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "sine=d=3", voice]);
    await app.invoke("create_custom_voice", { name: "Me", language: "en", sourceFile: voice, enabled: 1 });
    await app.invoke("create_glossary", { data: { name: "Words", source_lang: "en", target_lang: "de", entries } });
    await app.invoke("create_custom_instruction", { data: { name: "Polite", instruction: "Be kind" } });
    await app.invoke("report_error", { data: { error_message: "It broke", category: "voice" } });
    await app.invoke("set_config_batch", { updates: Object.fromEntries(FEATURES.map((name) => [name, true])) });
    await app.run("await loadSettingsData(); updateSidebar()");
    const paths = await app.run("return ROUTES.filter((route) => isPageOpen(route) && !route.redirect).map(({ path }) => path)");
    return { app, paths: paths.map((path) => path.replace(":id", id)) };
}

async function open(app, path) {
    await app.run("router.navigate(arguments[0])", path);
    await app.waitUntil(
        `return router.path() === ${JSON.stringify(path)} && !router.isDrawing && ![...document.querySelectorAll(".skeleton")].some((shape) => shape.checkVisibility())`);
}

// And what opens on them.
const DIALOGS = [
    'showConfirm("Sure?")',
    'showPrompt("A name?")',
    'showErrorModal("It broke", "Twice", { detail: "at line 7" })',
    "showNewProjectForm()",
    "switchProjectView('batch')",
    "showBatchConfiguration(['/film.mp4'])",
    "showCharVoiceModal({ targetLang: 'en' })",
    "openFeedbackDialog()",
    "openForgotPasswordModal()",
    "showToolProjectCreationForm('download', 103)",
    "showToolProjectCreationForm('image-watermark', 100)",
    "document.querySelector('.modal-overlay')?.remove(); await renderSettings(); switchSettingsTab('video-download')",
    "openPasswordDialog()",
    "requireLogin()",
    "openFontDialog()",
    "document.querySelector('.modal-overlay')?.remove(); api.setToken('t'); await renderSettings(); switchSettingsTab('account')",
    "api.setToken(null); await renderCustomVoice(); for (const part of document.querySelectorAll('details')) part.open = true",
    "toast('Saved')",
    "toast('Not saved', 'error')",
    "QuickSettings.toggle(document.querySelector('#quickSettingsBtn'))",
    "QuickSettings.toggle(document.querySelector('#quickSettingsBtn')); await loadSystemFonts(); QuickSettings._show('font')",
];

test("Nothing on any page, in any dialog, keeps anybody out", async (t) => {
    const { app, paths } = await openWithContent(t);
    await app.run(readFileSync(`${SOURCE}/third_party/axe-core/axe.min.js`, "utf8") + "; window.axe = axe;");
    const found = new Set();
    // What lies behind a dialog was looked at before.
    const look = async (where) => {
        const problems = await app.run(`
            for (const animation of document.getAnimations())
                if (animation.effect.getComputedTiming().endTime !== Infinity) animation.finish();
            const dialog = document.querySelector("[role=dialog]:not([hidden])");
            const { violations } = await axe.run(dialog ?? document, { resultTypes: ["violations"] });
            return violations.flatMap(({ id, nodes }) => nodes.slice(0, 3).map(({ target, failureSummary }) =>
                id + ": " + target.join(" ") + " " + failureSummary.split("\\n")[1].trim()))`);
        for (const problem of problems) found.add(`${where}: ${problem}`);
    };
    for (const theme of ["light", "dark"]) {
        await app.run("setTheme(arguments[0])", theme);
        for (const path of paths) {
            await open(app, path);
            await look(`${theme} ${path}`);
        }
        await open(app, "/");
        for (const dialog of DIALOGS) {
            await app.run(dialog);
            await look(`${theme} ${dialog}`);
            await app.run("for (const shown of document.querySelectorAll('.modal-overlay, .toast')) shown.remove(); QuickSettings.close()");
        }
    }
    if (found.size > 0) assert.fail([...found].join("\n"));
});

// An artificial language, 40 % longer than English.
const LONGER = `
    for (const [key, entry] of Object.entries(I18N._dict)) {
        const text = entry.other ?? entry; // with plural forms
        I18N._dict[key] = text + " " + "lorem ipsum ".repeat(text.length).slice(0, Math.ceil(text.length * 0.4));
    }
    I18N.translateDOM();
    window.dispatchEvent(new Event("langchange"));`;

test("Longer languages fit into a small window", async (t) => {
    const { app, paths } = await openWithContent(t);
    app.desktop("windowsize", "800", "600");
    await app.run(LONGER);
    const found = [];
    for (const path of paths) {
        await open(app, path);
        const cut = await app.run(`
            const isCut = (element) => {
                const { overflowX } = getComputedStyle(element);
                return element.clientWidth > 0 && element.scrollWidth > element.clientWidth + 1 && !["auto", "scroll"].includes(overflowX)
                    && !element.closest(".truncate, .visually-hidden, input, textarea, select, [title]");
            };
            return [...document.querySelectorAll("body *")].filter(isCut)
                .map((element) => element.className + ": " + element.innerText?.slice(0, 60).replace(/\\s+/g, " "));`);
        found.push(...cut.map((words) => `${path}: ${words}`));
    }
    if (found.length > 0) assert.fail(found.join("\n"));
});
