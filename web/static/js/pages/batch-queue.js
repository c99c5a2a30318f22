// The queue of films that are translated one after another: a view of the quick translations' list.

const BATCH_POLL_INTERVAL = 2000;
const WAITING_STEP = "Waiting to start"; // of the film in hand, while a run that was started by hand goes on

let batchQueue = { items: [], running: false };
let batchPolling = null; // ends the polling of the view that shows
let wasQueueCancelled = false; // which tells its end already

// Status of an item: label, look of its pill, what can be done with it.
const BATCH_STATUS = {
    pending: ["Pending", "status-pending", ["remove"]],
    running: ["Running", "status-running", []],
    completed: ["Completed", "status-completed", ["remove"]],
    failed: ["Failed", "status-error", ["retry", "remove"]],
    cancelled: ["Cancelled", "status-cancelled", ["retry", "remove"]],
};

function renderBatchQueueContent(containerId) {
    const { root, signal } = currentPage;
    const button = (action, look, text, sign, attributes = "") => html`
        <button type="button" class="btn ${look}" data-action="queue-${action}" ${attributes}>
            ${sign && icon(sign, 16)}${text}
        </button>`;
    fill(document.getElementById("projectToolbarActions"), [
        button("add", "btn-primary", t("Add Files"), "plus"),
        button("start", "btn-primary", t("Start"), "play", "disabled"),
        button("cancel", "btn-danger", t("Cancel All"), "x", "hidden"),
        button("clear", "btn-ghost", t("Clear Finished"), null, "hidden"),
    ]);
    fill(document.getElementById(containerId), html`
        <div class="projects-grid" id="batchQueueGrid" role="region" aria-label="${t("Batch Queue")}" aria-busy="true">
            <p class="empty-state projects-grid__row">${icon("clipboard", 32)}${t("Loading...")}</p>
        </div>`);
    onActions(root, BATCH_ACTIONS, signal);
    root.addEventListener("keydown", (event) => {
        if (event.key === "Enter" && event.target.matches("[data-action=queue-open]")) event.target.click();
    }, { signal });
    host.listen("batch_queue_complete", ({ payload }) => tellQueueEnd(payload), signal);
    pollBatchQueue();
}

function tellQueueEnd({ completed, failed, needs_login: isResting }) {
    const text = tf("Queue completed: {0} Completed, {1} Failed", [completed, failed]);
    if (!wasQueueCancelled && !isResting) toast(text, failed > 0 ? "warning" : "success", 5000);
    loadBatchQueue();
}

// --- Looking at it while it works ---

async function pollBatchQueue() {
    _batchStopPolling();
    const polling = new AbortController();
    batchPolling = polling;
    currentPage.signal.addEventListener("abort", () => polling.abort());
    repeatUntil(polling.signal, BATCH_POLL_INTERVAL, loadBatchQueue);
    await loadBatchQueue();
}

function _batchStopPolling() {
    batchPolling?.abort();
    batchPolling = null;
}

async function loadBatchQueue() {
    const polling = batchPolling;
    try {
        const queue = await api.get("/batch/queue");
        if (polling !== batchPolling || !document.getElementById("batchQueueGrid")) return;
        batchQueue = { ...queue, items: Array.isArray(queue.items) ? queue.items : [] };
        drawBatchQueue();
        if (!batchQueue.running && !hasBatchItem("pending")) _batchStopPolling();
    } catch (error) {
        console.warn("[BatchQueue] Failed to load:", error);
    }
}

function hasBatchItem(...statuses) {
    return batchQueue.items.some(({ status }) => statuses.includes(status));
}

// --- Drawing ---

function drawBatchQueue() {
    const button = (action) => document.querySelector(`[data-action=queue-${action}]`);
    button("start").hidden = batchQueue.running;
    button("start").disabled = !hasBatchItem("pending");
    button("cancel").hidden = !batchQueue.running;
    button("clear").hidden = !hasBatchItem("completed", "failed", "cancelled");

    const grid = document.getElementById("batchQueueGrid");
    grid.setAttribute("aria-busy", "false");
    if (batchQueue.items.length === 0) {
        fill(grid, html`
            <div class="empty-state projects-grid__row">
                ${icon("clipboard", 32)}
                <p>${t("Batch Queue Empty")}</p>
                <p class="text-muted">${t("Add videos to queue")}</p>
            </div>`);
        return;
    }
    // Only what changed is drawn anew: whoever is on a card with the keyboard stays there.
    const cards = new Map([...grid.querySelectorAll(".project-card")].map((card) => [card.dataset.id, card]));
    const drawn = batchQueue.items.map((item) => {
        const markup = batchCard(item);
        const old = cards.get(item.id);
        const isSame = old?.batchMarkup === markup.text;
        const card = isSame ? old : replaceElement(old ?? document.createElement("article"), markup);
        card.batchMarkup = markup.text;
        showBatchProgress(card, item.progress_pct ?? 0);
        return card;
    });
    for (const shown of [...grid.children]) if (!drawn.includes(shown)) shown.remove();
    drawn.forEach((card, place) => {
        if (grid.children[place] !== card) grid.insertBefore(card, grid.children[place] ?? null);
    });
}

