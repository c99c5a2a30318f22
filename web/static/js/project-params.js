// A project's settings as groups of labels and values: to read beside a run and in the lists, to change in the editor.
// Older projects hold some values under other names and in other forms.

const ON_OFF = [[true, "On"], [false, "Off"]];
const ENABLED = [[true, "Enabled"], [false, "Disabled"]]; // in selects
const QUALITY_LABELS = { fast: "Fast", standard: "Standard", professional: "Professional" };
const TTS_CHOICES = [["fast", "Fast"], ["quality", "TTSQuality"], ["professional", "Professional"]];
const SUBTITLE_LANG_CHOICES = [
    ["none", "No subtitles"],
    ["target", "Target only"],
    ["source", "Source only"],
    ["bilingual", "Bilingual"],
];
const SUBTITLE_ORDER_CHOICES = [["target_top", "Target on top"], ["source_top", "Source on top"]];
const POSITION_CHOICES = [["auto", "Auto Detect"], ["top", "Top"], ["bottom", "Bottom"]];
const FONT_SIZE_CHOICES = [
    ["small", "Small"],
    ["medium", "Medium"],
    ["large", "Large"],
    ["extra_large", "Extra Large"],
];
const FONT_SIZE_NUMBERS = { 11: "small", 22: "small", 32: "medium", 54: "large", 76: "extra_large" };
const BACKGROUND_CHOICES = [["none", "No"], ["black", "Black Background"], ["white", "White Background"]];
const VOICE_MODE_CHOICES = [
    ["clone", "Voice Clone"],
    ["builtin", "Built-in Characters"],
    ["custom_role", "Custom Role"],
];
const TRANSLATION_STYLES = {
    standard: "Style: Standard",
    formal: "Formal",
    casual: "Casual",
    colloquial: "Colloquial",
    literary: "Literary",
    technical: "Technical",
    child_friendly: "Child Friendly",
};
const TRANSLATION_DOMAINS = {
    general: "General",
    medical: "Medical",
    legal: "Legal",
    finance: "Finance",
    technology: "Technology",
    gaming: "Gaming",
    marketing: "Marketing",
    academic: "Academic",
    culinary: "Culinary",
    travel: "Travel",
};

// options: editable, fonts, _isChanged(key), builtinVoiceOptions, customVoiceOptions, bytedanceVoiceOptions, speakerData,
// sortedSpeakers, speakerVoiceOptions, speakerVoices, voiceMode (chosen, but its voice is not), allowRename, flat.
// The page gives the actions: `rename`, and for what is editable those of the editor (js/pages/editor.js).
function renderProjectParamsContent(project, options = {}) {
    if (!project) return html`<p class="params-empty">${t("Loading...")}</p>`;
    const groups = paramGroups(project, options)
        .map(([title, rows, startsClosed]) => [title, rows.filter((row) => row?.value), startsClosed])
        .filter(([, rows]) => rows.length > 0);
    if (groups.length === 0) return html`<p class="params-empty">${t("Not set")}</p>`;
    if (options.flat) return paramList(groups.flatMap(([, rows]) => rows), "card-popup-flat");
    return groups.map(([title, rows, startsClosed]) => paramGroup(title, rows, options.editable && startsClosed));
}

// [title, rows, whether the editor shows it closed at first], in the order of the project's type.
function paramGroups(project, options) {
    const type = projectTypeOf(project);
    const speakers = speakerRows(options);
    const info = ["Project Info", infoRows(project, options), true];
    const languages = ["Language Settings", languageRows(project, type), true];
    const transcription = ["Transcription", [readOnly("Speech Recognition Quality", t(QUALITY_LABELS[project.whisper_model]))], true];
    const translation = ["Translation Settings", translationRows(project), true];
    const subtitles = ["Subtitle Settings", subtitleRows(project, type, options)];
    const voice = ["Voice Settings", voiceRows(project, type, options)];
    const voiceAndSpeakers = ["Voice Settings", [...voice[1], ...speakers]];
    if (type === 3) return [info, languages, transcription, subtitles];
    if (type === 4) return [info, languages, transcription, subtitles, voiceAndSpeakers];
    if (type === 1) return [info, languages, transcription, translation, subtitles, voiceAndSpeakers];
    return [info, languages, transcription, translation, voice, ["Speaker Voices", speakers], subtitles];
}

// --- Rows: {label, value: markup, isChanged}; one without a value is left out ---

function readOnly(label, text) {
    return { label: t(label), value: text };
}

