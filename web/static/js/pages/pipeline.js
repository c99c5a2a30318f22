// One project's run: its steps as a timeline, live.
//
// What the run reports goes into `run`, and draw functions bring the page in line with it.

const WATCHDOG_PERIOD_MS = 10000;
const SILENCE_LIMIT_MS = 300000;
const DRAW_PERIOD_MS = 200;
const LEAVE_DELAY_MS = 1500;
const POLL_PERIOD_MS = 5000; // in a plain browser, which gets no events

let run = null;

function newRun(project) {
    return {
        projectId: project.id,
        type: projectTypeOf(project),
        steps: computeActiveSteps(project).map(newStep),
        overall: 0,
        ended: null, // "finished", "paused", "error" or "cancelled"
        download: null, // the model that arrives: {bytes, time, rate}
        announcedModels: new Set(),
        lastEvent: Date.now(),
        detach: [], // what ends the listening
        drawTimer: null,
    };
}

function newStep({ key, label }) {
    // state: waiting, running, completed, error, cancelled or skipped; overlay: a model's progress in place of its own
    const text = () => t("Waiting to start"); // asked each time, since the language may change
    return { key, label, state: "waiting", text, percent: 0, overlay: null, mayRetry: false };
}

function findStep(key) {
    return run.steps.find((step) => step.key === key);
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
    run = newRun(project);
    drawPipelinePage(project);
    restoreState(project);
    if (run.ended) return;

    await whileOpen(attachProgressChannel());
    drawAll();
    const isLive = project.status in getRunningStepMap(run.type) || runningProjectId === projectId;
    if (!isLive && !isRetry) await startRun();
    else await repaint(projectId); // a step may have begun before the page was listening
}

async function loadProject(projectId) {
    const project = await api.get(`/projects/${projectId}`);
    if (!project) throw new Error("[ERR_PROJECT_NOT_FOUND]");
    return project;
}

async function startRun() {
    const { projectId } = run;
    try {
        await api.post("/pipeline/start", { project_id: projectId });
    } catch (error) {
        _detachProgressChannel();
        const isBusy = errorCodeOf(error) === "ERR_PIPELINE_BUSY";
        const message = isBusy ? displayError(error) : displayError(error, t("Failed to start pipeline"));
        showError(message, "pipeline", { level: "modal", error });
    }
    await repaint(projectId);
}

async function repaint(projectId) {
    try {
        const project = await loadProject(projectId);
        if (run?.projectId === projectId) restoreState(project);
    } catch (error) {
        showError(displayError(error, t("Failed to load pipeline status")), "pipeline", { level: "modal", error });
    }
}

// What the record says; live events know it better.
function restoreState(project) {
    if (run.ended) return;
    const { status } = project;
    if (isFinishedStatus(status)) run.ended = "finished";
    if (status === CANCELLED_STATUS) run.ended = "cancelled";
    if (status === FAILED_STATUS) run.ended = "error";

    const stages = getPipelineStages(run.type);
    const failedAt = run.steps.findIndex((step) => step.key === project.failed_step);
    const runningStep = getRunningStepMap(run.type)[status];
    run.steps.forEach((step, place) => {
        const isDone = run.ended === "finished" || isStepDone(project, stages.find(({ key }) => key === step.key));
        if (run.ended === "cancelled") setStep(step, "cancelled", () => t("Cancelled"), 0);
        else if (isDone) setStep(step, "completed", () => t("Completed"), 100);
        else if (run.ended === "error" && (failedAt < 0 || place <= failedAt)) {
            setStep(step, "error", () => failureText(project), 0);
        } else if (step.key === runningStep && step.state === "waiting") setStep(step, "running", () => t("Processing"));
        step.mayRetry = run.ended === "error" && place === failedAt;
    });
    run.overall = run.ended === "finished" ? 100 : Math.max(run.overall, project.progress_pct ?? 0);
    drawAll();
}

function failureText({ error_message }) {
    const reason = translatedError(error_message);
    return reason ? `${t("Failed")}: ${reason}` : t("Failed");
}

function setStep(step, state, text, percent = step.percent) {
    Object.assign(step, { state, text, percent, overlay: null });
}

// --- Drawing ---

