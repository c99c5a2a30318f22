// The whole film translated again, so that names and forms of address stay the same throughout.

const _RETRANSLATE_LIMIT = 1;
const RETRANSLATE_WINDOW_MS = 60000;
let retranslationStarts = []; // for as long as the program runs

// Seconds until the next one may start; 0 when it may now.
function retranslationWait() {
    retranslationStarts = retranslationStarts.filter((start) => Date.now() - start < RETRANSLATE_WINDOW_MS);
    if (retranslationStarts.length < _RETRANSLATE_LIMIT) return 0;
    return Math.ceil((RETRANSLATE_WINDOW_MS - (Date.now() - retranslationStarts[0])) / 1000);
}

function retranslationRefusal() {
    return tf("Max 1 re-translation per minute, retry in {0}s", [retranslationWait()]);
}

function refreshRetranslateButton() {
    const button = document.querySelector(".editor-bar [data-action=retranslate]");
    if (!button) return;
    const { isRetranslating } = _editorState;
    const isOver = retranslationWait() > 0;
    button.disabled = isRetranslating || isOver;
    if (isRetranslating) button.title = t("Re-translating the whole file...");
    else if (isOver) button.title = retranslationRefusal();
    else button.title = t("Re-translate the whole file so names and wording stay consistent");
}

// What each line says, for the service. Where a translation also holds the words of neighbours that have none, they go
// along with it, and the neighbours stay empty.
function _retranslateRows(lines) {
    const texts = lines.map(({ source }) => source?.text.trim() ?? "");
    lines.forEach((line, place) => {
        const holder = holderOf(lines, place);
        if (holder < 0) return;
        texts[holder] = holder < place ? _joinLineText(texts[holder], texts[place]) : _joinLineText(texts[place], texts[holder]);
        texts[place] = "";
    });
    return {
        texts,
        current: lines.map(({ target }) => target?.text.trim() ?? ""),
        structural: lines.flatMap((line, place) => (line._structural ? [place] : [])),
    };
}

// The lines with their new translation: only those that are still what was sent.
function withTranslations(lines, sent, { translated, locked }) {
    const places = new Map(sent.map((line, place) => [line, place]));
    const isLocked = new Set(locked);
    let changed = lines;
    lines.forEach((line, place) => {
        const from = places.get(line);
        const text = translated[from]?.trim();
        if (!text || isLocked.has(from) || text === line.target?.text) return;
        changed = withText(changed, place, "target", text);
    });
    const isNew = (line, place) => line !== lines[place];
    const count = changed.filter((line, place) => isNew(line, place) && line.target.text !== lines[place].target?.text).length;
    // From now on this is the wording that a user may change.
    const settled = changed.map((line, place) => {
        if (!line.target) return line;
        const target = { ...line.target, baseline: line.target.text };
        return { ...line, target, _structural: line._structural && !isNew(line, place) };
    });
    return { lines: settled, count };
}

function openRetranslateAllDialog() {
    if (_editorState.isRetranslating) return;
    if (retranslationWait() > 0) {
        toast(retranslationRefusal(), "warning");
        return;
    }
    _editorState.document.endTyping();
    const lines = editedLines();
    if (lines.length === 0) {
        toast(t("Nothing to re-translate"), "warning");
        return;
    }
    const edited = lines.filter(({ target }) => target && target.text !== target.baseline).length;
    const dialog = createModal({
        body: html`
            ${modalIcon("warning")}
            <h2 class="modal__title">${tf("Re-translate all {0} subtitle lines?", [lines.length])}</h2>
            <p class="form-group">${t("Each line's current translation is sent along as reference, so names and forms of address stay consistent.")}</p>
            ${checkField({ id: "retranslateEdited", label: t("Also re-translate lines I have edited") })}
            <p class="form-help">${tf("By default your own wording is kept untouched ({0} edited lines in this session).", [edited])}</p>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="button" class="btn btn-primary" data-action="start">${t("Re-translate All")}</button>`,
        size: "small",
        closeOnOverlay: false,
    });
    onActions(dialog.modal, {
        start: () => {
            const includeEdited = dialog.body.querySelector("#retranslateEdited").checked;
            dialog.forceClose();
            _runRetranslateAll(includeEdited);
        },
    });
}

async function _runRetranslateAll(includeEdited) {
    const editor = _editorState;
    const { projectId, document: edited } = editor;
    const sent = edited.lines;
    editor.isRetranslating = true;
    retranslationStarts.push(Date.now());
    refreshRetranslateButton();
    const progress = showRetranslationProgress(sent.length);
    const end = new AbortController();
    await host.listen("editor-retranslate-progress", ({ payload }) => {
        if (payload.project_id === projectId) progress.show(payload.done, payload.total);
    }, end.signal);
    try {
        const { texts, current, structural } = _retranslateRows(sent);
        const answer = await host.invoke("editor_retranslate_all", { projectId, texts, current, structural, includeEdited });
        if (editor !== _editorState || edited.isDiscarded) return;
        const { lines, count } = withTranslations(edited.lines, sent, answer);
        if (count > 0 && !(await changeEditorLines(lines))) return;
        const kept = answer.fallback.filter((number) => texts[number - 1]).length;
        const words = tf("Re-translated {0} lines, kept {1} of your own wording", [count, answer.locked.length]);
        toast(kept > 0 ? `${words} · ${tf("{0} lines kept their old translation", [kept])}` : words);
    } catch (error) {
        toast(displayError(error, t("Re-translate failed")), "error");
    } finally {
        end.abort();
        progress.close();
        editor.isRetranslating = false;
        if (editor === _editorState) refreshRetranslateButton();
    }
}

function showRetranslationProgress(count) {
    const start = Date.now();
    let done = 0;
    const dialog = createModal({
        body: html`
            <p class="modal__message">${t("Re-translating the whole file...")}</p>
            <div class="progress-bar" role="progressbar" aria-label="${t("Re-translate All")}" aria-valuemin="0" aria-valuemax="100">
                <div class="progress-bar__fill"></div>
            </div>
            <p class="form-help"></p>`,
        size: "small",
        closeOnOverlay: false,
        escCloses: false,
    });
    const bar = dialog.body.querySelector(".progress-bar");
    const drawCount = () => {
        dialog.body.querySelector(".form-help").textContent = `${done} / ${count} · ${Math.floor((Date.now() - start) / 1000)}s`;
    };
    const timer = setInterval(drawCount, 1000);
    const show = (lines, total) => {
        done = lines;
        const percent = total ? Math.round((lines * 100) / total) : 0;
        bar.setAttribute("aria-valuenow", percent);
        bar.firstElementChild.style.width = `${percent}%`;
        drawCount();
    };
    show(0, count);
    return {
        show,
        close: () => {
            clearInterval(timer);
            dialog.close();
        },
    };
}
