// All voices that speech synthesis can use: the user's own, the built-in ones, and those of the cloud service.

const SHOWN_ROLES = 300;
const VOICE_STATUS_CHOICES = [["both", "All"], ["enabled", "Enabled"], ["disabled", "Disabled"]];
const CLOUD_LANGUAGE_NAMES = { zh: "简体中文", en: "English", ti: "Tibetan" };

// Lives as long as the front-end. The first four are kept in the configuration.
const voiceFilters = {
    customLanguages: [], // none chosen means all, as with the categories
    customStatus: "both",
    categories: [],
    previewLanguage: "",
    cloudLanguages: new Set(),
};
const voiceLists = { customLanguages: Object.keys(LANGUAGES), cloud: null };

// Each filter: the member of voiceFilters that it sets, what it offers, and the words for "no choice" where several
// may be chosen.
const VOICE_FILTERS = {
    voiceCustomLangDropdown: {
        label: "Language",
        member: "customLanguages",
        all: "All Languages",
        choices: () => voiceLists.customLanguages.map((code) => [code, LANGUAGES[code]]),
    },
    voiceCustomStatusDropdown: {
        label: "Status",
        member: "customStatus",
        choices: () => VOICE_STATUS_CHOICES.map(([value, label]) => [value, t(label)]),
    },
    voiceSystemCategoryDropdown: {
        label: "Category",
        member: "categories",
        all: "All Categories",
        choices: () => systemRoleCategories(systemRoleDisplayLang()).map(({ id, name }) => [id, name]),
    },
    voiceSystemPreviewLangDropdown: {
        label: "Preview Language",
        member: "previewLanguage",
        choices: () => ROLE_LANGS.map((code) => [code, LANGUAGES[code]]),
    },
};

async function renderCustomVoice() {
    await whileOpen(loadVoiceFilters());
    const section = (id, title, tools, isOpen) => html`
        <section class="card voice-section" id="${id}">
            <details ${isOpen ? "open" : ""}>
                <summary class="voice-section__header">
                    ${ICONS.chevronRight}<h2 class="card__title">${t(title)} <span class="text-muted" data-part="count"></span></h2>
                </summary>
                <div class="voice-filters" data-part="filters"></div>
                <div data-part="list"><div class="skeleton"></div></div>
            </details>
            ${tools}
        </section>`;
    const newVoice = html`<a class="btn btn-primary btn-sm voice-section__tool" href="#/custom-voice/new">+ ${t("New Voice Role")}</a>`;
    const { root } = showPage(
        html`
            <div class="page voices-page">
                ${section("customVoices", "Custom Role", newVoice, false)}
                ${section("systemVoices", "System Role", "", true)}
                ${section("cloudVoices", "ByteDance Online Voices", "", true)}
            </div>`,
        { actions: VOICE_ACTIONS },
    );
    voiceSection("cloudVoices").hidden = true; // until there are any
    root.addEventListener("change", ({ target }) => changeVoiceFilter(target));
    await loadVoiceLists();
}

function voiceSection(id, part) {
    const section = document.getElementById(id);
    return part ? section?.querySelector(`[data-part=${part}]`) : section;
}

function drawVoiceSection(id, count, list) {
    voiceSection(id, "count").textContent = `(${count})`;
    fill(voiceSection(id, "list"), list);
}

async function loadVoiceLists() {
    try {
        const { custom_voices: voices } = await whileOpen(api.get("/custom-voice/"));
        drawCustomVoices(voices ?? {});
        await whileOpen(loadSystemRoles()); // which may have to come from the internet first
        drawSystemVoices();
    } catch (error) {
        showError(displayError(error, t("Load failed")), "voice", { level: "modal", error });
        drawVoiceSection("customVoices", 0, html`<p class="text-error">${displayError(error, t("Load failed"))}</p>`);
        drawVoiceSection("systemVoices", 0, "");
        return;
    }
    await loadCloudVoices();
}

// --- The user's own voices ---

