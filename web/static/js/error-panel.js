// Every error that the page sees, in a panel that stays hidden until somebody looks for it (Ctrl+Shift+D).

const KEPT_ERROR_LINES = 50;
let errorCount = 0;

function toggleErrorPanel(isShown) {
    const panel = document.getElementById("debug-panel");
    panel.hidden = isShown === undefined ? !panel.hidden : !isShown;
}

function countError(mark, message, stack) {
    errorCount++;
    const badge = document.getElementById("error-badge");
    badge.hidden = false;
    badge.textContent = tf("Errors: {0}", [errorCount]);
    badge.title = t("Click to view");
    addErrorLine(mark, message, stack);
}

function addErrorLine(mark, message, stack) {
    const line = document.createElement("div");
    line.className = "debug-line";
    const place = stack?.split("\n").find((each) => /:\d+/.test(each) && !each.includes(message));
    line.textContent = `${new Date().toLocaleTimeString()} ${mark}${message}${place ? `\n${place.trim()}` : ""}`;
    const lines = document.getElementById("debug-lines");
    lines.append(line);
    if (lines.childElementCount > KEPT_ERROR_LINES) lines.firstElementChild.remove();
}

function attachErrorPanel() {
    const holder = document.createElement("div");
    fill(holder, html`
        <section id="debug-panel" aria-label="${t("Error Log")}" hidden>
            <div class="debug-panel__header">
                <span data-i18n="Error Log">${t("Error Log")}</span>
                <button type="button" class="modal__close" aria-label="${t("Close")}">×</button>
            </div>
            <div id="debug-lines"></div>
        </section>
        <button type="button" id="error-badge" hidden></button>`);
    document.body.append(...holder.children);
    document.getElementById("error-badge").addEventListener("click", () => toggleErrorPanel());
    document.querySelector("#debug-panel button").addEventListener("click", () => toggleErrorPanel(false));
    document.addEventListener("keydown", (event) => {
        if (event.ctrlKey && event.shiftKey && event.key.toLowerCase() === "d") {
            event.preventDefault();
            toggleErrorPanel();
        }
    });

    // Uncaught errors arrive here, too: the log's listener writes them to the console.
    const write = console.error;
    console.error = (...values) => {
        write(...values);
        const words = values.map((value) => (typeof value === "object" ? errorText(value) || value?.raw : String(value)));
        countError("✗ ", words.join(" ").trim(), values.find((value) => value?.stack)?.stack);
    };
}
