// What every page may do with a project: load, open, retry, rename and delete it.

// By type: where its projects are listed, and how a card names it.
const PROJECT_LISTS = {
    1: { path: "/", page: "Expert Video Translation", badge: ["translation", "Expert Translation"] },
    2: { path: "/quick", page: "Quick Video Translation", badge: ["quick", "Quick Translation"] },
    3: { path: "/subtitle", page: "Video Subtitle", badge: ["subtitle", "Video Subtitle"] },
    4: { path: "/remix", page: "Video Dub", badge: ["dub", "Video Dub"] },
};

function projectListPath(project) {
    return (PROJECT_LISTS[projectTypeOf(project)] ?? PROJECT_LISTS[1]).path;
}

// Whoever came from the queue goes back to it.
function pathBack(project) {
    const path = projectListPath(project);
    return projectTypeOf(project) === 2 && /[?&]from=batch/.test(location.hash) ? `${path}?view=batch` : path;
}

async function loadProject(projectId) {
    const project = await api.get(`/projects/${projectId}`);
    if (!project) throw new Error("[ERR_PROJECT_NOT_FOUND]");
    return project;
}

const projectsInMaking = new Set(); // their names

// Its film is copied into it, which may take minutes; `show(percent)` hears how far that is. Answers nothing once it was
// cancelled.
async function createProject(data, show) {
    projectsInMaking.add(data.name);
    const endListening = await host.listen("project-creation", ({ payload }) => {
        if (payload.name === data.name) show(payload.percent);
    });
    try {
        return await api.post("/projects/", data);
    } finally {
        endListening();
        projectsInMaking.delete(data.name);
    }
}

function cancelProjectCreation(name) {
    return cancelWork(() => projectsInMaking.has(name), "cancel_project_creation", { name });
}

// Asks until the command has found the work: the call that begins it may still be on its way.
async function cancelWork(isUnderWay, command, args) {
    while (isUnderWay() && !(await host.invoke(command, args))) await sleep(100);
}

function completedProjectRoute(projectType, projectId) {
    return `${[1, 2].includes(projectType) ? "/preview" : "/editor"}/${projectId}`;
}

function viewProject(id) {
    router.navigate(`/editor/${id}`);
}

function viewPipeline(id) {
    router.navigate(`/pipeline/${id}`);
}

async function openProjectDir(path) {
    if (!path) {
        toast(t("Project directory does not exist"), "warning");
        return;
    }
    try {
        if ((await NativeBridge.openDirectory(path)) === false) toast(t("Cannot open directory"), "warning");
    } catch (error) {
        toast(displayError(error, t("Failed to open directory")), "warning");
    }
}

async function retryProject(id) {
    const { signal } = currentPage;
    const failed = (message, error) => showError(message, "pipeline", { level: "modal", error });
    try {
        const step = stepToRetry(await loadProject(id));
        const answer = await api.post("/pipeline/retry", { project_id: id, step_key: step });
        if (!answer?.success) {
            failed(answer?.error || t("Failed to retry project"));
            return;
        }
        toast(t("Project reset successfully. Starting pipeline..."));
        if (!signal.aborted) router.navigate(`/pipeline/${id}?fromRetry=1`);
    } catch (error) {
        failed(displayError(error, t("Failed to retry project")), error);
    }
}

function showDuplicateName(title, name) {
    showErrorModal(title, tf('Project name "{0}" already exists, please choose a different name', [name]));
}

function showProjectFailure(error, title, name) {
    if (errorCodeOf(error) === "ERR_PROJECT_NAME_EXISTS") showDuplicateName(title, name);
    else showError(displayError(error, title), "project", { level: "modal", error });
}

function showRenameDialog(projectId, currentName, onRenamed) {
    const dialog = createModal({
        title: t("Rename Project"),
        body: textField({ id: "newProjectName", label: t("Project name"), value: currentName }),
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="button" class="btn btn-primary" data-action="confirm">${t("Confirm")}</button>`,
        size: "small",
        enterConfirm: true,
    });
    onActions(dialog.modal, { confirm: () => renameProject(projectId, dialog, onRenamed) });
}

async function renameProject(projectId, dialog, onRenamed) {
    const name = dialog.body.querySelector("input").value.trim();
    if (name.length < 2) {
        toast(t(name ? "Project name must be at least 2 characters" : "Project name cannot be empty"), "warning");
        return;
    }
    try {
        await api.put(`/projects/${projectId}`, { name });
    } catch (error) {
        showProjectFailure(error, t("Rename failed"), name);
        return;
    }
    onRenamed(name);
    dialog.close();
    toast(t("Project renamed"));
}

function deleteProject({ id, name = t("This Project") }, onDeleted) {
    const [before, after] = t("Are you sure you want to delete the project {0}?").split("{0}");
    const dialog = createModal({
        title: t("Confirm Delete"),
        body: html`
            <p>${before}<strong>${name}</strong>${after}</p>
            <p class="form-help">${t("This action cannot be undone. Files and records will be deleted.")}</p>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close data-autofocus>${t("Cancel")}</button>
            <button type="button" class="btn btn-danger" data-action="confirm">${t("Delete")}</button>`,
        size: "small",
    });
    onActions(dialog.modal, {
        confirm: async () => {
            try {
                await api.delete(`/projects/${id}`);
                onDeleted();
                toast(t("Project deleted"));
            } catch (error) {
                showError(displayError(error, t("Delete failed")), "project", { level: "modal", error });
            }
            dialog.close();
        },
    });
}
