const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

const listOf = (projects) => ({ list_projects: () => ({ projects: structuredClone(projects) }) });
const makeProject = (id, more) => ({ id: `p${id}`, name: `Film ${id}`, project_type: 1, status: 1, ...more });

test("Cards come in screenfuls, and a deleted project never comes back", async () => {
    const projects = Array.from({ length: 72 }, (_, number) => makeProject(number));
    const page = await openPages({ path: "/", answers: listOf(projects) });
    const cards = () => page.document.querySelectorAll(".project-card").length;
    assert.equal(cards(), 35);
    assert.equal(page.text("[data-more]"), "Show more (37 more)");
    page.click('[data-id="p3"] [data-action=delete]');
    page.click(".modal [data-action=confirm]");
    await page.settle();
    page.click("[data-action=more]");
    assert.equal(cards(), 34 + 36);
    assert.equal(page.document.querySelector('[data-id="p3"]'), null);
    assert.deepEqual(page.calls.find(([name]) => name === "delete_project")[1], { projectId: "p3" });
});

test("A card leads to where the work on its project goes on", async () => {
    const cases = [
        [{ status: 17 }, "#/preview/p1"],
        [{ status: 17, project_type: 4 }, "#/editor/p1"],
        [{ status: 27, complete_step: 5 }, "#/pipeline/p1?autoEditor=1"],
        [{ status: 28, complete_step: 5 }, "#/pipeline/p1?autoEditor=1"], // interrupted between two steps
        [{ status: 10, complete_step: 11 }, "#/editor/p1"],
        [{ status: 20, complete_step: 4 }, "#/pipeline/p1?autoEditor=1"], // which tells the reason
        [{ status: 20, complete_step: 11 }, "#/editor/p1"],
        [{ status: 20, project_type: 2 }, "#/pipeline/p1"],
    ];
    for (const [record, address] of cases) {
        const page = await openPages({ path: "/", answers: listOf([makeProject(1, record)]) });
        page.click(".project-card");
        await page.settle(1);
        assert.equal(page.window.location.hash, address, JSON.stringify(record));
    }
});

test("The preview of a film that is not made yet says in words how far it is", async () => {
    const page = await openPages({ path: "/preview/p1", answers: { get_project: () => makeProject(1) } });
    assert.match(page.text("#targetPlaceholder"), /Current progress: Created/);
});

test("A film that is being made anew cannot be edited from its preview", async () => {
    const page = await openPages({ path: "/preview/p1", answers: { get_project: () => makeProject(1, { status: 17 }) } });
    const isOff = () => page.document.querySelector("[data-action=edit]").disabled;
    for (const [project, event, expected] of [["p2", "active_steps", false], ["p1", "active_steps", true], ["p1", "flow_finished", false]]) {
        page.emit("pipeline-event", { project_id: project, event });
        await page.untilDrawn();
        assert.equal(isOff(), expected);
    }
});

test("The preview says of a finished film that it is gone", async () => {
    const page = await openPages({ path: "/preview/p1", answers: { get_project: () => makeProject(1, { status: 17 }) } });
    page.run("VideoPreview.READY_TIMEOUT_MS = 0; VideoPreview.loadPair(previewState.project, 'p1', previewState)");
    await page.settle();
    assert.equal(page.text("#targetPlaceholder"), "The video is no longer there");
});

test("A name that is taken is told by name, in a list as in the form", async () => {
    const taken = () => {
        throw "[ERR_PROJECT_NAME_EXISTS] Project name already exists";
    };
    const answers = {
        ...listOf([makeProject(1)]), rename_project: taken, create_project: taken, get_auth_token: () => "token",
    };
    const page = await openPages({ path: "/", answers });
    page.click("[data-action=rename]");
    const name = page.document.querySelector("#newProjectName");
    name.value = "x";
    page.click(".modal [data-action=confirm]");
    await page.settle();
    assert.match(page.text("#toast-container"), /at least 2 characters/);
    name.value = "<b>Holidays";
    page.click(".modal [data-action=confirm]");
    await page.settle();
    assert.match(page.text(".modal-overlay:last-child"), /Project name "<b>Holidays" already exists/);

    page.run("showNewProjectForm()");
    page.document.querySelector("#projectName").value = "Sea";
    page.document.querySelector("#sourcePathDisplay").value = "/films/sea.mp4";
    page.click("#createProjectBtn");
    await page.settle();
    assert.match(page.text(".modal-overlay:last-child"), /Project name "Sea" already exists/);
    assert.equal(page.document.querySelector("#createProjectBtn").hidden, false);
    assert.equal(page.document.querySelector("#projectName").value, "Sea");
});

