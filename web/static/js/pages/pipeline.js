// One project's run: its steps as a timeline, live.
//
// What the run reports goes into `pipelineRun`, and draw functions bring the page in line with it.

const WATCHDOG_PERIOD_MS = 10000;
const SILENCE_LIMIT_MS = 300000;
const DRAW_PERIOD_MS = 200;
const LEAVE_DELAY_MS = 1500;
const POLL_PERIOD_MS = 5000; // in a plain browser, which gets no events

let pipelineRun = null;

function newRun(project) {
    return {
        projectId: project.id,
        type: projectTypeOf(project),
        hadFilm: VideoPreview.hasTargetVideo(project), // which stays until this run has made another
        steps: computeActiveSteps(project).map(newStep),
        overall: 0,
        ended: null, // "finished", "paused", "error" or "cancelled"
        download: null, // the model that arrives: {bytes, time, rate}
        announcedModels: new Set(),
        silenceMs: 0, // since the last event
        detach: [], // what ends the listening
        loads: 0, // of the record; an older answer says nothing any more
        refusal: null, // the error for which it did not start
        drawTimer: null,
    };
}

function newStep({ key, label }) {
    // state: waiting, running, completed, error, cancelled or skipped; overlay: a model's progress in place of its own
    const text = () => t("Waiting to start"); // asked each time, since the language may change
    return { key, label, state: "waiting", text, percent: 0, overlay: null, mayRetry: false };
}

function findStep(key) {
    return pipelineRun.steps.find((step) => step.key === key);
}

// --- Opening ---

async function renderPipeline([projectId] = []) {
    if (!projectId) {
        toast(t("Invalid project ID"), "error");
        router.navigate("/");
        return;
    }
    const isRetry = location.hash.includes("fromRetry=1");
    const project = await whileOpen(loadProject(projectId));
    pipelineRun = newRun(project);
    drawPipelinePage(project);
    restoreRunState(project);
    if (pipelineRun.ended) return;

    await whileOpen(attachProgressChannel());
    drawRun();
    const isLive = project.status in getRunningStepMap(pipelineRun.type) || runningProjectId === projectId;
    if (!isLive && !isRetry) await startRun();
    else await reloadRun(projectId); // a step may have begun before the page was listening
}

async function startRun() {
    const run = pipelineRun; // by the answer another may show
    const { projectId } = run;
    run.refusal = null;
    try {
        await api.post("/pipeline/start", { project_id: projectId });
    } catch (error) {
        if (run === pipelineRun) _detachProgressChannel();
        run.refusal = error;
        const isBusy = errorCodeOf(error) === "ERR_PIPELINE_BUSY";
        const message = isBusy ? displayError(error) : displayError(error, t("Failed to start pipeline"));
        showError(message, "pipeline", { level: "modal", error });
    }
    await reloadRun(projectId);
}

async function reloadRun(projectId) {
    const loading = ++pipelineRun.loads;
    try {
        const project = await loadProject(projectId);
        if (pipelineRun.projectId === projectId && pipelineRun.loads === loading) restoreRunState(project);
    } catch (error) {
        if (pipelineRun.ended) console.warn("[Pipeline] No record of the ended run:", error); // its reason shows already
        else showError(displayError(error, t("Failed to load pipeline status")), "pipeline", { level: "modal", error });
    }
}

