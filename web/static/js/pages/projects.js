// The lists of projects, one for each type, and the form that makes a new one.

const PROJECTS_GRID_UNITS = 36; // cells of a screenful: full rows in grids of 2, 3, 4 and 6 columns
const PROJECTS_PAGE_SIZE = PROJECTS_GRID_UNITS - 1; // one is the New Project card
const PROJECTS_REFRESH_MS = 3000;
const POPUP_DELAY_MS = 600;
const POPUP_HIDE_MS = 200;
const TRANSLATION_DONE = 11; // complete_step of an expert translation that can be reviewed

let shownProjectType = 2;
let projectsRefreshTimer = null;

// --- The list ---

async function renderProjects(projectType = 1) {
    shownProjectType = projectType;
    if (window._pendingNewProject) {
        window._pendingNewProject = false;
        await showNewProjectForm();
        return;
    }
    const isBatch = projectType === 2 && /[?&]view=batch/.test(location.hash);
    const { root, signal } = showPage(
        html`
            <div class="page projects-page">
                ${projectType === 2 && projectViewBar(isBatch)}
                <div id="projectsContent">
                    <div class="projects-grid" role="region" aria-label="${t("Project list")}" aria-busy="true">
                        ${Array(3).fill(html`<div class="skeleton project-skeleton"></div>`)}
                    </div>
                </div>
            </div>`,
        { actions: PROJECT_ACTIONS, onLeave: clearProjectsRefreshInterval },
    );
    wireProjectCards(root);
    if (isBatch) {
        renderBatchQueueContent("projectsContent");
        return;
    }
    host.listen("pipeline-event", () => {
        if (!projectsRefreshTimer && state.projects.some((project) => isAtWork(project))) startProjectsRefreshInterval();
    }, signal);
    const grid = root.querySelector(".projects-grid");
    try {
        const { projects } = await whileOpen(api.get("/projects/", { type: projectType }));
        setState("projects", projects);
        fillProjectGrid(grid, projects);
    } catch (error) {
        const message = displayError(error, t("Load failed"));
        showError(message, "project", { level: "modal", error });
        fill(grid, html`
            <div class="empty-state projects-grid__row">
                <p class="text-error">${message}</p>
                <button type="button" class="btn btn-primary" data-action="reload">${t("Retry")}</button>
            </div>`);
    }
    grid.setAttribute("aria-busy", "false");
}

function projectViewBar(isBatch) {
    const items = [
        { id: "projects", label: t("Projects") },
        { id: "batch", label: t("Batch Queue") },
    ];
    const views = Segmented.render({ items, activeId: isBatch ? "batch" : "projects", attr: "view", label: t("Projects") });
    setTimeout(() => {
        const bar = document.querySelector(".projects-page .page-header");
        if (bar) Segmented.wire(bar, { attr: "view", onPick: (view) => view !== (isBatch ? "batch" : "projects") && switchProjectView(view) });
    });
    return html`<div class="page-header">${views}<div id="projectToolbarActions" class="form-row"></div></div>`;
}

function switchProjectView(view) {
    window._pendingNewProject = false;
    history.replaceState(null, "", view === "batch" ? "#/quick?view=batch" : "#/quick");
    renderProjects(2);
}

function fillProjectGrid(grid, projects) {
    const newCard = html`
        <button type="button" class="card-new-project" data-action="new">
            <span class="card-new-project__icon">${icon("plus", 28)}</span>
            <span class="card-new-project__label">${t("New Project")}</span>
        </button>`;
    const none = html`
        <p class="projects-grid__row text-muted">
            ${hasHiddenProjects()
                ? t("Log in to see the projects of your account")
                : `${t("No projects yet")} — ${t("Click above to create a new project and get started")}`}
        </p>`;
    fill(grid, [newCard, projects.length === 0 && none]);
    showMoreProjects(grid, PROJECTS_PAGE_SIZE);
    if (projects.some((project) => isAtWork(project))) startProjectsRefreshInterval();
}

