// The subtitle editor: one project's lines in both languages beside its films and settings.
//
// `_editorState` is the project that shows. What waits for the program keeps the state it began with, and draws only
// while that still shows. The lines and their history are in `document` (js/editor/document.js). Changes wait
// beside the project until its next run takes them over, whoever starts it.

let _editorState = null;

async function renderEditor([projectId] = []) {
    if (!projectId) {
        toast(t("Invalid project ID"), "error");
        router.navigate("/");
        return;
    }
    await whileOpen(untilSaved());
    const copy = await whileOpen(openWorkingCopy(projectId));
    if (!copy) {
        drawEditorOfRun(await whileOpen(loadProject(projectId)));
        return;
    }
    const editor = await whileOpen(openEditorState(projectId, copy.settings));
    if (!editor.hasLines) { // the run tells why, and leads back here
        router.navigate(`/pipeline/${projectId}?autoEditor=1`);
        return;
    }
    _editorState = editor;
    router.setLeaveGuard(() => mayLeaveEditor(editor));
    drawEditorPage();
    loadEditorVoices(editor);
    if (editor.projectType !== 3) preloadTtsModel(projectId);
}

// {settings}: what it has changed. Null while a run works on the project.
async function openWorkingCopy(projectId) {
    try {
        return await host.invoke("editor_init_edit", { projectId });
    } catch (error) {
        if (errorCodeOf(error) === "ERR_PIPELINE_BUSY") return null;
        console.warn("[Editor] No working copy:", errorText(error));
        return {};
    }
}

// In place of the lines, which are the run's until it ends.
function drawEditorOfRun(project) {
    const { signal } = showPage(
        html`
        <div class="editor-page">
            <header class="work-bar">
                <button type="button" class="btn btn-ghost" data-action="back">${icon("chevronLeft", 16)}${t("Projects")}</button>
                <span class="work-bar__space"></span>
                ${quickSettingsButton()}
            </header>
            <div class="empty-state" role="status">
                ${icon("subtitles", 48)}
                <h1 class="empty-state__title">${project.name}</h1>
                <p>${t("[ERR_PIPELINE_BUSY] The project is being processed")}</p>
            </div>
        </div>`,
        { actions: { back: () => router.navigate(projectListPath(project)) } },
    );
    repeatUntil(signal, 1000, async () => {
        if ((await openWorkingCopy(project.id)) && !signal.aborted) router.dispatch();
    });
}

async function openEditorState(projectId, settings) {
    const editor = {
        projectId,
        document: new EditedSubtitles([], (srtType, entries) =>
            api.post(`/editor/save/${projectId}?srt_type=${srtType}`, { entries }),
        ),
        list: null,
        saveTimer: null,
        search: { query: "", place: -1 },
        sounds: { source: null, target: null }, // what plays: see showLineSound
        isGenerating: false,
        isRetranslating: false,
        isPoppedOut: false,
        synced: false,
        clips: {}, // by the number of the translation: {speed}
        fonts: [],
        builtinVoices: [],
        customVoices: [],
        cloudVoices: [],
    };
    await loadEditorRecord(editor, settings);
    return editor;
}

// Everything that is on disk, also after a discard. `settings`: what the working copy has changed.
async function loadEditorRecord(editor, settings) {
    const { projectId } = editor;
    const quietly = (promise) => promise.catch((error) => console.warn("[Editor] Not loaded:", errorText(error)));
    const [project, changed, glossary] = await Promise.all([
        loadProject(projectId),
        quietly(host.invoke("editor_get_changed_keys", { projectId })),
        quietly(api.get(`/projects/${projectId}/glossaries`)),
    ]);
    const projectType = projectTypeOf(project);
    const originalLang = project.original_lang ?? project.source_language ?? "--";
    const isTranslated = [1, 2].includes(projectType);
    const targetLang = isTranslated ? (project.target_lang ?? project.target_language ?? "--") : originalLang;
    const edited = mergeSettings(project, settings);
    edited.target_role = roleInLanguage(edited.target_role, _normalizeLangCode(targetLang));
    Object.assign(editor, {
        projectType,
        project: edited,
        _originalProject: project,
        _changedKeys: changed?.keys ?? [],
        originalLang,
        targetLang,
        glossary: glossary ?? [],
        voiceMode: null, // chosen since then; the record knows it only by its voice
    });
    await loadEditorLines(editor);
}

