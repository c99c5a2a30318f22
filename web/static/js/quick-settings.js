// The menu of the sliders button: theme, accent, font and language without leaving the page.

const QuickSettings = {
    _popup: null,
    _anchor: null, // the button that opened it
    _view: "main",
    _fontFilter: null, // until the font view is first opened

    toggle(button) {
        const wasOpen = this._anchor === button;
        this.close();
        if (!wasOpen) this._open(button);
    },

    close() {
        if (!this._anchor) return;
        this._popup.hidden = true;
        this._anchor = null;
        this._markButtons();
    },

    _open(button) {
        this._anchor = button;
        this._popup ??= this._createPopup();
        this._popup.hidden = false;
        this._markButtons();
        this._show("main");
    },

    _markButtons() {
        for (const button of document.querySelectorAll(".quick-settings-btn")) {
            button.setAttribute("aria-expanded", button === this._anchor);
        }
    },

    _createPopup() {
        const popup = document.createElement("div");
        popup.id = "quickSettingsPopup";
        popup.className = "quick-settings context-menu";
        popup.setAttribute("role", "dialog");
        popup.setAttribute("aria-label", t("Settings"));
        document.body.append(popup);
        onActions(popup, {
            view: (row) => this._show(row.dataset.value),
            theme: (row) => this._choose(() => setTheme(row.dataset.value)),
            accent: (row) => this._choose(() => setAccent(row.dataset.value)),
            font: (row) => this._choose(() => setFont(row.dataset.value)),
            family: (row) => this._choose(() => setSystemFont(row.dataset.value)),
            typed: (row) => this._choose(() => setCustomFont(row.dataset.value)),
            language: (row) => this._choose(() => I18N.setLang(row.dataset.value)),
        });
        popup.addEventListener("input", (event) => {
            this._fontFilter = event.target.value;
            fill(this._popup.querySelector(".quick-settings__fonts"), fontFamilyRows(this._fontFilter));
        });
        popup.addEventListener("keydown", (event) => this._moveFocus(event));
        return popup;
    },

    _choose(apply) {
        apply();
        this._show(this._view);
    },

    _show(view) {
        const focused = this._popup.querySelector(":focus")?.dataset.value;
        const scrolled = this._popup.querySelector(".quick-settings__fonts")?.scrollTop ?? 0;
        const isNew = view !== this._view || focused === undefined;
        if (view === "font" && this._view !== "font") this._enterFontView();
        this._view = view;
        fill(this._popup, QUICK_VIEWS[view](this._fontFilter));
        placeBeside(this._popup, this._anchor, { margin: 8, alignRight: true });
        const rows = [...this._popup.querySelectorAll("button")];
        const row = (!isNew && rows.find((each) => each.dataset.value === focused)) || rows[0];
        row.focus({ preventScroll: true });
        if (view === "font") this._popup.querySelector(".quick-settings__fonts").scrollTop = scrolled;
    },

    async _enterFontView() {
        this._fontFilter = state.font.startsWith(CUSTOM_FONT_PREFIX) ? specificFontFamily(state.font) : "";
        if (state.systemFonts) return;
        await loadSystemFonts();
        if (this._anchor && this._view === "font") this._show("font");
    },

    _moveFocus(event) {
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (!step) return;
        event.preventDefault();
        const rows = [...this._popup.querySelectorAll("button, input")];
        rows.at((rows.indexOf(document.activeElement) + step) % rows.length).focus();
    },
};