function batchCard(item) {
    const isWaiting = item.status === "running" && item.current_step === WAITING_STEP;
    const [label, look, actions] = isWaiting
        ? [WAITING_STEP, "status-pending", []]
        : (BATCH_STATUS[item.status] ?? [item.status, "status-pending", []]);
    const name = fileNameOf(item.source_file ?? "") || t("Untitled");
    const buttons = {
        retry: ["Retry", "refresh", ""],
        remove: ["Remove", "trash", "btn-ghost--danger"],
    };
    return html`
        <article class="project-card" data-id="${item.id}" data-status="${item.status}" tabindex="0"
            aria-describedby="status-${item.id} error-${item.id}"
            ${item.project_id && html`data-action="queue-open" data-project-id="${item.project_id}"`}>
            <div class="project-card__thumbnail">
                ${icon("video", 32)}
                <span class="project-card__type-badge project-card__type-badge--quick">${t("Quick Translation")}</span>
            </div>
            <h3 class="project-card__title truncate" title="${item.source_file}">${name}</h3>
            ${item.status === "running" && !isWaiting && batchProgress()}
            ${item.status === "failed" && item.error_message && html`
                <p id="error-${item.id}" class="project-card__error text-error" title="${displayError(item.error_message)}">
                    ${displayError(item.error_message)}
                </p>`}
            <footer class="project-card__footer">
                <span id="status-${item.id}" class="status-pill ${look}">${t(label)}</span>
                ${actions.map((action) => {
                    const [text, sign, classes] = buttons[action];
                    return html`
                        <button type="button" class="btn btn-ghost btn-square-sm ${classes}"
                            data-action="queue-${action}" aria-label="${t(text)}" title="${t(text)}">
                            ${icon(sign, 16)}
                        </button>`;
                })}
            </footer>
        </article>`;
}

function batchProgress() {
    return html`
        <div class="project-card__progress">
            <div class="progress-bar progress-bar--sm" role="progressbar" aria-label="${t("Project progress")}"
                aria-valuemin="0" aria-valuemax="100">
                <div class="progress-bar__fill"></div>
            </div>
            <span class="text-brand"></span>
        </div>`;
}

function showBatchProgress(card, percent) {
    const bar = card.querySelector(".progress-bar");
    if (!bar) return;
    bar.setAttribute("aria-valuenow", percent);
    bar.firstElementChild.style.width = `${percent}%`;
    bar.nextElementSibling.textContent = `${percent}%`;
}

// --- What can be done with it ---

const batchItemIdOf = (element) => element.closest(".project-card").dataset.id;

const BATCH_ACTIONS = {
    "queue-add": addBatchFiles,
    "queue-open": ({ dataset: { status, projectId } }) => {
        const page = ["failed", "cancelled"].includes(status) ? "pipeline" : "preview"; // the run's page tells why
        router.navigate(`/${page}/${projectId}?from=batch`);
    },
    "queue-start": async () => {
        if (!(await requireLogin())) return; // all its films are translated
        wasQueueCancelled = false;
        await changeBatchQueue(startBatchQueue, t("Failed to start"), () => toast(t("Starting queue"), "success"));
    },
    "queue-cancel": async () => {
        const question = t("Stop all videos in the queue?");
        if (!(await showConfirm(question, { type: "danger", confirmText: t("Cancel All"), cancelText: t("Back") }))) return;
        wasQueueCancelled = true;
        await changeBatchQueue(() => api.post("/batch/cancel"), t("Failed to cancel"), () => toast(t("Queue cancelled"), "info"));
    },
    "queue-clear": () => changeBatchQueue(() => api.post("/batch/clear"), t("Failed to clear")),
    "queue-retry": (button) =>
        changeBatchQueue(() => api.post(`/batch/items/${batchItemIdOf(button)}/retry`), t("Failed to retry")),
    "queue-remove": async (button) => {
        const id = batchItemIdOf(button);
        const question = t("Remove this video from the queue?");
        if (!(await showConfirm(question, { type: "danger", confirmText: t("Remove") }))) return;
        await changeBatchQueue(() => api.delete(`/batch/items/${id}`), t("Failed to remove"));
    },
};

async function startBatchQueue() {
    try {
        await api.post("/batch/start");
    } catch (error) {
        if (errorCodeOf(error) !== "ERR_QUEUE_RUNNING") throw error; // one that rested goes on with the login itself
    }
}

async function changeBatchQueue(change, failure, onDone) {
    try {
        await change();
        onDone?.();
    } catch (error) {
        toast(displayError(error, failure), "error");
    }
    if (document.getElementById("batchQueueGrid")) await pollBatchQueue();
}

// --- Adding films, all with the same settings ---

async function addBatchFiles() {
    let files;
    try {
        files = await host.invoke("browse_multiple_videos");
    } catch (error) {
        toast(displayError(error, t("Failed to open file dialog")), "error");
        return;
    }
    if (files?.length > 0) showBatchConfiguration(files);
}

function showBatchConfiguration(files) {
    const form = ProjectConfigForm;
    const dialog = createModal({
        title: t("Batch Configuration"),
        size: "large",
        body: html`
            <form id="batchConfiguration" data-action="enqueue">
                <p class="form-help">${tf("{0} videos selected", [files.length])}</p>
                ${form.buildFormHTML({ idPrefix: "batch-", projectType: 2 })}
            </form>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="submit" class="btn btn-primary" form="batchConfiguration">${t("Add to Queue")}</button>`,
        onClose: () => form.cleanup(),
    });
    const submit = dialog.footer.querySelector("[type=submit]");
    onActions(dialog.modal, {
        enqueue: async () => {
            const config = form.collectConfig();
            if (!form.checkVoice(config)) return;
            form.autoSaveCIPresetIfNeeded();
            submit.disabled = true;
            submit.textContent = t("Adding...");
            try {
                await api.post("/batch/enqueue", { files, config });
                dialog.close();
                toast(t("Added to queue"), "success");
                if (document.getElementById("batchQueueGrid")) pollBatchQueue();
            } catch (error) {
                toast(displayError(error, t("Failed to add")), "error");
                submit.disabled = false;
                submit.textContent = t("Add to Queue");
            }
        },
    });
    form.initForm();
    FieldTooltip.attach(dialog.modal);
}