async function loadEditorLines(editor) {
    editor.hasLines = false; // until a run or an import has written some; a silent film's have no text
    const load = async (srtType) => {
        const { success, entries } = await api.get(`/editor/load/${editor.projectId}?srt_type=${srtType}`);
        editor.hasLines ||= success;
        return entries.map((entry) => ({ ...entry, baseline: entry.text }));
    };
    const [source, target] = await Promise.all([load("source"), editor.projectType === 3 ? [] : load("target")]);
    editor.document.open(pairLines(source, target), { isRemix: editor.projectType === 4 });
    editor.speakers = speakersOf(editor);
}

function mergeSettings(record, settings) {
    const isObject = (value) => value && typeof value === "object" && !Array.isArray(value);
    const merged = structuredClone(record);
    for (const [key, value] of Object.entries(settings ?? {})) {
        merged[key] = isObject(value) && isObject(merged[key]) ? mergeSettings(merged[key], value) : value;
    }
    return merged;
}

// --- The page ---

function drawEditorPage() {
    const editor = _editorState;
    const { projectType } = editor;
    const barButton = (action, label, hint, picture) => html`
        <button type="button" class="btn btn-ghost btn-sm" data-action="${action}" title="${label} ${hint && `(${hint})`}">
            ${picture}<span>${label}</span>
        </button>`;
    const { root, signal } = showPage(
        html`
        <div class="editor-page editor-page--${EDITOR_LOOKS[projectType] ?? "expert"} ${editor.project.enable_multi_speaker ? "" : "editor-page--one-speaker"}">
            <h1 class="visually-hidden">${t("Subtitle Editor")}</h1>
            <header class="work-bar">
                <button type="button" class="btn btn-ghost" data-action="back">${icon("chevronLeft", 16)}${t("Projects")}</button>
                <button type="button" class="btn btn-ghost btn-square-md" data-action="panel"
                    aria-label="${t("Toggle Sidebar")}" title="${t("Toggle Sidebar")}">${ICONS.sidebarToggle}</button>
                <button type="button" class="btn btn-ghost btn-square-md" data-action="folder"
                    aria-label="${t("Open Project Folder")}" title="${t("Open Project Folder")}">${ICONS.folderOpen}</button>
                <button type="button" class="btn btn-ghost btn-ghost--danger btn-square-md" data-action="delete"
                    aria-label="${t("Delete")}" title="${t("Delete")}">${ICONS.trash}</button>
                <span class="work-bar__space"></span>
                <button type="button" class="btn btn-secondary" id="discardEditsBtn" data-action="discard" disabled>
                    <span class="truncate">${t("Discard Changes")}</span>
                </button>
                ${projectType === 4 && html`
                    <button type="button" class="btn btn-secondary" data-action="import">${t("Import SRT")}</button>`}
                <button type="button" class="btn btn-primary" data-action="generate">
                    <span class="truncate">${t(VideoPreview.hasTargetVideo(editor.project) ? "Regenerate Video" : "Generate Video")}</span>
                </button>
                ${quickSettingsButton()}
            </header>
            <div class="editor-page__columns">
                <aside id="editorParamsPanel" class="params-panel"></aside>
                <div class="editor-page__main">
                    ${videoArea()}
                    <div class="editor-bar" role="toolbar" aria-label="${t("Subtitle Editor")}">
                        ${barButton("search", t("Search"), "Ctrl+F", ICONS.search)}
                        <form class="editor-search" data-action="searchNext" role="search" hidden>
                            <input type="search" class="form-input" id="editorSearchField" placeholder="${t("Search subtitles")}"
                                aria-label="${t("Search subtitles")}">
                            <button type="button" class="btn btn-ghost btn-square-sm" data-action="searchPrevious"
                                aria-label="${t("Previous match")}" title="${t("Previous match")}">${ICONS.chevronUp}</button>
                            <button type="submit" class="btn btn-ghost btn-square-sm" aria-label="${t("Next match")}"
                                title="${t("Next match")}">${ICONS.chevronDown}</button>
                            <button type="button" class="btn btn-ghost btn-square-sm" data-action="closeSearch"
                                aria-label="${t("Close")}" title="${t("Close")}">${ICONS.x}</button>
                        </form>
                        <span class="work-bar__space"></span>
                        ${projectType === 1 && barButton("retranslate", t("Re-translate All"), "", ICONS.textTranslate)}
                        ${barButton("undo", t("Undo"), "Ctrl+Z", ICONS.undo)}
                        ${barButton("redo", t("Redo"), "Ctrl+Y", html`<span class="editor-bar__redo">${ICONS.undo}</span>`)}
                        ${projectType === 1 && html`
                            <button type="button" class="btn btn-ghost btn-sm" data-action="layout"
                                title="${t("Toggle Source Layout")}"></button>`}
                    </div>
                    ${lineTable(editor)}
                </div>
            </div>
        </div>`,
        {
            actions: EDITOR_ACTIONS,
            onLeave: () => {
                editor.document.endTyping();
                return editor.document.save().catch((error) => {
                    // A run that begins while somebody types is quicker than their last word.
                    toast(displayError(error, t("Save failed")), "error");
                    return false;
                });
            },
            onLanguage: drawEditorPage,
        },
    );
    root.addEventListener("input", ({ target }) => {
        if (target.dataset.column) typeInLine(target);
        else if (target.id === "editorSearchField") handleEditorSearch(target.value);
    }, { signal });
    root.addEventListener("focusout", ({ target }) => target.matches("textarea") && _handleEditBlur(target), { signal });
    document.addEventListener("keydown", pressEditorKey, { signal });
    window.addEventListener("beforeunload", (event) => editor.hasEdits && event.preventDefault(), { signal });
    host.listen("popout-window-closed", onPopoutWindowClosed, signal);
    host.listen("pipeline-event", ({ payload }) => {
        if (payload.project_id !== editor.projectId || payload.event.startsWith("flow_")) return;
        router.setLeaveGuard(null);
        router.dispatch();
    }, signal);
    repeatUntil(signal, 1000, refreshRetranslateButton);

    initParamsPanel();
    initColumnResize(signal);
    showSourceLayout();
    showSubtitleFont();
    drawEditorPanel();
    renderEditorEntries();
    showHistoryButtons();
    refreshRetranslateButton();
    _refreshDiscardBtn();
    showEditorVideos();
}