function drawPipelinePage(project) {
    showPage(
        `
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
                <main class="pipeline-page__run">
                    <section class="overall-progress">
                        <h2 class="overall-progress__title" data-i18n="Overall Progress">${t("Overall Progress")}</h2>
                        <span class="overall-progress__text" id="overallText">0%</span>
                        <div class="overall-progress__bar" role="progressbar" aria-label="${t("Overall Progress")}"
                            aria-valuemin="0" aria-valuemax="100">
                            <div class="overall-progress__fill"></div>
                        </div>
                    </section>
                    <ol class="timeline"></ol>
                </main>
            </div>
        </div>`,
        {
            actions: {
                projects: () => router.navigate((PROJECT_LISTS[run.type] ?? PROJECT_LISTS[1]).path),
                panel: toggleParamsPanel,
                cancel: () => handleCancelPipeline(run.projectId),
                editor: () => router.navigate(`/editor/${run.projectId}`),
                preview: () => router.navigate(completedProjectRoute(run.type, run.projectId)),
                retry: (button) => handleRetry(run.projectId, button.dataset.step),
            },
            // Opening the page anew would interrupt the live view.
            onLanguage: () => {
                drawTimeline();
                drawAll();
                drawParams(run.projectId);
            },
        },
    );
    initParamsPanelState();
    drawTimeline();
}

async function drawParams(projectId) {
    const project = await loadProject(projectId);
    const panel = document.getElementById("pipelineParamsPanel");
    if (panel) panel.innerHTML = renderProjectParamsContent(project);
}

function drawTimeline() {
    document.querySelector(".timeline").innerHTML = run.steps
        .map(({ key }) => `
            <li class="timeline__step" data-step="${key}">
                <span class="timeline__node"></span>
                <div class="timeline__card">
                    <h3 class="timeline__name"></h3>
                    <p class="timeline__text"></p>
                    <button type="button" class="btn btn-primary btn-sm" data-action="retry" data-step="${key}" hidden>
                        ${t("Retry")}
                    </button>
                    <div class="progress-bar progress-bar--sm"><div class="progress-bar__fill"></div></div>
                </div>
            </li>`)
        .join("");
    drawNames();
}

function stepElement(step) {
    return document.querySelector(`.timeline__step[data-step="${step.key}"]`);
}

function drawNames() {
    run.steps.forEach((step, place) => {
        stepElement(step).querySelector(".timeline__name").textContent = `${place + 1}. ${t(step.label)}`;
    });
}

function drawAll() {
    clearTimeout(run.drawTimer);
    run.drawTimer = null;
    if (!document.querySelector(".pipeline-page")) return;
    for (const step of run.steps) {
        const element = stepElement(step);
        element.dataset.state = step.state;
        element.querySelector(".timeline__text").textContent = step.overlay?.text ?? step.text();
        element.querySelector(".progress-bar__fill").style.width = `${step.overlay?.percent ?? step.percent}%`;
        element.querySelector("[data-action=retry]").hidden = !step.mayRetry;
    }
    document.getElementById("overallText").textContent = `${run.overall}%`;
    const bar = document.querySelector(".overall-progress__bar");
    bar.setAttribute("aria-valuenow", run.overall);
    bar.firstElementChild.style.width = `${run.overall}%`;

    const button = (action) => document.querySelector(`.work-bar [data-action=${action}]`);
    showCancelButton(!run.ended && run.detach.length > 0);
    button("editor").disabled = !["finished", "paused"].includes(run.ended) || !isPathThere("/editor/:id");
    button("preview").disabled = run.ended !== "finished" || !isPathThere(completedProjectRoute(run.type, ":id"));
}

function showCancelButton(isShown) {
    const button = document.querySelector(".work-bar [data-action=cancel]");
    if (button.hidden !== isShown) return; // as it is, perhaps "Cancelling..."
    button.hidden = !isShown;
    button.disabled = false;
    button.textContent = t("Cancel Pipeline");
}

// Progress comes many times a second.
function drawSoon() {
    run.drawTimer ??= setTimeout(drawAll, DRAW_PERIOD_MS);
}

function isPathThere(path) {
    return isPageThere(ROUTES.find((route) => route.path === path));
}

// --- Following the run ---

