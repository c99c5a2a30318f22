// The settings beside the table, which js/project-params.js draws. Each change goes into the working copy at once and is
// marked until it is committed or discarded.

function _normalizeLangCode(code) {
    if (!code || code === "--") return "en";
    if (["zh-TW", "zh-HK", "zh-Hant"].includes(code)) return "zh-TW";
    return code.startsWith("zh") ? "zh" : code;
}

// --- What the panel offers ---

async function loadEditorVoices(editor) {
    const language = _normalizeLangCode(editor.targetLang);
    const quietly = (promise, fallback) => promise.catch((error) => {
        console.warn("[Editor] The panel lacks something:", errorText(error));
        return fallback;
    });
    const [, fonts, custom] = await Promise.all([
        loadSystemRoles(),
        loadSystemFonts(),
        quietly(api.get("/custom-voice/"), {}),
        loadEditorCloudVoices(editor),
    ]);
    const roleLang = resolveRoleLang(language);
    const builtin = systemRoleEntries(systemRoleDisplayLang()).map(({ id, name }) => ({ value: `${roleLang}-${id}`, label: name }));
    // Chosen before the film's language was known.
    const isOpen = editor.projectType === 4 && editor.project.source_language === "auto";
    Object.assign(editor, {
        fonts,
        builtinVoices: builtin,
        customVoices: customVoiceChoices(custom.custom_voices ?? {}, isOpen ? "auto" : language),
    });
    if (editor === _editorState) drawEditorPanel();
}

async function loadEditorCloudVoices(editor) {
    if (editor.project.tts_model !== "professional" || editor.cloudVoices.length > 0) return;
    try {
        editor.cloudVoices = (await api.get("/tts/bytedance-voices")).voices ?? [];
    } catch (error) {
        console.warn("[Editor] No cloud voices:", errorText(error));
    }
}

function cloudVoiceOptions({ cloudVoices }) {
    return cloudVoices.map(({ speaker_id: value, display_name: name, gender }) => ({
        value,
        label: `${gender === "female" ? "♀" : "♂"} ${name}`,
    }));
}

function drawEditorPanel() {
    const editor = _editorState;
    const { project, fonts, builtinVoices, customVoices, speakers } = editor;
    const cloud = cloudVoiceOptions(editor);
    const hasCloud = project.tts_model === "professional" && cloud.length > 0;
    const cloudPart = hasCloud ? [{ value: "-", label: t("── ByteDance Online ──"), disabled: true }, ...cloud] : [];
    fill(document.getElementById("editorParamsPanel"), renderProjectParamsContent(project, {
        editable: true,
        fonts,
        _isChanged: _isSettingChanged,
        voiceMode: editor.voiceMode,
        builtinVoiceOptions: builtinVoices,
        customVoiceOptions: customVoices,
        bytedanceVoiceOptions: cloud,
        speakerData: hasSpeakers(editor),
        sortedSpeakers: speakers,
        speakerVoices: speakerVoices(project),
        speakerVoiceOptions: [...builtinVoices, ...customVoices, ...cloudPart],
    }));
    const quality = document.querySelector("#editorParamsPanel [data-param-key=tts_model]");
    if (quality) disableSpeechQualities(quality, _normalizeLangCode(editor.targetLang));
    const correction = document.querySelector("[data-param-key=enable_srt_correction] [value=true]");
    if (correction) lockWithoutAccount(correction);
}

// --- Changes ---

function memberAt(record, path) {
    return path.split(".").reduce((value, member) => value?.[member], record);
}

function _isSettingChanged(key) {
    const { project, _originalProject, _changedKeys } = _editorState;
    const text = (record) => String(memberAt(record, key) ?? "");
    return _changedKeys.includes(key) || text(project) !== text(_originalProject);
}

function markChangedSettings() {
    for (const control of document.querySelectorAll("#editorParamsPanel [data-param-key]")) {
        const isChanged = _isSettingChanged(control.dataset.paramKey);
        control.classList.toggle("param-changed", isChanged);
        control.closest(".params-row").firstElementChild.classList.toggle("param-changed-label", isChanged);
    }
}

// "2" is a number and "1.0" a text, as the record holds them.
function settingValue(text) {
    if (text === "true" || text === "false") return text === "true";
    return text !== "" && String(Number(text)) === text ? Number(text) : text;
}

