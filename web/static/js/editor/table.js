// The editor's table: a row for each line, drawn from the state alone (see LongList), the search in it, and the widths
// of its columns.

const EDITOR_LOOKS = { 1: "expert", 2: "quick", 3: "subtitle", 4: "dub" };
const SOURCE_BELOW_KEY = "editor-source-below";
const COLUMN_WIDTHS_KEY = "editor-column-widths";

function editedLines() {
    return _editorState.document.lines;
}

function placeOfLine(element) {
    return Number(element.closest(".editor-row").dataset.place);
}

function lineTable({ projectType, originalLang, targetLang }) {
    const heading = (name, label, handle = "") => html`
        <div class="editor-cell editor-cell--${name}">
            <span class="truncate" id="column-${name}" title="${label}">${label}</span>${handle}
        </div>`;
    const language = (label, code) => `${label} (${_langDisplayName(code)})`;
    const target = t(projectType === 4 ? "Target" : "Translation");
    const divider = html`
        <div class="editor-divider" role="separator" tabindex="0" aria-orientation="vertical" aria-valuemin="10"
            aria-valuemax="90" aria-label="${t("Column width")}"></div>`;
    return html`
        <div class="editor-table">
            <div class="editor-head">
                ${heading("number", "#")}${heading("time", t("Timestamp"))}${heading("speaker", t("Speaker"))}
                ${heading("emotion", t("Emotion"))}
                ${heading("source", projectType === 3 ? t("Subtitle") : language(t("Source"), originalLang))}
                ${heading("actions", t("Actions"))}${heading("target", language(target, targetLang), divider)}
                ${heading("speed", t("Speed"))}
            </div>
            <div class="editor-rows" id="editorRows"></div>
        </div>`;
}

function renderEditorEntries() {
    const editor = _editorState;
    const rows = document.getElementById("editorRows");
    editor.list = new LongList(rows, editorRow, 56);
    const count = editedLines().length;
    if (count === 0) fill(rows, html`<p class="empty-state">${t("No subtitle data")}</p>`);
    else editor.list.reset(count);
}

// --- One row ---

function editorRow(place) {
    const { projectType } = _editorState;
    const line = editedLines()[place];
    const { source, target } = line;
    const isSubtitle = projectType === 3;
    return html`
        <div class="${rowClasses(place)}" data-place="${place}" role="group" aria-label="${tf("Line {0}", [place + 1])}">
            <div class="editor-cell editor-cell--number">${numberLines(editedLines())[place].source || "–"}</div>
            <div class="editor-cell editor-cell--time">${formatSrtTimestamp((source ?? target).start)}</div>
            <div class="editor-cell editor-cell--speaker">${source && _renderSpeakerCell(source)}</div>
            ${!isSubtitle && html`<div class="editor-cell editor-cell--emotion">${source && emotionCell(source)}</div>`}
            <div class="editor-cell editor-cell--source">${source && lineBox(place, "source", t("Preview Original Audio"))}</div>
            ${projectType === 1 && html`<div class="editor-cell editor-cell--actions">${lineButtons(place)}</div>`}
            ${!isSubtitle && html`
                <div class="editor-cell editor-cell--target">
                    ${lineBox(place, "target", t("Preview Audio"))}${translationNotes(place)}
                </div>
                <div class="editor-cell editor-cell--speed" data-part="speed">${_getSpeedLabel(place)}</div>`}
        </div>`;
}

function rowClasses(place) {
    const { source, target } = editedLines()[place];
    const isEdited = (entry) => entry && entry.text !== entry.baseline;
    return [
        "editor-row",
        isEdited(source) && "editor-row--source-edited",
        isEdited(target) && "editor-row--target-edited",
        isSearchMatch(place) && "search-match",
        place === _editorState.search.place && "search-match-current",
    ].filter(Boolean).join(" ");
}

