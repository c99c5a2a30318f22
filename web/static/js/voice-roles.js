// The built-in voices. Every role language has the same roles under its own names.
// A built-in role is written "zh-001", a custom voice "zh|name".

const ROLE_LANGS = ["zh", "en", "ja", "ko", "de", "fr", "es", "it", "pt", "ru"];
const NO_ROLES = { role_langs: ROLE_LANGS, lang_labels: {}, aliases: {}, count: 0, categories: [], roles: {} };

// The role as the film will speak it, whose language may not have been known when it was chosen.
function roleInLanguage(role, lang) {
    return role && role.replace(/^[a-z]{2}-/, `${resolveRoleLang(lang)}-`);
}

// The user's own voices that speak a language, or all, each with its language, while that is "auto".
function customVoiceChoices(voices, language) {
    const isOpen = language === "auto";
    return (isOpen ? Object.keys(voices) : [language]).flatMap((lang) =>
        Object.keys(voices[lang] ?? {})
            .filter((name) => voices[lang][name])
            .map((name) => ({ value: `${lang}|${name}`, label: isOpen ? `${name} (${_langDisplayName(lang)})` : name })),
    );
}

let systemRoles = null;
let systemRolesLoading = null;

// Languages without roles of their own borrow the English ones, names and samples alike.
function resolveRoleLang(lang) {
    if (ROLE_LANGS.includes(lang)) return lang;
    return lang === "zh-TW" ? "zh" : "en";
}

async function loadSystemRoles() {
    if (systemRoles) return systemRoles;
    systemRolesLoading ??= api.get("/system/roles");
    try {
        const library = await systemRolesLoading;
        if (Object.keys(library.roles ?? {}).length > 0) systemRoles = library; // else it may still arrive
    } catch (error) {
        console.warn("[Roles] The built-in voices could not be loaded:", error.message);
    }
    systemRolesLoading = null;
    return getSystemRolesData();
}

// Why there are none, and what to do; "" when there are some.
function noSystemRolesAdvice() {
    if (systemRoles) return "";
    return t("The built-in voices come from the internet once and are not here yet. Until then, clone the speaker's voice or add one of your own.");
}

function getSystemRolesData() {
    return systemRoles ?? NO_ROLES;
}

function systemRoleEntries(lang) {
    return getSystemRolesData().roles[resolveRoleLang(lang)] ?? [];
}

// Names show in the language of the interface; the project's target language only decides which sample is played.
function systemRoleDisplayLang() {
    return resolveRoleLang(I18N.getLang());
}

function systemRoleName(id) {
    return systemRoleEntries(systemRoleDisplayLang()).find((role) => role.id === id)?.name ?? id;
}

// [{id, name}] of the categories that have a role in this language.
function systemRoleCategories(roleLang) {
    const entries = systemRoleEntries(roleLang);
    const used = new Map(entries.map((role) => [role.category_id, role.category ?? role.category_id]));
    const known = getSystemRolesData().categories ?? [];
    if (known.length === 0) return [...used].map(([id, name]) => ({ id, name }));
    return known.filter(({ id }) => used.has(id)).map(({ id, names }) => ({ id, name: names?.[roleLang] ?? id }));
}

function systemRoleCategoryName(roleLang, id) {
    return systemRoleCategories(roleLang).find((category) => category.id === id)?.name ?? id;
}
