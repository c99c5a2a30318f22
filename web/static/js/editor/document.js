// The subtitles that are being edited: their lines (lines.js), what can be undone, and saving.
//
//     const document = new EditedSubtitles(lines, (srtType, entries) => ...);   the function stores them
//     document.type(7, "target", "Good eveni");        while the user types; one step of undo for each visit of a box
//     document.change(withLineMergedUp(document.lines, 7), { isStructural: true });
//     await document.save();

const MAX_STRUCTURAL_HISTORY = 5;
const MAX_UNDO_DEPTH = 50;
const _SAVE_STALL_MS = 15000;

class EditedSubtitles {
    constructor(lines, store) {
        Object.assign(this, { store, typing: null, isDiscarded: false });
        this.lastSave = Promise.resolve();
        this.nextSave = null; // one that has not begun yet
        this.open(lines);
    }

    // What stands on disk, also after a discard: nothing before it can come back.
    // isRemix: a line without words of its own says those of the film.
    open(lines, { isRemix = false } = {}) {
        this.isRemix = isRemix;
        this.lines = lines;
        this.saved = { source: entriesOf(lines, "source"), target: entriesOf(lines, "target") }; // null: not known
        this.forget();
    }

    forget() {
        Object.assign(this, { undoStack: [], redoStack: [], typing: null });
    }

    // --- Changes ---

    change(lines, { isStructural = false } = {}) {
        this.endTyping();
        this.remember({ lines: this.lines, isStructural });
        this.lines = lines;
    }

    // Each text starts from what stood there before, so that nothing is left of a translation that was typed into an
    // empty box and deleted again.
    type(place, column, text) {
        if (this.typing?.place !== place || this.typing.column !== column) {
            this.endTyping();
            this.typing = { place, column, before: this.lines };
        }
        const { before } = this.typing;
        const { source, target } = before[place];
        const words = text.trim() || (this.isRemix && column === "target" && target && source?.text) || "";
        const isSame = words === (before[place][column]?.text ?? "");
        this.lines = isSame ? before : withText(before, place, column, words);
        const follows = this.isRemix && column === "source" && target?.text === source.text;
        if (follows && !isSame) this.lines = withText(this.lines, place, "target", words);
    }

    endTyping() {
        const before = this.typing?.before;
        this.typing = null;
        if (before && before !== this.lines) this.remember({ lines: before, isStructural: false });
    }

    remember(record) {
        this.redoStack = [];
        this.undoStack.push(record);
        const isStructural = (each) => each.isStructural;
        if (this.undoStack.filter(isStructural).length > MAX_STRUCTURAL_HISTORY) {
            this.undoStack.splice(0, this.undoStack.findIndex(isStructural) + 1);
        }
        if (this.undoStack.length > MAX_UNDO_DEPTH) this.undoStack.shift();
    }

    undo() {
        this.endTyping();
        return this.step(this.undoStack, this.redoStack);
    }

    redo() {
        this.endTyping();
        return this.step(this.redoStack, this.undoStack);
    }

    // Answers the first place where something is different now, or -1 when there was nothing to take back.
    step(from, to) {
        const record = from.pop();
        if (!record) return -1;
        const before = this.lines;
        to.push({ ...record, lines: before });
        this.lines = record.lines;
        const place = this.lines.findIndex((line, each) => line !== before[each]);
        return place < 0 ? this.lines.length - 1 : place;
    }

    // --- Saving: one after another, since an older list must never come to lie over a newer one ---

    // Ends when all that has been changed so far is on disk. A failed save is made good by the next.
    save() {
        if (!this.nextSave) {
            this.nextSave = this.lastSave.catch(() => {}).then(() => {
                this.nextSave = null;
                return this.send();
            });
            this.lastSave = this.nextSave;
        }
        return this.lastSave;
    }

    isSaved() {
        return this.changedColumns().length === 0;
    }

    changedColumns() {
        return ["source", "target"].filter((column) => {
            const entries = entriesOf(this.lines, column);
            const saved = this.saved[column];
            return saved?.length !== entries.length || entries.some((entry, place) => entry !== saved[place]);
        });
    }

    async send() {
        const columns = this.changedColumns();
        if (columns.length === 0 || this.isDiscarded) return;
        const entries = Object.fromEntries(columns.map((column) => [column, entriesOf(this.lines, column)]));
        for (const column of columns) this.saved[column] = null;
        const isBoth = columns.length === 2;
        const stored = isBoth ? mapValues(entries, storedEntries) : storedEntries(entries[columns[0]], columns[0]);
        await withinTime(this.store(isBoth ? "both" : columns[0], stored), _SAVE_STALL_MS);
        Object.assign(this.saved, entries);
    }
}

function mapValues(object, change) {
    return Object.fromEntries(Object.entries(object).map(([key, value]) => [key, change(value, key)]));
}

function storedEntries(entries, column) {
    return entries.map(({ start, end, text, speaker = null, emotion = null }) =>
        column === "source" ? { start, end, text, speaker, emotion } : { start, end, text },
    );
}

// An answer that never comes must not hold up all later saves.
function withinTime(promise, milliseconds) {
    let timer;
    const stall = new Promise((_, reject) => {
        timer = setTimeout(() => reject(new Error("ERR_SAVE_STALLED")), milliseconds);
    });
    return Promise.race([promise, stall]).finally(() => clearTimeout(timer));
}