// What the record says; live events know it better, until the run has failed: then the record alone says why.
function restoreRunState(project) {
    if (pipelineRun.ended && pipelineRun.ended !== "error") return;
    const { status } = project;
    if (isFinishedStatus(status)) pipelineRun.ended = "finished";
    if (status === CANCELLED_STATUS) pipelineRun.ended = "cancelled";
    if (status === FAILED_STATUS) pipelineRun.ended = "error";

    const stages = getPipelineStages(pipelineRun.type);
    const failedAt = pipelineRun.steps.findIndex((step) => step.key === project.failed_step);
    const retried = stepToRetry(project);
    const runningStep = getRunningStepMap(pipelineRun.type)[status];
    const reached = failedAt >= 0 ? failedAt : pipelineRun.steps.findIndex((step) => step.key === runningStep);
    pipelineRun.steps.forEach((step, place) => {
        const skipped = project.skipped_steps?.[step.key]; // the run went on without it
        const isDone = pipelineRun.ended === "finished" || isStepDone(project, stages.find(({ key }) => key === step.key));
        if (skipped && (isDone || place < reached)) setStepState(step, "skipped", () => t(skipped), 100);
        else if (isDone) setStepState(step, "completed", () => t("Completed"), 100);
        else if (pipelineRun.ended === "cancelled") setStepState(step, "cancelled", () => t("Cancelled"), 0);
        else if (pipelineRun.ended === "error" && (failedAt < 0 || place <= failedAt)) {
            setStepState(step, "error", () => failureText(project), 0);
        } else if (step.key === runningStep && step.state === "waiting") setStepState(step, "running", () => t("Processing"));
        step.mayRetry = ["error", "cancelled"].includes(pipelineRun.ended) && step.key === retried;
    });
    pipelineRun.overall = pipelineRun.ended === "finished" ? 100 : Math.max(pipelineRun.overall, project.progress_pct ?? 0);
    drawRun();
}

function failureText({ error_message }) {
    const reason = translatedError(error_message);
    return reason ? `${t("Failed")}: ${reason}` : t("Failed");
}

function setStepState(step, state, text, percent = step.percent) {
    Object.assign(step, { state, text, percent, overlay: null });
}

// --- Drawing ---

function drawPipelinePage(project) {
    showPage(
        html`
            <div class="pipeline-page">
                <header class="work-bar">
                    <button type="button" class="btn btn-ghost" data-action="projects">
                        ${icon("chevronLeft", 16)}<span data-i18n="Projects">${t("Projects")}</span>
                    </button>
                    <button type="button" class="btn btn-ghost btn-square-md" data-action="panel"
                        aria-label="${t("Toggle Sidebar")}" title="${t("Toggle Sidebar")}">${ICONS.sidebarToggle}</button>
                    <button type="button" class="btn btn-danger" data-action="cancel" hidden
                        data-i18n="Cancel Pipeline">${t("Cancel Pipeline")}</button>
                    <span class="work-bar__space"></span>
                    <button type="button" class="btn btn-secondary" data-action="editor" disabled
                        data-i18n="Subtitle Editor">${t("Subtitle Editor")}</button>
                    <button type="button" class="btn btn-secondary" data-action="preview" disabled
                        data-i18n="Video Preview">${t("Video Preview")}</button>
                    ${quickSettingsButton()}
                </header>
                <div class="pipeline-page__columns">
                    <aside id="pipelineParamsPanel" class="params-panel">${renderProjectParamsContent(project)}</aside>
                    <div class="pipeline-page__run">
                        <section class="overall-progress">
                            <h1 class="overall-progress__title" data-i18n="Overall Progress">${t("Overall Progress")}</h1>
                            <span class="overall-progress__text" id="overallText">0%</span>
                            <div class="overall-progress__bar" role="progressbar" aria-label="${t("Overall Progress")}"
                                aria-valuemin="0" aria-valuemax="100">
                                <div class="overall-progress__fill"></div>
                            </div>
                        </section>
                        <div class="run-refusal" role="alert" hidden>
                            <p></p>
                            <button type="button" class="btn btn-primary btn-sm" data-action="start" data-next-focus
                                data-i18n="Retry">${t("Retry")}</button>
                        </div>
                        <ol class="timeline"></ol>
                    </div>
                </div>
            </div>`,
        {
            actions: {
                projects: () => router.navigate(pathBack(project)),
                panel: toggleParamsPanel,
                rename: pipelineRenameProject,
                start: async () => {
                    await attachProgressChannel();
                    await startRun();
                },
                cancel: () => handleCancelPipeline(pipelineRun.projectId),
                editor: () => router.navigate(`/editor/${pipelineRun.projectId}`),
                preview: () => router.navigate(completedProjectRoute(pipelineRun.type, pipelineRun.projectId)),
                retry: (button) => handleRetry(pipelineRun.projectId, button.dataset.step),
            },
            // Opening the page anew would interrupt the live view.
            onLanguage: () => {
                drawTimeline();
                drawRun();
                drawParams(pipelineRun.projectId);
            },
        },
    );
    initParamsPanel();
    drawTimeline();
}

