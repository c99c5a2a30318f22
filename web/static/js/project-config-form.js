// The settings of a new project, as a form that the new-project page and the batch queue's dialog embed.
//
//     host.innerHTML = ProjectConfigForm.buildFormHTML({ projectType: 2 });
//     ProjectConfigForm.initForm({ onUpdate: checkSubmitButton });
//     const settings = ProjectConfigForm.collectConfig();
//
// One form at a time. Its fields keep the ids below behind the prefix that buildFormHTML was given.

const TTS_LANGUAGES = {
    quality: ["zh", "en", "ja", "ko", "de", "fr", "ru", "pt", "es", "it", "ar", "pl", "da", "sv", "el", "tr"],
    professional: ["zh", "en"],
};
const RECENT_FONTS = 5;
const STYLE_HINTS = {
    standard: "Accurate, natural, balanced",
    formal: "Business, academic, news",
    casual: "Daily conversation, vlog",
    colloquial: "Entertainment, humor, slang",
    literary: "Documentary, artistic",
    technical: "Tutorial, precise terminology",
    child_friendly: "Simple, easy to understand",
};
const DOMAIN_SIGNS = {
    general: "🌐", medical: "🏥", legal: "⚖️", finance: "💰", technology: "💻",
    gaming: "🎮", marketing: "📢", academic: "🎓", culinary: "🍳", travel: "✈️",
};
const FONT_SAMPLES = {
    en: "Lumastra is the best AI Video Tool",
    zh: "Lumastra 是最好的 AI 视频工具",
    "zh-TW": "Lumastra 是最好的 AI 視頻工具",
    de: "Lumastra ist das beste KI-Video-Tool",
    es: "Lumastra es la mejor herramienta de video con IA",
    fr: "Lumastra est le meilleur outil vidéo IA",
    ja: "Lumastra は最高の AI ビデオツールです",
    it: "Lumastra è il miglior strumento video IA",
    hu: "A Lumastra a legjobb AI videóeszköz",
    ko: "Lumastra는 최고의 AI 비디오 도구입니다",
    ru: "Lumastra — лучший инструмент для видео с ИИ",
    fa: "Lumastra بهترین ابزار ویدیو هوش مصنوعی است",
    ar: "Lumastra هو أفضل أداة فيديو بالذكاء الاصطناعي",
    pl: "Lumastra to najlepsze narzędzie do wideo z AI",
    pt: "Lumastra é a melhor ferramenta de vídeo com IA",
    cs: "Lumastra je nejlepší nástroj na video s AI",
    da: "Lumastra er det bedste AI-videoværktøj",
    sv: "Lumastra är det bästa AI-verktyget för video",
    el: "Το Lumastra είναι το καλύτερο εργαλείο βίντεο AI",
    tr: "Lumastra en iyi AI Video aracıdır",
};

