// What the user does with single lines: typing, joining, cutting, who says them and in which mood.

const TYPING_SAVE_MS = 400;

// --- Every change goes through here: it is drawn, and saved ---

function changeEditorLines(lines, options) {
    const editor = _editorState;
    const before = editor.document.lines;
    editor.document.change(lines, options);
    showChangedLines(before);
    return saveEditorLines(editor, options?.isStructural);
}

function showChangedLines(before) {
    const editor = _editorState;
    const { lines } = editor.document;
    document.querySelector(".floating-menu")?.close(); // it speaks of a line as that was
    if (lines.length === before.length) {
        lines.forEach((line, place) => line !== before[place] && editor.list.redraw(place));
    } else {
        stopLineSounds();
        editor.clips = {};
        editor.search.place = lines.indexOf(before[editor.search.place]);
        renderEditorEntries();
    }
    showSpeakers();
    showHistoryButtons();
}

function showHistoryButtons() {
    const { undoStack, redoStack, typing } = _editorState.document;
    document.querySelector(".editor-bar [data-action=undo]").disabled = undoStack.length === 0 && !typing;
    document.querySelector(".editor-bar [data-action=redo]").disabled = redoStack.length === 0;
}

// Answers whether all is on disk now; if not, the user has been told.
async function saveEditorLines(editor, isStructural = false) {
    clearTimeout(editor.saveTimer);
    editor.saveTimer = null;
    try {
        await editor.document.save();
    } catch (error) {
        console.warn("[Editor] Not saved:", errorText(error));
        if (isStructural) toast(t("Line change applied, but saving failed. It will be saved with your next edit."), "warning");
        else showError(displayError(error, t("Save failed")), "editor", { level: "modal", error });
        return false;
    }
    if (editor === _editorState) _refreshDiscardBtn();
    return true;
}

function stepThroughHistory(direction) {
    const { document: edited } = _editorState;
    const before = edited.lines;
    const place = edited[direction]();
    if (place < 0) return undefined;
    showChangedLines(before);
    if (edited.lines.length > 0) _editorState.list.show(place); // perhaps a new one
    return saveEditorLines(_editorState, edited.lines.length !== before.length);
}

// --- Typing ---

// While the user types, what stands there is saved again and again: a crash takes half a second at most.
function typeInLine(field) {
    const editor = _editorState;
    editor.document.type(placeOfLine(field), field.dataset.column, field.value);
    showHistoryButtons();
    editor.saveTimer ??= setTimeout(() => {
        editor.saveTimer = null;
        editor.document.save().then(_refreshDiscardBtn, (error) => console.warn("[Editor] Not saved yet:", errorText(error)));
    }, TYPING_SAVE_MS);
}

function _handleEditBlur(field) {
    const editor = _editorState;
    if (!field.isConnected) return undefined;
    // What was put there without a key, by a tool for the disabled say, counts too.
    if (field.value !== field.defaultValue) editor.document.type(placeOfLine(field), field.dataset.column, field.value);
    editor.document.endTyping();
    const row = field.closest(".editor-row");
    refreshLine(placeOfLine(row), row);
    showHistoryButtons();
    return editor.document.isSaved() ? undefined : saveEditorLines(editor);
}

// --- Joining and cutting ---

function mergeLineUp(place) {
    const lines = editedLines();
    if (place === 0) return;
    const [upper, lower] = [lines[place - 1], lines[place]].map(({ source }) => source && speakerLabel(source.speaker));
    changeEditorLines(withLineMergedUp(lines, place), { isStructural: true });
    focusLineAction(place - 1, "mergeLine");
    toast(t("Lines merged"), "success", 2000);
    if (_editorState.project.enable_multi_speaker && upper && lower && upper !== lower) {
        toast(tf("Merged lines have different speakers: the whole line now uses {0} (instead of {1})", [upper, lower]), "warning");
    }
}

// Never a text, where Ctrl+Z takes back what was typed and not this.
function focusLineAction(place, action) {
    const row = _editorState.list.row(place);
    const button = row.querySelector(`[data-action=${action}]:not(:disabled)`) ?? row.querySelector("button:not(:disabled)");
    button.focus({ preventScroll: true });
}

function splitLineInTwo(place, button) {
    const characters = visibleCharacters(editedLines()[place].source.text.trim());
    if (characters.length < 2) {
        toast(t("Line too short to split"), "warning");
        return;
    }
    const gap = (position) => {
        const [before, after] = [characters.slice(0, position), characters.slice(position)].map((part) => part.join(""));
        return html`<button type="button" data-action="split" data-position="${position}" aria-label="${before} | ${after}"></button>`;
    };
    const text = characters.map((character, position) => [position > 0 && gap(position), character]);
    openMenu(button, {
        label: t("Split into Two"),
        role: "dialog",
        className: "split-picker",
        content: html`
            <h2 class="split-picker__title">${t("Split into Two")}</h2>
            <p class="split-picker__text" dir="auto">${text}</p>
            <p class="form-help">${t("Click between characters to split")}</p>`,
        actions: { split: ({ dataset }) => _doSplitLine(place, Number(dataset.position)) },
    });
}

