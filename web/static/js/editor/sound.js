// Listening to single lines, dubbed and original, and the two films above the table.

// --- Lines. One of each kind plays at a time; the two kinds may sound together ---

const LINE_FAILURES = { target: "Speech generation failed", source: "Original audio playback failed" };

function playButton(place, column, label, isOff) {
    const { [column]: sound } = _editorState.sounds;
    return html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="play" data-column="${column}"
            aria-label="${label}" title="${label}" ${isOff ? "disabled" : ""}>
            ${ICONS[sound?.place === place ? sound.icon : "volume"]}
        </button>`;
}

// sound: {place, icon, audio}, or null for silence.
function showLineSound(editor, column, sound) {
    const before = editor.sounds[column];
    before?.audio?.pause();
    editor.sounds[column] = sound;
    if (editor !== _editorState) return;
    for (const place of new Set([before?.place, sound?.place])) {
        const button = document.querySelector(`.editor-row[data-place="${place}"] [data-action=play][data-column=${column}]`);
        if (button) fill(button, ICONS[sound?.place === place ? sound.icon : "volume"]);
    }
}

function stopLineSounds() {
    for (const column of ["source", "target"]) showLineSound(_editorState, column, null);
}

async function playLine(place, column) {
    const editor = _editorState;
    const before = editor.sounds[column];
    if (before?.audio) {
        showLineSound(editor, column, null);
        if (before.place === place) return;
    } else if (before || (column === "target" && editor.isGenerating)) {
        // One clip is made at a time: two would load the model twice.
        if (column === "source") return;
        if (!(await findDubbedClip(editor, place)).exists) {
            toast(t("Speech is being generated, please wait a moment"), "warning");
            return;
        }
    }
    const sound = { place, icon: "hourglass", audio: null };
    showLineSound(editor, column, sound);
    const isWanted = () => editor.sounds[column] === sound;
    try {
        // What is on disk is spoken and cut.
        const findClip = column === "target" ? dubbedClip : originalClip;
        const path = (await saveEditorLines(editor)) && isWanted() && (await findClip(editor, place));
        if (!isWanted()) return;
        if (!path) {
            showLineSound(editor, column, null);
            return;
        }
        sound.audio = new Audio(host.fileUrl(path));
        sound.audio.addEventListener("ended", () => isWanted() && showLineSound(editor, column, null));
        sound.icon = "pause";
        showLineSound(editor, column, sound);
        await sound.audio.play().catch((error) => {
            if (error.name !== "AbortError") throw Object.assign(error, { title: t("Playback failed") });
        });
    } catch (error) {
        if (!isWanted()) return;
        showLineSound(editor, column, null);
        const title = error.title ?? t(LINE_FAILURES[column]);
        showError(displayError(error, title), "audio", { level: "modal", error });
    }
}

function findDubbedClip(editor, place) {
    const index = numberLines(editor.document.lines)[place].target;
    return host.invoke("editor_get_clip_audio", { projectId: editor.projectId, index });
}

async function dubbedClip(editor, place) {
    let clip = await findDubbedClip(editor, place);
    if (!clip.exists) {
        editor.isGenerating = true;
        try {
            const index = numberLines(editor.document.lines)[place].target;
            await api.post(`/editor/generate_clip/${editor.projectId}/${index}`);
            clip = await findDubbedClip(editor, place);
        } finally {
            editor.isGenerating = false;
        }
        if (editor === _editorState) _refreshDiscardBtn();
    }
    if (!clip.exists || !clip.path) throw new Error(t("Generated audio file is missing. Please try again."));
    return clip.path;
}

async function originalClip(editor, place) {
    const index = numberLines(editor.document.lines)[place].source;
    const clip = await host.invoke("editor_get_original_clip_audio", { projectId: editor.projectId, index }).catch((error) => {
        console.warn("[Editor] No original sound:", errorText(error));
        return {};
    });
    if (clip.exists && clip.path) return clip.path;
    throw Object.assign(new Error(t("Please check if the source video file is accessible.")), { title: t("Original audio not found") });
}

// --- The speech model stays loaded while one works here: loading it takes half a minute ---

let hasLoadedSpeechModel = false;

async function preloadTtsModel(projectId) {
    try {
        await host.invoke("editor_preload_tts", { projectId });
        hasLoadedSpeechModel = true;
    } catch (error) {
        console.warn("[Editor] The speech model is not loaded ahead:", errorText(error));
    }
}

async function releaseTtsModel() {
    if (!hasLoadedSpeechModel) return;
    try {
        await host.invoke("editor_release_tts");
        hasLoadedSpeechModel = false;
    } catch (error) {
        console.warn("[Editor] The speech model stays loaded:", errorText(error));
    }
}

// --- The films ---

const POPOUT_TIME_KEY = "popout-time";
const FILMS_DELAY_MS = 200; // after the lines have been painted: a decoder that starts keeps the page busy

function producedVideoTitle({ projectType }) {
    return t({ 3: "Subtitle Video", 4: "Dubbed Video" }[projectType] ?? "Translated Video");
}

function videoArea() {
    const button = (action, label, picture, attributes = "") => html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="${action}" aria-label="${label}"
            title="${label}" ${attributes}>${picture}</button>`;
    return html`
        <section class="editor-video" aria-label="${t("Video Preview")}">
            <header class="editor-video__header">
                <h2 class="editor-video__title truncate">${t("Video Preview")}</h2>
                <button type="button" class="btn btn-secondary btn-sm" id="btnSyncPlay" data-action="syncPlay">${t("Sync Play")}</button>
                <button type="button" class="btn btn-secondary btn-sm hidden" id="btnStopSync" data-action="stopSync">${t("Stop Sync")}</button>
                ${button("collapse", t("Collapse/Expand"), ICONS.chevronDown, html`aria-expanded="true"`)}
                ${button("popout", t("Pop out to separate window"), ICONS.fullscreen)}
            </header>
            <div class="editor-video__content" id="editorVideos"></div>
        </section>`;
}