// settings: {"subtitle_style.font_size": "large"}. Answers whether they were stored. They count at once: another change
// that ends meanwhile may draw the panel anew.
async function updateEditorSettings(editor, settings) {
    const nested = {};
    const put = (record, key, value) => {
        const path = key.split(".");
        const member = path.pop();
        path.reduce((owner, each) => (owner[each] ??= {}), record)[member] = value;
    };
    const before = Object.keys(settings).map((key) => [key, memberAt(editor.project, key)]);
    for (const [key, value] of Object.entries(settings)) {
        put(nested, key, value);
        put(editor.project, key, value);
    }
    try {
        await host.invoke("editor_update_settings", { projectId: editor.projectId, settings: nested });
    } catch (error) {
        for (const [key, value] of before) if (memberAt(editor.project, key) === settings[key]) put(editor.project, key, value);
        if (editor === _editorState) drawEditorPanel();
        toast(displayError(error, t("Failed to save settings")), "error");
        return false;
    }
    if (editor !== _editorState) return true;
    markChangedSettings();
    _refreshDiscardBtn();
    toast(t("Settings saved"), "success", 2000);
    return true;
}

async function onEditorParamChange(key, text) {
    if (key === "__voice_mode__") return onEditorVoiceModeChange(text);
    if (key === "__voice_role__") return onEditorVoiceRoleChange("custom_role", text);
    const editor = _editorState;
    const { project } = editor;
    if (key === "tts_model" && project.tts_model === "professional" && text !== "professional") {
        const refusal = cloudVoiceRefusal(project);
        if (refusal) {
            showModal(t("Error"), refusal, "error");
            return drawEditorPanel();
        }
    }
    const settings = { [key]: settingValue(text) };
    // Films made without subtitles name no background. The panel shows "No" for that, and the film would get a grey one.
    const { bg_color: background, back_color: color } = project.subtitle_style ?? {};
    if (key.startsWith("subtitle_") && !background && !color) settings["subtitle_style.bg_color"] ??= "none";
    const isStored = await updateEditorSettings(editor, settings);
    if (editor !== _editorState) return undefined;
    if (key === "subtitle_lang") return drawEditorPanel(); // two languages have two fonts
    if (key !== "tts_model") return undefined;
    if (isStored) await loadEditorCloudVoices(editor);
    if (editor !== _editorState) return undefined;
    editor.list.drawnRows().forEach(([place]) => editor.list.redraw(place)); // moods can be changed, or no longer
    return drawEditorPanel();
}

function isCloudRole(role) {
    return namesVoice(role) && !/[-|]/.test(role);
}

// Why the speech quality must stay "professional"; "" when it need not.
function cloudVoiceRefusal({ speaker_voice_map: voices, bytedance_speaker: speaker }) {
    const speakers = Object.entries(voices ?? {}).filter(([, voice]) => isCloudRole(voice?.role)).map(([id]) => id);
    if (speakers.length > 0) {
        return tf("These speakers use ByteDance online voices, which only work with Professional TTS: {0}. Please reassign built-in voices to them first, or keep the TTS model as Professional.", [speakerNames(speakers)]);
    }
    return speaker
        ? t("The current voice is a ByteDance online voice, which only works with Professional TTS. Please choose a built-in voice first, or keep the TTS model as Professional.")
        : "";
}

// --- The project's voice ---

// Each speaks with their own, or a new one is still to be chosen.
async function onEditorVoiceModeChange(mode) {
    const editor = _editorState;
    const voices = speakerVoices(editor.project);
    const hasOtherVoices = hasSpeakers(editor) && editor.speakers.some((speaker) => namesVoice(voices[speaker]));
    const isForAll = mode === "clone" && hasOtherVoices && (await askForAllSpeakers());
    if ((await storeEditorVoice(editor, mode, null)) && isForAll) await applyVoiceToAllSpeakers(editor, "");
}

