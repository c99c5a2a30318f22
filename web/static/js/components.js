// The pieces that every page uses: dialogs, toasts, error texts, the segmented control.
//
// Nothing from outside goes into an inline handler: give the element a data-action and let onActions call a function.

// Calls handlers.rename(element, event) on a click on <button data-action="rename" data-id="...">, when another value
// is chosen in <select data-action="language">, and when <form data-action="save"> is sent; also for markup that comes
// later. An action that takes time runs once at a time, and its failure shows as a message. A field that is changed
// meanwhile has its action run once more.
function onActions(root, handlers, signal) {
    const listen = (type, find) =>
        root.addEventListener(
            type,
            (event) => {
                const element = find(event.target);
                const handler = element && !element.disabled && handlers[element.dataset.action];
                if (!handler) return;
                if (type === "submit") event.preventDefault();
                runAction(element, () => handler(element, event), type === "change");
            },
            { signal },
        );
    const isField = (element) => element?.matches("form, input, select, textarea");
    listen("click", (target) => {
        const element = target.closest("[data-action]");
        return root.contains(element) && !isField(element) ? element : null;
    });
    for (const type of ["change", "submit"]) listen(type, (target) => target.dataset.action && target);
}

const laterChanges = new WeakMap(); // of fields at work: the action for what they hold by now

async function runAction(element, work, isChange) {
    if (element.getAttribute("aria-busy") === "true") {
        if (isChange) laterChanges.set(element, work);
        return;
    }
    try {
        const running = work();
        if (typeof running?.then !== "function") return;
        element.setAttribute("aria-busy", true);
        await running;
    } catch (error) {
        showError(displayError(error), "technical", { error });
    } finally {
        element.removeAttribute("aria-busy");
    }
    const next = laterChanges.get(element);
    laterChanges.delete(element);
    if (next) await runAction(element, next, isChange);
}

// --- Dialogs ---

let modalTexts = 0;

// A dialog acts on the page that opened it and closes with it; `staysOpen` is for one that concerns no page.
function createModal({
    title,
    body = "",
    footer = "",
    size,
    closeOnOverlay = true,
    escCloses = true,
    enterConfirm = false,
    staysOpen = false,
    onClose,
} = {}) {
    const giveFocusBack = rememberFocus(document.activeElement);
    const overlay = document.createElement("div");
    overlay.className = "modal-overlay";
    fill(overlay, html`
        <div class="modal ${size ? `modal--${size}` : ""}" role="dialog" aria-modal="true" tabindex="-1">
            ${title ? modalHeader(title) : ""}
            <div class="modal__body">${body}</div>
            ${footer ? html`<div class="modal__footer">${footer}</div>` : ""}
        </div>`);
    const modal = overlay.firstElementChild;
    const name = title || modal.querySelector(".modal__title, .modal__message, h2, p")?.textContent;
    modal.setAttribute("aria-label", name ?? "");
    const texts = [...modal.querySelectorAll(".modal__body > p")].filter(({ textContent }) => textContent !== name);
    for (const text of texts) text.id ||= `modalText${++modalTexts}`;
    modal.setAttribute("aria-describedby", texts.map(({ id }) => id).join(" "));
    let isOpen = true;

    function end(fades) {
        if (!isOpen) return;
        isOpen = false;
        document.removeEventListener("keydown", onKey, true);
        const remove = () => {
            const focused = document.activeElement;
            const mayReturn = !focused || focused === document.body || overlay.contains(focused);
            overlay.remove();
            if (!mayReturn) return; // the user has gone on already
            giveFocusBack();
        };
        overlay.classList.add("modal-overlay--leaving");
        overlay.inert = true;
        if (overlay.contains(document.activeElement)) document.activeElement.blur(); // whoever types on is not heard
        if (fades) setTimeout(remove, 150);
        else remove();
        onClose?.();
    }

    function onKey(event) {
        if (event.isComposing || overlay !== topModal()) return;
        if (event.key === "Escape" && escCloses) {
            event.stopPropagation();
            end(true);
        } else if (event.key === "Tab") {
            keepFocusInside(modal, event);
        } else if (event.key === "Enter" && enterConfirm && !event.target.closest?.("button, a, summary, textarea")) {
            event.preventDefault();
            modal.querySelector(".btn-primary:not(:disabled)")?.click();
        }
    }

    overlay.addEventListener("click", (event) => {
        if (event.target.closest("[data-modal-close]")) end(true);
    });
    // The press counts, not the click: marking text may end outside the dialog.
    overlay.addEventListener("mousedown", (event) => {
        if (event.target === overlay && closeOnOverlay) end(true);
    });
    document.addEventListener("keydown", onKey, true);
    if (!staysOpen) currentPage?.signal.addEventListener("abort", () => end(false));
    document.body.append(overlay);
    FieldTooltip.attach(modal);
    requestAnimationFrame(() => isOpen && focusFirst(modal));
    return {
        overlay,
        modal,
        body: modal.querySelector(".modal__body"),
        footer: modal.querySelector(".modal__footer"),
        close: () => end(true),
        forceClose: () => end(false),
    };
}

