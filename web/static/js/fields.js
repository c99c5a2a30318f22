// The fields of all forms. Words come in the user's language, whatever the texts' keys are.
//
//     textField({ id: "voiceName", label: t("Name"), placeholder: t("Role Name"), attributes: "required" })
//     selectField({ id: "speed", label: t("Speed"), choices: [["1", "1x"], ["2", "2x"]], value: "1" })
//     radioField({ name: "position", label: t("Position"), choices, value: "top", help: t("Where subtitles stand") })
//     checkField({ id: "loud", label: t("Loud"), isOn: true })
//
// `help` opens beside the label. showFieldError puts a complaint below a field until something is typed there.

function fieldLabel(label, id, help) {
    const words = id
        ? html`<label class="form-label" for="${id}">${label}</label>`
        : html`<span class="form-label">${label}</span>`;
    return html`<div class="form-label-row">${words}${helpSign(help)}</div>`;
}

function helpSign(help) {
    return help ? html`<span class="field-help-trigger" data-help="${help}"></span>` : "";
}

// choices: [value, words]
function optionList(choices, value) {
    return choices.map(
        ([each, words]) => html`<option value="${each}" ${each === value ? "selected" : ""}>${words}</option>`,
    );
}

// From [value, key of a text] to [value, words].
function translated(choices) {
    return choices.map(([value, key]) => [value, t(key)]);
}

// For a path that the user picks. An ordinary field would drop the line break that a file's name may hold.
function pathField({ attributes = "", ...options }) {
    return textField({ lines: 1, attributes: html`readonly ${attributes}`, ...options });
}

// `lines` makes it a box of so many lines. `beside` stands at its right, `hint` and `below` above the line for errors.
function textField({
    id, label, help, value = "", placeholder = "", attributes = "", lines, beside, hint, below, errorId = `${id}Error`,
}) {
    const members = html`class="form-input" id="${id}" placeholder="${placeholder}" aria-describedby="${errorId}" ${attributes}`;
    return html`
        <div class="form-group">
            ${fieldLabel(label, id, help)}
            <div class="form-row">
                ${lines ? html`<textarea ${members} rows="${lines}">${value}</textarea>` : html`<input ${members} value="${value}">`}
                ${beside}
            </div>
            ${hint && html`<p class="form-help">${hint}</p>`}${below}
            <p class="form-error" id="${errorId}" role="alert"></p>
        </div>`;
}

// A box that grows with its text, in the direction of its language.
function growingBox(value = "", attributes = "") {
    return html`
        <span class="growing-box" data-text="${value}">
            <textarea class="form-input" rows="1" dir="auto" ${attributes}>${value}</textarea>
        </span>`;
}

function selectField({ id, label, help, choices, value, attributes = "", below }) {
    return html`
        <div class="form-group">
            ${fieldLabel(label, id, help)}
            <select class="form-input" id="${id}" ${attributes}>${optionList(choices, value)}</select>
            ${below}
        </div>`;
}

function radioField({ name, label, help, choices, value }) {
    const items = choices.map(
        ([each, words]) => html`
            <label class="form-checkbox" data-choice="${each}">
                <input type="radio" name="${name}" value="${each}" ${each === value ? "checked" : ""}>${words}
            </label>`,
    );
    return html`
        <div class="form-group" role="radiogroup" aria-label="${label}">
            ${fieldLabel(label, null, help)}<div class="form-choices">${items}</div>
        </div>`;
}

function checkField({ id, label, help, isOn = false, attributes = "" }) {
    return html`
        <div class="form-group form-label-row">
            <label class="form-checkbox">
                <input type="checkbox" id="${id}" ${isOn ? "checked" : ""} ${attributes}>${label}
            </label>${helpSign(help)}
        </div>`;
}

// --- What is wrong with a field ---

// An empty text, or none, clears the line.
function showFieldError(fieldId, text = "") {
    const field = document.getElementById(fieldId);
    if (!field) return; // left meanwhile
    field.setAttribute("aria-invalid", Boolean(text));
    document.getElementById(field.getAttribute("aria-describedby")).textContent = text;
}

// problems: {fieldId: key of a text, or nothing}. Answers whether there is none.
function showFieldProblems(problems) {
    for (const [id, problem] of Object.entries(problems)) showFieldError(id, problem ? t(problem) : "");
    const first = Object.keys(problems).find((id) => problems[id]);
    document.getElementById(first)?.focus();
    return !first;
}

// For a line that may stand far above the button that was pressed. What it describes gets the focus.
function showMissing(line, text) {
    line.textContent = text;
    line.scrollIntoView({ block: "center" });
    document.querySelector(`[aria-describedby="${line.id}"]:not([tabindex="-1"])`)?.focus({ preventScroll: true });
}

// The web view checks required fields itself, but speaks the system's language.
document.addEventListener(
    "invalid",
    ({ target }) => {
        const { valueMissing, typeMismatch } = target.validity;
        if (valueMissing) target.setCustomValidity(t("Please fill in this field"));
        else if (typeMismatch) target.setCustomValidity(t("Please enter a valid email address"));
    },
    true,
);

// Whatever is typed answers the complaint about its field.
document.addEventListener(
    "input",
    ({ target }) => {
        target.setCustomValidity?.("");
        if (target.parentElement?.matches(".growing-box")) target.parentElement.dataset.text = target.value;
        if (target.getAttribute("aria-invalid") === "true") showFieldError(target.id);
    },
    true,
);

// --- Forms that are drawn again, in another language, and keep what was typed and chosen ---

function readFields(form) {
    return [...form.elements]
        .filter(({ id, name, type, disabled }) => (id || name) && !disabled && !["button", "submit", "file"].includes(type))
        .map(({ id, name, value, checked }) => ({ id, name, value, checked }));
}

function writeFields(form, fields) {
    const isSame = (field, { id, name, value }) => (id ? field.id === id : field.name === name && field.value === value);
    // Twice: a choice may fill in other fields.
    for (const events of [["input", "change"], ["input"]]) {
        for (const kept of fields) {
            const field = [...form.elements].find((each) => isSame(each, kept));
            if (!field || field.disabled || (field.value === kept.value && field.checked === kept.checked)) continue;
            if (field.options && ![...field.options].some(({ value }) => value === kept.value)) continue; // no longer there
            Object.assign(field, { value: kept.value, checked: kept.checked });
            for (const event of events) field.dispatchEvent(new Event(event, { bubbles: true }));
        }
    }
}
