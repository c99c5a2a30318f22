// Helps people who work by keyboard or screen reader.

document.addEventListener("DOMContentLoaded", () => {
    const link = document.createElement("a");
    link.className = "skip-link";
    link.href = "#app";
    link.dataset.i18n = "Skip to main content";
    link.textContent = t("Skip to main content");
    link.addEventListener("click", (event) => {
        event.preventDefault(); // the address belongs to the router
        currentPage.root?.focus();
    });
    document.body.prepend(link);
});

document.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    for (const menu of document.querySelectorAll(".voice-filter__dropdown")) menu.classList.add("hidden");
});

// --- Where the focus goes when the element that has it goes away ---

const FOCUSABLE = 'button, a[href], input, select, textarea, summary, [tabindex]:not([tabindex="-1"])';

// Answers a function that gives the focus back to the element or, once that is gone, to the card that held it, to what the
// page marks with "data-next-focus", to the next control or to the one before. Whoever stood on none goes to the mark.
function rememberFocus(element) {
    const area = element.closest(".modal, #app") ?? document;
    const cardOf = (each) => each.parentElement?.closest('[tabindex="0"]');
    const stops = [...area.querySelectorAll(FOCUSABLE)];
    const place = stops.indexOf(element);
    const isControl = place >= 0;
    const others = isControl ? [...stops.slice(place + 1), ...stops.slice(0, place).reverse()] : [];
    const own = [element, cardOf(element)];
    const neighbours = others.filter((each) => !cardOf(each)); // a card before the buttons on it
    return () => {
        const marked = area.querySelectorAll("[data-next-focus]");
        const candidates = isControl ? [...own, ...marked, ...neighbours] : [...marked, ...own];
        candidates.some((each) => {
            each?.focus({ preventScroll: true }); // without effect on one that is hidden or switched off
            return each === document.activeElement;
        });
    };
}

let lastFocused = null; // the element that had the focus last
let passFocusOn = null;

document.addEventListener("focusin", ({ target }) => {
    lastFocused = target;
    passFocusOn = rememberFocus(target);
});

function keepFocusSomewhere() {
    if (!lastFocused || ![document.body, lastFocused].includes(document.activeElement)) return;
    if (!lastFocused.isConnected || !(lastFocused.checkVisibility?.() ?? true)) passFocusOn();
}

// --- Live regions: the screen reader hears none of a web view, so the window says what is new in them ---

const knownTexts = new WeakMap(); // of live regions

// What a region holds from the start is no news, unless it is an alert.
function announceNews(region) {
    const text = (region.checkVisibility?.() ?? true) ? wordsOf(region) : "";
    const isNews = region.matches("[role=alert]") || knownTexts.has(region);
    if (text && isNews && text !== knownTexts.get(region) && host.present()) host.invoke("announce", { text });
    knownTexts.set(region, text);
}

// Without its buttons and what is folded away.
function wordsOf(element) {
    const copy = element.cloneNode(true);
    for (const part of copy.querySelectorAll("button, details, [hidden]")) part.remove();
    return copy.textContent.replace(/\s+/g, " ").trim();
}

let pageSettling = null;

function followPage() {
    pageSettling ??= setTimeout(() => {
        pageSettling = null;
        keepFocusSomewhere();
        document.querySelectorAll("[role=alert], [role=status], [aria-live]").forEach(announceNews);
    }, 100);
}

new MutationObserver(followPage).observe(document.documentElement, {
    childList: true, characterData: true, subtree: true, attributeFilter: ["hidden"],
});