// By the ids that show, not by a count: deleting and refreshing shorten both the list and the grid.
function showMoreProjects(grid, count) {
    grid.querySelector("[data-more]")?.remove();
    const shown = new Set([...grid.querySelectorAll(".project-card")].map(({ dataset }) => dataset.id));
    const rest = state.projects.filter(({ id }) => !shown.has(String(id)));
    const next = rest.slice(0, count);
    grid.insertAdjacentHTML("beforeend", html`${next.map(projectCard)}`);
    const remaining = rest.length - next.length;
    if (remaining > 0) {
        grid.insertAdjacentHTML(
            "beforeend",
            html`<div class="projects-grid__row" data-more>
                <button type="button" class="btn btn-secondary" data-action="more">
                    ${tf("Show more ({0} more)", [remaining])}
                </button>
            </div>`,
        );
    }
    queueThumbnails(next);
}

// --- Cards ---

function cardState(project) {
    const status = Number(project.status ?? 0);
    const progress = project.progress_pct ?? 0;
    // An interrupted project may rest at a code above 17, between two steps.
    const isOpen = isRunningStatus(status) || [CANCELLED_STATUS, FAILED_STATUS].includes(status);
    const isReviewable = isFinishedStatus(status) || (progress >= 100 && !isOpen);
    return { status, progress, action: isReviewable ? "review" : "pipeline", rests: !isReviewable && isResting(project) };
}

function projectCard(project) {
    const { status, progress, action, rests } = cardState(project);
    const id = project.id;
    const type = projectTypeOf(project);
    const [look, badge] = (PROJECT_LISTS[type] ?? PROJECT_LISTS[1]).badge;
    const button = (name, label, picture, classes = "") => html`
        <button type="button" class="btn btn-ghost btn-square-sm ${classes}" data-action="${name}"
            aria-label="${t(label)}" title="${t(label)}">${icon(picture, 16)}</button>`;
    return html`
        <article class="project-card" tabindex="0" aria-describedby="status-${id}"
            data-id="${id}" data-action="${action}" data-project-type="${type}"
            data-status="${status}" data-rests="${rests}" data-complete-step="${project.complete_step ?? 0}">
            <div class="project-card__thumbnail">
                ${icon("video", 32)}${project.thumbnail_path ? thumbnailImage(project.thumbnail_path) : ""}
                <span class="project-card__type-badge project-card__type-badge--${look}">${t(badge)}</span>
            </div>
            <h2 class="project-card__title truncate" title="${project.name}">${project.name}</h2>
            <div class="project-card__progress" ${progress > 0 ? "" : "hidden"}>
                <div class="progress-bar progress-bar--sm" role="progressbar" aria-label="${t("Project progress")}"
                    aria-valuemin="0" aria-valuemax="100" aria-valuenow="${progress}">
                    <div class="progress-bar__fill ${progress >= 100 ? "done" : ""}" style="width: ${progress}%"></div>
                </div>
                <span class="${progressLook(progress, status)}">${progress}%</span>
            </div>
            <footer class="project-card__footer">
                <span id="status-${id}" class="status-pill ${rests ? "status-pending" : getStatusClass(status)}"
                    title="${getStatusLabel(status)}">
                    ${rests ? t("Paused") : getStatusLabel(status)}
                </span>
                <div class="project-card__buttons">
                    ${[CANCELLED_STATUS, FAILED_STATUS].includes(status) ? button("retry", "Retry", "refresh") : ""}
                    ${rests && button("continue", "Continue", "play")}
                    ${button("folder", "Open project directory", "folderOpen")}
                    ${status >= 17 && !isAtWork(project) ? button("edit", "Edit subtitles", "subtitles") : ""}
                    ${button("rename", "Rename", "pencil")}
                    ${button("delete", "Delete", "trash", "btn-ghost--danger")}
                </div>
            </footer>
        </article>`;
}

function progressLook(progress, status) {
    if (progress >= 100) return "text-success";
    return status === FAILED_STATUS ? "text-error" : "text-brand";
}

