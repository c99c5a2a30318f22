// The page that shows. A page is a function that the route table names:
//
//     async function renderReport([reportId]) {
//         const report = await whileOpen(api.get(`/reports/${reportId}`));
//         showPage(html`<div class="page"><button data-action="print">${report.title}</button></div>`, {
//             actions: { print: () => api.post("/print", report) },
//         });
//     }
//
// Each opening has an element and a signal of its own. What a page draws late lands in an element that nobody sees any
// more; its listeners and timers end with the signal.

const SLOW_PAGE_MS = 300;

// {route, root, signal, onLeave, hadFocus}: root is the page's element, once it has been drawn; hadFocus tells whether
// the focus was in the page before, or on a link to this one.
let currentPage = null;
let shownView = ""; // its address and its element's classes
const farewells = new Set(); // what pages that were left are still saving

function beginPage(route) {
    const places = [currentPage?.root, document.getElementById("sidebar")];
    const hadFocus = places.some((place) => place?.contains(document.activeElement));
    leavePage();
    const end = new AbortController();
    currentPage = { route, root: null, signal: end.signal, end, onLeave: null, hadFocus };
    const { signal } = currentPage;
    setTimeout(() => !signal.aborted && !currentPage.root && showWaiting(), SLOW_PAGE_MS);
}

// The old page stays in view until the new one is drawn, but nothing on it acts any more.
function leavePage() {
    if (!currentPage) return;
    currentPage.end.abort();
    if (currentPage.root) currentPage.root.inert = true;
    sayFarewell();
}

function sayFarewell() {
    const { onLeave } = currentPage;
    const farewell = (async () => onLeave?.())().catch((error) => console.error("[Page] Not saved:", error));
    farewells.add(farewell);
    farewell.then(() => farewells.delete(farewell));
    return farewell;
}

// The window calls this before the program ends. Answers whether it may: what cannot be saved is the user's to give up.
async function saveLastWords() {
    const isSaved = (await (currentPage && sayFarewell())) !== false;
    if (!isSaved) askToGiveUpWords();
    await untilSaved();
    return isSaved;
}

// Ends when all that pages had to save is saved. For those that read what may have been written a moment ago.
async function untilSaved() {
    await Promise.all(farewells);
}

// Draws the page in place of the one before, or another view under the same address. `markup` is one element.
//   actions      what the clicks on it do: see onActions
//   onLeave      saves what must not be lost; may take its time, and answers false where it failed
//   onLanguage   puts the page into another language; without it the page is opened anew
// A field with "data-autofocus" has the focus at first; WebKit would give it to one with "autofocus" once more, when the
// user types elsewhere already.
// Answers {root, signal}.
function showPage(markup, { actions = {}, onLeave = null, onLanguage } = {}) {
    if (currentPage.root) beginPage(currentPage.route);
    const template = document.createElement("template");
    template.innerHTML = String(markup).trim();
    const root = document.importNode(template.content, true).firstElementChild;
    const { signal, route } = currentPage;
    Object.assign(currentPage, { root, onLeave });
    showFrame(route, root);
    onActions(root, actions, signal);
    FieldTooltip.attach(root);
    window.__langSelfHandler = Boolean(onLanguage);
    if (onLanguage) window.addEventListener("langchange", () => onLanguage(), { signal });
    return { root, signal };
}

function showFrame({ layout, page }, root) {
    const app = document.getElementById("app");
    const place = layout === "account" ? document.getElementById("auth-container") : app;
    if (place !== app) app.replaceChildren();
    if (layout === "account") hideNav();
    else showNav();
    if (layout === "window") enterFullScreen();
    // With the focus on the page's element, a screen reader says the page's name.
    root.tabIndex = -1;
    if (page && !root.hasAttribute("role")) root.setAttribute("role", "region");
    if (page) setPageName(t(page));
    // The same page in another language or view stays where it is.
    const view = `${router.path()} ${root.className}`;
    const isNew = view !== shownView;
    shownView = view;
    if (isNew) place.replaceChildren(root);
    else keepFocus(place, () => place.replaceChildren(root));
    if (isNew) app.scrollTop = 0;
    // Keys go on working on what shows now.
    const first = isNew && root.querySelector("[data-autofocus]");
    const isLost = currentPage.hadFocus && !root.contains(document.activeElement);
    if (first || isLost) (first || root).focus({ preventScroll: true });
}

// The frame comes back with it: it is the way out if nothing follows.
function showWaiting() {
    const waiting = document.createElement("div");
    waiting.className = "page page-waiting";
    waiting.setAttribute("role", "status");
    waiting.textContent = t("Loading...");
    showFrame({ ...currentPage.route, layout: "frame" }, waiting);
}

// What the page waits for before it draws itself. Once the user has gone elsewhere, the answer never comes: the code
// behind `await` then does not run.
function whileOpen(promise) {
    const { signal } = currentPage;
    return new Promise((resolve, reject) => {
        promise.then(
            (value) => signal.aborted || resolve(value),
            (error) => signal.aborted || reject(error),
        );
    });
}

// A film that leaves the page would keep its decoder: some 50 MB each.
new MutationObserver((changes) => {
    const removed = changes.flatMap(({ removedNodes }) => [...removedNodes]).filter((node) => node.querySelectorAll);
    const videos = removed.flatMap((node) => (node.matches("video") ? [node] : [...node.querySelectorAll("video")]));
    videos.filter((video) => !video.isConnected).forEach(releaseVideo);
}).observe(document.documentElement, { childList: true, subtree: true });

// The first picture of an upright film lies on its side until the player has moved.
document.addEventListener("loadeddata", ({ target }) => (target.currentTime ||= 0.001), true);

function releaseVideo(video) {
    video.pause();
    video.removeAttribute("src");
    video.load();
}

function sleep(milliseconds) {
    return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

// Calls `work` again and again until the signal ends.
function repeatUntil(signal, milliseconds, work) {
    if (signal.aborted) return;
    const timer = setInterval(work, milliseconds);
    signal.addEventListener("abort", () => clearInterval(timer));
}

// In place of a page that could not be drawn. An error with a code says what is wrong; any other is a fault of the
// program, and shows with what a developer needs.
function showPageFailure(error) {
    const isKnown = isExpectedError(error) || Boolean(error?._shownToUser);
    const report = isKnown ? console.warn : console.error;
    report("[Router] Page failed:", router.current, error);
    currentPage.route = { ...currentPage.route, layout: "frame" };
    showPage(
        html`
            <div class="error-box" role="alert">
                ${isKnown ? html`<h2>${displayError(error)}</h2>` : failureDetails(t("Route Error"), error)}
                <p class="error-box__actions">
                    <button type="button" class="btn btn-primary" data-action="again">${t("Retry")}</button>
                    <button type="button" class="btn btn-secondary" data-action="projects">${t("Projects")}</button>
                </p>
            </div>`,
        { actions: { again: () => router.dispatch(), projects: () => router.navigate("/") } },
    );
}

function failureDetails(title, error) {
    return html`
        <h2>${title}</h2>
        <p>${t("Route")}: ${router.current}</p>
        <p>${errorText(error)}</p>
        ${technicalDetails(error?.stack)}`;
}
