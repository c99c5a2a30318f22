// What several pages share, and the looks that the user has chosen.

const state = {
    user: null, // {email, nickname}
    projects: [],
    avatar: null, // {type, value}: "preset" with a file name, or "custom" with a path of the maker's service
    theme: "default", // follows the system; else "light" or "dark"
    accent: "blue",
    font: "system", // a preset's key, "font:<installed family>" or "custom:<typed family>"
    systemFonts: null, // installed families; null until loaded
    listeners: [],
};

function setState(field, value) {
    state[field] = value;
    for (const listener of [...state.listeners]) listener(state);
}

// Answers a function that ends the subscription.
function subscribe(listener) {
    state.listeners.push(listener);
    return () => {
        state.listeners = state.listeners.filter((each) => each !== listener);
    };
}

// A list that the web view keeps under this key; an empty one when there is none or something else.
function storedList(key) {
    try {
        const list = JSON.parse(localStorage.getItem(key));
        return Array.isArray(list) ? list : [];
    } catch {
        return [];
    }
}

const THEME_CHOICES = { default: "Follow System", light: "Light", dark: "Dark" };
const ACCENT_CHOICES = { blue: "Blue", purple: "Purple", green: "Green", pink: "Pink", orange: "Orange" };

const FONT_FAMILY_PREFIX = "font:";
const CUSTOM_FONT_PREFIX = "custom:";
const FONT_CHOICES = [
    { key: "system", label: "System Default" },
    { key: "rounded", label: "Rounded" },
    { key: "serif", label: "Serif" },
    { key: "mono", label: "Monospace" },
];
const FONT_FALLBACK_CHAIN =
    '-apple-system, BlinkMacSystemFont, "Segoe UI", "Helvetica Neue", "Inter", "Microsoft YaHei", "PingFang SC", ' +
    '"Noto Sans CJK SC", sans-serif';

function saveAppearance(key, value) {
    api.put("/system/config", { [key]: value }).catch(() => {}); // it stays in force until the program ends
}

// Earlier versions had more themes.
function knownTheme(name) {
    const renamed = { midnight: "dark", nordic: "light", amber: "light" };
    const theme = renamed[name] ?? name;
    return theme in THEME_CHOICES ? theme : "default";
}

function showAccent(accent) {
    if (accent && accent !== "blue") document.documentElement.dataset.accent = accent;
    else delete document.documentElement.dataset.accent;
}

function setTheme(name) {
    bumpThemeEpoch();
    const theme = knownTheme(name);
    if (theme === "default") applyFollowSystemTheme();
    else showTheme(theme);
    setState("theme", theme);
    saveAppearance("app_theme", theme);
    for (const option of document.querySelectorAll(".theme-option")) {
        option.classList.toggle("selected", option.dataset.theme === theme);
        option.setAttribute("aria-pressed", option.dataset.theme === theme);
    }
}

function setAccent(accent) {
    showAccent(accent);
    setState("accent", accent || "blue");
    saveAppearance("app_accent", state.accent);
}

function applyFontValue(value) {
    const root = document.documentElement;
    const family = specificFontFamily(value);
    delete root.dataset.font;
    for (const property of ["--font", "--font-display"]) {
        if (family) root.style.setProperty(property, `"${family}", ${FONT_FALLBACK_CHAIN}`);
        else root.style.removeProperty(property);
    }
    if (fontChoiceByKey(value) && value !== "system") root.dataset.font = value;
}

function setFont(font) {
    applyFontValue(font);
    setState("font", font);
    saveAppearance("app_font", font);
}

function setCustomFont(family) {
    const name = sanitizeFontFamily(family);
    setFont(name ? CUSTOM_FONT_PREFIX + name : "system");
}

function setSystemFont(family) {
    const name = sanitizeFontFamily(family);
    setFont(name ? FONT_FAMILY_PREFIX + name : "system");
}

// The family in "font:X" or "custom:X"; "" for a preset.
function specificFontFamily(value) {
    const prefix = [FONT_FAMILY_PREFIX, CUSTOM_FONT_PREFIX].find((each) => value?.startsWith(each));
    return prefix ? sanitizeFontFamily(value.slice(prefix.length)) : "";
}

function sanitizeFontFamily(family) {
    return String(family ?? "")
        .replace(/["\\;{}<>()]/g, "")
        .replace(/\s+/g, " ")
        .trim()
        .slice(0, 120);
}

// An attribute that draws a text in the given family.
function fontFamilyStyleAttr(family) {
    const stack = `"${sanitizeFontFamily(family)}", ${FONT_FALLBACK_CHAIN}`;
    return html`style="font-family: ${stack}"`;
}

function fontChoiceByKey(key) {
    return FONT_CHOICES.find((choice) => choice.key === key);
}

function fontChoiceLabel(choice) {
    return t(choice?.label ?? "System Default");
}

async function loadSystemFonts() {
    if (state.systemFonts) return state.systemFonts;
    try {
        const families = await NativeBridge.listSystemFonts();
        state.systemFonts = (families ?? []).map((family) => String(family).trim()).filter(Boolean);
    } catch (error) {
        console.warn("[Fonts] The installed fonts could not be listed:", error);
        state.systemFonts = [];
    }
    return state.systemFonts;
}

function filterSystemFonts(text) {
    const wanted = (text ?? "").toLowerCase();
    return (state.systemFonts ?? []).filter((family) => family.toLowerCase().includes(wanted));
}

// Applies a configuration record: theme, accent and font.
function applyAppearance(config) {
    const text = (key) => (typeof config[key] === "string" ? config[key] : ""); // the file may have been edited by hand
    state.theme = knownTheme(text("app_theme"));
    if (state.theme === "default") applyFollowSystemTheme();
    else showTheme(state.theme);
    if (config.app_theme && config.app_theme !== state.theme) saveAppearance("app_theme", state.theme);
    state.accent = text("app_accent") || "blue";
    showAccent(state.accent);
    state.font = text("app_font") || "system";
    applyFontValue(state.font);
}