const QUICK_VIEWS = {
    main: () =>
        quickMenu(
            t("Settings"),
            [
                ["theme", "eye", "Appearance", t(THEME_CHOICES[state.theme])],
                ["accent", "brush", "Accent Color", t(ACCENT_CHOICES[state.accent])],
                ["font", "textTranslate", "Interface Font", currentFontName()],
                ["language", "chat", "Language", _langDisplayName(I18N.getLang())],
            ].map(([view, picture, label, value]) => html`
                <button type="button" class="context-menu__item" role="menuitem" data-action="view" data-value="${view}">
                    ${ICONS[picture]}${t(label)}
                    <span class="quick-settings__value truncate" title="${value}">${value}</span>${icon("chevronRight", 14)}
                </button>`),
        ),
    theme: () => quickChoices("theme", "Appearance", translated(Object.entries(THEME_CHOICES)), state.theme),
    accent: () => quickChoices("accent", "Accent Color", translated(Object.entries(ACCENT_CHOICES)), state.accent),
    language: () => quickChoices("language", "Language", Object.entries(LANGUAGES), I18N.getLang()),
    font: (filter) => html`
        ${quickHeader("Interface Font")}
        ${quickMenu(t("Interface Font"), FONT_CHOICES.map((choice) =>
            quickOption("font", choice.key, fontChoiceLabel(choice), state.font === choice.key, fontPresetStyle(choice.key)),
        ))}
        <input type="search" class="form-input quick-settings__search" value="${filter}"
            placeholder="${t("Search fonts…")}" aria-label="${t("Search fonts…")}">
        <div class="quick-settings__fonts">${fontFamilyRows(filter)}</div>`,
};

function quickMenu(label, rows) {
    return html`<div role="menu" aria-label="${label}">${rows}</div>`;
}

function quickChoices(action, label, choices, chosen) {
    const rows = choices.map(([key, words]) => quickOption(action, key, words, key === chosen));
    return [quickHeader(label), quickMenu(t(label), rows)];
}

function quickHeader(label) {
    return html`
        <div class="quick-settings__header">
            <button type="button" class="btn btn-ghost btn-square-sm" data-action="view" data-value="main"
                aria-label="${t("Back")}" title="${t("Back")}">${ICONS.chevronLeft}</button>
            ${t(label)}
        </div>`;
}

function quickOption(action, value, label, isChosen, style = "", tag = "") {
    return html`
        <button type="button" class="context-menu__item" role="menuitemradio" aria-checked="${isChosen}"
            data-action="${action}" data-value="${value}" title="${label}" ${style}>
            <span class="quick-settings__check">${isChosen ? ICONS.check : ""}</span>
            <span class="truncate">${label}</span>${tag}
        </button>`;
}

function fontPresetStyle(key) {
    return html`style="font-family: var(--font-${key})"`;
}

function currentFontName() {
    return specificFontFamily(state.font) || fontChoiceLabel(fontChoiceByKey(state.font));
}

// The installed families that fit the text, and the text itself when no family has that name.
function fontFamilyRows(filter) {
    if (!state.systemFonts) return html`<div class="form-help">…</div>`;
    const current = specificFontFamily(state.font);
    const rows = filterSystemFonts(filter).map((family) =>
        quickOption("family", family, family, family === current, fontFamilyStyleAttr(family)),
    );
    const typed = sanitizeFontFamily(filter);
    if (typed && !state.systemFonts.some((family) => family.toLowerCase() === typed.toLowerCase())) {
        const tag = html`<span class="quick-settings__value">${t("Custom…")}</span>`;
        rows.push(quickOption("typed", typed, typed, typed === current, fontFamilyStyleAttr(typed), tag));
    }
    return rows.length > 0 ? quickMenu(t("Interface Font"), rows) : html`<div class="form-help">—</div>`;
}

// Before the pages' own handlers for clicks outside their menus.
document.addEventListener(
    "click",
    (event) => {
        const button = event.target.closest?.(".quick-settings-btn");
        if (button) QuickSettings.toggle(button);
        else if (!event.target.closest?.("#quickSettingsPopup")) QuickSettings.close();
    },
    true,
);
document.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || !QuickSettings._anchor) return;
    const button = QuickSettings._anchor;
    QuickSettings.close();
    button.focus();
});
window.addEventListener("hashchange", () => QuickSettings.close());
window.addEventListener("resize", () => QuickSettings._anchor && QuickSettings._show(QuickSettings._view));
window.addEventListener("langchange", () => {
    for (const button of document.querySelectorAll(".quick-settings-btn")) {
        button.title = t("Settings");
        button.setAttribute("aria-label", t("Settings"));
    }
    if (QuickSettings._anchor) QuickSettings._show(QuickSettings._view);
});