function modalHeader(title) {
    return html`
        <div class="modal__header">
            <h2 class="modal__title">${title}</h2>
            <button type="button" class="modal__close" data-modal-close aria-label="${t("Close")}">×</button>
        </div>`;
}

function topModal() {
    return [...document.querySelectorAll(".modal-overlay:not(.modal-overlay--leaving)")].at(-1);
}

function focusFirst(modal) {
    if (modal.contains(document.activeElement)) return;
    const target =
        modal.querySelector("[data-autofocus]") ??
        modal.querySelector("input:not([type=hidden], [type=radio], [type=checkbox], :disabled), textarea") ??
        modal.querySelector(".btn-primary:not(:disabled)") ??
        modal;
    target.focus();
    target.select?.();
}

function keepFocusInside(modal, event) {
    const stops = [...modal.querySelectorAll(FOCUSABLE)].filter(
        (element) => !element.disabled && element.getClientRects().length > 0,
    );
    event.preventDefault();
    if (stops.length === 0) return;
    const step = event.shiftKey ? -1 : 1;
    const place = stops.indexOf(document.activeElement);
    const next = place < 0 && step < 0 ? -1 : place + step;
    stops.at(next % stops.length).focus();
}

const MODAL_ICONS = {
    info: ["info", "info"],
    warning: ["warning", "warning"],
    danger: ["warning", "danger"],
    error: ["xCircle", "danger"],
    success: ["check", "success"],
};

function modalIcon(type) {
    const [name, look] = MODAL_ICONS[type] ?? MODAL_ICONS.info;
    return html`<span class="modal__icon modal__icon--${look}">${icon(name, 24)}</span>`;
}

// For dialogs that come of themselves: the next keys of whoever types would answer them.
async function untilNobodyTypes() {
    while (document.activeElement?.matches("input, textarea")) await sleep(500);
}

// Answers true or false. What destroys something is of the type "danger": Enter then takes nothing away.
function showConfirm(
    message,
    { confirmText = t("Confirm"), cancelText = t("Cancel"), type = "warning", staysOpen } = {},
) {
    const isDanger = type === "danger";
    return new Promise((resolve) => {
        let answer = false;
        const dialog = createModal({
            body: html`${modalIcon(type)}<p class="modal__message">${message}</p>`,
            footer: html`
                <button type="button" class="btn btn-secondary" data-modal-close ${isDanger ? "data-autofocus" : ""}>
                    ${cancelText}
                </button>
                <button type="button" class="btn ${isDanger ? "btn-danger" : "btn-primary"}" data-action="confirm">
                    ${confirmText}
                </button>`,
            size: "confirm",
            closeOnOverlay: false,
            enterConfirm: true,
            staysOpen,
            onClose: () => resolve(answer),
        });
        onActions(dialog.modal, {
            confirm: () => {
                answer = true;
                dialog.close();
            },
        });
    });
}

// Answers the text, or null.
function showPrompt(
    message,
    value = "",
    { confirmText = t("Confirm"), cancelText = t("Cancel"), placeholder = "" } = {},
) {
    return new Promise((resolve) => {
        let answer = null;
        const dialog = createModal({
            body: html`
                <p class="modal__message form-group">${message}</p>
                <input class="form-input" type="text" value="${value}"
                    placeholder="${placeholder}" aria-label="${message}">`,
            footer: html`
                <button type="button" class="btn btn-secondary" data-modal-close>${cancelText}</button>
                <button type="button" class="btn btn-primary" data-action="confirm">${confirmText}</button>`,
            size: "small",
            closeOnOverlay: false,
            enterConfirm: true,
            onClose: () => resolve(answer),
        });
        onActions(dialog.modal, {
            confirm: () => {
                answer = dialog.body.querySelector("input").value;
                dialog.close();
            },
        });
    });
}