async function showEditorVideos(startTime = 0) {
    const editor = _editorState;
    editor.startTime = startTime;
    editor._seekListenersAttached = false; // the elements are new
    fill(document.getElementById("editorVideos"), [
        videoPanel("original", t("Original Video"), t("Loading original video...")),
        videoPanel("target", producedVideoTitle(editor), t("Video not yet generated")),
    ]);
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, FILMS_DELAY_MS)));
    if (editor !== _editorState) return;
    try {
        await VideoPreview.loadPair(editor.project, editor.projectId, editor);
    } catch (error) {
        console.warn("[Editor] The films are not shown:", errorText(error));
    }
}

function toggleVideoCollapse(button) {
    const films = document.getElementById("editorVideos");
    const isClosed = films.classList.toggle("collapsed");
    films.inert = isClosed;
    button.setAttribute("aria-expanded", !isClosed);
}

async function popoutVideoPreview() {
    const editor = _editorState;
    const original = document.getElementById("originalVideo");
    if (!original && !editor.isPoppedOut) {
        toast(t("Video not loaded yet"), "warning");
        return;
    }
    if (original) {
        editor.popout = { currentTime: original.currentTime, wasPlaying: !original.paused };
        localStorage.setItem(POPOUT_TIME_KEY, original.currentTime); // from here on the window keeps it there
        VideoPreview.syncStop(editor);
    }
    const path = async (videoType) => {
        try {
            return (await host.invoke("get_project_video_path", { projectId: editor.projectId, videoType }))?.path ?? "";
        } catch (error) {
            console.warn(`[Editor] No ${videoType} video:`, errorText(error));
            return "";
        }
    };
    try {
        await host.invoke("open_video_preview_window", {
            originalPath: await path("original"),
            targetPath: VideoPreview.hasTargetVideo(editor.project) ? await path("target") : "",
            currentTime: editor.popout.currentTime,
            wasPlaying: editor.popout.wasPlaying,
            origTitle: t("Original Video"),
            targTitle: producedVideoTitle(editor),
        });
    } catch (error) {
        toast(displayError(error, t("Failed to open video preview window")), "error");
        return;
    }
    if (editor !== _editorState || editor.isPoppedOut) return;
    editor.isPoppedOut = true;
    VideoPreview.releaseVideos();
    fill(document.getElementById("editorVideos"), html`
        <p class="editor-video__elsewhere">
            ${t("Video is shown in a separate window")}
            <button type="button" class="btn btn-secondary btn-sm" data-action="restoreVideo">${t("Restore")}</button>
        </p>`);
}

// Closing the window reports back here.
async function restoreVideoPreview() {
    await host.invoke("close_video_preview_window").catch((error) => console.warn("[Editor] Video window:", errorText(error)));
    onPopoutWindowClosed();
}

function onPopoutWindowClosed() {
    if (!_editorState?.isPoppedOut) return; // done already
    _editorState.isPoppedOut = false;
    showEditorVideos(Number(localStorage.getItem(POPOUT_TIME_KEY)));
}

// The shell calls this before any page opens.
function _cleanupEditorVideos() {
    if (!_editorState) return;
    VideoPreview.releaseVideos();
    const { isPoppedOut } = _editorState;
    stopLineSounds();
    _editorState.synced = false;
    _editorState.isPoppedOut = false;
    _editorState = null;
    if (isPoppedOut) host.invoke("close_video_preview_window").catch(() => {});
}