function lineBox(place, column, playLabel) {
    const entry = editedLines()[place][column];
    const language = column === "source" ? _editorState.originalLang : _editorState.targetLang;
    const lang = !["auto", "--"].includes(language) && html`lang="${language}"`; // Chinese characters look as in the film
    return html`
        <div class="editor-box">
            ${growingBox(entry?.text, html`data-column="${column}" ${lang} aria-labelledby="column-${column}" spellcheck="false"`)}
            ${playButton(place, column, playLabel, !entry)}
        </div>`;
}

function lineButtons(place) {
    const { source, target } = editedLines()[place];
    const canSplit = target && source?.text.trim().length >= 2;
    const splitLabel = source && !target ? t("Translation merged into the line above") : t("Split into Two");
    const button = (action, label, picture, isOff) => html`
        <button type="button" class="btn btn-ghost btn-square-sm" data-action="${action}" aria-label="${label}"
            title="${label}" ${isOff ? "disabled" : ""}>${picture}</button>`;
    return [
        button("mergeLine", t("Merge with Previous"), ICONS.mergeUp, place === 0),
        button("splitLine", splitLabel, ICONS.splitLine, !canSplit),
    ];
}

// Below the translation: where it stands if not here, and whether it keeps to the glossary.
function translationNotes(place) {
    const lines = editedLines();
    const { source, target } = lines[place];
    const holder = holderOf(lines, place);
    const hint = t(holder > place
        ? "The original text of this line was merged into the translation below"
        : "The original text of this line was merged into the translation above");
    const has = (text, { case_sensitive: isExact }, words) =>
        isExact ? text.includes(words) : text.toLowerCase().includes(words.toLowerCase());
    const tags = _editorState.glossary
        .filter((term) => term.source && term.target && source && has(source.text, term, term.source))
        .map((term) => {
            const isKept = has(target?.text ?? "", term, term.target);
            return html`
                <span class="glossary-tag ${isKept ? "" : "glossary-tag--missing"}" title="${term.source} → ${term.target}">
                    ${icon(isKept ? "check" : "warning", 12)}${term.target}
                </span>`;
        });
    return html`<div class="editor-notes" data-part="notes">${holder >= 0 && html`<span>${hint}</span>`}${tags}</div>`;
}

function _getSpeedLabel(place) {
    const speed = _editorState.clips[numberLines(editedLines())[place].target]?.speed;
    return speed ? `${speed.toFixed(1)}x` : t("Auto");
}

// Everything in a row but the elements of its boxes and buttons, which the user may be about to press.
function refreshLine(place, row) {
    const template = document.createElement("template");
    template.innerHTML = String(editorRow(place)).trim();
    const fresh = template.content.firstElementChild;
    row.className = fresh.className;
    for (const part of row.querySelectorAll("[data-part]")) {
        part.replaceWith(fresh.querySelector(`[data-part=${part.dataset.part}]`));
    }
    const boxes = fresh.querySelectorAll("textarea");
    row.querySelectorAll("textarea").forEach((box, number) => {
        const { value } = boxes[number];
        if (box.value.trim() !== value) box.value = box.parentElement.dataset.text = value;
    });
    const buttons = fresh.querySelectorAll("button");
    row.querySelectorAll("button").forEach((button, number) => (button.disabled = buttons[number].disabled));
}

// --- Search ---

function searchTexts(query) {
    const wanted = query.toLowerCase();
    return (line) => [line.source, line.target].some((entry) => entry?.text.toLowerCase().includes(wanted));
}

function isSearchMatch(place) {
    const { query } = _editorState.search;
    return query.trim() !== "" && searchTexts(query)(editedLines()[place]);
}

function markSearchMatches() {
    for (const [place, row] of _editorState.list.drawnRows()) row.className = rowClasses(place);
}

function openEditorSearch() {
    const field = document.getElementById("editorSearchField");
    field.closest(".editor-search").hidden = false;
    field.focus();
    field.select();
}