const EDITOR_ACTIONS = {
    back: () => router.navigate(projectListPath(_editorState.project)),
    panel: toggleParamsPanel,
    folder: editorOpenProjectDir,
    delete: () => {
        const editor = _editorState;
        deleteProject(editor.project, () => forgetDeletedProject(editor));
    },
    discard: discardEditorEdits,
    import: importSrtFile,
    generate: generateVideo,
    search: openEditorSearch,
    searchNext: editorSearchNext,
    searchPrevious: editorSearchPrev,
    closeSearch: closeEditorSearch,
    retranslate: openRetranslateAllDialog,
    undo: () => stepThroughHistory("undo"),
    redo: () => stepThroughHistory("redo"),
    layout: toggleSourceLayout,
    mergeLine: (button) => mergeLineUp(placeOfLine(button)),
    splitLine: (button) => splitLineInTwo(placeOfLine(button), button),
    speaker: (button) => showSpeakerSwitcher(placeOfLine(button), button),
    emotion: (button) => showEmotionSwitcher(placeOfLine(button), button),
    play: (button) => {
        playLine(placeOfLine(button), button.dataset.column);
    },
    syncPlay: () => VideoPreview.syncPlay(_editorState),
    stopSync: () => VideoPreview.syncStop(_editorState),
    collapse: toggleVideoCollapse,
    popout: popoutVideoPreview,
    restoreVideo: restoreVideoPreview,
    rename: editorRenameProject,
    // These two don't answer the promise: the next choice may follow at once.
    setting: (field) => {
        onEditorParamChange(field.dataset.paramKey, field.value);
    },
    speakerVoice: (field) => {
        field.nextElementSibling.disabled = !namesVoice(field.value);
        setSpeakerVoice(field.dataset.speaker, field.value);
    },
    previewSpeaker: previewSpeakerVoice,
    chooseVoice: openEditorCharVoiceModal,
    previewVoice: previewEditorCharVoice,
    chooseCloudVoice: openEditorBytedanceVoiceModal,
    previewCloudVoice: previewEditorBytedanceVoice,
};