const ProjectConfigForm = {
    idPrefix: "",
    projectType: 1,
    charSelectedVoice: null,
    customVoicesData: {},
    bytedanceVoices: null,
    loadedGlossaries: [],
    loadedCIPresets: [],
    selectedCIPresetId: null,
    originalCIContent: "",
    onUpdate: null,
    _modeBeforeSpeakers: "clone",

    field(id) {
        return document.getElementById(this.idPrefix + id);
    },
    value(id, fallback = "") {
        return this.field(id)?.value ?? fallback;
    },
    isOn(id) {
        return this.field(id)?.checked ?? false;
    },
    radio(name, fallback) {
        return document.querySelector(`input[name="${this.idPrefix}${name}"]:checked`)?.value ?? fallback;
    },

    // --- Layout ---

    buildFormHTML({ idPrefix = "", showAutoDetect = true, projectType = 1, hidePostTranslationOptions = false } = {}) {
        Object.assign(this, { idPrefix, projectType, charSelectedVoice: null });
        const hidesLater = hidePostTranslationOptions && projectType === 1;
        // What only matters after the translation: chosen in the editor then, and stored with its defaults here.
        const later = (content) => html`<div ${hidesLater ? "hidden" : ""}>${content}</div>`;
        const hasTarget = [1, 2].includes(projectType);
        const sections = {
            1: () => [
                later(this._volumeField()),
                translationFields(this.idPrefix),
                later(this._subtitleBlock()),
                this._speakerFields(),
                later([this._loudnessFields(), this._voiceFields()]),
            ],
            2: () => [this._voiceFields(), this._subtitleBlock()],
            3: () => [this._fixedSubtitleBlock(), this._speakerFields()],
            4: () => [
                this._volumeField(),
                this._fixedSubtitleBlock(),
                this._speakerFields(),
                this._loudnessFields(),
                this._voiceFields(),
            ],
        };
        return html`
            <div class="config-form" id="${idPrefix}configForm">
                <div class="form-grid">
                    ${this._languageField("sourceLang", "Source Language", showAutoDetect)}
                    ${hasTarget ? this._languageField("targetLang", "Target Language", false) : ""}
                    ${this._selectField("whisperModel", "Speech Recognition Quality", Object.entries(QUALITY_LABELS), {
                        help: "Higher quality models are slower but more accurate",
                        below: html`
                            <p class="form-help" id="${idPrefix}whisperModelHint" hidden>
                                ${t("Makes no difference for Chinese, Japanese and Cantonese")}
                            </p>`,
                    })}
                    ${projectType === 3 ? "" : this._ttsField()}
                </div>
                ${(sections[projectType] ?? sections[1])()}
            </div>`;
    },

    // choices: [value, key of a text]
    _selectField(id, label, choices, { help, texts, ...options } = {}) {
        return selectField({
            id: this.idPrefix + id,
            label: t(label),
            help: help && t(help),
            choices: texts ? choices.map(([value], place) => [value, texts[place]]) : translated(choices),
            ...options,
        });
    },

    _languageField(id, label, hasAuto) {
        const choices = Object.entries(LANGUAGES);
        if (hasAuto) choices.unshift(["auto", t("Auto-detect")]);
        const texts = choices.map(([, name]) => name); // each named in itself
        return this._selectField(id, label, choices, { texts, value: hasAuto ? "auto" : "en" });
    },

    _ttsField() {
        const choices = TTS_CHOICES.filter(([value]) => this.projectType !== 2 || value !== "professional");
        return this._selectField("ttsModel", "Speech Synthesis Quality", choices, {
            help: "Higher quality synthesis is slower but more natural",
        });
    },

    _radioField(name, label, choices, value, help) {
        return radioField({
            name: this.idPrefix + name,
            label: t(label),
            help: help && t(help),
            choices: translated(choices),
            value,
        });
    },

    _checkbox(id, label, { isOn, isFixed = false, help, suffix = "" } = {}) {
        return checkField({
            id: this.idPrefix + id,
            label: t(label) + suffix,
            help: help && t(help),
            isOn,
            attributes: isFixed && "disabled",
        });
    },

    _volumeField() {
        const help =
            "Adjust the volume of the synthesized voice. Positive values make it louder, negative values make it quieter. Background audio is not affected.";
        return html`
            <div class="form-group">
                ${fieldLabel(t("Voice Volume Adjustment"), `${this.idPrefix}volumeAdjustment`, t(help))}
                <div class="params-volume">
                    <span>-50%</span>
                    <input type="range" id="${this.idPrefix}volumeAdjustment" min="-50" max="50" step="5" value="0">
                    <span>+50%</span><output id="${this.idPrefix}volumeLabel">0%</output>
                </div>
            </div>`;
    },

    _speakerFields() {
        const isSubtitleOnly = this.projectType === 3;
        const isAlwaysOn = this.projectType === 4; // the run waits for the speakers to be checked
        const mode = this._checkbox("multiSpeakerMode", "Multi-speaker mode", {
            isOn: isAlwaysOn,
            isFixed: isAlwaysOn,
            suffix: " (Beta)",
            help: isSubtitleOnly
                ? "Auto-detect speakers in the video for easier subtitle editing"
                : "Auto-detect speakers and assign different TTS voices",
        });
        if (isSubtitleOnly) return mode;
        const counts = [0, 2, 3, 4, 5].map((count) => [count, count || t("Auto-detect")]);
        return html`
            ${mode}
            <div id="${this.idPrefix}speakerCountGroup" ${isAlwaysOn ? "" : "hidden"}>
                ${this._selectField("speakerCount", "Number of speakers", counts, { texts: counts.map(([, text]) => String(text)) })}
            </div>
            ${this._checkbox("emotionRecognition", "Emotion recognition (analyze voice emotions for TTS)", {
                help: "Detect emotions in the original audio to guide TTS expression",
            })}`;
    },

    _loudnessFields() {
        return [
            this._checkbox("loudnessNormalize", "Loudness Normalization", {
                isOn: true,
                help: "Normalize the TTS voice track to broadcast loudness (-16 LUFS). Disable to keep the natural TTS output level",
            }),
            this._checkbox("preserveSourceMix", "Preserve Source Volume Balance", {
                help: "Keep the original voice-to-music loudness ratio of the source video in the output",
            }),
        ];
    },

    _voiceFields() {
        return html`
            <div id="${this.idPrefix}voiceFields">
                ${this._radioField("voiceSourceMode", "Target Voice", VOICE_MODE_CHOICES, "clone")}
                <div class="form-group" data-voice-mode="builtin" hidden>
                    <button type="button" class="btn btn-secondary" data-action="browseVoices"
                        aria-describedby="${this.idPrefix}charVoiceError">${t("Browse Voices…")}</button>
                    <span id="${this.idPrefix}charVoiceName">${t("No voice selected")}</span>
                    <p class="form-error" id="${this.idPrefix}charVoiceError"></p>
                </div>
                <div class="form-group" data-voice-mode="custom_role" hidden>
                    <div class="form-row">
                        <select class="form-input" id="${this.idPrefix}customRole" aria-label="${t("Custom Role")}"
                            aria-describedby="${this.idPrefix}customRoleError"></select>
                        <button type="button" class="btn btn-secondary" data-action="previewCustomVoice" data-words="1"
                            id="${this.idPrefix}customPreview" hidden>${ICONS.play}${t("Preview Audio")}</button>
                    </div>
                    <p class="form-error" id="${this.idPrefix}customRoleError"></p>
                </div>
            </div>`;
    },

    _subtitleStyle(targetFontLabel, isBilingual) {
        const fonts = (id, label) => html`
            ${this._selectField(id, label, [["", "Auto"]])}
            <p class="form-group font-sample" id="${this.idPrefix}${id}Sample" aria-label="${t("Font Preview")}"></p>`;
        return html`
            ${this._selectField("subtitleFontSize", "Subtitle Size", FONT_SIZE_CHOICES, { value: "medium" })}
            ${this._radioField("subtitleBg", "Subtitle Background", BACKGROUND_CHOICES, "none")}
            ${fonts("subtitleFontFamily", targetFontLabel)}
            ${isBilingual ? html`<div data-bilingual hidden>${fonts("subtitleSourceFontFamily", "Source Font")}</div>` : ""}
            ${this._radioField(
                "subtitlePositionMode",
                "Subtitle Position",
                [["auto", "Auto Detect"], ["bottom", "Bottom"], ["top", "Top"]],
                "auto",
                "Auto Detect analyzes video frames to find the best position",
            )}`;
    },

    _subtitleBlock() {
        const languages = [["source", "Source"], ["target", "Translation"], ["bilingual", "Bilingual"]];
        const orders = [["target_top", "Translation on top"], ["source_top", "Source on top"]];
        return html`
            ${this._checkbox("subtitleEnabled", "Add Subtitles")}
            <fieldset class="form-block" id="${this.idPrefix}subtitleBlock" hidden>
                ${this._radioField("subtitleLang", "Subtitle Language", languages, "target")}
                <div data-bilingual hidden>${this._radioField("subtitleOrder", "Subtitle Order", orders, "target_top")}</div>
                ${this._subtitleStyle("Target Font", true)}
            </fieldset>`;
    },

    _fixedSubtitleBlock() {
        return html`
            <fieldset class="form-block">
                <legend>${t("Subtitle Style")}</legend>
                ${this._subtitleStyle("Font", false)}
                <div id="${this.idPrefix}correctionField">${this._correctionField()}</div>
            </fieldset>`;
    },

    _correctionField() {
        const isLocked = !api.token;
        return this._checkbox("srtCorrection", "AI Subtitle Correction", {
            isOn: !isLocked,
            isFixed: isLocked,
            help: "AI Subtitle Correction (use LLM to fix speech recognition errors)",
            suffix: isLocked ? ` (${t("Log in to unlock")})` : "",
        });
    },

    // --- Behaviour ---

    // Answers once all choices are there.
    async initForm({ onUpdate } = {}) {
        Object.assign(this, {
            onUpdate,
            customVoicesData: {},
            bytedanceVoices: null,
            loadedGlossaries: [],
            loadedCIPresets: [],
            selectedCIPresetId: null,
            originalCIContent: "",
        });
        const form = this.field("configForm");
        const idOf = ({ id, name }) => (id || name).slice(this.idPrefix.length);
        form.addEventListener("change", ({ target }) => {
            this._changes[idOf(target)]?.call(this, target);
            this.onUpdate?.();
        });
        form.addEventListener("input", ({ target }) => {
            if (idOf(target) === "volumeAdjustment") {
                this.field("volumeLabel").textContent = signedPercent(Number(target.value));
            } else if (idOf(target) === "translationCustomInstructions") drawPresetActions();
        });
        onActions(form, {
            browseVoices: () => this._browseVoices(),
            previewCustomVoice: (button) => playVoicePreview(button, async () => host.fileUrl(await this._customVoiceFile())),
            ...TRANSLATION_ACTIONS,
        });
        FieldTooltip.attach(form);
        this.reapplyTtsRestrictions();
        this._drawFontSamples();
        await Promise.all([
            this._loadFonts(),
            this.projectType !== 3 && this._loadCustomVoices(),
            this.projectType === 1 && loadTranslationChoices(),
        ]);
    },

    _changes: {
        sourceLang({ value }) {
            this.field("whisperModelHint").hidden = !/^(zh|ja|yue)/.test(value); // they have a model of their own
            this.reapplyTtsRestrictions();
            this._drawFontSamples();
            if (this.projectType === 1) drawChosenGlossaries();
            if (this.projectType !== 4) return;
            stopAllPreviews(); // the new voice speaks the source's language
            this._chooseVoice(null);
            this._drawCustomVoices();
        },
        targetLang() {
            stopAllPreviews();
            this._chooseVoice(null);
            this.reapplyTtsRestrictions();
            this._drawFontSamples();
            if (this.customVoicesData.custom_voices) this._drawCustomVoices();
            else this._loadCustomVoices();
            if (this.projectType === 1) drawChosenGlossaries();
        },
        ttsModel() {
            this._chooseVoice(null);
            this.bytedanceVoices = null; // each quality has voices of its own
        },
        voiceSourceMode: ({ value }) => ProjectConfigForm._showVoiceMode(value),
        customRole({ value }) {
            stopVoicePreview();
            this.field("customPreview").hidden = !value;
            this.field("customRoleError").textContent = "";
        },
        multiSpeakerMode: ({ checked }) => ProjectConfigForm._switchSpeakers(checked),
        subtitleEnabled({ checked }) {
            this.field("subtitleBlock").hidden = !checked;
        },
        subtitleLang({ value }) {
            for (const part of this.field("subtitleBlock").querySelectorAll("[data-bilingual]")) {
                part.hidden = value !== "bilingual";
            }
            this._drawFontSamples();
        },
        subtitleBg: () => ProjectConfigForm._drawFontSamples(),
        subtitleFontFamily: ({ value }) => ProjectConfigForm._useFont(value),
        subtitleSourceFontFamily: ({ value }) => ProjectConfigForm._useFont(value),
        translationEnabled: ({ checked }) => showTranslationFields(checked),
        glossaryEnabled({ checked }) {
            this.field("glossarySelector").hidden = !checked;
        },
        glossaryChoice: () => drawChosenGlossaries(),
        ciPresetSelect: ({ value }) => choosePreset(value),
    },

    // The language that the new voice will speak.
    voiceLanguage() {
        return this.value("targetLang") || this.value("sourceLang");
    },

    reapplyTtsRestrictions() {
        const select = this.field("ttsModel");
        if (!select) return;
        disableSpeechQualities(select, this.voiceLanguage());
        if (!select.selectedOptions[0].disabled) return;
        const quality = [...select.options].find((option) => option.value === "quality");
        select.value = quality.disabled ? "fast" : "quality";
        select.dispatchEvent(new Event("change", { bubbles: true }));
    },

    // Somebody has signed in beside the form.
    unlock() {
        this.reapplyTtsRestrictions();
        const correction = this.field("correctionField");
        if (!correction) return;
        fill(correction, this._correctionField());
        FieldTooltip.attach(correction);
    },

    _showVoiceMode(mode) {
        for (const group of this.field("configForm").querySelectorAll("[data-voice-mode]")) {
            group.hidden = group.dataset.voiceMode !== mode;
        }
    },

    // Each speaker gets a voice of their own then, so that one for all cannot be chosen.
    _switchSpeakers(isOn) {
        const fields = this.field("voiceFields");
        if (!fields) return;
        this.field("speakerCountGroup").hidden = !isOn;
        const choice = (mode) => fields.querySelector(`input[value="${mode}"]`);
        if (isOn) this._modeBeforeSpeakers = this.radio("voiceSourceMode", "clone");
        for (const mode of ["builtin", "custom_role"]) choice(mode).closest("label").hidden = isOn;
        const mode = isOn ? "clone" : this._modeBeforeSpeakers;
        choice(mode).checked = true;
        this._showVoiceMode(mode);
    },

    // --- Fonts ---

    async _loadFonts() {
        const installed = await loadSystemFonts();
        for (const id of ["subtitleFontFamily", "subtitleSourceFontFamily"]) {
            const names = [...new Set([...storedList("recentFonts"), ...installed])];
            this.field(id)?.append(...names.map((name) => new Option(name, name)));
        }
    },

    _useFont(name) {
        rememberFont(name);
        this._drawFontSamples();
    },

    _drawFontSamples() {
        const colors = {
            none: ["transparent", ""],
            black: ["rgba(0, 0, 0, 0.8)", "#fff"],
            white: ["rgba(255, 255, 255, 0.9)", "#000"],
        }[this.radio("subtitleBg", "none")];
        const source = this.value("sourceLang");
        for (const [id, language] of [
            ["subtitleFontFamily", this.value("targetLang", source)],
            ["subtitleSourceFontFamily", source],
        ]) {
            const sample = this.field(`${id}Sample`);
            if (!sample) continue;
            sample.textContent = FONT_SAMPLES[language] ?? FONT_SAMPLES.en;
            const font = sanitizeFontFamily(this.value(id));
            sample.style.fontFamily = font ? `"${font}", sans-serif` : "";
            [sample.style.backgroundColor, sample.style.color] = colors;
        }
    },

    // --- Voices ---

    async _loadCustomVoices() {
        try {
            this.customVoicesData = (await api.get("/custom-voice/")) ?? {};
        } catch (error) {
            console.warn("[Voices] The custom voices could not be loaded:", error.message);
        }
        this._drawCustomVoices();
    },

    _drawCustomVoices() {
        const select = this.field("customRole");
        if (!select) return; // the form has been left
        const voices = customVoiceChoices(this.customVoicesData.custom_voices ?? {}, this.voiceLanguage());
        select.replaceChildren(
            new Option(t(voices.length > 0 ? "Select a voice..." : "No custom voices available"), ""),
            ...voices.map(({ value, label }) => new Option(label, value)),
        );
        this.field("customPreview").hidden = true;
    },

    async _browseVoices() {
        const options = {
            targetLang: this.voiceLanguage(),
            chosen: this.charSelectedVoice,
            onPick: (role) => this._chooseVoice(role),
        };
        if (this.value("ttsModel") === "professional") {
            try {
                this.bytedanceVoices ??= (await api.get("/tts/bytedance-voices")).voices;
            } catch (error) {
                toast(displayError(error, t("Preview failed")), "warning");
                return;
            }
            options.bytedanceVoices = this.bytedanceVoices;
        }
        showCharVoiceModal(options);
    },

    _chooseVoice(role) {
        this.charSelectedVoice = role;
        const name = this.field("charVoiceName");
        if (!name) return;
        name.textContent = this._voiceName(role);
        this.field("charVoiceError").textContent = "";
    },

    _voiceName(role) {
        if (role === null) return t("No voice selected");
        if (!role.startsWith(CLOUD_VOICE_PREFIX)) return systemRoleName(role.slice(role.indexOf("-") + 1));
        const speaker = role.slice(CLOUD_VOICE_PREFIX.length);
        return this.bytedanceVoices?.find((voice) => voice.speaker_id === speaker)?.display_name || speaker;
    },

    // Answers whether the voice that will speak is chosen, and says so where it is not. settings: from collectConfig
    checkVoice({ voice_clone_mode: isClone, target_role: role, bytedance_speaker: speaker }) {
        if (this.projectType === 3 || isClone || role || speaker) return true;
        const isBuiltin = this.radio("voiceSourceMode") === "builtin";
        const slot = this.field(isBuiltin ? "charVoiceError" : "customRoleError");
        showMissing(slot, t(isBuiltin ? "Please select a voice from the library" : "Please select target voice"));
        return false;
    },

    async _customVoiceFile() {
        const [language, name] = this.value("customRole").split("|");
        return (await api.get(`/custom-voice/audio?${new URLSearchParams({ lang: language, name })}`)).local_path;
    },

    async resolveBuiltinRoleAudioPath() {
        const role = this.charSelectedVoice;
        if (this.radio("voiceSourceMode") !== "builtin" || !role || role.startsWith(CLOUD_VOICE_PREFIX)) return null;
        try {
            return await builtinVoiceFile(role);
        } catch (error) {
            throw new Error(displayError(error, t("Failed to download reference audio")));
        }
    },

    async resolveCustomRoleAudioPath() {
        if (this.radio("voiceSourceMode") !== "custom_role" || !this.value("customRole")) return null;
        try {
            return await this._customVoiceFile();
        } catch (error) {
            throw new Error(displayError(error, t("Failed to get reference audio")));
        }
    },

    // --- The settings, as the project's record keeps them ---

    collectConfig() {
        const type = this.projectType;
        const hasTarget = [1, 2].includes(type);
        return {
            source_language: this.value("sourceLang"),
            whisper_model: this.value("whisperModel"),
            enable_tts: type !== 3,
            enable_subtitle_remove: false,
            enable_multi_speaker: this.isOn("multiSpeakerMode"),
            num_speakers: Number(this.value("speakerCount", 0)),
            enable_emotion_recognition: this.isOn("emotionRecognition"),
            ...this._subtitleSettings(hasTarget),
            ...(type !== 3 && { tts_model: this.value("ttsModel"), ...this._voiceSettings() }),
            ...(hasTarget && {
                target_language: this.value("targetLang"),
                custom_ref_audio_path: null,
                glossary_ids: [],
            }),
            ...(!hasTarget && { enable_srt_correction: this.isOn("srtCorrection") }),
            ...([1, 4].includes(type) && {
                volume_adjustment: Number(this.value("volumeAdjustment")),
                loudness_normalize: this.isOn("loudnessNormalize"),
                preserve_source_mix: this.isOn("preserveSourceMix"),
            }),
            ...(type === 1 && collectTranslationSettings()),
        };
    },

    _voiceSettings() {
        const mode = this.radio("voiceSourceMode", "clone");
        return voiceSettings(mode, { builtin: this.charSelectedVoice, custom_role: this.value("customRole") }[mode] || null);
    },

    _subtitleSettings(hasTarget) {
        const style = {
            font_size: this.value("subtitleFontSize"),
            bg_color: this.radio("subtitleBg"),
            target_font_family: this.value("subtitleFontFamily"),
            source_font_family: this.value("subtitleSourceFontFamily"),
        };
        rememberFont(style.source_font_family);
        rememberFont(style.target_font_family);
        const position = { subtitle_position_mode: this.radio("subtitlePositionMode") };
        if (!hasTarget) {
            return { ...position, subtitle_style: style, subtitle_lang: this.projectType === 3 ? "source" : "target" };
        }
        const isOn = this.isOn("subtitleEnabled");
        return {
            ...position,
            subtitle_lang: isOn ? this.radio("subtitleLang") : "none",
            subtitle_order: isOn ? this.radio("subtitleOrder") : "target_top",
            subtitle_style: isOn ? style : null,
        };
    },

    autoSaveCIPresetIfNeeded: () => autoSavePreset(),

    cleanup: () => stopAllPreviews(),
};

// Those that do not speak the language.
function disableSpeechQualities(select, language) {
    const base = language.split("-")[0].toLowerCase();
    for (const option of select.options) {
        option.disabled = !(TTS_LANGUAGES[option.value]?.includes(base) ?? true);
        if (option.value === "professional") lockWithoutAccount(option);
    }
}

// The maker's service does it. The reason stands in the choice itself, since the list shows no tooltips.
function lockWithoutAccount(option) {
    option.disabled ||= !api.token;
    option.label = api.token ? option.text : `${option.text} (${t("Log in to unlock")})`;
}

function rememberFont(name) {
    if (!name) return;
    const fonts = [name, ...storedList("recentFonts").filter((each) => each !== name)].slice(0, RECENT_FONTS);
    localStorage.setItem("recentFonts", JSON.stringify(fonts));
}