// A select where the settings may be changed, else the value's words. choices: [value, label key]
function choiceRow(label, key, value, choices, { editable, _isChanged }) {
    const isChanged = Boolean(_isChanged?.(key));
    const named = choices.map(([each, words]) => [each, hasText(words) ? t(words) : words]); // fonts have names of their own
    const shown = named.find(([each]) => each === value)?.[1] ?? value;
    return { label: t(label), value: editable ? paramSelect(t(label), key, value, named, isChanged) : shown, isChanged };
}

function switchRow(label, key, value, options) {
    return choiceRow(label, key, value, options.editable ? ENABLED : ON_OFF, options);
}

// choices: [value, shown text]
function paramSelect(label, key, value, choices, isChanged) {
    return html`
        <select class="form-input ${isChanged ? "param-changed" : ""}" data-action="setting" data-param-key="${key}"
            aria-label="${label}">
            ${optionList(choices, value)}
        </select>`;
}

function infoRows(project, { allowRename = true, flat }) {
    const name = project.name;
    const rename = html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="rename" aria-label="${t("Rename")}"
            title="${t("Rename")}">${ICONS.pencil}</button>`;
    return [
        {
            label: t("Project name"),
            value: name && allowRename && !flat ? html`<span data-params-name>${name}</span>${rename}` : name,
        },
        // The copy in the project may have another name.
        readOnly("Source Video", fileNameOf(project.source_file ?? "") || project.original_video_filename),
    ];
}

function languageRows(project, type) {
    const language = (code) => (code ? `${_langDisplayName(code)} (${code})` : "");
    const target = [3, 4].includes(type) ? "" : (project.target_language ?? project.target_lang);
    return [
        readOnly("Source Language", language(project.source_language ?? project.original_lang)),
        readOnly("Target Language", language(target)),
    ];
}

function translationRows({ translation_settings: settings }) {
    const { style = "standard", domain = "general", custom_instructions: instructions } = settings ?? {};
    return [
        readOnly("Translation Style", t(TRANSLATION_STYLES[style] ?? style)),
        readOnly("Industry Domain", t(TRANSLATION_DOMAINS[domain] ?? domain)),
        readOnly("Custom Instructions", instructions),
    ];
}

function positionOf({ subtitle_position_mode: mode, subtitle_position: found }) {
    const value = mode || found;
    if (["top", "bottom"].includes(value)) return value;
    const alignment = Number(value); // as on the keys of a number pad
    if (alignment >= 7 && alignment <= 9) return "top";
    return alignment >= 1 && alignment <= 3 ? "bottom" : "auto";
}

function subtitleRows(project, type, options) {
    const style = project.subtitle_style ?? {};
    const subtitleLang = project.subtitle_lang ?? { 1: "target", 2: "source", 3: "bilingual" }[project.subtitle_mode];
    const fontRow = (label, member, value) => {
        const fonts = [...new Set([value, ...(options.fonts ?? [])])].filter(Boolean).map((name) => [name, name]);
        return choiceRow(label, `subtitle_style.${member}`, value ?? "", [["", "Auto"], ...fonts], options);
    };
    const targetFont = style.target_font_family ?? style.font_family;
    const position = choiceRow("Subtitle Position", "subtitle_position_mode", positionOf(project), POSITION_CHOICES, options);
    const size = choiceRow(
        "Subtitle Size",
        "subtitle_style.font_size",
        FONT_SIZE_NUMBERS[style.font_size] ?? style.font_size ?? "medium",
        FONT_SIZE_CHOICES,
        options,
    );
    const background = choiceRow("Subtitle Background", "subtitle_style.bg_color", style.bg_color ?? "none", BACKGROUND_CHOICES, options);
    // Runs before everything else, so that it cannot be changed any more.
    const removal =
        window._settingsData?.enable_subtitle_remove === true &&
        readOnly("Remove original subtitles", t(project.enable_subtitle_remove ? "On" : "Off"));
    if (type === 3) {
        const correction = switchRow("AI Subtitle Correction", "enable_srt_correction", project.enable_srt_correction ?? true, options);
        return [removal, position, fontRow("Font", "target_font_family", targetFont), size, background, correction];
    }
    return [
        removal,
        choiceRow("Subtitle Language", "subtitle_lang", subtitleLang ?? "none", SUBTITLE_LANG_CHOICES, options),
        choiceRow("Subtitle Order", "subtitle_order", project.subtitle_order ?? "target_top", SUBTITLE_ORDER_CHOICES, options),
        position,
        fontRow("Target Font", "target_font_family", targetFont),
        subtitleLang === "bilingual" && fontRow("Source Font", "source_font_family", style.source_font_family),
        size,
        background,
    ];
}

// --- Voices ---

function isVoiceClone({ voice_clone_mode: mode }) {
    return [1, "1", true].includes(mode);
}

function voiceModeOf(project) {
    if (!isVoiceClone(project) && project.target_role?.includes("|")) return "custom_role";
    // A built-in voice need not be named: the run then chooses one, or the cloud voice speaks.
    const hasBuiltin = project.target_role || project.bytedance_speaker || [0, "0", false].includes(project.voice_clone_mode);
    return isVoiceClone(project) || !hasBuiltin ? "clone" : "builtin";
}

// As the record keeps the one voice that speaks: `role` as the voice picker gives it.
function voiceSettings(mode, role) {
    const isCloud = Boolean(role?.startsWith(CLOUD_VOICE_PREFIX));
    return {
        voice_clone_mode: mode === "clone" ? 1 : 0,
        target_role: isCloud ? null : role,
        bytedance_speaker: isCloud ? role.slice(CLOUD_VOICE_PREFIX.length) : null,
    };
}

function voiceRows(project, type, options) {
    const volume = Number(project.volume_adjustment ?? 0);
    const rows = options.editable ? editableVoiceRows(project, options) : [readOnly("Target Voice", voiceWords(project))];
    if (type !== 3) {
        rows.push(
            project.tts_model && choiceRow("Speech Synthesis Quality", "tts_model", project.tts_model, TTS_CHOICES, options),
            options.editable ? volumeRow(volume, options) : readOnly("Voice Volume", signedPercent(volume)),
            switchRow("Loudness Normalization", "loudness_normalize", project.loudness_normalize !== false, options),
            switchRow("Preserve Source Volume Balance", "preserve_source_mix", Boolean(project.preserve_source_mix), options),
        );
    }
    if (project.enable_multi_speaker) {
        rows.push(readOnly("Multi Speaker Recognition", t("On")));
        if (project.speaker_count > 0) rows.push(readOnly("Detected Speakers", project.speaker_count));
    }
    if (project.enable_emotion_recognition) rows.push(readOnly("Emotion Recognition", t("On")));
    return rows;
}

function voiceWords(project) {
    const { voice_clone_mode: mode, target_role: role } = project;
    const voiceMode = voiceModeOf(project);
    if (voiceMode === "clone") return t("Voice Clone");
    if (voiceMode === "custom_role") return `${t("Custom Role")}: ${role.split("|")[1]}`;
    if (![0, "0", false, undefined, null].includes(mode)) return `${t("Custom")} (${mode})`;
    const voice = role ? systemRoleName(role.replace(/^[a-z]{2}-/, "")) : project.bytedance_speaker;
    return t("Built-in Characters") + (voice ? `: ${voice}` : "");
}

function signedPercent(value) {
    return `${value > 0 ? "+" : ""}${value}%`;
}

function volumeRow(volume, { _isChanged }) {
    const value = html`
        <span class="params-volume">
            <input type="range" min="-50" max="50" step="5" value="${volume}" data-action="setting"
                data-param-key="volume_adjustment" aria-label="${t("Voice Volume")}">
            <output>${signedPercent(volume)}</output>
        </span>`;
    return { label: t("Voice Volume"), value, isChanged: Boolean(_isChanged?.("volume_adjustment")) };
}

// All three stay on the page and only one shows, so that drawing again never takes away the one in use.
function editableVoiceRows(project, options) {
    const mode = options.voiceMode ?? voiceModeOf(project);
    const { target_role: role, bytedance_speaker: speaker } = project;
    const row = (label, value, isShown) => ({ label: t(label), value, isHidden: !isShown });
    const customChoices = [["", t("Select a voice...")], ...(options.customVoiceOptions ?? []).map(({ value, label }) => [value, label])];
    const builtin = voicePickerCell(role, options.builtinVoiceOptions, "No voice selected", {
        choose: "chooseVoice",
        preview: "previewVoice",
    });
    const cloud = voicePickerCell(speaker, options.bytedanceVoiceOptions, "(Same as built-in)", {
        choose: "chooseCloudVoice",
        preview: "previewCloudVoice",
    });
    return [
        choiceRow("Target Voice", "__voice_mode__", mode, VOICE_MODE_CHOICES, options),
        row("Built-in Characters", builtin, mode === "builtin"),
        row("Custom Role", paramSelect(t("Custom Role"), "__voice_role__", role ?? "", customChoices, false), mode === "custom_role"),
        project.tts_model === "professional" && row("ByteDance Online Voice", cloud, true),
    ];
}

function voicePickerCell(value, choices, nothing, { choose, preview }) {
    const label = choices?.find((choice) => choice.value === value)?.label ?? value;
    const previewButton = html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="${preview}"
            aria-label="${t("Preview")}" title="${t("Preview")}">${ICONS.play}</button>`;
    return html`
        <button type="button" class="btn btn-secondary btn-sm" data-action="${choose}">${ICONS.mic}${t("Browse")}</button>
        <span>${label || t(nothing)}</span>${value ? previewButton : ""}`;
}

