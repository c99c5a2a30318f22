// Remembers where the user was, and puts errors into words that help.

const RECOVERY_KEY = "app_recovery_data";
const RECOVERY_INTERVAL_MS = 30000;
const RECOVERY_AGE_MS = 24 * 60 * 60 * 1000;

// The first that fits: what the message holds, what to tell, what to suggest.
const KNOWN_FAILURES = [
    [/NetworkError|fetch/, "Network connection failed", "Please check network connection and retry"],
    [/timeout/, "Operation timed out", "Operation timed out, please retry later"],
    [/Unauthorized|^Backend error \(401\)/, "Login expired", "Login expired, please login again"],
];
const SUGGESTIONS = {
    pipeline: "Problem encountered during processing, please retry or contact support",
    upload: "File upload failed, please check file size and network connection",
    save: "Save failed, please check disk space and retry",
};

class ErrorRecovery {
    constructor() {
        setInterval(() => this.save(), RECOVERY_INTERVAL_MS);
        window.addEventListener("beforeunload", () => this.save());
    }

    showError(error, context = "", place = {}) {
        const text = errorText(error);
        const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(text));
        const isProgramFault = !text || /^(Cannot read|undefined is not|TypeError|ReferenceError|SyntaxError)/.test(text);
        const message = known ? t(known[1]) : isProgramFault ? t("An unexpected error occurred") : displayError(error);
        const suggestion = t(known?.[2] ?? SUGGESTIONS[context] ?? "Problem encountered, please retry later");
        toast(`${message}. ${suggestion}`, "error");
        const entry = {
            timestamp: new Date().toISOString(),
            type: error?.name ?? "Error",
            message: text,
            context,
            ...place,
            stack: error?.stack ?? "",
            userAgent: navigator.userAgent,
        };
        storeErrorLogs([entry, ...storedList("error_logs")].slice(0, KEPT_ERRORS));
    }

    getErrorLogs() {
        return storedList("error_logs");
    }

    clearErrorLogs() {
        localStorage.removeItem("error_logs");
    }

    clearRecoveryData() {
        localStorage.removeItem(RECOVERY_KEY);
    }

    // At the start: offers the way back to a run that was under way when the program ended.
    async offerRecovery() {
        const snapshot = this._load();
        const run = snapshot?.pipelineState;
        if (run?.status !== "running" || Date.now() - snapshot.timestamp > RECOVERY_AGE_MS) return;
        await sleep(2000);
        await untilNobodyTypes();
        // Who found the way alone is not asked, nor who has started the queue again.
        if (router.path() === `/pipeline/${run.projectId}` || runningProjectId) return;
        // It may go on all the while, if only the page was loaded anew.
        const project = await loadProject(run.projectId).catch(() => null);
        if (!project || isAtWork(project)) return;
        const question = t("Detected unfinished video processing task from last session, continue?");
        if (await showConfirm(question, { type: "info", confirmText: t("Continue"), staysOpen: true })) {
            router.navigate(`/pipeline/${run.projectId}`);
        } else {
            this.clearRecoveryData();
        }
    }

    _load() {
        try {
            return JSON.parse(localStorage.getItem(RECOVERY_KEY));
        } catch {
            return null;
        }
    }

    save() {
        const snapshot = {
            timestamp: Date.now(),
            currentPage: location.hash,
            pipelineState: runningProjectId && { projectId: runningProjectId, status: "running" },
        };
        localStorage.setItem(RECOVERY_KEY, JSON.stringify(snapshot));
        console.debug("[ErrorRecovery] State auto-saved");
    }
}

window.errorRecovery = new ErrorRecovery();
