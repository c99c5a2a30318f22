// Markup, with whatever is put into it escaped:
//
//     html`<button title="${name}">${name}</button>`
//     html`<ul>${names.map((name) => html`<li>${name}</li>`)}</ul>`      markup in markup, and lists of it, stay as they are
//     html`<p ${isOpen ? "" : "hidden"}>${hasText && html`<b>${text}</b>`}</p>`
//
// null, undefined and false leave no trace, except that a whole attribute shows false: aria-expanded="${isOpen}".

class Markup {
    constructor(text) {
        this.text = text;
    }
    toString() {
        return this.text;
    }
}

function html(parts, ...values) {
    const text = values.map((value, place) => markupText(value, parts[place].endsWith('="')) + parts[place + 1]);
    return new Markup(parts[0] + text.join(""));
}

function markupText(value, isAttribute) {
    if (value instanceof Markup) return value.text;
    if (Array.isArray(value)) return value.map((each) => markupText(each)).join("");
    if (value === null || value === undefined || (value === false && !isAttribute)) return "";
    return escapeHtml(String(value));
}

// Puts markup, a list of it or a plain text in place of what an element holds.
function fill(element, content) {
    keepFocus(element, () => {
        element.innerHTML = markupText(content);
    });
}

// What is drawn anew takes the focus with it; here its successor gets it: the same button, field or link, or the one
// that moved up into its place.
function keepFocus(element, draw) {
    const focused = document.activeElement;
    if (focused === element || !element.contains(focused)) return draw();
    const { id, name, dataset, localName } = focused;
    const isAlike = (each) =>
        id ? each.id === id : each.localName === localName && each.name === name && each.dataset.action === dataset.action;
    const alike = () => [...element.querySelectorAll(localName)].filter(isAlike);
    const place = alike().indexOf(focused);
    draw();
    const successors = alike();
    return successors[Math.min(place, successors.length - 1)]?.focus({ preventScroll: true });
}

// Puts newer markup in place of an element, and whoever is on it or on one of its buttons onto its successor: a screen
// reader would go on saying what an element said first.
function replaceElement(element, markup) {
    const { activeElement: focused } = document;
    const template = document.createElement("template");
    template.innerHTML = markup.text.trim();
    const fresh = document.importNode(template.content, true).firstElementChild;
    const hadFocus = element.contains(focused);
    element.replaceWith(fresh);
    const button = focused !== element && fresh.querySelector(`[data-action="${focused?.dataset.action}"]`);
    if (hadFocus) (button || fresh).focus({ preventScroll: true });
    return fresh;
}

// Markup of the program's own that comes as text, such as the icons. Never anything from outside.
function trustedMarkup(text) {
    return new Markup(text);
}

function escapeHtml(value) {
    const entities = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
    return String(value || "").replace(/[&<>"']/g, (character) => entities[character]);
}