async function drawParams(projectId) {
    const project = await loadProject(projectId);
    const panel = document.getElementById("pipelineParamsPanel");
    if (panel && pipelineRun.projectId === projectId) fill(panel, renderProjectParamsContent(project));
}

function drawTimeline() {
    fill(document.querySelector(".timeline"), pipelineRun.steps
        .map(({ key }) => html`
            <li class="timeline__step" data-step="${key}">
                <span class="timeline__node"></span>
                <div class="timeline__card">
                    <div class="timeline__words">
                        <h2 class="timeline__name"></h2>
                        <p class="timeline__text"></p>
                    </div>
                    <button type="button" class="btn btn-primary btn-sm" data-action="retry" data-step="${key}"
                        data-next-focus hidden>
                        ${t("Retry")}
                    </button>
                    <div class="progress-bar progress-bar--sm"><div class="progress-bar__fill"></div></div>
                </div>
            </li>`));
    drawStepNames();
}

function stepElement(step) {
    return document.querySelector(`.timeline__step[data-step="${step.key}"]`);
}

function drawStepNames() {
    pipelineRun.steps.forEach((step, place) => {
        stepElement(step).querySelector(".timeline__name").textContent = `${place + 1}. ${t(step.label)}`;
    });
}

function drawRun() {
    clearTimeout(pipelineRun.drawTimer);
    pipelineRun.drawTimer = null;
    if (!document.querySelector(".pipeline-page")) return;
    for (const step of pipelineRun.steps) {
        const element = stepElement(step);
        element.dataset.state = step.state;
        element.querySelector(".timeline__text").textContent = step.overlay?.text ?? step.text();
        element.querySelector(".progress-bar__fill").style.width = `${step.overlay?.percent ?? step.percent}%`;
        element.querySelector("[data-action=retry]").hidden = !step.mayRetry;
    }
    document.getElementById("overallText").textContent = `${pipelineRun.overall}%`;
    const bar = document.querySelector(".overall-progress__bar");
    bar.setAttribute("aria-valuenow", pipelineRun.overall);
    bar.firstElementChild.style.width = `${pipelineRun.overall}%`;

    const refusal = document.querySelector(".run-refusal");
    refusal.hidden = !pipelineRun.refusal;
    refusal.firstElementChild.textContent = pipelineRun.refusal ? displayError(pipelineRun.refusal) : "";

    const button = (action) => document.querySelector(`.work-bar [data-action=${action}]`);
    showCancelButton(!pipelineRun.ended && pipelineRun.detach.length > 0);
    button("editor").disabled = !(pipelineRun.ended && findStep("subtitle_recognition")?.state === "completed");
    button("preview").disabled = !(pipelineRun.ended && (pipelineRun.hadFilm || pipelineRun.ended === "finished"));
}

function showCancelButton(isShown) {
    const button = document.querySelector(".work-bar [data-action=cancel]");
    if (button.hidden !== isShown) return; // as it is, perhaps "Cancelling..."
    button.hidden = !isShown;
    button.disabled = false;
    button.textContent = t("Cancel Pipeline");
}

// Progress comes many times a second.
function drawRunSoon() {
    pipelineRun.drawTimer ??= setTimeout(drawRun, DRAW_PERIOD_MS);
}

// --- Following the run ---

async function attachProgressChannel() {
    _detachProgressChannel();
    const { projectId } = pipelineRun;
    pipelineRun.silenceMs = 0;
    if (!host.present()) {
        const timer = setInterval(() => (pipelineRun.ended ? _detachProgressChannel() : reloadRun(projectId)), POLL_PERIOD_MS);
        pipelineRun.detach.push(() => clearInterval(timer));
        return;
    }
    const watchdog = setInterval(warnOfSilence, WATCHDOG_PERIOD_MS);
    pipelineRun.detach.push(() => clearInterval(watchdog));
    host.invoke("restore_dock_progress", { projectId }).catch((error) => console.warn("[Pipeline] Taskbar:", error));
    await listenWhileAttached("pipeline-event", takeRunEvent);
    await listenWhileAttached("model-progress", takeModelProgress);
}