function thumbnailImage(path) {
    return html`<img src="${host.fileUrl(path)}" alt="" loading="lazy" decoding="async">`;
}

function shownProject(id) {
    return state.projects.find((project) => String(project.id) === id);
}

function cardElement(id) {
    return [...document.querySelectorAll(".project-card")].find((card) => card.dataset.id === id);
}

const projectIdOf = (element) => element.closest(".project-card").dataset.id;

const PROJECT_ACTIONS = {
    new: () => showNewProjectForm(),
    more: (button) => showMoreProjects(button.closest(".projects-grid"), PROJECTS_GRID_UNITS),
    reload: () => renderProjects(shownProjectType),
    review: openProjectCard,
    pipeline: openProjectCard,
    retry: (button) => retryProject(projectIdOf(button)),
    continue: (button) => viewPipeline(projectIdOf(button)),
    folder: (button) => openProjectDir(shownProject(projectIdOf(button))?.project_dir),
    edit: (button) => viewProject(projectIdOf(button)),
    rename: (button) => {
        const project = shownProject(projectIdOf(button));
        showRenameDialog(project.id, project.name, (name) => showNewName(project, name));
    },
    delete: (button) => {
        const id = projectIdOf(button);
        deleteProject(shownProject(id), () => forgetProject(id));
    },
};

function openProjectCard({ dataset: { id, action, projectType, status, completeStep } }) {
    hideProjectPopup();
    const type = Number(projectType);
    if (action === "review") router.navigate(completedProjectRoute(type, id));
    else if (type !== 1) viewPipeline(id);
    // How far the work is, not its state, says whether there is a translation to review.
    else if (isRunningStatus(Number(status)) || Number(completeStep) < TRANSLATION_DONE) {
        router.navigate(`/pipeline/${id}?autoEditor=1`);
    } else viewProject(id);
}

// --- What a card's project is set to, beside the card on which the pointer rests ---

let popupTimer = null;

function wireProjectCards(page) {
    page.addEventListener("pointerover", ({ target, relatedTarget }) => {
        const card = target.closest(".project-card");
        if (!card || card.contains(relatedTarget)) return;
        clearTimeout(popupTimer);
        popupTimer = setTimeout(() => showProjectPopup(card), POPUP_DELAY_MS);
    });
    page.addEventListener("pointerout", ({ target, relatedTarget }) => {
        const card = target.closest(".project-card");
        if (card && !card.contains(relatedTarget)) hidePopupSoon();
    });
    page.addEventListener("keydown", (event) => {
        if (event.key === "Enter" && event.target.matches(".project-card")) event.target.click();
    });
    // A picture that cannot be loaded leaves the sign behind it visible.
    page.addEventListener("error", ({ target }) => target.matches?.(".project-card img") && target.remove(), true);
}

function showProjectPopup(card) {
    const project = shownProject(card.dataset.id);
    if (!project || !card.isConnected) return;
    hideProjectPopup();
    const popup = document.createElement("aside");
    popup.className = "card-popup";
    fill(popup, renderProjectParamsContent(project, { flat: true }));
    popup.addEventListener("pointerenter", () => clearTimeout(popupTimer));
    popup.addEventListener("pointerleave", hidePopupSoon);
    document.body.append(popup);
    card.classList.add("project-card--highlighted");
    const box = card.getBoundingClientRect();
    const fitsRight = box.right + 12 + popup.offsetWidth <= innerWidth - 20;
    popup.style.left = `${fitsRight ? box.right + 12 : Math.max(20, box.left - 12 - popup.offsetWidth)}px`;
    popup.style.top = `${Math.max(20, Math.min(box.top, innerHeight - popup.offsetHeight - 20))}px`;
}

function hidePopupSoon() {
    clearTimeout(popupTimer);
    popupTimer = setTimeout(hideProjectPopup, POPUP_HIDE_MS);
}

function hideProjectPopup() {
    clearTimeout(popupTimer);
    document.querySelector(".card-popup")?.remove();
    document.querySelector(".project-card--highlighted")?.classList.remove("project-card--highlighted");
}

