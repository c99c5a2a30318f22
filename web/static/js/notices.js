// What the native side tells the user of its own accord: questions before the end, first downloads, updates, crashes.

function attachNotices() {
    host.listen("confirm-quit", ({ payload }) => askBeforeQuitting(payload));
    host.listen("model-progress", ({ payload }) => announceModelDownload(payload));
    host.listen("batch_queue_complete", ({ payload }) => payload.needs_login && offerLogin());
    if (!host.present()) return;
    showCrashNotice();
    attachUpdater();
}

// --- Quitting while work runs ---

let isAskingToQuit = false;

async function askBeforeQuitting(work) {
    if (isAskingToQuit) return;
    isAskingToQuit = true;
    const isTask = work === "pipeline"; // a download goes on at the next start
    const question = isTask ? t("A task is still running. Quit anyway?") : t("A model is still downloading. Quit anyway?");
    const accept = await showConfirm(question, { type: isTask ? "danger" : "warning", confirmText: t("Quit"), staysOpen: true });
    isAskingToQuit = false;
    answerQuitting(accept);
}

function answerQuitting(accept) {
    host.invoke("quit_answer", { accept }).catch((error) => console.error("[Quit] Not answered:", error));
}

// Their page could not save them, say because the disk is full.
async function askToGiveUpWords() {
    if (isAskingToQuit) return;
    isAskingToQuit = true;
    const page = currentPage;
    const question = t("You have unsaved changes. Discard them and leave?");
    const accept = await showConfirm(question, { type: "danger", confirmText: t("Quit"), staysOpen: true });
    isAskingToQuit = false;
    if (accept) page.onLeave = null;
    answerQuitting(accept); // after a "no", running work is asked about again the next time
}

// --- The queue rests until somebody signs in anew ---

async function offerLogin() {
    await untilNobodyTypes();
    if (api.token) await loadUser(); // which finds out that the sign-in has ended
    else if (currentPage.route.layout !== "account") await signInHere();
}

// --- Models that are fetched when they are first needed ---

const announcedModels = new Set();

function announceModelDownload({ model, modelTotal, state: progress }) {
    if (!model || _modelDlDetailViewActive()) return; // the pipeline page shows more
    if (progress === "done") {
        announcedModels.delete(model);
    } else if (progress === "failed") {
        if (announcedModels.delete(model)) toast(t("Model download failed"), "warning");
    } else if (!announcedModels.has(model) && (modelTotal > 0 || ["file_start", "progress"].includes(progress))) {
        announcedModels.add(model);
        const size = modelTotal > 0 ? ` (${formatSize(modelTotal)})` : "";
        toast(t("Downloading model for first use") + size, "info", 10000);
    }
}

// --- The last run ended in a crash ---

async function showCrashNotice() {
    try {
        const report = await host.invoke("check_crash_report");
        if (!report) return;
        createModal({
            title: t("Crash detected on last run"),
            body: html`
                <p>${t("The application encountered problems during the last run.")}</p>
                <details>
                    <summary>${t("View error summary")}</summary><pre>${report.summary}</pre>
                </details>
                <p class="form-help">
                    ${t("This information is only saved locally. For help, please contact support with error ID:")}
                    <span class="selectable">${report.id}</span>
                </p>`,
            footer: html`<button type="button" class="btn btn-primary" data-modal-close>${t("Got it")}</button>`,
            enterConfirm: true,
            staysOpen: true,
        });
    } catch (error) {
        console.warn("[Crash] No report of the last run:", error);
    }
}

// --- Updates ---

let updateDialog = null;

async function attachUpdater() {
    const isStoreBuild = await host.invoke("is_mas_build").catch(() => false);
    if (isStoreBuild) return; // the store updates it
    host.listen("update-state-changed", ({ payload }) => showUpdateState(payload));
    host.listen("update-restarting", showRestartNotice);
    setTimeout(() => checkForUpdates(false), 3000);
}

async function checkForUpdates(showUpToDate) {
    try {
        const update = await host.invoke("check_for_updates");
        if (!showUpToDate) await untilNobodyTypes();
        if (update) showUpdateDialog(update);
        else if (showUpToDate) toast(t("You are up to date"));
    } catch (error) {
        console.warn("[Update] Check failed:", error);
        if (showUpToDate) toast(`${t("Update check failed:")} ${displayError(error)}`, "error");
    }
}

function showUpdateDialog({ version, date, body }) {
    updateDialog?.forceClose();
    const day = date && new Date(`${date.slice(0, 10)}T00:00`).toLocaleDateString(I18N.getLang(), { dateStyle: "long" });
    updateDialog = createModal({
        title: t("New version available"),
        body: html`
            <p>${t("Version")} ${version} ${day && `(${day})`}</p>
            <pre>${body}</pre>
            <div class="update-progress" hidden>
                <p class="form-help"><span data-part="status"></span> <span data-part="percent"></span></p>
                <div class="progress-bar"><div class="progress-bar__fill"></div></div>
            </div>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close data-autofocus>${t("Remind me later")}</button>
            <button type="button" class="btn btn-primary" data-action="install">${t("Update now")}</button>`,
        staysOpen: true,
        onClose: () => {
            updateDialog = null;
        },
    });
    onActions(updateDialog.modal, { install: startUpdateInstall });
}

async function startUpdateInstall() {
    const question = t("A task is still running. Quit anyway?"); // the new version starts at once
    const options = { type: "danger", confirmText: t("Update now"), staysOpen: true };
    if (runningProjectId && !(await showConfirm(question, options))) return;
    setUpdateButton(false);
    try {
        await host.invoke("download_and_install_update");
    } catch (error) {
        showUpdateState({ Error: displayError(error) });
    }
}

function setUpdateButton(isReady) {
    const button = updateDialog?.footer.querySelector("[data-action=install]");
    if (!button) return;
    button.disabled = !isReady;
    button.textContent = isReady ? t("Update now") : t("Downloading...");
}

// "Checking", "Ready", {Downloading: {progress}} or {Error: text}.
function showUpdateState(update) {
    if (!updateDialog) return;
    const part = (name) => updateDialog.body.querySelector(name);
    const texts = { Checking: t("Checking for updates..."), Ready: t("Download complete, ready to install") };
    let status = texts[update] ?? "";
    if (update?.Downloading) {
        const percent = Math.round(update.Downloading.progress);
        status = t("Downloading update...");
        part("[data-part=percent]").textContent = `${percent}%`;
        part(".progress-bar__fill").style.width = `${percent}%`;
    }
    if (update?.Error) {
        status = `${t("Update failed:")} ${update.Error}`;
        setUpdateButton(true);
    }
    part(".update-progress").hidden = !status;
    part("[data-part=status]").textContent = status;
}

function showRestartNotice() {
    updateDialog?.forceClose();
    createModal({
        title: "",
        body: html`
            <h2 class="modal__title">${t("Installing update")}</h2>
            <p>${t("The application is about to restart, please wait...")}</p>`,
        size: "alert",
        closeOnOverlay: false,
        escCloses: false,
        staysOpen: true,
    });
}