function _doSplitLine(place, position) {
    changeEditorLines(withLineSplit(editedLines(), place, position), { isStructural: true });
    focusLineAction(place, "splitLine");
    toast(t("Line split"), "success", 2000);
}

// --- Who speaks ---

// The parts of a line that was split between a low and a high voice, "SPEAKER_00__MALE" say, are one person's.
function personOf(speaker) {
    return speaker?.replace(/__(FE)?MALE(__)?$/, "");
}

// Those that say a line or have a voice.
function speakersOf({ document: edited, project }) {
    const speaking = edited.lines.map(({ source }) => source?.speaker);
    const labels = [...new Set([...speaking, ...Object.keys(project.speaker_voice_map ?? {})])];
    return [...new Set(labels.map(personOf))].filter(Boolean).sort();
}

// One who is not known shows as the first.
function speakerNumber(speaker) {
    return Math.max(_editorState.speakers.indexOf(personOf(speaker)), 0);
}

function speakerLabel(speaker) {
    return `S${speakerNumber(speaker) + 1}`;
}

// Several in a message, as the table and the panel name them.
function speakerNames(speakers) {
    return [...new Set(speakers.map(speakerLabel))].join(", ");
}

function speakerBadge(speaker) {
    return html`<span class="speaker-badge speaker-badge--${speakerNumber(speaker) % 5}">${speakerLabel(speaker)}</span>`;
}

function _renderSpeakerCell({ speaker }) {
    const { project } = _editorState;
    if (!project.enable_multi_speaker) return html`<span title="${t("Speaker")}">${speakerBadge(null)}</span>`;
    const name = personOf(speaker) || t("Unknown");
    return html`
        <button type="button" data-action="speaker" title="${name}" aria-label="${t("Speaker")}: ${name}">
            ${speakerBadge(speaker)}
        </button>`;
}

function showSpeakerSwitcher(place, button) {
    const { speakers } = _editorState;
    const current = personOf(editedLines()[place].source.speaker);
    const item = (id, badge, name) => html`
        <button type="button" class="context-menu__item" role="menuitemradio" aria-checked="${id === current}"
            data-action="choose" data-id="${id}">${badge}${name}</button>`;
    openMenu(button, {
        label: t("Speaker"),
        content: [
            speakers.map((id) => item(id, speakerBadge(id), id)),
            item(nextSpeakerId(speakers), ICONS.plus, t("New speaker")),
        ],
        actions: {
            choose: ({ dataset: { id } }) => id !== current && changeEditorLines(withNotes(editedLines(), place, { speaker: id })),
        },
    });
}

function nextSpeakerId(speakers) {
    const numbers = speakers.map((id) => Number(/^SPEAKER_(\d+)/.exec(id)?.[1] ?? -1));
    return `SPEAKER_${String(Math.max(-1, ...numbers) + 1).padStart(2, "0")}`;
}

// Their badges count through the speakers, so that one more or less may change them all.
function showSpeakers() {
    const editor = _editorState;
    const speakers = speakersOf(editor);
    if (speakers.join() === editor.speakers.join()) return;
    editor.speakers = speakers;
    editor.list.drawnRows().forEach(([place]) => editor.list.redraw(place));
    drawEditorPanel();
}

// --- In which mood ---

const EMOTIONS = {
    happy: "😊", sad: "😢", angry: "😠", neutral: "😐", surprised: "😲", fear: "😨", hate: "🤢", excited: "🤩",
    coldness: "😐", depressed: "😞", "lovey-dovey": "🥰", shy: "😳", comforting: "🤗",
};

function emotionWords(emotion) {
    return `${EMOTIONS[emotion] ?? "❓"} ${t(emotion)}`;
}

// The cloud voices alone follow it, in these languages.
function canChangeEmotion() {
    const { project, targetLang } = _editorState;
    return project.tts_model === "professional" && ["en", "zh", "zh-TW", "yue"].includes(_normalizeLangCode(targetLang));
}

function emotionCell({ emotion }) {
    const words = emotion ? emotionWords(emotion) : "--";
    if (!canChangeEmotion()) return html`<span class="truncate" title="${words}">${words}</span>`;
    return html`
        <button type="button" class="truncate" data-action="emotion" title="${t("Click to change emotion")}">${words}</button>`;
}

function showEmotionSwitcher(place, button) {
    const current = editedLines()[place].source.emotion;
    openMenu(button, {
        label: t("Emotion"),
        content: Object.keys(EMOTIONS).map((emotion) => html`
            <button type="button" class="context-menu__item" role="menuitemradio" aria-checked="${emotion === current}"
                data-action="choose" data-emotion="${emotion}">${emotionWords(emotion)}</button>`),
        actions: {
            choose: ({ dataset: { emotion } }) => changeEditorLines(withNotes(editedLines(), place, { emotion })),
        },
    });
}
