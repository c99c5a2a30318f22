// Glossaries and custom instructions: a list of each on the left, and the chosen one beside it, which saves itself.

const AID_SAVE_DELAY_MS = 800;

// One of the two tabs: its records, the chosen one, and the save that waits until the user pauses.
class TranslationAid {
    constructor(kind) {
        Object.assign(this, kind, { records: [], selectedId: null, timer: null });
    }

    get selected() {
        return this.records.find(({ id }) => id === this.selectedId);
    }

    async load() {
        this.records = (await api.get(this.path)) ?? [];
        if (!this.selected) this.selectedId = this.records[0]?.id ?? null;
    }

    scheduleSave() {
        clearTimeout(this.timer);
        this.timer = setTimeout(() => this.save(), AID_SAVE_DELAY_MS);
    }

    // What was changed since the last save, and is whole enough to be kept.
    async save() {
        if (this.timer === null) return;
        this.cancelSave();
        const record = this.selected;
        const editor = document.getElementById("aidEditor");
        const changes = record && editor && this.collect(editor, record);
        if (!changes) return;
        Object.assign(record, changes);
        if (this === shownAid()) drawAidList();
        try {
            await api.put(this.path + record.id, changes);
        } catch (error) {
            showError(displayError(error, t("Save failed")), "settings", { error });
        }
    }

    cancelSave() {
        clearTimeout(this.timer);
        this.timer = null;
    }
}

const TRANSLATION_AIDS = {
    glossaries: new TranslationAid({
        path: "/glossaries/",
        tab: "Glossary Management",
        newLabel: "New Glossary",
        emptyText: "Select a glossary to view details",
        deleteQuestion: "Delete glossary confirm",
        deletedText: "Glossary deleted",
        describe: (glossary) => `${languagePair(glossary)} · ${tf("{0} terms", [glossary.entries.length])}`,
        editor: glossaryEditor,
        collect: collectGlossary,
        openDialog: openGlossaryDialog,
    }),
    "custom-instructions": new TranslationAid({
        path: "/custom-instructions/",
        tab: "Custom Instructions",
        newLabel: "New Instruction Preset",
        emptyText: "Select a custom instruction to view details",
        deleteQuestion: "Delete custom instruction confirm",
        deletedText: "Custom Instruction deleted",
        describe: () => "",
        editor: presetEditor,
        collect: collectPreset,
        openDialog: openInstructionDialog,
    }),
};
let shownAidTab = "glossaries";

function shownAid() {
    return TRANSLATION_AIDS[shownAidTab];
}

async function renderAdvancedTranslation() {
    const tabs = Object.entries(TRANSLATION_AIDS).map(([id, { tab }]) => ({ id, label: t(tab) }));
    const { root } = showPage(
        html`
        <div class="page aids-page">
            ${Segmented.render({ items: tabs, activeId: shownAidTab, label: t("Advanced Translation") })}
            <div class="aids">
                <div class="card aid-list" id="aidList"></div>
                <div class="card aid-editor" id="aidEditor"></div>
            </div>
        </div>`,
        { actions: AID_ACTIONS, onLeave: () => shownAid().save() },
    );
    Segmented.wire(root, { onPick: switchAidTab });
    const editor = root.querySelector("#aidEditor");
    editor.addEventListener("input", ({ target }) => {
        if (target.type !== "file") shownAid().scheduleSave();
    });
    editor.addEventListener("change", ({ target }) => {
        if (target.type === "file") importGlossaryTerms(target);
    });
    await showAidTab();
}

const AID_ACTIONS = {
    select: ({ dataset }) => selectAid(dataset.id),
    create: () => {
        shownAid().save();
        shownAid().openDialog();
    },
    delete: deleteAid,
    addTerm: () => {
        waitingTerms.push({});
        drawTerms(Infinity);
        document.querySelector(".term-group:last-child > :last-child input").focus();
        shownAid().scheduleSave();
    },
    removeTerm,
    importTerms: () => document.getElementById("glossaryFile").click(),
    exportTerms: exportGlossary,
};

async function switchAidTab(id) {
    if (id === shownAidTab) return;
    shownAid().save();
    shownAidTab = id;
    Segmented.setActive(document.querySelector(".aids-page"), { activeId: id });
    await showAidTab();
}

async function showAidTab() {
    const aid = shownAid();
    const list = document.getElementById("aidList");
    list.textContent = t("Loading...");
    drawAidEditor(null);
    try {
        await whileOpen(aid.load());
    } catch (error) {
        fill(list, html`<p class="text-error">${displayError(error)}</p>`);
        return;
    }
    if (aid !== shownAid()) return;
    drawAidList();
    drawAidEditor(aid.selected);
}

