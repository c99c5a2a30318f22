// Remembers uncaught errors with what the user did before, and reports them where the user has agreed to that.

const KEPT_ERRORS = 50;
const KEPT_ACTIONS = 20;
const REPORT_INTERVAL_MS = 5000;
const CONSENT_DELAY_MS = 30000;

// Without room for them they are not kept: a failure here would be one more error to collect.
function storeErrorLogs(errors) {
    try {
        localStorage.setItem("error_logs", JSON.stringify(errors));
    } catch (error) {
        console.warn("[AutoErrorCollector] Not kept:", error.message);
    }
}

class AutoErrorCollector {
    constructor() {
        this._suppressed = new Set(storedList("suppressed_errors"));
        this._actions = [];
        this._hasConsent = false;
        this._lastReport = -Infinity;
        this._dialog = null;
        this._listen();
    }

    hasConsent() {
        return this._hasConsent;
    }

    setConsent(hasConsent) {
        this._hasConsent = hasConsent;
        localStorage.setItem("error_reporting_asked", "1");
    }

    // After the configuration has been read; who has never answered is asked a while later.
    start(config) {
        this._hasConsent = config.error_reporting_consent === true;
        if (!localStorage.getItem("error_reporting_asked")) setTimeout(() => this._askForConsent(), CONSENT_DELAY_MS);
    }

    // {type, message, filename, lineno, colno, error, timestamp, category, statusCode}
    async handleError(info) {
        const fingerprint = errorFingerprint(info);
        if (this._suppressed.has(fingerprint)) return;
        const stack = info.error?.stack ?? "";
        const entry = { ...info, error: undefined, stack, fingerprint, actions: this._actions };
        storeErrorLogs([...storedList("error_logs"), entry].slice(-KEPT_ERRORS));
        console.warn("[AutoErrorCollector] Unhandled error:", info.message, stack.slice(0, 500));
        if (!this._hasConsent) return;
        await this._send(info, "", this._actions).catch((error) => {
            console.warn("[AutoErrorCollector] Not reported:", error.message);
        });
    }

    showErrorDialog(info) {
        if (this._dialog || this._suppressed.has(errorFingerprint(info))) return;
        this._dialog = createModal({
            title: t("An error occurred"),
            body: errorReportForm(info),
            footer: html`
                <button type="button" class="btn btn-ghost" data-action="suppress">
                    ${t("Don't show this error again")}
                </button>
                <button type="button" class="btn btn-secondary" data-modal-close>${t("Ignore")}</button>
                <button type="button" class="btn btn-primary" data-action="send">${t("Send Report")}</button>`,
            size: "large",
            staysOpen: true,
            onClose: () => {
                this._dialog = null;
            },
        });
        onActions(this._dialog.modal, {
            suppress: () => {
                this._suppressed.add(errorFingerprint(info));
                localStorage.setItem("suppressed_errors", JSON.stringify([...this._suppressed]));
                this._dialog.close();
            },
            send: () => this._sendFromDialog(info),
        });
    }

    async _sendFromDialog(info) {
        const comment = this._dialog.body.querySelector("textarea").value;
        try {
            await api.post("/system/report-error", errorReport(info, comment, this._actions.slice(-10)));
            toast(tf("Thank you! This is kept on your computer, in {0}", [window._settingsData.error_dir]));
            this._dialog?.close();
        } catch (error) {
            console.warn("[AutoErrorCollector] Not reported:", error.message);
            toast(t("Failed to send report, please try again"), "error");
        }
    }

    async _send(info, comment, actions) {
        const now = Date.now();
        if (now - this._lastReport < REPORT_INTERVAL_MS) return;
        this._lastReport = now;
        await api.post("/system/report-error", errorReport(info, comment, actions));
    }

    _listen() {
        window.addEventListener("error", ({ message, filename, lineno, colno, error }) => {
            if (!message || message.includes("ResizeObserver loop") || error?._shownToUser) return;
            const timestamp = new Date().toISOString();
            this.handleError({ type: "error", message, filename, lineno, colno, error, timestamp });
        });
        window.addEventListener("unhandledrejection", ({ reason }) => {
            if (reason?._shownToUser) return;
            this.handleError({
                type: "unhandledrejection",
                message: errorText(reason) || String(reason),
                error: reason,
                timestamp: new Date().toISOString(),
            });
        });
        document.addEventListener(
            "click",
            (event) => {
                const target = event.target.closest?.("button, a, input, [role=button]");
                if (target) this._remember("click", describeElement(target));
            },
            true,
        );
        window.addEventListener("hashchange", () => this._remember("navigate", location.hash));
    }