function drawCustomVoices(voices) {
    const order = Object.keys(LANGUAGES);
    const place = (language) => (order.includes(language) ? order.indexOf(language) : 99);
    const { customLanguages, customStatus } = voiceFilters;
    const all = Object.entries(voices)
        .filter(([, names]) => names && typeof names === "object")
        .flatMap(([language, names]) => Object.entries(names).map(([name, isOn]) => ({ language, name, isOn: Boolean(isOn) })));
    const shown = all
        .filter(({ isOn }) => customStatus === "both" || isOn === (customStatus === "enabled"))
        .filter(({ language }) => customLanguages.length === 0 || customLanguages.includes(language))
        .sort((one, other) => place(one.language) - place(other.language));
    voiceLists.customLanguages = order.filter((code) => all.some(({ language }) => language === code));
    drawVoiceFilters("customVoices", ["voiceCustomLangDropdown", "voiceCustomStatusDropdown"]);
    drawVoiceSection("customVoices", shown.length, shown.length > 0 ? shown.map(customVoiceRow) : noVoices("No Custom Roles"));
}

function noVoices(text) {
    return html`<p class="text-muted">${t(text)}</p>`;
}

function customVoiceRow({ language, name, isOn }) {
    return html`
        <div class="voice-row" data-language="${language}" data-name="${name}">
            <strong class="truncate">${name}</strong>
            <span class="text-muted">${LANGUAGES[language] ?? language}</span>
            <button type="button" class="btn btn-secondary btn-sm" data-action="toggle" aria-pressed="${isOn}">
                ${t(isOn ? "Enabled" : "Disabled")}
            </button>
            ${previewButton("previewCustom", "Preview Audio")}
            <button type="button" class="btn btn-ghost btn-ghost--danger btn-square-sm" data-action="delete"
                title="${t("Delete")}" aria-label="${t("Delete")}">${ICONS.trash}</button>
        </div>`;
}