test("The picture of a shown project is asked for once", async () => {
    const projects = [makeProject(1, { thumbnail_backfill: true, status: 3 })];
    const answers = { ...listOf(projects), extract_project_thumbnail: () => "/p1/thumbnail.jpg" };
    const page = await openPages({ path: "/", answers });
    await page.settle();
    assert.equal(page.document.querySelector(".project-card img").getAttribute("src"), "file-server:/p1/thumbnail.jpg");
    await page.run("refreshProjectCards()");
    await page.run("renderProjects(1)");
    assert.equal(page.calls.filter(([name]) => name === "extract_project_thumbnail").length, 1);
});

test("A list follows a run to its end, also between two steps", async () => {
    const film = makeProject(1, { status: 8, progress_pct: 46 });
    const page = await openPages({ path: "/", answers: { list_projects: () => ({ projects: [{ ...film }] }) } });
    const isFollowing = () => page.run("projectsRefreshTimer") !== null;
    assert.equal(isFollowing(), false);
    assert.equal(page.text(".status-pill"), "Paused");
    page.emit("pipeline-event", { event: "step_progress", project_id: "p1" });
    await page.run("refreshProjectCards()");
    assert.equal(isFollowing(), true);
    assert.equal(page.text(".status-pill"), "Voice Recognition Complete");
    film.status = 17;
    page.emit("pipeline-event", { event: "flow_finished", project_id: "p1" });
    for (let poll = 0; poll < 2; poll++) await page.run("refreshProjectCards()");
    assert.equal(page.text(".status-pill"), "Completed");
    assert.equal(isFollowing(), false);
});

test("The batch queue keeps its cards while another list's film is processed", async () => {
    const answers = {
        list_projects: () => ({ projects: [makeProject(2, { status: 9 })] }),
        batch_get_queue: () => ({ running: true, items: [{ id: "i1", status: "running", source_file: "/sea.mp4" }] }),
    };
    const page = await openPages({ path: "/quick", answers });
    await page.open("/quick?view=batch");
    await page.settle();
    page.emit("pipeline-event", { event: "step_progress", project_id: "p1" });
    assert.equal(page.run("projectsRefreshTimer"), null);
    assert.ok(page.document.querySelector("[data-id=i1]"));
});

test("A queue that rests because the sign-in has ended leads to the login", async () => {
    let isSignedIn = true;
    const answers = {
        get_auth_token: () => "t",
        get_user_info: () => {
            if (!isSignedIn) throw "[ERR_AUTH_REQUIRED] Not logged in";
            return {};
        },
        batch_get_queue: () => ({ running: false, items: [{ id: "i1", status: "pending", source_file: "/sea.mp4" }] }),
    };
    const page = await openPages({ path: "/quick?view=batch", answers });
    isSignedIn = false;
    page.emit("batch_queue_complete", { completed: 0, failed: 0, total: 1, needs_login: true });
    while (page.run("router.path()") !== "/login") await page.settle(5);
    assert.doesNotMatch(page.text("#toast-container"), /Queue completed/);
});

// --- The form of a new project ---

async function openForm(type, answers = {}) {
    const page = await openPages({ path: "/about", answers });
    page.run(`shownProjectType = ${type}; showNewProjectForm()`);
    await page.settle();
    const change = (id, value) => {
        const field = page.document.getElementById(id) ?? page.document.querySelector(`[name=${id}][value=${value}]`);
        if (["checkbox", "radio"].includes(field.type)) field.checked = field.type === "radio" || value;
        else field.value = value;
        field.dispatchEvent(new page.window.Event("change", { bubbles: true }));
    };
    const settings = () => JSON.parse(JSON.stringify(page.run("ProjectConfigForm.collectConfig()")));
    return { page, change, settings };
}

test("Each type of project collects its own settings", async () => {
    const style = { font_size: "medium", bg_color: "none", target_font_family: "", source_font_family: "" };
    const common = {
        source_language: "auto", whisper_model: "fast", subtitle_position_mode: "auto", enable_subtitle_remove: false,
        num_speakers: 0, enable_emotion_recognition: false,
    };
    const voice = { tts_model: "fast", voice_clone_mode: 1, target_role: null, bytedance_speaker: null };
    const translated = {
        target_language: "en", subtitle_lang: "none", subtitle_order: "target_top", subtitle_style: null,
        custom_ref_audio_path: null, glossary_ids: [], enable_tts: true, enable_multi_speaker: false,
    };
    const sound = { volume_adjustment: 0, loudness_normalize: true, preserve_source_mix: false };
    const cases = {
        1: { ...common, ...voice, ...translated, ...sound },
        2: { ...common, ...voice, ...translated },
        3: { ...common, subtitle_lang: "source", subtitle_style: style, enable_tts: false, enable_multi_speaker: false, enable_srt_correction: true },
        4: { ...common, ...voice, ...sound, subtitle_lang: "target", subtitle_style: style, enable_tts: true, enable_multi_speaker: true, enable_srt_correction: true },
    };
    for (const [type, expected] of Object.entries(cases)) {
        assert.deepEqual((await openForm(type, { get_auth_token: () => "token" })).settings(), expected, `type ${type}`);
    }
});