async function attachProgressChannel() {
    _detachProgressChannel();
    const { projectId } = run;
    run.lastEvent = Date.now();
    if (!host.present()) {
        const timer = setInterval(() => (run.ended ? _detachProgressChannel() : repaint(projectId)), POLL_PERIOD_MS);
        run.detach.push(() => clearInterval(timer));
        return;
    }
    const watchdog = setInterval(warnOfSilence, WATCHDOG_PERIOD_MS);
    run.detach.push(() => clearInterval(watchdog));
    host.invoke("restore_dock_progress", { projectId }).catch((error) => console.warn("[Pipeline] Taskbar:", error));
    await listenWhileAttached("pipeline-event", takeRunEvent);
    await listenWhileAttached("model-progress", takeModelProgress);
}

async function listenWhileAttached(event, handler) {
    const { detach } = run;
    const end = await host.listen(event, ({ payload }) => handler(payload));
    if (run?.detach === detach) detach.push(end);
    else end(); // detached meanwhile
}

function _detachProgressChannel() {
    if (!run) return;
    const ends = run.detach;
    run.detach = [];
    for (const end of ends) end();
    run.download = null;
    if (run.drawTimer) drawAll(); // the last values are not lost
}

// The page shows more about a download than the notice elsewhere.
function _modelDlDetailViewActive() {
    return Boolean(run?.detach.length);
}

function warnOfSilence() {
    if (run.ended || Date.now() - run.lastEvent <= SILENCE_LIMIT_MS) return;
    run.lastEvent = Date.now();
    toast(
        run.download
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
        drawAll();
    },
    flow_finished: finishRun,
    flow_paused: pauseRun,
    flow_error: failRun,
    flow_cancelled: () => {
        toast(t("Pipeline cancelled"), "info");
        endRun("cancelled");
        for (const step of run.steps) if (step.state !== "completed") setStep(step, "cancelled", () => t("Cancelled"), 0);
        drawAll();
    },
};

function takeRunEvent(payload) {
    run.lastEvent = Date.now();
    if (!payload?.event) {
        console.warn("[Pipeline] Not an event:", payload);
        return;
    }
    if (payload.project_id && payload.project_id !== run.projectId) return; // every run reports here
    RUN_EVENTS[payload.event]?.(payload);
}

function showActiveSteps({ steps }) {
    const stages = getPipelineStages(run.type).filter(({ key }) => steps.includes(key));
    run.steps = stages.map((stage) => findStep(stage.key) ?? newStep(stage));
    drawTimeline();
    drawAll();
}

function showStepStatus({ ui_key, status, message_id, params }) {
    if (ui_key === "translation_complete" && status === "paused") {
        const translation = findStep("translation");
        if (translation) setStep(translation, "completed", () => t("Translation completed"), 100);
    }
    const step = findStep(ui_key);
    if (step) {
        const isNew = status === "running" && step.state !== "running";
        const percent = status === "completed" ? 100 : isNew ? 0 : step.percent;
        const { overlay } = step;
        setStep(step, status, () => resolveMessage(message_id, params), percent);
        if (!isNew && status === "running") step.overlay = overlay; // a download goes on
    }
    drawAll();
}

function showTranslationProgress({ progress, total, message_id, params }) {
    const step = findStep("translation");
    if (!step) return;
    setStep(step, "running", () => resolveMessage(message_id, params));
    if (total > 0) raisePercent(step, Math.round((progress * 100) / total));
    drawSoon();
}

function showStepProgress({ ui_key, percent }) {
    if (typeof percent !== "number" || Number.isNaN(percent)) return;
    const value = Math.min(Math.max(Math.round(percent), 0), 100);
    if (ui_key === "overall_progress" || ui_key === "overall") {
        run.overall = Math.max(run.overall, value);
    } else {
        const step = findStep(ui_key);
        if (!step) return;
        step.overlay = null; // the model is there; the bar belongs to the work now
        raisePercent(step, value);
    }
    if (value === 0 || value === 100) drawAll();
    else drawSoon();
}

// An engine that starts over must not take its bar back.
function raisePercent(step, percent) {
    step.percent = Math.max(step.percent, Math.min(percent, 100));
}

// The pipeline sends ids of the dictionary and their parameters.
function resolveMessage(id, params = []) {
    if (!id) return "";
    if (id === "pipeline.engine.progress") return tf(id, [t(params[0]), params[1]]);
    return tf(id, params);
}

// --- How a run ends ---

function endRun(how) {
    run.ended = how;
    run.download = null;
}

