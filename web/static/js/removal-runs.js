// Removals of watermarks and subtitles that are under way. They go on when their page is left; whoever opens the project
// again finds them here.

const REMOVAL_EVENTS = ["subtitle-remove-progress", "watermark-video-progress"]; // how far one is
const removalRuns = new Map(); // project id -> {frame, total, listeners, ended}

// Calls the command and answers its output path.
function runRemoval(projectId, command, args) {
    return followRemoval(projectId, () => host.invoke(command, { ...args, projectId }));
}

// One that was begun before the window's page was loaded anew. Its record tells the end.
function takeUpRemoval({ id, status }) {
    if (status !== PROCESSING_STATUS || isRemovalRunning(id)) return;
    followRemoval(id, async () => {
        while ((await loadProject(id)).status === PROCESSING_STATUS) await sleep(1000);
    }).catch((error) => console.warn("[Removal]", error));
}

async function followRemoval(projectId, untilItEnds) {
    const run = { frame: 0, total: 0, listeners: new Set() };
    run.ended = new Promise((resolve) => (run.end = resolve));
    removalRuns.set(projectId, run);
    const tell = () => run.listeners.forEach((listener) => listener(run));
    const listening = new AbortController();
    for (const event of REMOVAL_EVENTS) {
        await host.listen(event, ({ payload }) => {
            if (payload.project_id !== projectId) return;
            Object.assign(run, { frame: payload.frame, total: payload.total });
            tell();
        }, listening.signal);
    }
    try {
        return await untilItEnds();
    } finally {
        listening.abort();
        removalRuns.delete(projectId);
        run.end();
        tell();
    }
}

// Calls `draw(run)` now, at each step and at the end, when isRemovalRunning answers false.
function watchRemoval(projectId, draw, signal) {
    const run = removalRuns.get(projectId);
    if (!run) return;
    run.listeners.add(draw);
    signal.addEventListener("abort", () => run.listeners.delete(draw));
    draw(run);
}

function isRemovalRunning(projectId) {
    return removalRuns.has(projectId);
}

// Ends once nothing works on the project any more.
async function cancelRemoval(projectId) {
    takeUpRemoval(await loadProject(projectId));
    const run = removalRuns.get(projectId);
    if (!run) return;
    await cancelWork(() => isRemovalRunning(projectId), "cancel_tool_operation", { key: projectId });
    await run.ended;
}

// A removal also ends this way when its project is deleted.
function showRemovalFailure(error, options) {
    if (errorText(error).includes("cancel")) toast(t("Processing cancelled"), "info");
    else showError(displayError(error, t("Processing failed")), "processing", { ...options, error });
}

// Why the last try failed, as long as there was no other.
function removalFailure({ status, error_message: reason }) {
    return status === FAILED_STATUS && reason && html`
        <p class="text-error" role="alert">${displayError(reason, t("Processing failed"))}</p>`;
}

// "12 / 250", once it is known how many there are.
function removalCount({ frame, total }) {
    return total > 0 ? `${frame} / ${total}` : "";
}

function removalPercent({ frame, total }) {
    return total > 0 ? Math.min(100, Math.round((frame * 100) / total)) : 0;
}

// The source beside the result, where there is one.
function comparedFiles({ source, result }) {
    const box = (label, path, name) => html`
        <figure class="compared-files__file" data-file="${name}">
            <figcaption class="form-label">${label}</figcaption>
            <div class="compared-files__media">${mediaElement(path, label)}</div>
        </figure>`;
    return html`
        <div class="compared-files">
            ${box(t("Original"), source, "source")}${result && box(t("Result"), result, "result")}
        </div>`;
}

// The address changes with time, since a new result may have the old one's name.
function mediaElement(path, label) {
    const url = `${host.fileUrl(path)}?t=${Date.now()}`;
    if (isPicturePath(path)) return html`<img src="${url}" alt="${label}">`;
    return html`<video src="${url}" preload="auto" controls aria-label="${label}"></video>`;
}

function isPicturePath(path) {
    return /\.(png|jpe?g|webp|bmp)$/i.test(path);
}

function fileNameOf(path) {
    return path.slice(path.lastIndexOf("/") + 1);
}

function folderOf(path) {
    return path.slice(0, path.lastIndexOf("/"));
}

function removalProgressBar() {
    return html`
        <div class="removal-progress" data-part="progress" hidden>
            <div class="progress-bar" role="progressbar" aria-label="${t("Progress")}" aria-valuemin="0" aria-valuemax="100">
                <div class="progress-bar__fill"></div>
            </div>
            <span data-part="progressText"></span>
        </div>`;
}

function drawRemovalProgress(root, percent, text) {
    const area = root.querySelector("[data-part=progress]");
    area.hidden = false;
    area.firstElementChild.setAttribute("aria-valuenow", percent);
    area.querySelector(".progress-bar__fill").style.width = `${percent}%`;
    area.querySelector("[data-part=progressText]").textContent = text;
}