test("Choices of the form depend on each other", async () => {
    const answers = {
        get_custom_voices: () => ({ custom_voices: { de: { Anna: 1, Ben: 0 }, en: {} } }),
        get_auth_token: () => "token",
    };
    const { page, change, settings } = await openForm(1, answers);
    change("ttsModel", "quality");
    change("targetLang", "hu"); // which only the fast voices speak
    assert.equal(settings().tts_model, "fast");

    change("targetLang", "de");
    const voices = [...page.document.querySelectorAll("#customRole option")].map((option) => option.value);
    assert.deepEqual(voices, ["", "de|Anna"]);
    change("voiceSourceMode", "custom_role");
    change("customRole", "de|Anna");
    assert.equal(settings().target_role, "de|Anna");
    change("multiSpeakerMode", true);
    assert.equal(settings().voice_clone_mode, 1);
    change("multiSpeakerMode", false);
    assert.equal(settings().target_role, "de|Anna");

    change("sourceLang", "de"); // into the same language, and without subtitles
    assert.equal(page.document.getElementById("createProjectBtn").disabled, true);
    change("subtitleEnabled", true);
    change("subtitleLang", "bilingual");
    assert.equal(page.document.getElementById("createProjectBtn").disabled, false);
    assert.equal(settings().subtitle_lang, "bilingual");

    const remix = await openForm(4, answers);
    const shown = [...remix.page.document.querySelectorAll("#customRole option")].map((option) => option.textContent);
    assert.deepEqual(shown, ["Select a voice...", "Anna (Deutsch)"]); // the film's language is not known yet
    const isHinted = () => !remix.page.document.getElementById("whisperModelHint").hidden;
    remix.change("sourceLang", "de");
    remix.change("voiceSourceMode", "builtin");
    remix.page.run('ProjectConfigForm._chooseVoice("de-anna")');
    assert.deepEqual([remix.settings().target_role, isHinted()], ["de-anna", false]);
    remix.change("sourceLang", "zh-TW");
    assert.deepEqual([remix.settings().target_role, isHinted()], [null, true]);
});

test("Whoever signs in beside the form can choose what needs an account", async () => {
    const { page, change, settings } = await openForm(4, { login: () => ({ token: "t" }) });
    change("sourceLang", "en");
    const isLocked = () => ["#ttsModel [value=professional]", "#srtCorrection"].map((choice) => page.document.querySelector(choice).disabled);
    assert.deepEqual([isLocked(), settings().enable_srt_correction], [[true, true], false]);
    page.run("requireLogin()");
    change("gate-login-email", "ann@example.org");
    change("gate-login-password", "Secret12");
    page.click("#gateLoginBtn");
    await page.settle();
    assert.deepEqual([isLocked(), settings().enable_srt_correction], [[false, false], true]);
    assert.equal(page.document.querySelector("#ttsModel [value=professional]").getAttribute("label"), "Professional"); // WebKit shows an empty one
});

test("A form left for another page goes on where it was, unless given up", async () => {
    const { page, change, settings } = await openForm(1, listOf([]));
    const name = () => page.document.getElementById("projectName").value;
    const openAgain = async () => {
        await page.open("/");
        page.click("[data-action=new]");
        await page.settle();
    };
    page.document.getElementById("projectName").value = "Sea";
    change("translationEnabled", true);
    page.click("[data-action=newGlossary]");
    await page.untilDrawn();
    await openAgain();
    assert.equal(name(), "Sea");
    assert.equal(settings().translation_settings.style, "standard");
    page.click("[data-action=back]");
    await page.untilDrawn();
    await openAgain();
    assert.equal(name(), "");
});

