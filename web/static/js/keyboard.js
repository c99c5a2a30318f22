// The shortcuts of the whole program. Ctrl is Command on a Mac.

const SHORTCUTS = {
    q: quitProgram,
    w: quitProgram, // there is one window
    n: () => requestNewProject(),
    o: () => router.navigate("/"),
    ",": () => router.navigate("/settings"),
    "shift+r": () => openFeedbackDialog(),
    r: () => router.navigate(location.hash.slice(1) || "/"),
    "/": () => openHelpCenter(),
};

function quitProgram() {
    NativeBridge.quitApp().catch((error) => {
        console.error("[Keyboard] Cannot quit:", error);
        window.close();
    });
}

document.addEventListener("keydown", (event) => {
    const modifier = /Mac/.test(navigator.platform) ? event.metaKey : event.ctrlKey;
    if (!modifier || event.altKey) return;
    const key = event.key.toLowerCase();
    if (["z", "y"].includes(key) && event.target.matches?.("input, textarea")) {
        event.preventDefault();
        stepThroughTyping(event.target, key === "z" && !event.shiftKey ? "undo" : "redo");
        return;
    }
    if (key === "f" && !event.shiftKey) {
        focusSearchField(event);
        return;
    }
    const action = event.shiftKey ? SHORTCUTS[`shift+${key}`] : SHORTCUTS[key];
    if (!action) return;
    event.preventDefault();
    if (!topModal() || action === quitProgram) action(); // an open dialog comes first
});

function focusSearchField(event) {
    const field = document.getElementById("searchInput");
    if (router.path() !== "/feedback-admin" || !field) return;
    event.preventDefault();
    field.focus();
    field.select();
}