// The other roles are the project's voice and the speaker's own.
function namesVoice(role) {
    return Boolean(role) && role !== "__clone__";
}

function speakerRows({ speakerData, sortedSpeakers = [], speakerVoiceOptions = [], speakerVoices = {} }) {
    if (!speakerData) return [];
    return sortedSpeakers.map((speaker, place) => {
        const role = speakerVoices[speaker] ?? "";
        const choices = [
            { value: "", label: t("-- Select voice --") },
            { value: "__clone__", label: t("Clone from original") },
            ...speakerVoiceOptions,
        ].map(
            ({ value, label, disabled }) => html`
                <option value="${value}" ${value === role ? "selected" : ""} ${disabled ? "disabled" : ""}>
                    ${label}
                </option>`,
        );
        return {
            label: html`<span class="speaker-badge speaker-badge--${place % 5}">S${place + 1}</span>`,
            value: html`
                <select class="form-input" data-action="speakerVoice" data-speaker="${speaker}"
                    aria-label="${t("Target Voice")} S${place + 1}">${choices}</select>
                <button type="button" class="btn btn-ghost btn-square-sm" data-action="previewSpeaker"
                    aria-label="${t("Preview")}" ${namesVoice(role) ? "" : "disabled"}>${ICONS.play}</button>`,
        };
    });
}