// `role` as the voice picker gives it; "" for none. Several speakers all get it, or keep what they have.
async function onEditorVoiceRoleChange(mode, role) {
    const editor = _editorState;
    const isForAll = Boolean(role) && hasSpeakers(editor);
    if (isForAll && !(await askForAllSpeakers())) {
        if (editor === _editorState) drawEditorPanel();
        return;
    }
    let path = "";
    if (mode === "builtin" && role && !role.startsWith(CLOUD_VOICE_PREFIX)) {
        try {
            path = await builtinVoiceFile(role);
        } catch (error) {
            showError(displayError(error, t("Failed to download voice")), "editor", { level: "modal", error });
            return;
        }
    }
    const isStored = await storeEditorVoice(editor, mode, role || null, path);
    if (isStored && isForAll) await applyVoiceToAllSpeakers(editor, role.replace(CLOUD_VOICE_PREFIX, ""));
}

function askForAllSpeakers() {
    return showConfirm(t("Apply this voice to all speakers?"), { type: "info" });
}

async function storeEditorVoice(editor, mode, role, path = "") {
    const isStored = await updateEditorSettings(editor, { ...voiceSettings(mode, role), custom_ref_audio_path: path });
    if (isStored) editor.voiceMode = mode;
    if (editor === _editorState) drawEditorPanel();
    return isStored;
}

function openEditorCharVoiceModal() {
    const { targetLang, project } = _editorState;
    showCharVoiceModal({
        targetLang: _normalizeLangCode(targetLang),
        chosen: project.target_role,
        onPick: (role) => onEditorVoiceRoleChange("builtin", role),
    });
}

function previewEditorCharVoice(button) {
    playVoicePreview(button, async () => host.fileUrl(await builtinVoiceFile(_editorState.project.target_role)));
}

function openEditorBytedanceVoiceModal() {
    const editor = _editorState;
    const { bytedance_speaker: speaker } = editor.project;
    showCharVoiceModal({
        bytedanceVoices: editor.cloudVoices,
        targetLang: _normalizeLangCode(editor.targetLang),
        chosen: speaker && CLOUD_VOICE_PREFIX + speaker,
        mayBeNone: true,
        onPick: (role) => (role || speaker) && onEditorVoiceRoleChange("builtin", role),
    });
}

function previewEditorBytedanceVoice(button) {
    playVoicePreview(button, () => cloudVoiceSound(_editorState.project.bytedance_speaker, _editorState.targetLang));
}

// --- Voices of single speakers ---

function hasSpeakers({ project, projectType, speakers }) {
    return project.enable_multi_speaker && projectType !== 3 && speakers.length > 0;
}

// By speaker; "" for who follows the project. What a run chose counts only while the project wants built-in voices.
function speakerVoices(project) {
    const voices = Object.entries(project.speaker_voice_map ?? {});
    return Object.fromEntries(
        voices.map(([speaker, { role, auto: isChosenByRun }]) => [speaker, isChosenByRun && isVoiceClone(project) ? "" : role]),
    );
}

async function storeSpeakerVoice(editor, speaker, role) {
    await host.invoke("set_speaker_voice_command", { projectId: editor.projectId, speaker, role });
    (editor.project.speaker_voice_map ??= {})[speaker] = { role };
}

async function setSpeakerVoice(speaker, role) {
    const editor = _editorState;
    try {
        await storeSpeakerVoice(editor, speaker, role);
    } catch (error) {
        toast(displayError(error, t("Operation failed")), "error");
        return;
    }
    if (editor !== _editorState) return;
    _refreshDiscardBtn();
    toast(t(role ? "Voice assigned" : "Settings saved"), "success", 2000);
}

async function applyVoiceToAllSpeakers(editor, role) {
    let count = 0;
    for (const speaker of editor.speakers) {
        if (editor !== _editorState) return;
        try {
            await storeSpeakerVoice(editor, speaker, role);
            count++;
        } catch (error) {
            console.warn(`[Editor] ${speaker} keeps the former voice:`, errorText(error));
        }
    }
    if (editor !== _editorState) return;
    drawEditorPanel();
    _refreshDiscardBtn();
    if (count > 0) toast(t("Voice assigned"));
}

function previewSpeakerVoice(button) {
    const role = button.previousElementSibling.value;
    playVoicePreview(button, async () => {
        if (isCloudRole(role)) return cloudVoiceSound(role, _editorState.targetLang);
        if (!role.includes("|")) return host.fileUrl(await builtinVoiceFile(role));
        const [lang, name] = role.split("|");
        return host.fileUrl((await api.get(`/custom-voice/audio?${new URLSearchParams({ lang, name })}`)).local_path);
    });
}