function drawAidList() {
    const { records, selectedId, newLabel, describe } = shownAid();
    const rows = records.map((record) => {
        const isSelected = record.id === selectedId;
        return html`
            <button type="button" class="aid-list__item ${isSelected ? "selected" : ""}" data-action="select"
                data-id="${record.id}" aria-current="${isSelected}">
                <span class="truncate">${record.name}</span>
                <small class="text-muted">${describe(record)}</small>
            </button>`;
    });
    fill(document.getElementById("aidList"), html`
        <button type="button" class="aid-list__item aid-list__item--new" data-action="create">
            <span>+ ${t(newLabel)}</span>
        </button>${rows}`);
}

function drawAidEditor(record) {
    const { emptyText, editor } = shownAid();
    waitingTerms = [];
    fill(document.getElementById("aidEditor"), record
        ? editor(record)
        : html`<div class="empty-state">${ICONS.book}<p>${t(emptyText)}</p></div>`);
    if (record?.entries) showTerms(record.entries);
}

function selectAid(id) {
    const aid = shownAid();
    if (id === aid.selectedId) return;
    aid.save();
    aid.selectedId = id;
    drawAidList();
    drawAidEditor(aid.selected);
}

async function deleteAid(button) {
    const aid = shownAid();
    if (!(await showConfirm(t(aid.deleteQuestion), { type: "danger", confirmText: t("Delete") }))) return;
    button.disabled = true;
    aid.cancelSave();
    try {
        await api.delete(aid.path + aid.selectedId);
    } catch (error) {
        toast(displayError(error, t("Delete failed")), "error");
        button.disabled = false;
        return;
    }
    toast(t(aid.deletedText));
    aid.selectedId = null;
    await showAidTab();
}