// --- Markup ---

function paramList(rows, classes = "") {
    const items = rows.map(
        ({ label, value, isChanged, isHidden }) => html`
            <div class="params-row" ${isHidden ? "hidden" : ""}>
                <dt class="${isChanged ? "param-changed-label" : ""}">${label}</dt><dd>${value}</dd>
            </div>`,
    );
    return html`<dl class="params-list ${classes}">${items}</dl>`;
}

function paramGroup(title, rows, startsClosed) {
    const key = `param_group_${title.replaceAll(" ", "_")}`;
    const stored = localStorage.getItem(key);
    const isClosed = stored === null ? startsClosed && !rows.some((row) => row.isChanged) : stored === "1";
    return html`
        <section class="review-params-group ${isClosed ? "review-params-group--collapsed" : ""}" data-group="${key}">
            <button type="button" class="review-params-group__title" data-action="foldParams"
                aria-expanded="${!isClosed}">
                ${t(title)}${icon("chevronDown", 14)}
            </button>
            ${paramList(rows)}
        </section>`;
}

// --- The panel around them: closed for as long as the program runs ---

const PARAMS_PANEL_KEY = "lumastra.paramsPanelOpen";

function toggleParamsPanel() {
    const isClosed = document.querySelector(".params-panel").classList.toggle("params-panel--closed");
    sessionStorage.setItem(PARAMS_PANEL_KEY, isClosed ? "0" : "1");
}

// Once the page shows: what the panel does on every page. The rest is up to the page's actions.
function initParamsPanel() {
    const panel = document.querySelector(".params-panel");
    panel.classList.toggle("params-panel--closed", sessionStorage.getItem(PARAMS_PANEL_KEY) === "0");
    onActions(panel, { foldParams: foldParamGroup });
    panel.addEventListener("dblclick", ({ target }) => target.closest("[data-params-name]")?.nextElementSibling.click());
    panel.addEventListener("input", ({ target }) => {
        if (target.type === "range") target.nextElementSibling.textContent = signedPercent(Number(target.value));
    });
}

function foldParamGroup(title) {
    const group = title.closest(".review-params-group");
    const isClosed = group.classList.toggle("review-params-group--collapsed");
    title.setAttribute("aria-expanded", !isClosed);
    localStorage.setItem(group.dataset.group, isClosed ? "1" : "0");
}