function previewButton(action, title, data = "") {
    return html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="${action}" ${data}
            title="${t(title)}" aria-label="${t(title)}">${ICONS.play}</button>`;
}

function customVoicePath(button) {
    const { language, name } = button.closest(".voice-row").dataset;
    return `/custom-voice/${encodeURIComponent(language)}/${encodeURIComponent(name)}`;
}

const VOICE_ACTIONS = {
    toggle: toggleCustomVoice,
    delete: deleteCustomVoice,
    previewCustom: (button) => {
        const { language, name } = button.closest(".voice-row").dataset;
        const query = new URLSearchParams({ lang: language, name });
        previewVoice(button, async () => host.fileUrl((await api.get(`/custom-voice/audio?${query}`)).local_path));
    },
    previewSystem: (button) => {
        const role = `${voiceFilters.previewLanguage}-${button.dataset.id}`;
        previewVoice(button, async () => host.fileUrl(await builtinVoiceFile(role)));
    },
    previewCloud: (button) => {
        const { speaker, language } = button.dataset;
        previewVoice(button, () => cloudVoiceSound(speaker, language));
    },
    cloudLanguage: ({ dataset: { language } }) => {
        const { cloudLanguages } = voiceFilters;
        if (!cloudLanguages.delete(language)) cloudLanguages.add(language);
        drawCloudVoices();
    },
    openFilter: (trigger) => {
        const panel = trigger.nextElementSibling;
        const opens = panel.classList.contains("hidden");
        closeVoiceFilters();
        panel.classList.toggle("hidden", !opens);
        trigger.setAttribute("aria-expanded", opens);
    },
};

// While one sample is being fetched, another click means the same impatient wish.
function previewVoice(button, loadSound) {
    if (!document.querySelector(".voices-page [data-action^=preview]:disabled")) playVoicePreview(button, loadSound);
}

async function toggleCustomVoice(button) {
    try {
        const { enabled } = await api.patch(customVoicePath(button));
        button.textContent = t(enabled ? "Enabled" : "Disabled");
        button.setAttribute("aria-pressed", Boolean(enabled));
    } catch (error) {
        showError(displayError(error, t("Toggle failed")), "voice", { level: "modal", error });
    }
}

async function deleteCustomVoice(button) {
    const row = button.closest(".voice-row");
    const question = `${tf("Are you sure to delete voice {0}?", [row.dataset.name])}\n${t("This action cannot be undone")}`;
    if (!(await showConfirm(question, { type: "danger", confirmText: t("Delete") }))) return;
    try {
        await api.delete(customVoicePath(button));
        stopVoicePreview();
        row.remove();
        toast(t("Deleted"));
        if (document.querySelector(".voices-page")) await loadVoiceLists(); // the user may have gone elsewhere
    } catch (error) {
        showError(displayError(error, t("Delete failed")), "voice", { level: "modal", error });
    }
}

// --- Built-in voices ---

function drawSystemVoices() {
    const language = systemRoleDisplayLang();
    const categories = systemRoleCategories(language);
    voiceFilters.categories = voiceFilters.categories.filter((id) => categories.some((category) => category.id === id));
    if (!ROLE_LANGS.includes(voiceFilters.previewLanguage)) voiceFilters.previewLanguage = language;
    const kept = systemRoleEntries(language).filter(
        ({ category_id: id }) => voiceFilters.categories.length === 0 || voiceFilters.categories.includes(id),
    );
    const inOrder = categories.flatMap(({ id }) => kept.filter((role) => role.category_id === id));
    const shown = inOrder.slice(0, SHOWN_ROLES);
    const groups = categories.map(({ id, name }) => {
        const items = shown.filter((role) => role.category_id === id).map(systemVoiceItem);
        return items.length > 0 ? html`<h3 class="voice-grid__title">${name}</h3>${items}` : "";
    });
    const hidden = inOrder.length - shown.length;
    const more = hidden > 0 ? html`<p class="voice-grid__title text-muted">${tf("... {0} more voices.", [hidden])}</p>` : "";
    drawVoiceFilters("systemVoices", ["voiceSystemCategoryDropdown", "voiceSystemPreviewLangDropdown"]);
    drawVoiceSection(
        "systemVoices",
        kept.length,
        shown.length > 0 ? html`<div class="voice-grid">${groups}${more}</div>` : html`<p class="text-muted">${noSystemRolesAdvice() || t("No System Roles")}</p>`,
    );
}

function systemVoiceItem({ id, name, gender }) {
    const sign = { male: "♂ ", female: "♀ " }[gender] ?? "";
    return voiceItem(`${sign}${name}`, previewButton("previewSystem", "Preview", html`data-id="${id}"`));
}

function voiceItem(name, button, note = "") {
    return html`
        <div class="voice-grid__item">
            <span class="truncate" title="${name}">${name}</span>
            <small class="text-muted">${note}</small>${button}
        </div>`;
}

// --- Voices of the cloud service ---

async function loadCloudVoices() {
    if (!api.token) return; // the service knows only its own users
    try {
        voiceLists.cloud ??= (await whileOpen(api.get("/tts/bytedance-voices"))).voices ?? [];
    } catch (error) {
        console.warn("[CustomVoice] No online voices:", error.message);
        return;
    }
    drawCloudVoices();
}

function drawCloudVoices() {
    const voices = voiceLists.cloud;
    const { cloudLanguages } = voiceFilters;
    voiceSection("cloudVoices").hidden = voices.length === 0;
    const isChosen = (language) => cloudLanguages.size === 0 || cloudLanguages.has(language);
    const languages = [...new Set(voices.map(({ language }) => language))].sort().map((language) => html`
        <button type="button" class="tag ${isChosen(language) ? "tag--brand" : ""}" data-action="cloudLanguage"
            data-language="${language}" aria-pressed="${isChosen(language)}">
            ${CLOUD_LANGUAGE_NAMES[language] ?? language}
        </button>`);
    const items = voices
        .filter(({ language }) => isChosen(language))
        .map(({ speaker_id: id, display_name: name, language, gender }) => {
            const data = html`data-speaker="${id || name}" data-language="${language}"`;
            return voiceItem(`${gender === "female" ? "♀" : "♂"} ${name}`, previewButton("previewCloud", "Preview", data), language);
        });
    fill(voiceSection("cloudVoices", "filters"), languages);
    drawVoiceSection(
        "cloudVoices",
        items.length,
        items.length > 0 ? html`<div class="voice-grid">${items}</div>` : noVoices("No matching voices"),
    );
}

// --- Filters ---

async function loadVoiceFilters() {
    try {
        const config = await api.get("/system/config");
        const list = (key) => (Array.isArray(config[key]) ? config[key] : []);
        Object.assign(voiceFilters, {
            customLanguages: list("voice_filter_custom_langs"),
            customStatus: config.voice_filter_custom_status ?? "both",
            categories: list("voice_filter_system_categories"),
            previewLanguage: config.voice_preview_lang,
        });
    } catch (error) {
        console.warn("[CustomVoice] load filter config failed, using defaults:", error.message);
    }
    if (!ROLE_LANGS.includes(voiceFilters.previewLanguage)) voiceFilters.previewLanguage = systemRoleDisplayLang();
}

async function saveVoiceFilters() {
    try {
        await api.put("/system/config", {
            voice_filter_custom_langs: voiceFilters.customLanguages,
            voice_filter_custom_status: voiceFilters.customStatus,
            voice_filter_system_categories: voiceFilters.categories,
            voice_preview_lang: voiceFilters.previewLanguage,
        });
    } catch (error) {
        console.warn("[CustomVoice] save filters failed:", error.message);
        toast(displayError(error, t("Save failed")), "error");
    }
}

// A filter whose panel is open stays open.
function drawVoiceFilters(section, ids) {
    const open = document.querySelector(".voice-filter__dropdown:not(.hidden)")?.id;
    fill(voiceSection(section, "filters"), ids.map((id) => voiceFilter(id, id === open)));
    const panel = ids.includes(open) && document.getElementById(open);
    if (!panel) return;
    panel.style.position = "fixed";
    placeBeside(panel, panel.previousElementSibling);
}

function voiceFilter(id, isOpen) {
    const { label, member, all, choices } = VOICE_FILTERS[id];
    const offered = choices();
    const chosen = [voiceFilters[member]].flat();
    const names = offered.filter(([value]) => chosen.includes(value)).map(([, name]) => name);
    const words = names.length > 2 ? `${names[0]} +${names.length - 1}` : names.join(", ") || t(all);
    const option = (value, name, isOn) => html`
        <label class="form-checkbox context-menu__item">
            <input type="${all ? "checkbox" : "radio"}" name="${id}" value="${value}" ${isOn ? "checked" : ""}>
            ${name}
        </label>`;
    return html`
        <div class="voice-filter-dropdown">
            <span class="text-muted">${t(label)}</span>
            <button type="button" class="btn btn-secondary btn-sm voice-filter__trigger" data-action="openFilter"
                aria-expanded="${isOpen}">${words} ${icon("chevronDown", 14)}</button>
            <div class="voice-filter__dropdown context-menu ${isOpen ? "" : "hidden"}" id="${id}">
                ${all ? option("__all__", t(all), chosen.length === 0) : ""}
                ${offered.map(([value, name]) => option(value, name, chosen.includes(value)))}
            </div>
        </div>`;
}

async function changeVoiceFilter({ name: id, value, checked }) {
    const { member, all } = VOICE_FILTERS[id] ?? {};
    if (!member) return;
    const before = voiceFilters[member];
    if (!all) voiceFilters[member] = value;
    else if (value === "__all__") voiceFilters[member] = checked ? [] : before;
    else voiceFilters[member] = checked ? [...before, value] : before.filter((each) => each !== value);
    saveVoiceFilters();
    if (member === "previewLanguage") drawSystemVoices();
    else await loadVoiceLists();
}

function closeVoiceFilters() {
    for (const panel of document.querySelectorAll(".voice-filter__dropdown")) {
        panel.classList.add("hidden");
        panel.previousElementSibling.setAttribute("aria-expanded", false);
    }
}

document.addEventListener("click", ({ target }) => {
    if (!target.closest(".voice-filter-dropdown")) closeVoiceFilters();
});
