// Subtitles burned into a film or picture, removed: in the editor area of the tools page, and as a page of its own that
// can also cancel and do it again.

function removeSubtitles(project, threshold) {
    const source = project.source_path ?? project.source_file;
    return isPicturePath(source)
        ? runRemoval(project.id, "subtitle_remove_image", { imagePath: source, threshold })
        : runRemoval(project.id, "subtitle_remove_video", { videoPath: source, threshold });
}

function thresholdField({ label, least, value, hint }) {
    return html`
        <div class="form-group">
            <label class="form-label" for="removalThreshold">${label}</label>
            <div class="form-row">
                <input type="range" id="removalThreshold" min="${least}" max="0.5" step="0.05" value="${value}">
                <output for="removalThreshold">${Number(value).toFixed(2)}</output>
            </div>
            ${hint && html`<p class="form-help">${hint}</p>`}
        </div>`;
}

// Calls `choose` with the number whenever the slider moves.
function wireThreshold(root, choose, signal) {
    root.addEventListener(
        "input",
        ({ target }) => {
            if (target.id !== "removalThreshold") return;
            root.querySelector("output[for=removalThreshold]").textContent = Number(target.value).toFixed(2);
            choose(Number(target.value));
        },
        { signal },
    );
}

// --- On the tools page ---

function drawSubtitleRemover(area, project, signal) {
    let threshold = 0.2;
    let shown = project;

    function draw() {
        const isRunning = isRemovalRunning(project.id);
        const result = shown.output_path;
        fill(area, html`
            <div class="removal-editor removal-editor--scrolls">
                ${comparedFiles({ source: shown.source_path ?? shown.source_file, result })}
                <section class="card">
                    <h3 class="card__title">${t("Detection Settings")}</h3>
                    ${thresholdField({
                        label: t("Threshold"), least: 0.05, value: threshold,
                        hint: t("Lower = more sensitive, detects more text. Higher = stricter detection."),
                    })}
                    <div class="form-row">
                        <button type="button" class="btn btn-primary" data-action="${result ? "open" : "start"}"
                            ${isRunning ? "disabled" : ""}>
                            ${isRunning ? t("Processing...") : result ? t("Open Result") : t("Start Processing")}
                        </button>
                        ${isRunning && html`
                            <button type="button" class="btn btn-danger" data-action="cancel">${t("Cancel")}</button>`}
                    </div>
                    ${!isRunning && removalFailure(shown)}
                    ${removalProgressBar()}
                </section>
            </div>`);
    }

    async function showEnd() {
        const fresh = await loadProject(project.id);
        if (signal.aborted) return;
        shown = fresh;
        draw();
        toolProjectChanged(area);
    }

    function watch() {
        watchRemoval(
            project.id,
            (run) => {
                if (isRemovalRunning(project.id)) {
                    drawRemovalProgress(area, removalPercent(run), removalCount(run));
                } else showEnd().catch((error) => console.error("[SubtitleRemoval]", error));
            },
            signal,
        );
    }

    async function start() {
        const removal = removeSubtitles(shown, threshold);
        draw();
        watch();
        toolProjectChanged(area);
        try {
            await removal;
            toast(t("Processing complete"));
        } catch (error) {
            showRemovalFailure(error);
        }
    }

    takeUpRemoval(project);
    draw();
    watch();
    wireThreshold(area, (value) => (threshold = value), signal);
    onActions(
        area,
        { start, cancel: () => cancelRemoval(project.id), open: () => router.navigate(`/tool-subtitle/${project.id}`) },
        signal,
    );
}

// --- As a page of its own ---

const REMOVAL_STATES = { 17: "Completed", 19: "Cancelled", 20: "Failed", 31: "Processing..." };

async function renderToolSubtitleEditor([projectId] = []) {
    let project = await whileOpen(loadProject(projectId));
    let threshold = 0.2;
    const { root, signal } = showPage(
        html`
            <div class="tool-page">
                <header class="work-bar">
                    <button type="button" class="btn btn-ghost" data-action="back">${icon("chevronLeft", 16)}${t("Back")}</button>
                    <h1 class="list-detail__name">${t("Subtitle Removal")}</h1>
                    <span class="work-bar__space"></span>
                    ${quickSettingsButton()}
                </header>
                <div class="tool-page__content" data-part="content"></div>
            </div>`,
        { actions: { back: () => router.navigate("/subtitle-remove"), start, cancel, folder: openOutput } },
    );
    const content = root.querySelector("[data-part=content]");

    function draw(state = REMOVAL_STATES[project.status] ?? "Pending") {
        const isRunning = isRemovalRunning(projectId);
        const source = project.source_path ?? project.source_file;
        fill(content, html`
            <div class="list-detail__header">
                <h2 class="list-detail__name truncate">${fileNameOf(project.source_file ?? source)}</h2>
                <span class="tag">${t(isRunning ? "Processing..." : state)}</span>
            </div>
            ${comparedFiles({ source, result: project.output_path })}
            ${thresholdField({ label: t("Detection Threshold"), least: 0.1, value: threshold })}
            <div class="form-row">
                <button type="button" class="btn btn-primary" data-action="start" ${isRunning ? "hidden" : ""}>
                    ${t("Remove Subtitles")}
                </button>
                <button type="button" class="btn btn-danger" data-action="cancel" ${isRunning ? "" : "hidden"}>
                    ${t("Cancel")}
                </button>
                ${project.output_path && html`
                    <button type="button" class="btn btn-secondary" data-action="folder">${t("Open Output")}</button>`}
            </div>
            ${!isRunning && removalFailure(project)}
            ${removalProgressBar()}`);
    }

    function watch() {
        watchRemoval(
            projectId,
            (run) => {
                const percent = removalPercent(run);
                if (isRemovalRunning(projectId)) drawRemovalProgress(content, percent, `${percent}%`);
                else showEnd().catch((error) => console.error("[SubtitleRemoval]", error));
            },
            signal,
        );
    }

    async function showEnd(state) {
        const fresh = await loadProject(projectId);
        if (signal.aborted) return;
        project = fresh;
        draw(state);
    }

    async function start() {
        const removal = removeSubtitles(project, threshold);
        draw();
        watch();
        try {
            await removal;
            toast(t("Processing completed"));
        } catch (error) {
            showRemovalFailure(error, { level: "modal" });
            if (errorText(error).includes("cancel")) await showEnd("Cancelled");
        }
    }

    async function cancel() {
        toast(t("Cancelling..."), "info");
        await cancelRemoval(projectId);
    }

    function openOutput() {
        return host.invoke("open_directory", { path: folderOf(project.output_path) });
    }

    takeUpRemoval(project);
    draw();
    watch();
    wireThreshold(root, (value) => (threshold = value), signal);
}