async function listenWhileAttached(event, handler) {
    const { detach } = pipelineRun;
    const end = await host.listen(event, ({ payload }) => handler(payload));
    if (pipelineRun?.detach === detach) detach.push(end);
    else end(); // detached meanwhile
}

function _detachProgressChannel() {
    if (!pipelineRun) return;
    const ends = pipelineRun.detach;
    pipelineRun.detach = [];
    for (const end of ends) end();
    pipelineRun.download = null;
    if (pipelineRun.drawTimer) drawRun(); // the last values are not lost
}

// The page shows more about a download than the notice elsewhere.
function _modelDlDetailViewActive() {
    return Boolean(pipelineRun?.detach.length);
}

function warnOfSilence() {
    pipelineRun.silenceMs += WATCHDOG_PERIOD_MS; // a clock would count the hours in which the computer slept
    if (pipelineRun.ended || pipelineRun.silenceMs <= SILENCE_LIMIT_MS) return;
    pipelineRun.silenceMs = 0;
    toast(
        pipelineRun.download
            ? t("Model download stalled. Check your network connection.")
            : t("Pipeline seems to be stuck. Please check the connection or try restarting."),
        "warning",
    );
}

const RUN_EVENTS = {
    active_steps: showActiveSteps,
    status_updated: showStepStatus,
    translation_progress: showTranslationProgress,
    step_progress: showStepProgress,
    step_retry_available: ({ step_key }) => {
        const step = findStep(step_key);
        if (step) step.mayRetry = true;
        drawRun();
    },
    flow_finished: finishRun,
    flow_paused: pauseRun,
    flow_error: failRun,
    flow_cancelled: () => {
        toast(t("Pipeline cancelled"), "info");
        endRun("cancelled");
        const open = pipelineRun.steps.filter(({ state }) => state !== "completed");
        for (const step of open) setStepState(step, "cancelled", () => t("Cancelled"), 0);
        if (open.length > 0) open[0].mayRetry = true;
        drawRun();
    },
};

function takeRunEvent(payload) {
    pipelineRun.silenceMs = 0;
    if (!payload?.event) {
        console.warn("[Pipeline] Not an event:", payload);
        return;
    }
    if (payload.project_id && payload.project_id !== pipelineRun.projectId) return; // every run reports here
    RUN_EVENTS[payload.event]?.(payload);
}

function showActiveSteps({ steps }) {
    const stages = getPipelineStages(pipelineRun.type).filter(({ key }) => steps.includes(key));
    pipelineRun.steps = stages.map((stage) => findStep(stage.key) ?? newStep(stage));
    drawTimeline();
    drawRun();
}

function showStepStatus({ ui_key, status, message_id, params }) {
    if (ui_key === "translation_complete" && status === "paused") {
        const translation = findStep("translation");
        if (translation) setStepState(translation, "completed", () => t("Translation completed"), 100);
    }
    const step = findStep(ui_key);
    if (step) {
        const isNew = status === "running" && step.state !== "running";
        const percent = status === "completed" ? 100 : isNew ? 0 : step.percent;
        const { overlay } = step;
        setStepState(step, status, () => resolveMessage(message_id, params), percent);
        if (!isNew && status === "running") step.overlay = overlay; // a download goes on
    }
    drawRun();
}

function showTranslationProgress({ progress, total, message_id, params }) {
    const step = findStep("translation");
    if (!step) return;
    setStepState(step, "running", () => resolveMessage(message_id, params));
    if (total > 0) raisePercent(step, Math.round((progress * 100) / total));
    drawRunSoon();
}