function showErrorModal(title, message, { icon: picture = modalIcon("warning"), buttonText = t("OK"), detail } = {}) {
    return createModal({
        body: html`
            ${picture}
            <h2 class="modal__title">${title}</h2>
            <p class="modal__message">${message}</p>
            ${detail ? technicalDetails(detail) : ""}`,
        footer: html`<button type="button" class="btn btn-primary" data-modal-close>${buttonText}</button>`,
        size: "alert",
        enterConfirm: true,
        staysOpen: true,
    });
}

function technicalDetails(text) {
    return html`<details><summary>${t("View Technical Details")}</summary><pre>${text}</pre></details>`;
}

function showModal(title, message, type = "info", options = {}) {
    return showErrorModal(title, message, { icon: modalIcon(type), ...options });
}

// --- Toasts ---

const MAX_TOASTS = 5;
const TOAST_ICONS = { success: "check", error: "xCircle", warning: "warning", info: "info" };

function toast(message, type = "success", duration = 8000) {
    const isError = type === "error";
    if (isError) {
        console.warn("[TOAST ERROR]", withoutServiceWords(message)); // mostly a slip of the user's, no fault of the program
        addErrorLine("", message);
    }
    const link = isError
        ? html`<button type="button" class="link" data-action="details">${t("View Details")}</button>`
        : "";
    const shown = showToast(html`${message}${link}`, type, isError ? Math.max(duration, 8000) : duration);
    onActions(shown.element, { details: () => toggleErrorPanel(true) });
}

// A toast of any markup. Answers {element, close}.
function showToast(content, type, duration) {
    const container = document.getElementById("toast-container");
    while (container.childElementCount >= MAX_TOASTS) container.firstElementChild.remove();
    const element = document.createElement("div");
    element.className = `toast toast-${type}`;
    element.setAttribute("role", "alert");
    element.setAttribute("aria-live", "assertive");
    fill(element, html`
        ${ICONS[TOAST_ICONS[type]]}
        <div class="toast__text">${content}</div>
        <button type="button" class="toast-close" aria-label="${t("Close notification")}" title="${t("Close")}">×</button>`);
    const close = () => {
        clearTimeout(timer);
        element.classList.add("toast--leaving");
        setTimeout(() => element.remove(), 300);
    };
    const timer = setTimeout(close, duration);
    element.querySelector(".toast-close").addEventListener("click", close);
    // What is said again takes the place of the first.
    [...container.children].find((each) => each.innerHTML === element.innerHTML)?.remove();
    container.append(element);
    return { element, close };
}

// --- Errors ---

function showError(message, category = "technical", { level = "toast", error, statusCode, detail } = {}) {
    const shown = document.querySelectorAll(".modal-overlay:not(.modal-overlay--leaving) .modal__message");
    if ([...shown].some(({ textContent }) => textContent === message)) return;
    const report = error && !isExpectedError(error) ? console.error : console.warn;
    report(`[${category.toUpperCase()} ERROR]`, withoutServiceWords(message), error?.stack ?? "");
    if (level === "silent") return;
    if (level === "dialog") {
        const timestamp = new Date().toISOString();
        window.autoErrorCollector.showErrorDialog({ type: "error", message, error, timestamp, category, statusCode });
    } else if (level === "toast") {
        toast(message, "error");
    } else {
        showModal(t("Error"), message, "error", { detail: detail ?? (error && errorTechnicalDetail(error)) });
    }
}

// One that has words of its own, such as a name that is taken or a disk that is full: the program has not failed.
function isExpectedError(error) {
    return hasText(errorCodeOf(error)) || error?.status < 500;
}

function errorText(error) {
    return typeof error === "string" ? error : (error?.message ?? "");
}

// "ERR_..." of an error, wherever its text holds it: the steps of a run put their name before it.
function errorCodeOf(error) {
    return error?.error_code || /\[([A-Z_][A-Z0-9_]*)\]/.exec(errorText(error))?.[1] || null;
}

function errorTechnicalDetail(error) {
    if (!errorCodeOf(error)) return "";
    const text = errorText(error)
        .replace(/\[[A-Z_][A-Z0-9_]*\]\s*/g, " ")
        .replace(/\s+/g, " ")
        .trim();
    return text.length > 2000 ? `${text.slice(0, 2000)} …` : text;
}

// What to tell the user. With a fallback such as t("Save failed") that stands first.
function displayError(error, fallback) {
    const message = translatedError(error) ?? plainError(error);
    return fallback ? `${fallback}: ${message}` : message;
}