function pressEditorKey(event) {
    if (topModal()) return;
    const isInField = event.target.matches?.("input, textarea, select");
    const key = event.key.toLowerCase();
    const press = (action) => {
        event.preventDefault();
        action();
    };
    if (event.ctrlKey || event.metaKey) {
        if (key === "f") press(openEditorSearch);
        // In a field its own undo works, which knows the half-typed sentence.
        else if (key === "z" && !isInField) press(EDITOR_ACTIONS[event.shiftKey ? "redo" : "undo"]);
        else if (key === "y" && !isInField) press(EDITOR_ACTIONS.redo);
    } else if (event.key === "Escape") {
        closeEditorSearch();
    } else if (event.key === " " && _editorState.synced && !isInField && !event.target.matches?.("button, summary")) {
        const isPaused = document.getElementById("originalVideo")?.paused;
        press(() => (isPaused ? VideoPreview.syncPlay(_editorState) : VideoPreview.syncStop(_editorState)));
    }
}

// The burned column shows in the font that it will have.
function showSubtitleFont() {
    const { target_font_family: target, font_family: any } = _editorState.project.subtitle_style ?? {};
    const family = sanitizeFontFamily(target || any);
    document.querySelector(".editor-page").style.setProperty("--subtitle-font", family ? `"${family}", sans-serif` : "inherit");
}

// --- What is changed but not committed ---

let discardCheck = 0;

function _refreshDiscardBtn() {
    clearTimeout(discardCheck);
    discardCheck = setTimeout(async () => {
        const editor = _editorState;
        if (!editor) return;
        editor.hasEdits = await _checkHasEdits(editor);
        if (editor.projectType !== 3) await loadClipSpeeds(editor);
        const button = document.getElementById("discardEditsBtn");
        if (editor !== _editorState || !button) return;
        button.disabled = !editor.hasEdits;
        button.title = t(editor.hasEdits ? "Discard all unsaved changes" : "No unsaved changes");
    }, 250);
}

async function _checkHasEdits({ projectId }) {
    try {
        const flags = await host.invoke("editor_has_edits", { projectId });
        return ["settings", "srt", "source", "speaker", "emotion"].some((kind) => flags[`has_${kind}_edit`]);
    } catch (error) {
        console.warn("[Editor] It is not known whether there are changes:", errorText(error));
        return false;
    }
}

async function loadClipSpeeds(editor) {
    try {
        const { metadata } = await host.invoke("editor_get_clips_metadata", { projectId: editor.projectId });
        editor.clips = metadata ?? {};
    } catch (error) {
        console.warn("[Editor] No speeds:", errorText(error));
    }
    if (editor !== _editorState) return;
    for (const [place, row] of editor.list.drawnRows()) {
        const cell = row.querySelector?.("[data-part=speed]");
        if (cell) cell.textContent = _getSpeedLabel(place);
    }
}

async function discardEditorEdits() {
    const editor = _editorState;
    const { projectId } = editor;
    const question = t("Are you sure you want to discard all changes? This cannot be undone.");
    if (!(await showConfirm(question, { type: "danger", confirmText: t("Discard") }))) return;
    if (editor !== _editorState) return; // a new film has begun meanwhile, with the changes
    try {
        await editor.document.save().catch(() => {}); // or it would come after the discard
        await host.invoke("editor_discard_edits", { projectId });
        const { settings } = await host.invoke("editor_init_edit", { projectId });
        await loadEditorRecord(editor, settings);
    } catch (error) {
        toast(displayError(error, t("Failed to discard changes")), "error");
        return;
    }
    if (editor !== _editorState) return;
    showLoadedLines();
    toast(t("Changes discarded"), "info");
}

function showLoadedLines() {
    stopLineSounds();
    _editorState.search.place = -1;
    showSubtitleFont();
    drawEditorPanel();
    renderEditorEntries();
    showHistoryButtons();
    _refreshDiscardBtn();
}

async function importSrtFile() {
    const editor = _editorState;
    if (!(await saveEditorLines(editor))) return;
    let leftOut;
    try {
        const { cancelled, left_out } = await host.invoke("editor_import_srt", { projectId: editor.projectId });
        if (cancelled) return;
        leftOut = left_out;
        await loadEditorLines(editor);
    } catch (error) {
        toast(displayError(error, t("Failed to import SRT")), "error");
        return;
    }
    if (editor !== _editorState) return;
    showLoadedLines();
    if (leftOut) toast(tf("SRT imported. Subtitles left out because they could not be read: {0}", [leftOut]), "warning");
    else toast(t("SRT imported successfully"));
}