function closeEditorSearch() {
    const field = document.getElementById("editorSearchField");
    const bar = field.closest(".editor-search");
    if (bar.hidden) return;
    const hadFocus = bar.contains(document.activeElement);
    const { list, search } = _editorState;
    const found = search.place >= 0 && list.row(search.place).querySelector("textarea");
    bar.hidden = true;
    field.value = "";
    handleEditorSearch("");
    // Whoever has found a line goes on in it.
    if (hadFocus) (found || document.querySelector(".editor-bar [data-action=search]")).focus({ preventScroll: true });
}

function handleEditorSearch(query) {
    _editorState.search = { query, place: -1 };
    if (query.trim() === "") markSearchMatches();
    else editorSearchNext();
}

function editorSearchNext() {
    moveToMatch((places, current) => places.find((place) => place > current) ?? places[0]);
}

function editorSearchPrev() {
    moveToMatch((places, current) => places.findLast((place) => place < current) ?? places.at(-1));
}

function moveToMatch(choose) {
    const { list, search } = _editorState;
    const fits = searchTexts(search.query);
    const places = editedLines().flatMap((line, place) => (search.query.trim() && fits(line) ? [place] : []));
    search.place = choose(places, search.place) ?? -1;
    if (search.place >= 0) list.show(search.place);
    markSearchMatches();
}

// --- Columns ---

function sourceShareKey() {
    return _editorState.projectType === 2 ? "_sourceRatioV2_qv" : "_sourceRatioV2";
}

function storedWidths() {
    try {
        return JSON.parse(localStorage.getItem(COLUMN_WIDTHS_KEY)) ?? {};
    } catch {
        return {};
    }
}

function initColumnResize(signal) {
    const stored = storedWidths()[sourceShareKey()];
    showSourceShare(stored > 0 && stored < 1 ? stored : 0.5);
    const divider = document.querySelector(".editor-divider");
    const width = (name) => document.querySelector(`.editor-head .editor-cell--${name}`).getBoundingClientRect().width;
    divider.addEventListener("pointerdown", (start) => {
        start.preventDefault();
        divider.setPointerCapture(start.pointerId);
        divider.classList.add("resizing");
        const [source, both] = [width("source"), width("source") + width("target")];
        const move = ({ clientX }) => showSourceShare((source + clientX - start.clientX) / both);
        divider.addEventListener("pointermove", move, { signal });
        divider.addEventListener("lostpointercapture", () => {
            divider.removeEventListener("pointermove", move);
            divider.classList.remove("resizing");
            storeSourceShare();
        }, { signal, once: true });
    }, { signal });
    divider.addEventListener("keydown", ({ key }) => {
        const step = { ArrowLeft: -0.05, ArrowRight: 0.05 }[key];
        if (!step) return;
        showSourceShare(_editorState.sourceShare + step);
        storeSourceShare();
    }, { signal });
}

function showSourceShare(share) {
    _editorState.sourceShare = Math.max(0.1, Math.min(share, 0.9));
    const { style } = document.querySelector(".editor-page");
    style.setProperty("--source-share", `${_editorState.sourceShare}fr`);
    style.setProperty("--target-share", `${1 - _editorState.sourceShare}fr`);
    document.querySelector(".editor-divider").setAttribute("aria-valuenow", Math.round(_editorState.sourceShare * 100));
}

function storeSourceShare() {
    localStorage.setItem(COLUMN_WIDTHS_KEY, JSON.stringify({ ...storedWidths(), [sourceShareKey()]: _editorState.sourceShare }));
}

// Expert projects alone may have the film's own words below the translation.
function isSourceBelow() {
    return _editorState.projectType === 1 && localStorage.getItem(SOURCE_BELOW_KEY) === "1";
}

function toggleSourceLayout() {
    localStorage.setItem(SOURCE_BELOW_KEY, isSourceBelow() ? "0" : "1");
    showSourceLayout();
}

function showSourceLayout() {
    document.querySelector(".editor-page").classList.toggle("editor-page--below", isSourceBelow());
    const button = document.querySelector(".editor-bar [data-action=layout]");
    if (button) button.textContent = t(isSourceBelow() ? "Source Below" : "Source Beside");
}
