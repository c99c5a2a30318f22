// Listening to voices, one at a time, and the dialog in which one is chosen.

const voicePreview = { audio: null, button: null, request: 0 }; // a newer request makes an older answer void

function stopVoicePreview() {
    voicePreview.request++;
    voicePreview.audio?.pause();
    if (voicePreview.button) showPreviewButton(voicePreview.button, "play");
    Object.assign(voicePreview, { audio: null, button: null });
}

function stopAllPreviews() {
    stopVoicePreview();
}

function showPreviewButton(button, state) {
    const words = button.dataset.words && t(state === "pause" ? "Pause" : "Preview Audio");
    fill(button, [ICONS[state], words]);
    button.disabled = state === "hourglass";
}

// `loadSound` answers the sound's address. A click on the button that plays stops it.
async function playVoicePreview(button, loadSound) {
    const wasPlaying = voicePreview.button === button;
    stopVoicePreview();
    if (wasPlaying) return;
    const request = voicePreview.request;
    showPreviewButton(button, "hourglass");
    try {
        const address = await loadSound();
        showPreviewButton(button, "play");
        if (request !== voicePreview.request) return;
        const audio = new Audio(address);
        Object.assign(voicePreview, { audio, button });
        audio.addEventListener("ended", stopVoicePreview);
        showPreviewButton(button, "pause");
        await audio.play();
    } catch (error) {
        showPreviewButton(button, "play");
        if (request !== voicePreview.request || error.name === "AbortError") return; // stopped meanwhile
        stopVoicePreview();
        toast(displayError(error, t("Preview failed")), "warning");
    }
}

// The sample of a role such as "zh-001".
async function builtinVoiceFile(role) {
    const place = role.indexOf("-");
    const lang = resolveRoleLang(role.slice(0, place));
    const query = new URLSearchParams({ lang, id: role.slice(place + 1) });
    return (await api.get(`/system/download-role-audio?${query}`)).local_path;
}

const CLOUD_VOICE_PREFIX = "@bytedance/";

async function cloudVoiceSound(speaker, language = "zh") {
    const { audio, content_type: type } = await api.post("/tts/bytedance-preview", { speaker, language });
    if (!audio) throw new Error("No audio data in response");
    return `data:${type || "audio/mpeg"};base64,${audio}`;
}

// --- The dialog ---

const VOICE_SEARCH_DELAY_MS = 300;
let voicePicker = null; // {dialog, cloudVoices, language, chosen, mayBeNone, onPick, categories, timer}

function closeCharVoiceModal() {
    voicePicker?.dialog.forceClose();
}

// With `bytedanceVoices` these are offered, else the built-in ones. `chosen` is the role so far; onPick gets the new one.
// Where `mayBeNone`, the cloud's voices can be given up, which is "".
async function showCharVoiceModal({ bytedanceVoices, targetLang, chosen, mayBeNone, onPick } = {}) {
    if (!bytedanceVoices) await loadSystemRoles();
    closeCharVoiceModal();
    const language = targetLang || ProjectConfigForm.voiceLanguage() || "en";
    const genders = [["", "All", ""], ["male", "Male", "♂ "], ["female", "Female", "♀ "]].map(
        ([value, label, sign]) => [value, sign + t(label)],
    );
    const dialog = createModal({
        title: `${t("Select Character Voice")} — ${_langDisplayName(language)}`,
        size: "large",
        body: html`
            <div class="form-row">
                <input class="form-input" type="search" placeholder="${t("Search voices...")}"
                    aria-label="${t("Search voices...")}">
                <select class="form-input" aria-label="${t("Gender")}">${optionList(genders)}</select>
            </div>
            <div class="voice-categories"></div>
            <div class="voice-list"></div>
            <p class="form-help voice-count"></p>`,
        onClose: () => {
            stopVoicePreview();
            clearTimeout(voicePicker?.timer);
            voicePicker = null;
        },
    });
    voicePicker = { dialog, cloudVoices: bytedanceVoices, language, chosen, mayBeNone, onPick, categories: new Set(), timer: 0 };
    dialog.body.querySelector("input").addEventListener("input", () => {
        if (!voicePicker) return; // Escape closes the dialog, and then empties the field
        clearTimeout(voicePicker.timer);
        voicePicker.timer = setTimeout(drawVoices, VOICE_SEARCH_DELAY_MS);
    });
    dialog.body.querySelector("select").addEventListener("change", drawVoices);
    onActions(dialog.body, {
        category: ({ dataset: { id } }) => {
            if (!voicePicker.categories.delete(id)) voicePicker.categories.add(id);
            drawVoices();
        },
        pick: ({ dataset: { role } }) => pickVoice(role),
        preview: (button) => {
            const { role } = button.dataset;
            const speaker = role.startsWith(CLOUD_VOICE_PREFIX) && role.slice(CLOUD_VOICE_PREFIX.length);
            const language = bytedanceVoices?.find((voice) => voice.speaker_id === speaker)?.language;
            playVoicePreview(button, async () =>
                speaker ? cloudVoiceSound(speaker, language) : host.fileUrl(await builtinVoiceFile(role)),
            );
        },
    });
    drawVoices();
}