// A dialog that makes a record of its fields. `problem` answers what is still missing; `body` what is sent.
function openAidDialog(fields, problem, body, madeText) {
    const aid = shownAid();
    const dialog = createModal({
        title: t(aid.newLabel),
        body: fields,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="button" class="btn btn-primary" data-action="create">${t("Create")}</button>`,
        closeOnOverlay: false,
        enterConfirm: true,
    });
    const value = (id) => dialog.body.querySelector(`#${id}`).value.trim();
    onActions(dialog.modal, {
        create: async (button) => {
            const missing = problem(value);
            if (missing) {
                toast(tf("{0} required", [t(missing)]), "error");
                return;
            }
            button.disabled = true;
            try {
                aid.selectedId = (await api.post(aid.path, body(value))).id;
            } catch (error) {
                toast(displayError(error, t("Failed to create")), "error");
                button.disabled = false;
                return;
            }
            toast(t(madeText));
            dialog.close();
            if (document.getElementById("aidList")) await showAidTab();
        },
    });
}

// --- Glossaries ---

function languagePair(glossary) {
    return [glossary.source_lang, glossary.target_lang].map((code) => LANGUAGES[code] ?? code).join(" → ");
}

function glossaryEditor(glossary) {
    return html`
        <div class="aid-editor__header">
            <strong>${languagePair(glossary)}</strong>
            <button type="button" class="btn btn-secondary btn-sm" data-action="exportTerms"
                ${host.present() ? "" : "hidden"}>${t("Export CSV")}</button>
            <button type="button" class="btn btn-secondary btn-sm" data-action="importTerms">${t("Import CSV")}</button>
            <button type="button" class="btn btn-ghost btn-ghost--danger btn-sm" data-action="delete">${t("Delete")}</button>
            <input type="file" id="glossaryFile" accept=".csv" hidden>
        </div>
        <div id="glossaryTerms"></div>
        <button type="button" class="btn btn-secondary btn-square-md" data-action="addTerm" aria-label="${t("Add")}">+</button>
        <p class="form-help glossary-empty">${t("No entries yet")}</p>`;
}

// The page shows no switches for letter case and whole words; what an import has set stays with its term.
function termRow({ source = "", target = "", case_sensitive: isCaseSensitive = false, whole_word: isWholeWord = true } = {}) {
    const field = (value, label) => html`
        <input class="form-input" value="${value}" placeholder="${t(label)}" aria-label="${t(label)}">`;
    return html`
        <div class="term-row" data-case="${isCaseSensitive}" data-word="${isWholeWord}">
            ${field(source, "Source Term")}${field(target, "Target Term")}
            <button type="button" class="btn btn-ghost btn-sm" data-action="removeTerm" title="${t("Delete")}"
                aria-label="${t("Delete")}">×</button>
        </div>`;
}

// Thousands of rows take seconds to lay out. They come in groups, and a group out of sight costs little.
const TERMS_AT_ONCE = 500;
let waitingTerms = []; // those of the shown glossary that have no row yet

function showTerms(entries) {
    const isDrawing = waitingTerms.length > 0;
    waitingTerms.push(...entries);
    if (!isDrawing) drawTerms(TERMS_AT_ONCE);
}

function drawTerms(count) {
    const rows = waitingTerms.splice(0, count).map(termRow);
    const terms = document.getElementById("glossaryTerms");
    if (rows.length > 0) terms?.insertAdjacentHTML("beforeend", html`<div class="term-group">${rows}</div>`);
    if (waitingTerms.length > 0) requestAnimationFrame(() => drawTerms(TERMS_AT_ONCE));
}

function removeTerm(button) {
    if (button.classList.contains("btn-danger")) {
        const group = button.closest(".term-group");
        button.closest(".term-row").remove();
        if (group.childElementCount === 0) group.remove();
        shownAid().scheduleSave();
        return;
    }
    button.classList.replace("btn-ghost", "btn-danger");
    button.textContent = t("Confirm");
}

function collectGlossary(editor, { name, source_lang, target_lang }) {
    const entries = [...editor.querySelectorAll(".term-row")].map((row) => {
        const [source, target] = [...row.querySelectorAll("input")].map((field) => field.value.trim());
        return { source, target, case_sensitive: row.dataset.case === "true", whole_word: row.dataset.word === "true" };
    });
    const isWhole = ({ source, target }) => source && target;
    return { name, source_lang, target_lang, entries: [...entries, ...waitingTerms].filter(isWhole) };
}

async function importGlossaryTerms(input) {
    const [file] = input.files;
    if (!file) return;
    let entries;
    try {
        const text = new TextDecoder("utf-8", { fatal: true }).decode(await file.arrayBuffer());
        entries = parseGlossaryCsv(text).filter(({ source, target }) => source && target);
    } catch (error) {
        console.warn("[Glossary] CSV not read:", error.message);
        toast(t("The file could not be read. Save it as CSV in UTF-8."), "error");
    }
    input.value = ""; // the same file can be chosen again
    if (!entries || !input.isConnected) return;
    if (entries.length === 0) {
        toast(t("CSV file contains no valid entries"), "warning");
        return;
    }
    showTerms(entries);
    shownAid().scheduleSave();
}

async function exportGlossary(button) {
    const aid = shownAid();
    const id = aid.selectedId;
    button.disabled = true;
    try {
        const outputPath = await host.invoke("pick_save_file", {
            title: t("Export CSV"),
            defaultPath: `glossary_${id}.csv`,
            filters: [{ name: "CSV", extensions: ["csv"] }],
        });
        if (outputPath) {
            await aid.save();
            await api.post(`/glossaries/${id}/export`, { outputPath });
            toast(t("CSV exported"));
        }
    } catch (error) {
        toast(displayError(error, t("CSV export failed")), "error");
    }
    button.disabled = false;
}

function openGlossaryDialog() {
    const languages = (id, label, value) => selectField({ id, label, choices: Object.entries(LANGUAGES), value });
    openAidDialog(
        html`
            ${textField({ id: "glossaryName", label: t("Glossary Name"), placeholder: t("Enter glossary name") })}
            <div class="aid-languages">
                ${languages("glossarySource", t("Source Language"), "en")}<span>→</span>
                ${languages("glossaryTarget", t("Target Language"), "zh")}
            </div>`,
        (value) => (value("glossaryName") ? null : "Glossary Name"),
        (value) => ({
            name: value("glossaryName"),
            source_lang: value("glossarySource"),
            target_lang: value("glossaryTarget"),
            entries: [],
        }),
        "Glossary created",
    );
}

// --- Custom instructions ---

function presetEditor({ name, instruction }) {
    return html`
        <div class="aid-editor__header">
            <input class="form-input aid-editor__name" id="presetNameField" value="${name}"
                placeholder="${t("Preset Name")}" aria-label="${t("Preset Name")}">
            <button type="button" class="btn btn-ghost btn-ghost--danger btn-sm" data-action="delete">${t("Delete")}</button>
        </div>
        <label class="form-label">${t("Instruction Text")}
            <textarea class="form-input preset-text" id="presetTextField" rows="10"
                placeholder="${t("Enter custom translation instructions...")}">${instruction}</textarea>
        </label>`;
}

// A preset without a name is not saved until it has one again.
function collectPreset(editor) {
    const name = editor.querySelector("#presetNameField").value.trim();
    return name ? { name, instruction: editor.querySelector("#presetTextField").value } : null;
}

function openInstructionDialog() {
    openAidDialog(
        html`
            ${textField({ id: "newPresetName", label: t("Preset Name"), placeholder: t("Enter preset name") })}
            ${textField({
                id: "newPresetText",
                label: t("Instruction Text"),
                placeholder: t("Enter custom translation instructions..."),
                lines: 5,
            })}`,
        (value) => [["newPresetName", "Preset Name"], ["newPresetText", "Instruction Text"]].find(([id]) => !value(id))?.[1],
        (value) => ({ name: value("newPresetName"), instruction: value("newPresetText") }),
        "Custom Instructions saved as preset",
    );
}