function translatedError(error) {
    const code = errorCodeOf(error);
    const whole = `[${code}] ${errorTechnicalDetail(error)}`; // where one code has several reasons
    if (hasText(whole)) return t(whole);
    if (!code || !hasText(code)) return null;
    const detail = () => errorTechnicalDetail(error); // a path, say
    const text = tf(code, error?.error_params ?? []).replace("{detail}", detail);
    return /\{\d+\}/.test(text) ? null : [text, requestTrouble(error)].filter(Boolean).join(" ");
}

// "Translation failed (HTTP 503)", "Translation failed (connection: refused)": what kept the service from its work.
function requestTrouble(error) {
    const [, status, word] = /\((?:HTTP (\d+)\)$|(timeout|connection|network): )/.exec(errorTechnicalDetail(error)) ?? [];
    if (status) return serviceReport(status);
    return word ? t("ERR_NETWORK") : "";
}

function serviceReport(status) {
    return tf("The service reported an error ({0}). Please try again later.", [status]);
}

function plainError(error) {
    // Never the whole reply, which may be a page.
    if (error?.status) {
        return error.service_words ?? serviceReport(error.status);
    }
    // What the web view says of a film or picture is English everywhere.
    if (["EncodingError", "NotSupportedError"].includes(error?.name)) return t("The file is damaged or of an unknown kind");
    const text = errorText(error)
        .replace(/\[ERR_[A-Z0-9_]*\]\s*/g, "")
        .trim();
    return !text || /^ERR_[A-Z0-9_]+$/.test(text) ? t("An error occurred, please try again") : text;
}

// --- Two to four views of which one is shown ---

const Segmented = {
    // items: {id, label, icon, suffix, hidden}; icon and suffix are markup.
    render({ items, activeId, attr = "tab", label = "" }) {
        const buttons = items.map((item) => {
            const isActive = item.id === activeId;
            const classes = `segmented-control__item ${isActive ? "active" : ""} ${item.hidden ? "hidden" : ""}`;
            return html`
                <button type="button" class="${classes}" role="tab" data-${attr}="${item.id}"
                    aria-selected="${isActive}" tabindex="${isActive && !item.hidden ? 0 : -1}">
                    ${item.icon ?? ""}${item.label}${item.suffix ?? ""}
                </button>`;
        });
        return html`<div class="segmented-control" role="tablist" aria-label="${label}">${buttons}</div>`;
    },

    wire(root, { attr = "tab", onPick }) {
        const control = root.querySelector(".segmented-control") ?? root;
        control.addEventListener("click", (event) => {
            const item = event.target.closest(`[data-${attr}]`);
            if (item) onPick(item.dataset[attr]);
        });
        control.addEventListener("keydown", (event) => {
            const items = [...control.querySelectorAll(`[data-${attr}]:not(.hidden)`)];
            const place = items.indexOf(event.target);
            const moves = {
                ArrowRight: (place + 1) % items.length,
                ArrowLeft: (place - 1 + items.length) % items.length,
                Home: 0,
                End: items.length - 1,
            };
            const next = items[moves[event.key]];
            if (place < 0 || !next) return;
            event.preventDefault();
            next.focus();
            onPick(next.dataset[attr]);
        });
    },

    setActive(root, { attr = "tab", activeId }) {
        for (const item of root.querySelectorAll(`.segmented-control [data-${attr}]`)) {
            const isActive = item.dataset[attr] === activeId;
            item.classList.toggle("active", isActive);
            item.setAttribute("aria-selected", isActive);
            item.tabIndex = isActive && !item.classList.contains("hidden") ? 0 : -1;
        }
    },
};

// --- Layout, languages ---

const LANG_NAME_MAP = { ...LANGUAGES, auto: "Auto-detect" };

function _langDisplayName(code) {
    return code === "auto" ? t("Auto-detect") : (LANG_NAME_MAP[code] ?? code);
}

function enterFullScreen() {
    document.getElementById("app-layout").classList.add("app-layout--fullscreen");
}

function exitFullScreen() {
    document.getElementById("app-layout").classList.remove("app-layout--fullscreen");
}

// For the narrow bars of full-screen pages.
function quickSettingsButton({ title = t("Settings") } = {}) {
    return html`
        <button type="button" class="btn btn-ghost btn-square-md quick-settings-btn" aria-haspopup="dialog"
            aria-expanded="false" aria-label="${title}" title="${title}">${ICONS.sliders}</button>`;
}