function showStepProgress({ ui_key, percent }) {
    if (typeof percent !== "number" || Number.isNaN(percent)) return;
    const value = Math.min(Math.max(Math.round(percent), 0), 100);
    if (ui_key === "overall_progress" || ui_key === "overall") {
        pipelineRun.overall = Math.max(pipelineRun.overall, value);
    } else {
        const step = findStep(ui_key);
        if (!step) return;
        step.overlay = null; // the model is there; the bar belongs to the work now
        raisePercent(step, value);
    }
    if (value === 0 || value === 100) drawRun();
    else drawRunSoon();
}

// An engine that starts over must not take its bar back.
function raisePercent(step, percent) {
    step.percent = Math.max(step.percent, Math.min(percent, 100));
}

// The pipeline sends ids of the dictionary and their parameters.
function resolveMessage(id, params = []) {
    if (!id) return "";
    if (id === "pipeline.engine.progress") return tf(id, [engineText(params[0]), params[1]]);
    return tf(id, params);
}

// Engines say what they do in English, with numbers in it: "Recognizing emotion 3/10...".
function engineText(text) {
    const numbers = text.match(/\d+/g) ?? [];
    let place = 0;
    return tf(text.replace(/\d+/g, () => `{${place++}}`), numbers);
}

// --- How a run ends ---

function endRun(how) {
    pipelineRun.ended = how;
    pipelineRun.download = null;
}

function finishRun() {
    if (pipelineRun.ended === "finished") return;
    endRun("finished");
    pipelineRun.overall = 100;
    const lacking = pipelineRun.steps.filter(({ state }) => state === "skipped"); // their texts say what is missing
    for (const step of pipelineRun.steps) if (!lacking.includes(step)) setStepState(step, "completed", () => t("Completed"), 100);
    drawRun();
    toast(t("Pipeline completed"));
    for (const step of lacking) toast(step.text(), "warning"); // the page leaves for the result
    const opensEditor = location.hash.includes("autoEditor=1");
    _detachProgressChannel();
    refreshProjectList();
    leaveSoon(opensEditor ? `/editor/${pipelineRun.projectId}` : completedProjectRoute(pipelineRun.type, pipelineRun.projectId));
}

function pauseRun() {
    if (pipelineRun.ended === "paused") return;
    endRun("paused");
    drawRun();
    toast(t("Paused for review - edit subtitles in editor"), "info");
    refreshProjectList();
    leaveSoon(`/editor/${pipelineRun.projectId}`);
}

function failRun({ error_message, error_code }) {
    endRun("error");
    const step = pipelineRun.steps.find(({ state }) => state === "error") ?? pipelineRun.steps.find(({ state }) => state === "running");
    const error = Object.assign(new Error(error_message), { error_code });
    if (error_code === "ERR_PIPELINE_FAILED" && step) error.error_params = [t(step.label)];
    showError(displayError(error, t("Pipeline Error")), "pipeline", { level: "modal", error });
    drawRun();
    reloadRun(pipelineRun.projectId);
    if (error_code === "ERR_AUTH_REQUIRED" && api.token) loadUser(); // which tells whether the sign-in has ended
}

function refreshProjectList() {
    api.get("/projects/").then(
        ({ projects }) => setState("projects", projects),
        (error) => console.warn("[Pipeline] The project list was not refreshed:", error.message),
    );
}

// Unless the user leaves first, even if only to come back.
function leaveSoon(path) {
    const { signal } = currentPage;
    setTimeout(() => signal.aborted || router.navigate(path), LEAVE_DELAY_MS);
}

// --- Models that arrive while a step waits for them ---

function takeModelProgress(progress) {
    if (!progress?.state) return;
    pipelineRun.silenceMs = 0;
    const isOver = ["done", "failed"].includes(progress.state);
    const step = pipelineRun.ended
        ? null
        : (pipelineRun.steps.find(({ overlay, state }) => overlay && state === "running") ??
          pipelineRun.steps.find(({ state }) => state === "running"));
    if (isOver) {
        pipelineRun.download = null;
        pipelineRun.announcedModels.delete(progress.model);
        if (step?.overlay) {
            step.overlay = null;
            step.percent = 0;
        }
        drawRun();
        return;
    }
    measureRate(progress.modelReceived);
    if (step) {
        step.overlay = { text: downloadLine(progress), percent: downloadPercent(progress) };
        drawRunSoon();
    } else {
        announceDownload(progress);
    }
}

