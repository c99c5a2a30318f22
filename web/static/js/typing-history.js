// Undo and redo in a single field. The web view's own go through all that was typed on the page, and change fields that
// are long out of sight.

const MOST_TYPING_STEPS = 100;

const typingHistories = new WeakMap(); // of fields: {undo, redo, text, caret, kind}

// One that was changed without keys meanwhile begins anew.
function typingHistoryOf(field) {
    const kept = typingHistories.get(field);
    if (kept?.text === field.value) return kept;
    const fresh = { undo: [], redo: [], text: field.value };
    typingHistories.set(field, fresh);
    return fresh;
}

function typedState({ value, selectionStart, selectionEnd }) {
    return { value, selectionStart, selectionEnd };
}

// Where typing goes on at the same place, it is one step.
document.addEventListener(
    "beforeinput",
    ({ target, inputType }) => {
        if (!target.matches("input, textarea")) return;
        const history = typingHistoryOf(target);
        const kind = inputType.replace(/.*Composition.*/, "composition");
        if (kind !== history.kind || target.selectionEnd !== history.caret) {
            history.undo.push(typedState(target));
            if (history.undo.length > MOST_TYPING_STEPS) history.undo.shift();
        }
        Object.assign(history, { kind, redo: [] });
    },
    true,
);

document.addEventListener(
    "input",
    ({ target }) => {
        const history = typingHistories.get(target);
        if (history) Object.assign(history, { text: target.value, caret: target.selectionEnd });
    },
    true,
);

// `direction`: "undo" or "redo".
function stepThroughTyping(field, direction) {
    const history = typingHistoryOf(field);
    const state = history[direction].pop();
    if (!state) return;
    history[direction === "undo" ? "redo" : "undo"].push(typedState(field));
    history.kind = null; // what is typed next is a step of its own
    field.value = state.value;
    if (state.selectionEnd !== null) field.setSelectionRange(state.selectionStart, state.selectionEnd); // not in addresses
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
}