// --- Leaving ---

async function mayLeaveEditor(editor) {
    editor.document.endTyping();
    await editor.document.save().catch(() => {});
    const hasEdits = editor.isRetranslating || !editor.document.isSaved() || (await _checkHasEdits(editor));
    if (!hasEdits) return true;
    const question = t("You have unsaved changes. Discard them and leave?");
    if (!(await showConfirm(question, { type: "danger", confirmText: t("Discard") }))) return false;
    editor.document.isDiscarded = true; // whatever still comes in is of no use
    editor.hasEdits = false;
    await host.invoke("editor_discard_edits", { projectId: editor.projectId }).catch((error) => {
        console.warn("[Editor] Not discarded:", errorText(error));
    });
    return true;
}

function forgetDeletedProject(editor) {
    editor.document.isDiscarded = true;
    if (editor !== _editorState) return; // the user has gone elsewhere meanwhile
    router.setLeaveGuard(null);
    router.navigate(projectListPath(editor.project));
}

function editorOpenProjectDir() {
    const { project_dir: folder, video_dir: other } = _editorState.project;
    if (folder || other) return openProjectDir(folder || other);
    return toast(t("Project directory not available"), "warning");
}

function editorRenameProject() {
    const editor = _editorState;
    showRenameDialog(editor.projectId, editor.project.name, (name) => {
        editor.project.name = name;
        editor._originalProject.name = name;
        if (editor === _editorState) drawEditorPanel();
    });
}

// --- The new film ---

async function generateVideo() {
    const editor = _editorState;
    const { projectId, projectType } = editor;
    editor.document.endTyping();
    if (!(await saveEditorLines(editor))) return;
    const refuse = (message) => showModal(t("Error"), message, "error");
    const speakers = await speakersWithoutVoice(editor);
    if (speakers.length > 0) {
        refuse(tf("These speakers have no usable voice reference: {0}. Please assign a built-in voice to them (or fix their segment assignment), then try again.", [speakerNames(speakers)]));
        return;
    }
    if (lacksVoice(editor)) {
        refuse(t("Please select a voice for Built-in Characters or Custom Role, then try again."));
        return;
    }
    try {
        // Commits the changes once it is sure that the run begins.
        const stepKey = projectType === 3 ? "subtitle_burn" : "tts_synthesis";
        const answer = await api.post("/pipeline/retry", { project_id: projectId, step_key: stepKey });
        if (answer?.success === false) throw new Error(answer.error);
    } catch (error) {
        const isBusy = error.status === 409 || /already running|ERR_PIPELINE_BUSY/i.test(errorText(error));
        if (isBusy) showModal(t("Tip / Hint / Prompt"), t("Process already running, please wait for completion before retrying"));
        else showError(displayError(error, t("Generation failed")), "audio", { level: "modal", error });
        return;
    }
    if (router.path() !== `/editor/${projectId}`) return;
    router.setLeaveGuard(null); // nothing is left to commit
    router.navigate(`/pipeline/${projectId}?fromRetry=1`);
}

async function speakersWithoutVoice({ projectId, projectType, project }) {
    if (projectType === 3 || !project.enable_multi_speaker) return [];
    try {
        return (await host.invoke("check_clone_references", { projectId })) ?? [];
    } catch (error) {
        console.warn("[Editor] The voices are checked by the run alone:", errorText(error));
        return [];
    }
}

// A built-in voice that nobody has chosen would speak.
function lacksVoice({ projectType, project, speakers }) {
    const { voice_clone_mode: mode, target_role: role, tts_model: quality, bytedance_speaker: cloudVoice } = project;
    if (projectType === 3 || ![0, "0"].includes(mode)) return false;
    // Across languages, each speaker gets one that fits; within one, those without a voice share the project's.
    const voices = speakerVoices(project);
    if (project.enable_multi_speaker && (projectType !== 4 || speakers.every((speaker) => voices[speaker]))) return false;
    return !role?.trim() && !(quality === "professional" && cloudVoice);
}