function measureRate(bytes) {
    const time = Date.now();
    const before = pipelineRun.download;
    let rate = before?.rate;
    if (before && bytes >= before.bytes && time > before.time) {
        const now = ((bytes - before.bytes) * 1000) / (time - before.time);
        rate = rate === undefined ? now : 0.7 * rate + 0.3 * now;
    }
    pipelineRun.download = { bytes, time, rate };
}

function announceDownload({ model, modelTotal, fileIndex }) {
    if (!model || pipelineRun.announcedModels.has(model) || !(modelTotal > 0 || fileIndex >= 1)) return;
    pipelineRun.announcedModels.add(model);
    const size = modelTotal > 0 ? ` (${formatSize(modelTotal)})` : "";
    toast(t("Downloading model for first use") + size, "info", 10000);
}

function downloadPercent({ modelReceived, modelTotal }) {
    return modelTotal > 0 ? Math.min(Math.round((modelReceived * 100) / modelTotal), 100) : 0;
}

function downloadLine(progress) {
    const { state: phase, modelReceived, modelTotal, fileIndex, fileCount } = progress;
    if (phase === "start" && !fileCount) return t("Preparing to download the model...");
    const received = formatSize(modelReceived) || "0 B";
    const parts = [];
    if (modelTotal > 0 && !modelReceived) parts.push(`${t("Downloading model for first use")} (${formatSize(modelTotal)})`);
    else if (modelTotal > 0) {
        const facts = [received, formatSize(modelTotal), downloadPercent(progress)];
        parts.push(tf("Downloading model... {0} of {1} ({2}%)", facts));
    } else parts.push(tf("Downloading model... {0} so far", [received]));
    if (fileCount > 1 && fileIndex >= 1) parts.push(tf("File {0} of {1}", [fileIndex, fileCount]));
    if (pipelineRun.download.rate > 0 && modelTotal > modelReceived) {
        const seconds = Math.max(Math.round((modelTotal - modelReceived) / pipelineRun.download.rate), 1);
        parts.push(`${t("Remaining")} ${formatDuration(seconds)}`);
    }
    return parts.join(" · ");
}

// --- What the user does ---

async function handleCancelPipeline(projectId) {
    const button = document.querySelector(".work-bar [data-action=cancel]");
    button.disabled = true;
    button.textContent = t("Cancelling...");
    try {
        await api.post("/pipeline/cancel", { project_id: projectId });
        toast(t("Cancel request sent"), "info");
    } catch (error) {
        showError(displayError(error, t("Cancel failed")), "pipeline", { level: "modal", error });
        button.disabled = false;
        button.textContent = t("Cancel Pipeline");
    }
}

async function handleRetry(projectId, stepKey) {
    const run = pipelineRun;
    const before = { ended: run.ended, overall: run.overall, steps: run.steps.map((step) => ({ ...step })) };
    const from = pipelineRun.steps.findIndex(({ key }) => key === stepKey);
    pipelineRun.steps.forEach((step, place) => {
        step.mayRetry = false;
        if (place >= from) setStepState(step, "waiting", () => t("Waiting to start"), 0);
        else if (step.state === "cancelled") setStepState(step, "completed", () => t("Completed"), 100);
    });
    Object.assign(pipelineRun, { ended: null, overall: 0, loads: pipelineRun.loads + 1 });
    // Listening first: a quick run is over before the call answers.
    await attachProgressChannel();
    drawRun();
    try {
        await api.post("/pipeline/retry", { project_id: projectId, step_key: stepKey });
        toast(t("Retry initiated"), "info");
    } catch (error) {
        if (run === pipelineRun) _detachProgressChannel();
        Object.assign(run, before);
        drawRun();
        showError(displayError(error, t("Retry Failed")), "pipeline", { level: "modal", error });
    }
}

async function pipelineRenameProject() {
    const { projectId } = pipelineRun;
    const project = await whileOpen(loadProject(projectId));
    showRenameDialog(projectId, project.name, () => drawParams(projectId));
}