test("A film that is dropped goes into the open form; a list opens its own", async () => {
    const page = await openPages({ path: "/quick", answers: listOf([]) });
    const state = () => [page.run("ProjectConfigForm.projectType"), ...["projectName", "sourcePathDisplay"].map((id) => page.document.getElementById(id).value)];
    page.run("dragDropManager").openDropped(["/sea.mp4"]);
    await page.settle();
    assert.deepEqual(state(), [2, "", "/sea.mp4"]);
    page.document.getElementById("projectName").value = "Sea";
    page.run("dragDropManager").openDropped(["/lake.mp4"]);
    page.document.body.dispatchEvent(new page.window.KeyboardEvent("keydown", { key: "n", ctrlKey: true, bubbles: true }));
    await page.settle();
    assert.deepEqual(state(), [2, "Sea", "/lake.mp4"]);
});

test("What is no film is refused in the form; one whose length nobody knows is taken", async () => {
    let failure = "[ERR_MEDIA_UNREADABLE] The file is damaged or not a video: /letter.mp4";
    const { page, change } = await openForm(3, {
        create_project: () => ({ id: "p1" }),
        probe_video_duration: () => {
            throw failure;
        },
    });
    const hasCreated = () => page.calls.some(([name]) => name === "create_project");
    change("projectName", "Letter");
    change("sourcePathDisplay", "/letter.mp4");
    page.click("#createProjectBtn");
    await page.settle();
    assert.equal(page.text("#sourcePathError"), "The file is damaged or not a video. Choose another file.");
    assert.equal(hasCreated(), false);
    failure = "Cannot parse duration";
    page.click("#createProjectBtn");
    await page.settle();
    assert.equal(hasCreated(), true);
});

test("While a long film is copied the window stays free, and the copying can be cancelled", async () => {
    let finish;
    const { page, change } = await openForm(3, {
        ...listOf([]),
        create_project: () => new Promise((resolve) => (finish = resolve)),
        cancel_project_creation: () => Boolean(finish(null) ?? true),
    });
    const create = async () => {
        change("projectName", "Sea");
        change("sourcePathDisplay", "/sea.mp4");
        page.click("#createProjectBtn");
        await page.settle();
    };
    await create();
    page.emit("project-creation", { name: "Sea", percent: 40 });
    assert.match(page.text("#projectCreation"), /Creating project... 40%/);
    page.click("[data-action=cancelCreation]");
    await page.settle();
    assert.equal(page.text(".toast, .modal"), undefined);
    assert.equal(page.document.getElementById("projectName").value, "Sea");

    await create();
    await page.open("/subtitle");
    page.run("showNewProjectForm()");
    assert.equal(page.document.getElementById("projectCreation").hidden, false);
    await page.open("/about");
    finish({ id: "p1", name: "Sea" });
    await page.settle();
    assert.match(page.text(".toast"), /Project created/);
    assert.equal(page.window.location.hash, "#/about");
});

test("Presets and glossaries of an expert translation", async () => {
    const answers = {
        list_custom_instructions: () => [{ id: "c1", name: "Calm", instruction: "Stay calm", style: "formal" }],
        list_glossaries: () => [{ id: "g1", name: "Names", source_lang: "en", target_lang: "de", entries: [{}] }],
        create_custom_instruction: ({ data }) => ({ ...data, id: "c2" }),
    };
    const { page, change, settings } = await openForm(1, answers);
    change("translationEnabled", true);
    change("ciPresetSelect", "c1");
    change("glossaryEnabled", true);
    page.document.querySelector("#glossaryList input").click();
    assert.deepEqual(settings().translation_settings, { style: "formal", domain: "general", custom_instructions: "Stay calm" });
    assert.deepEqual(settings().glossary_ids, ["g1"]);
    assert.match(page.text("#glossaryChips"), /Names · For other languages/); // the film becomes English
    change("targetLang", "de");
    assert.doesNotMatch(page.text("#glossaryChips"), /other languages/);
    change("glossaryEnabled", false);
    assert.deepEqual(settings().glossary_ids, []);
    change("targetLang", "en");

    await page.run("autoSavePreset()"); // the preset's own text is no new one
    page.document.getElementById("translationCustomInstructions").value = "0123456789012345678901234";
    await page.run("autoSavePreset()");
    const created = page.calls.filter(([name]) => name === "create_custom_instruction").map(([, { data }]) => data.name);
    assert.deepEqual(created, ["01234567890123456789… (Auto→English)"]);
});

test("No form goes on without the voice that it offers", async () => {
    const { page, change } = await openForm(4);
    page.document.getElementById("projectName").value = "Film";
    page.document.getElementById("sourcePathDisplay").value = "/film.mp4";
    for (const [prefix, submit] of [["", "#createProjectBtn"], ["batch-", "[form=batchConfiguration]"]]) {
        if (prefix) page.run('showBatchConfiguration(["/film.mp4"])');
        for (const [mode, line, complaint] of [
            ["custom_role", "customRoleError", "Please select target voice"],
            ["builtin", "charVoiceError", "Please select a voice from the library"],
        ]) {
            change(`${prefix}voiceSourceMode`, mode);
            page.click(submit);
            await page.settle();
            assert.equal(page.text(`#${prefix}${line}`), complaint);
        }
    }
    assert(!page.calls.some(([name]) => ["create_project", "batch_enqueue"].includes(name)));
});