    _remember(action, target) {
        const entry = { action, target, timestamp: new Date().toISOString(), url: location.hash };
        this._actions = [...this._actions, entry].slice(-KEPT_ACTIONS);
    }

    _askForConsent() {
        const question = showToast(
            html`<strong>${t("Help us improve")}</strong>
            <div>${t("Keep a report of every error on this computer? It helps to find the cause.")}</div>
            <div class="toast__actions">
                <button type="button" class="btn btn-primary btn-sm" data-action="enable">${t("Enable")}</button>
                <button type="button" class="btn btn-secondary btn-sm" data-action="settings">
                    ${t("Go to Settings")}
                </button>
                <button type="button" class="btn btn-ghost btn-sm" data-action="later">${t("Not now")}</button>
            </div>`,
            "info",
            8000,
        );
        const answered = (then) => () => {
            localStorage.setItem("error_reporting_asked", "1");
            question.close();
            then?.();
        };
        onActions(question.element, {
            enable: answered(() => this._enableReporting()),
            settings: answered(() => router.navigate("/settings")),
            later: answered(),
        });
    }

    async _enableReporting() {
        try {
            await api.put("/system/config", { error_reporting_consent: true });
            this.setConsent(true);
            toast(t("Error reporting enabled"));
        } catch (error) {
            toast(displayError(error, t("Save failed")), "error");
        }
    }
}

function errorFingerprint({ message, filename = "" }) {
    return `${message}:${filename}`.slice(0, 100);
}

// 'button#save.btn "Save"'
function describeElement(element) {
    const id = element.id ? `#${element.id}` : "";
    const classes = [...element.classList].map((name) => `.${name}`).join("");
    const text = element.textContent.trim().replace(/\s+/g, " ").slice(0, 30);
    return `${element.tagName.toLowerCase()}${id}${classes}${text ? ` "${text}"` : ""}`;
}

function userAgentNames() {
    const firstIn = (names) => names.find(([mark]) => navigator.userAgent.includes(mark))?.[1] ?? "Unknown";
    return {
        os: firstIn([["Mac", "macOS"], ["Win", "Windows"], ["Linux", "Linux"]]),
        browser: firstIn([["Chrome", "Chromium/WebKit"], ["Safari", "WebKit"], ["Firefox", "Gecko"]]),
    };
}

function systemInfo() {
    return {
        app_version: APP_VERSION || "1.0.0",
        git_commit: APP_GIT_COMMIT || "unknown",
        build_time: APP_BUILD_TIME || "unknown",
        ...userAgentNames(),
        resolution: `${screen.width}x${screen.height}`,
        page: location.hash,
    };
}

function errorReport(info, comment, actions) {
    return {
        error_type: info.type,
        error_message: info.message,
        filename: info.filename ?? "",
        lineno: info.lineno ?? 0,
        colno: info.colno ?? 0,
        stack_trace: info.error?.stack ?? "",
        user_actions: actions,
        user_comment: comment,
        category: info.category ?? "technical",
        status_code: info.statusCode ?? null,
        system_info: systemInfo(),
        timestamp: info.timestamp,
    };
}

function errorReportForm(info) {
    const facts = systemInfo();
    const rows = [
        ["Version", facts.app_version],
        ["Commit", facts.git_commit],
        ["Build Time", facts.build_time],
        ["OS", facts.os],
        ["Browser", facts.browser],
        ["Resolution", facts.resolution],
        ["Page", facts.page],
    ];
    return html`
        <p>${t("Sorry, the application encountered a problem. Please help us improve by sending an error report.")}</p>
        <p class="form-group"><strong>${t("Error Summary")}:</strong> ${info.message}</p>
        <strong>${t("System Info")}:</strong>
        <dl class="error-report-dialog__facts">
            ${rows.map(([label, value]) => html`<dt>${t(label)}</dt><dd>${value}</dd>`)}
        </dl>
        <label class="form-label form-label-row" for="errorComment">${t("Add Comment (optional)")}</label>
        <textarea class="form-input" id="errorComment" rows="3"
            placeholder="${t("Please describe what you were doing before encountering the error...")}"></textarea>
        ${technicalDetails(info.error?.stack || t("No stack trace available"))}`;
}

document.addEventListener("DOMContentLoaded", () => {
    window.autoErrorCollector = new AutoErrorCollector();
});