function finishRun() {
    if (run.ended === "finished") return;
    endRun("finished");
    run.overall = 100;
    for (const step of run.steps) {
        if (step.state !== "skipped") setStep(step, "completed", () => t("Completed"), 100); // its text says what is missing
    }
    drawAll();
    toast(t("Pipeline completed"));
    const opensEditor = location.hash.includes("autoEditor=1") && isPathThere("/editor/:id");
    _detachProgressChannel();
    refreshProjectList();
    leaveSoon(opensEditor ? `/editor/${run.projectId}` : completedProjectRoute(run.type, run.projectId));
}

function pauseRun() {
    if (run.ended === "paused") return;
    endRun("paused");
    drawAll();
    toast(t("Paused for review - edit subtitles in editor"), "info");
    refreshProjectList();
    leaveSoon(`/editor/${run.projectId}`);
}

function failRun({ error_message, error_code }) {
    endRun("error");
    const step = run.steps.find(({ state }) => state === "error") ?? run.steps.find(({ state }) => state === "running");
    const error = Object.assign(new Error(error_message), { error_code });
    if (error_code === "ERR_PIPELINE_FAILED" && step) error.error_params = [t(step.label)];
    showError(displayError(error, t("Pipeline Error")), "pipeline", { level: "modal", error });
    drawAll();
}

function refreshProjectList() {
    api.get("/projects/").then(
        ({ projects }) => setState("projects", projects),
        (error) => console.warn("[Pipeline] The project list was not refreshed:", error.message),
    );
}

// Only while the user is still here, and only to a page that exists.
function leaveSoon(path) {
    const here = `/pipeline/${run.projectId}`;
    setTimeout(() => {
        if (router.path() === here && isPageThere(router.match(path))) router.navigate(path);
    }, LEAVE_DELAY_MS);
}

// --- Models that arrive while a step waits for them ---

function takeModelProgress(progress) {
    if (!progress?.state) return;
    run.lastEvent = Date.now();
    const isOver = ["done", "failed"].includes(progress.state);
    const step = run.ended
        ? null
        : (run.steps.find(({ overlay, state }) => overlay && state === "running") ??
          run.steps.find(({ state }) => state === "running"));
    if (isOver) {
        run.download = null;
        run.announcedModels.delete(progress.model);
        if (step?.overlay) {
            step.overlay = null;
            step.percent = 0;
        }
        drawAll();
        return;
    }
    measureRate(progress.modelReceived);
    if (step) {
        step.overlay = { text: downloadLine(progress), percent: downloadPercent(progress) };
        drawSoon();
    } else {
        announceDownload(progress);
    }
}

function measureRate(bytes) {
    const time = Date.now();
    const before = run.download;
    let rate = before?.rate;
    if (before && bytes >= before.bytes && time > before.time) {
        const now = ((bytes - before.bytes) * 1000) / (time - before.time);
        rate = rate === undefined ? now : 0.7 * rate + 0.3 * now;
    }
    run.download = { bytes, time, rate };
}

function announceDownload({ model, modelTotal, fileIndex }) {
    if (!model || run.announcedModels.has(model) || !(modelTotal > 0 || fileIndex >= 1)) return;
    run.announcedModels.add(model);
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
    if (run.download.rate > 0 && modelTotal > modelReceived) {
        const seconds = Math.max(Math.round((modelTotal - modelReceived) / run.download.rate), 1);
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
    const before = { ended: run.ended, overall: run.overall, steps: run.steps.map((step) => ({ ...step })) };
    run.steps.forEach((step, place) => {
        step.mayRetry = false;
        if (place >= run.steps.findIndex(({ key }) => key === stepKey)) setStep(step, "waiting", () => t("Waiting to start"), 0);
    });
    Object.assign(run, { ended: null, overall: 0 });
    // Listening first: a quick run is over before the call answers.
    await attachProgressChannel();
    drawAll();
    try {
        await api.post("/pipeline/retry", { project_id: projectId, step_key: stepKey });
        toast(t("Retry initiated"), "info");
    } catch (error) {
        _detachProgressChannel();
        Object.assign(run, before);
        drawAll();
        showError(displayError(error, t("Retry Failed")), "pipeline", { level: "modal", error });
    }
}

async function pipelineRenameProject() {
    const { projectId } = run;
    const project = await loadProject(projectId).catch(() => null);
    if (!project) return;
    showRenameDialog(projectId, project.name, () => drawParams(projectId));
}
