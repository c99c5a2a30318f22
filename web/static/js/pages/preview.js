// A finished translation: its settings beside the source film and the new one, which play in step.

let previewState = {}; // also what VideoPreview keeps of the two films

async function renderPreview([projectId]) {
    const project = await whileOpen(loadProject(projectId));
    previewState = { project, synced: false };
    const { root, signal } = showPage(
        html`
        <div class="preview-page">
            <header class="work-bar">
                <button type="button" class="btn btn-ghost" data-action="back">${icon("chevronLeft", 16)}${t("Projects")}</button>
                <button type="button" class="btn btn-ghost btn-square-md" data-action="panel"
                    aria-label="${t("Toggle Sidebar")}" title="${t("Toggle Sidebar")}">${ICONS.sidebarToggle}</button>
                <span class="work-bar__space"></span>
                <button type="button" class="btn btn-secondary" data-action="folder">${icon("folderOpen", 16)}${t("Open Folder")}</button>
                <button type="button" class="btn btn-primary" data-action="edit"
                    ${isAtWork(project) && html`disabled title="${t("Processing...")}"`}>
                    ${t("Edit")}
                </button>
                ${quickSettingsButton()}
            </header>
            <div class="preview-page__columns">
                <aside class="params-panel">${renderProjectParamsContent(project, { allowRename: false })}</aside>
                <div class="preview-page__main">
                    <div class="page-header">
                        <h1 class="page-title">${t("Video Preview")}</h1>
                        <button type="button" class="btn btn-primary" id="btnSyncPlay" data-action="play">${t("Sync Play")}</button>
                        <button type="button" class="btn btn-secondary hidden" id="btnStopSync" data-action="stop">${t("Stop Sync")}</button>
                    </div>
                    <div class="preview-page__films">
                        ${videoPanel("original", t("Original Video"), t("Loading original video..."))}
                        ${videoPanel("target", t("Translated Video"), t("Translated video not yet generated"))}
                    </div>
                </div>
            </div>
        </div>`,
        {
            actions: {
                back: () => router.navigate(pathBack(project)),
                panel: toggleParamsPanel,
                folder: previewOpenFolder,
                edit: () => router.navigate(`/editor/${projectId}`),
                play: previewSyncPlay,
                stop: previewStopSync,
            },
        },
    );
    initParamsPanel();
    host.listen("pipeline-event", ({ payload }) => {
        if (payload.project_id !== projectId) return;
        if (payload.event.startsWith("flow_")) router.dispatch(); // with the new film
        else Object.assign(root.querySelector("[data-action=edit]"), { disabled: true, title: t("Processing...") });
    }, signal);
    VideoPreview.loadPair(project, projectId, previewState).catch((error) => {
        console.error("[Preview] Failed to load video sources:", error);
    });
}

function previewSyncPlay() {
    return VideoPreview.syncPlay(previewState);
}

function previewStopSync() {
    VideoPreview.syncStop(previewState);
}

function previewOpenFolder() {
    const { video_dir: folder } = previewState.project;
    if (!folder) return toast(t("Video directory not available"), "warning");
    return openProjectDir(folder);
}

// Called before the next page opens: the decoders of both films are freed.
function _cleanupPreviewVideos() {
    if (!document.querySelector(".preview-page")) return;
    VideoPreview.releaseVideos();
    previewState = {};
}