test("A built-in voice is found, heard and chosen", async () => {
    const role = (id, name, gender, category_id) => ({ id, name, gender, category_id });
    const answers = {
        get_auth_token: () => "token",
        get_system_roles: () => ({
            categories: [{ id: "calm", names: { en: "Calm" } }, { id: "wild", names: { en: "Wild" } }],
            roles: { en: [role("001", "Ann", "female", "calm"), role("002", "Bob", "male", "wild"), role("003", "Eve", "unknown", "wild")] },
        }),
        download_system_role_audio: () => ({ local_path: "/roles/eve.wav" }),
    };
    const { page, change, settings } = await openForm(2, answers);
    change("targetLang", "de");
    change("voiceSourceMode", "builtin");
    page.document.getElementById("projectName").value = "Film";
    page.document.getElementById("sourcePathDisplay").value = "/film.mp4";
    page.click("#createProjectBtn");
    await page.settle();
    assert.equal(page.text("#charVoiceError"), "Please select a voice from the library");

    page.click("[data-action=browseVoices]");
    await page.settle();
    const names = () => [...page.document.querySelectorAll(".voice-list__name")].map((name) => name.textContent.trim());
    assert.deepEqual(names(), ["Ann", "Bob", "Eve"]);
    const gender = page.document.querySelector(".modal select");
    gender.value = "female";
    gender.dispatchEvent(new page.window.Event("change"));
    assert.deepEqual(names(), ["Ann", "Eve"]);
    page.click(".voice-categories [data-id=wild]");
    assert.deepEqual(names(), ["Eve"]);
    page.click(".modal [data-action=preview]");
    await page.settle();
    assert.deepEqual(page.calls.at(-1), ["download_system_role_audio", { lang: "de", id: "003" }]);
    page.click(".modal [data-action=pick]");
    assert.equal(settings().target_role, "de-003");
    assert.equal(page.text("#charVoiceName"), "Eve");
});

test("A mistyped download address can be mended", async () => {
    const answers = {
        get_all_config: () => ({ enable_video_download: true }),
        ...listOf([makeProject(1, { project_type: 103, name: "20261225-001" })]),
        get_project: () => makeProject(1, { project_type: 103, video_url: "htp://a.example/film" }),
        parse_video: () => {
            throw "Unsupported address";
        },
    };
    const page = await openPages({ path: "/video-download", answers });
    await page.settle();
    page.click("[data-action=parse]");
    await page.settle();
    const field = page.document.getElementById("downloadAddress");
    assert.equal(field.value, "htp://a.example/film");
    field.value = "https://a.example/film";
    page.click("[data-action=parse]");
    await page.settle();
    assert.equal(page.calls.filter(([name]) => name === "parse_video").at(-1)[1].url, "https://a.example/film");
});

// --- The settings of a project that exists ---

test("Old and new records show their settings alike", async () => {
    const page = await openPages();
    const show = (project, options) => {
        page.document.getElementById("app").innerHTML = page.run("renderProjectParamsContent")(project, options);
        const rows = [...page.document.querySelectorAll(".params-row")];
        return Object.fromEntries(rows.map((row) => [row.children[0].textContent, row.children[1].textContent.trim()]));
    };
    const old = show({ type: 1, subtitle_mode: 3, subtitle_position: 8, original_lang: "de", volume_adjustment: 15 });
    assert.equal(old["Subtitle Language"], "Bilingual");
    assert.equal(old["Source Font"], "Auto");
    assert.equal(old["Subtitle Position"], "Top");
    assert.equal(old["Source Language"], "Deutsch (de)");
    assert.equal(old["Voice Volume"], "+15%");
    assert.equal(old["Loudness Normalization"], "On");
    const subtitle = show({ project_type: 3, name: "<i>", target_language: "en" });
    assert.equal(subtitle["Project name"], "<i>");
    assert.ok(!("Target Language" in subtitle) && !("Translation Style" in subtitle));

    show({ project_type: 1, tts_model: "fast" }, { editable: true, _isChanged: (key) => key === "tts_model" });
    assert.ok(page.document.querySelector("[data-param-key=tts_model]").classList.contains("param-changed"));
});