function drawVoices() {
    stopVoicePreview();
    const { dialog, cloudVoices, language, mayBeNone } = voicePicker;
    const search = dialog.body.querySelector("input").value.toLowerCase();
    const gender = dialog.body.querySelector("select").value;
    const groups = cloudVoices ? cloudVoiceGroups(search, gender) : builtinVoiceGroups(search, gender);
    const count = groups.reduce((sum, { voices }) => sum + voices.length, 0);
    const advice = cloudVoices ? "" : noSystemRolesAdvice();
    const none = advice || tf("No voices available for {0}", [_langDisplayName(language)]);
    const header = cloudVoices ? html`${ICONS.mic}${t("ByteDance Online Voices")}` : html`${ICONS.sparkle}${t("Classic Voices")}`;
    const same = mayBeNone ? voiceRow({ role: "", name: t("(Same as built-in)") }) : "";
    const lists = groups.map(({ title, voices }) => html`
        ${title ? html`<h4 class="voice-list__group">${title}</h4>` : ""}${voices.map(voiceRow)}`);
    fill(dialog.body.querySelector(".voice-categories"), cloudVoices ? "" : voiceCategoryChips());
    fill(dialog.body.querySelector(".voice-list"), count === 0 ? none : html`<h3 class="voice-list__title">${header}</h3>${same}${lists}`);
    dialog.body.querySelector(".voice-count").textContent = advice ? "" : tf("{0} voices", [count]);
}

function cloudVoiceGroups(search, gender) {
    const language = voicePicker.language.split("-")[0].toLowerCase();
    const voices = voicePicker.cloudVoices.filter(
        (voice) =>
            voice.language?.toLowerCase() === language &&
            (!gender || voice.gender === gender) &&
            [voice.display_name, voice.speaker_id].some((text) => text?.toLowerCase().includes(search)),
    );
    const rows = voices.map((voice) => ({
        role: CLOUD_VOICE_PREFIX + voice.speaker_id,
        name: `${voice.gender === "female" ? "♀" : "♂"} ${voice.display_name || voice.speaker_id}`,
    }));
    return [{ voices: rows }];
}

function builtinVoiceGroups(search, gender) {
    const { categories, language } = voicePicker;
    const shown = systemRoleDisplayLang();
    const entries = systemRoleEntries(shown).filter(
        (role) =>
            (!gender || [gender, "unknown"].includes(role.gender)) &&
            (categories.size === 0 || categories.has(role.category_id)) &&
            role.name.toLowerCase().includes(search),
    );
    return systemRoleCategories(shown)
        .map(({ id, name }) => ({
            title: name,
            voices: entries
                .filter((role) => role.category_id === id)
                .map((role) => ({ role: `${resolveRoleLang(language)}-${role.id}`, name: role.name })),
        }))
        .filter(({ voices }) => voices.length > 0);
}

function voiceCategoryChips() {
    return systemRoleCategories(systemRoleDisplayLang())
        .map(({ id, name }) => {
            const isOn = voicePicker.categories.has(id);
            return html`
                <button type="button" class="tag ${isOn ? "tag--brand" : ""}" data-action="category"
                    data-id="${id}" aria-pressed="${isOn}">${name}</button>`;
        });
}

function voiceRow({ role, name }) {
    const isChosen = (voicePicker.chosen ?? "") === role;
    const preview = html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="preview" data-role="${role}"
            aria-label="${t("Preview")}" title="${t("Preview")}">${ICONS.play}</button>`;
    return html`
        <div class="voice-list__row ${isChosen ? "selected" : ""}">
            <button type="button" class="voice-list__name" data-action="pick" data-role="${role}">
                ${name}
            </button>${role ? preview : ""}
        </div>`;
}

function pickVoice(role) {
    const { dialog, onPick } = voicePicker;
    try {
        onPick?.(role);
    } catch (error) {
        console.error("[Voices] The chosen voice was not taken:", error);
    }
    dialog.close();
}