// --- While something runs ---

function startProjectsRefreshInterval() {
    clearProjectsRefreshInterval();
    projectsRefreshTimer = setInterval(refreshProjectCards, PROJECTS_REFRESH_MS);
}

// Also when the route leaves the lists.
function clearProjectsRefreshInterval() {
    clearInterval(projectsRefreshTimer);
    projectsRefreshTimer = null;
    hideProjectPopup();
}

async function refreshProjectCards() {
    const timer = projectsRefreshTimer;
    const running = runningProjectId; // the answer may be older than the run's end
    const answer = await api.get("/projects/", { type: shownProjectType }).catch(() => null);
    if (!answer || timer !== projectsRefreshTimer) return;
    setState("projects", answer.projects);
    for (const card of document.querySelectorAll(".project-card")) {
        const project = shownProject(card.dataset.id);
        if (project) refreshCard(card, project);
        else card.remove();
    }
    if (!answer.projects.some((project) => isAtWork(project, running))) clearProjectsRefreshInterval();
}

function refreshCard(card, project) {
    const { status, complete_step: completeStep = card.dataset.completeStep } = project;
    const { progress, rests } = cardState(project);
    if (String(status) !== card.dataset.status || String(rests) !== card.dataset.rests) {
        // Its buttons change with it. The picture stays, so that it does not blink.
        const picture = card.querySelector(".project-card__thumbnail");
        replaceElement(card, projectCard(project)).querySelector(".project-card__thumbnail").replaceWith(picture);
        return;
    }
    const bar = card.querySelector(".progress-bar");
    const text = bar.nextElementSibling;
    card.dataset.completeStep = completeStep;
    card.querySelector(".project-card__progress").hidden = progress <= 0;
    bar.setAttribute("aria-valuenow", progress);
    bar.firstElementChild.style.width = `${progress}%`;
    bar.firstElementChild.classList.toggle("done", progress >= 100);
    text.textContent = `${progress}%`;
    text.className = progressLook(progress, status);
}

// --- Pictures that are missing: only of cards that show, one after the other, once while the program runs ---

const triedThumbnails = new Set();
const waitingThumbnails = [];
let isExtractingThumbnails = false;

function queueThumbnails(projects) {
    if (!host.present()) return;
    for (const { id, thumbnail_backfill: isMissing } of projects) {
        if (!isMissing || triedThumbnails.has(id)) continue;
        triedThumbnails.add(id);
        waitingThumbnails.push(id);
    }
    if (!isExtractingThumbnails) extractThumbnails();
}

async function extractThumbnails() {
    isExtractingThumbnails = true;
    while (waitingThumbnails.length > 0) {
        const projectId = waitingThumbnails.shift();
        try {
            const path = await host.invoke("extract_project_thumbnail", { projectId });
            if (path) showThumbnail(projectId, path);
        } catch (error) {
            console.warn("[Projects] Thumbnail backfill failed for", projectId, error);
        }
    }
    isExtractingThumbnails = false;
}

function showThumbnail(projectId, path) {
    const project = shownProject(projectId);
    if (project) {
        project.thumbnail_path = path;
        delete project.thumbnail_backfill;
    }
    const area = cardElement(projectId)?.querySelector(".project-card__thumbnail");
    if (area && !area.querySelector("img")) area.insertAdjacentHTML("beforeend", thumbnailImage(path));
}

function showNewName({ id }, name) {
    const project = shownProject(String(id));
    const title = cardElement(String(id))?.querySelector(".project-card__title");
    if (project) project.name = name;
    if (title) Object.assign(title, { textContent: name, title: name });
}

function forgetProject(id) {
    setState("projects", state.projects.filter((project) => String(project.id) !== id));
    cardElement(id)?.remove();
    hideProjectPopup();
    const grid = document.querySelector(".projects-grid");
    if (grid && state.projects.length === 0) fillProjectGrid(grid, []);
}
