// Texts in the user's language. The key of a text is its English wording, so a missing translation shows in English.
//
//     t("Delete")                              one text
//     tf("File {0} of {1}", [3, 7])            a sentence with values: each language orders its words itself
//     tf("{0} voices", [1])                    also with a form for each kind of number, chosen by the first value
//     <span data-i18n="Settings">Settings</span>   also data-i18n-placeholder and data-i18n-title

// All languages that the interface knows, each named in itself, in the order of the pickers.
const LANGUAGES = {
    en: "English",
    zh: "简体中文",
    "zh-TW": "繁體中文",
    de: "Deutsch",
    es: "Español",
    fr: "Français",
    ja: "日本語",
    it: "Italiano",
    hu: "Magyar",
    ko: "한국어",
    ru: "Русский",
    fa: "فارسی",
    ar: "العربية",
    pl: "Polski",
    pt: "Português",
    cs: "Čeština",
    da: "Dansk",
    sv: "Svenska",
    el: "Ελληνικά",
    tr: "Türkçe",
};
const RIGHT_TO_LEFT = ["ar", "fa"]; // the pages' layout stays, and each text reads in its own direction

const I18N = {
    _lang: "en",
    _dict: null,
    _plurals: new Intl.PluralRules("en"), // of the dictionary's language
    _loaded: false,

    async init(lang) {
        this._lang =
            lang ||
            new URLSearchParams(location.search).get("lang") ||
            (await this._configuredLang()) ||
            localStorage.getItem("app_lang") ||
            "en";
        await this._load();
    },

    getLang() {
        return this._lang;
    },

    async setLang(lang) {
        this._lang = lang;
        try {
            await api.put("/system/config", { default_system_language: lang });
        } catch (error) {
            console.warn("[I18N] The language could not be saved:", error.message);
        }
        host.invoke("refresh_menu_labels").catch(() => {});
        await this._load();
        window.dispatchEvent(new CustomEvent("langchange", { detail: { lang } }));
    },

    translateDOM() {
        for (const element of document.querySelectorAll("[data-i18n]")) {
            element.textContent = t(element.dataset.i18n);
        }
        for (const element of document.querySelectorAll("[data-i18n-placeholder]")) {
            element.placeholder = t(element.dataset.i18nPlaceholder);
        }
        for (const element of document.querySelectorAll("[data-i18n-title]")) {
            element.title = t(element.dataset.i18nTitle);
        }
    },

    async _configuredLang() {
        try {
            const { default_system_language: lang } = await api.get("/system/config");
            return typeof lang === "string" ? lang : null;
        } catch (error) {
            console.warn("[I18N] The configuration could not be read:", error.message);
            return null;
        }
    },

    async _load() {
        const lang = this._lang;
        const file = [lang, lang.split("-")[0]].find((code) => Object.hasOwn(LANGUAGES, code)) ?? "en";
        let texts = {};
        try {
            texts = await (await fetch(api.staticUrl(`/i18n/${file}.json`))).json();
        } catch (error) {
            console.warn("[I18N] The dictionary could not be read:", error.message);
        }
        if (lang !== this._lang) return; // switched again meanwhile
        if (RIGHT_TO_LEFT.includes(file)) embedRightToLeft(texts);
        this._dict = texts;
        this._plurals = new Intl.PluralRules(file);
        this._loaded = true;
        document.documentElement.lang = lang;
        this.translateDOM();
    },
};
window.I18N = I18N;

function embedRightToLeft(texts) {
    for (const [key, text] of Object.entries(texts)) {
        if (typeof text === "string") texts[key] = `\u202B${text}\u202C`;
        else embedRightToLeft(text); // the forms of one
    }
}

function t(key) {
    return I18N._dict?.[key] ?? key;
}

// For keys from elsewhere, such as the codes of errors.
function hasText(key) {
    return I18N._dict?.[key] !== undefined;
}

function tf(key, params) {
    const text = t(key);
    const form = text[I18N._plurals.select(params[0])] ?? text.other ?? text;
    return form.replace(/\{(\d+)\}/g, (slot, index) => params[index] ?? slot);
}
