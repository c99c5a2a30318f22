// The tools: a list of projects at the left, and the editor of the chosen one beside it.
//
// An editor is a function in a script of its own, called anew whenever its project is chosen or has changed:
//
//     function drawWatermarkEditor(area, project, signal, { isNew })
//
// `area` is the empty element that it fills, `project` the record, and `signal` ends with the editor. When the status of
// the project changes, the editor tells the list by toolProjectChanged(area). Actions belong on `area`.

// By the last part of the address. `cancel` ends the work on a project that is to be deleted.
const VT_TOOL_CONFIG = {
    download: { type: 103, drawEditor: drawDownloadEditor, cancel: cancelProjectDownload },
    "image-watermark": { type: 100, drawEditor: drawWatermarkEditor, cancel: cancelRemoval },
    "video-watermark": { type: 101, drawEditor: drawWatermarkEditor, cancel: cancelRemoval },
    "subtitle-remove": { type: 102, drawEditor: drawSubtitleRemover, cancel: cancelRemoval },
};

const VT_REFRESH_ACTIVE_MS = 5000;
const VT_REFRESH_IDLE_MS = 60000; // a call for the list leaves lines in the log
const VT_REFRESH_IDLE_STATUS = new Set([17, 18, 19, 20, 32]); // done, or waiting for the user

const VT_STATUS_LABELS = {
    0: ["Created", "pending"],
    1: ["Created", "pending"],
    3: ["Processing", "running"],
    17: ["Completed", "completed"],
    18: ["Exported", "completed"],
    19: ["Cancelled", "cancelled"],
    20: ["Failed", "error"],
    31: ["Processing", "running"],
    32: ["Parsed", "pending"],
};

// What was chosen last, by tool.
const chosenToolProjects = {};

async function renderVideoTools(name) {
    const { root, signal } = showPage(html`
        <div class="page list-detail-page">
            <div class="list-detail">
                <div class="card list-detail__list">
                    <button type="button" class="card-new-project tool-new-project" data-action="create">
                        + ${t("New Project")}
                    </button>
                    <div id="toolProjects">${t("Loading...")}</div>
                </div>
                <div class="card list-detail__detail" id="toolEditor"></div>
            </div>
        </div>`);
    const page = new VideoToolPage(name, root, signal);
    await page.open();
}

class VideoToolPage {
    constructor(name, root, signal) {
        Object.assign(this, VT_TOOL_CONFIG[name], { name, signal, projects: [], editorEnd: new AbortController() });
        this.list = root.querySelector("#toolProjects");
        this.area = root.querySelector("#toolEditor");
        signal.addEventListener("abort", () => {
            clearTimeout(this.timer);
            this.editorEnd.abort();
        });
        this.area.addEventListener("tool-project-changed", () => this.load(), { signal });
        onActions(root.querySelector(".list-detail__list"), {
            create: () => showToolProjectCreationForm(name, this.type, ({ id }) => this.show(id, { isNew: true })),
            select: ({ dataset }) => this.choose(dataset.id),
            delete: ({ dataset }) => this.delete(dataset.id),
        }, signal);
    }

    get chosenId() {
        return chosenToolProjects[this.name];
    }

    async open() {
        this.showNothing();
        await this.load();
        const chosen = this.projects.find(({ id }) => id === this.chosenId) ?? this.projects[0];
        if (chosen && !this.signal.aborted) await this.choose(chosen.id);
    }

    // The pause depends on what the list shows.
    refreshLater() {
        clearTimeout(this.timer);
        if (this.signal.aborted) return;
        const isIdle = this.projects.every((project) => VT_REFRESH_IDLE_STATUS.has(toolStatusOf(project)));
        this.timer = setTimeout(
            () => (document.hidden ? this.refreshLater() : this.load()),
            isIdle ? VT_REFRESH_IDLE_MS : VT_REFRESH_ACTIVE_MS,
        );
    }

    async load() {
        try {
            const { projects } = await api.get("/projects/", { type: this.type });
            this.projects = projects;
            this.drawList();
        } catch (error) {
            fill(this.list, html`<p class="text-error">${displayError(error, t("Load failed"))}</p>`);
        }
        this.refreshLater();
    }

    drawList() {
        const rows = this.projects.map((project) => {
            const { id, name, video_title: title, source_file: source } = project;
            const [label, look] = VT_STATUS_LABELS[toolStatusOf(project)] ?? [];
            const isChosen = id === this.chosenId;
            return html`
                <div class="tool-project">
                    <button type="button" class="list-detail__item ${isChosen ? "selected" : ""}" data-action="select"
                        data-id="${id}" aria-current="${isChosen}">
                        <span class="two-lines">${name || t("Untitled")}</span>
                        <small class="two-lines text-muted">${title || fileNameOf(source ?? "")}</small>
                        ${label && html`<span class="status-pill status-${look}">${t(label)}</span>`}
                    </button>
                    <button type="button" class="btn btn-ghost btn-ghost--danger btn-square-md" data-action="delete"
                        data-id="${id}" title="${t("Delete")}" aria-label="${t("Delete")}">${ICONS.trash}</button>
                </div>`;
        });
        const none = hasHiddenProjects() ? "Log in to see the projects of your account" : "No projects yet";
        fill(this.list, rows.length > 0 ? rows : html`<p class="empty-state">${t(none)}</p>`);
    }

    async show(id, options) {
        chosenToolProjects[this.name] = id;
        await this.load();
        await this.choose(id, options);
    }

    async choose(id, options = {}) {
        chosenToolProjects[this.name] = id;
        this.drawList();
        const signal = this.beginEditor();
        fill(this.area, workingLine(t("Loading...")));
        let project;
        try {
            project = await loadProject(id);
        } catch (error) {
            if (!signal.aborted) fill(this.area, html`<p class="text-error" role="alert">${displayError(error)}</p>`);
            return;
        }
        if (signal.aborted) return;
        fill(this.area, "");
        await this.drawEditor(this.area, project, signal, options);
    }

    // Ends the editor that shows.
    beginEditor() {
        this.editorEnd.abort();
        this.editorEnd = new AbortController();
        if (this.signal.aborted) this.editorEnd.abort();
        return this.editorEnd.signal;
    }

    showNothing() {
        this.beginEditor();
        fill(this.area, html`
            <div class="empty-state">${ICONS.emptyState}<p>${t("Select a project or create a new one")}</p></div>`);
    }

    async delete(id) {
        const project = this.projects.find((each) => each.id === id);
        const question = `${t("Are you sure you want to delete this project?")}\n\n${project.name}`;
        if (!(await showConfirm(question, { type: "danger", confirmText: t("Delete") }))) return;
        try {
            await this.cancel(id);
            await api.delete(`/projects/${id}`);
        } catch (error) {
            showError(displayError(error, t("Delete failed")), "project", { level: "modal", error });
            return;
        }
        if (id === this.chosenId) {
            delete chosenToolProjects[this.name];
            this.showNothing();
        }
        await this.load();
    }
}

// A removal that has just begun is not in the record yet.
function toolStatusOf({ id, status }) {
    return isRemovalRunning(id) ? PROCESSING_STATUS : (status ?? 0);
}

// --- For the editors ---

function toolProjectChanged(area) {
    area.dispatchEvent(new CustomEvent("tool-project-changed", { bubbles: true }));
}

function workingLine(text) {
    return html`<p class="tool-working" role="status">${icon("spinner", 20)}${text}</p>`;
}
