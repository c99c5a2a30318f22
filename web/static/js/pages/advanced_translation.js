// Glossaries and custom instructions: a list of each on the left, and the chosen one beside it, which saves itself.

const AID_SAVE_DELAY_MS = 800;

// One of the two tabs: its records, the chosen one, and the save that waits until the user pauses.
class TranslationAid {
    constructor(kind) {
        // unsaved: by the records' ids, what could not be stored so far
        Object.assign(this, kind, { records: [], selectedId: null, timer: null, unsaved: new Map() });
    }

    get selected() {
        return this.records.find(({ id }) => id === this.selectedId);
    }

    async load() {
        await untilSaved();
        this.records = (await api.get(this.path)) ?? [];
        this.unsaved = new Map([...this.unsaved].filter(([id]) => this.records.some((record) => record.id === id)));
        for (const record of this.records) Object.assign(record, this.unsaved.get(record.id));
        if (!this.selected) this.selectedId = this.records[0]?.id ?? null;
    }

    scheduleSave() {
        clearTimeout(this.timer);
        this.timer = setTimeout(() => this.save(), AID_SAVE_DELAY_MS);
    }

    // What was changed since the last save, and is whole enough to be kept. Answers whether all is stored.
    async save() {
        if (this.timer !== null) this.collectChanges();
        const changed = [...this.unsaved];
        this.unsaved.clear();
        await Promise.all(changed.map((each) => this.store(...each)));
        return this.unsaved.size === 0;
    }

    collectChanges() {
        this.cancelSave();
        const record = this.selected;
        const editor = document.getElementById("aidEditor");
        const changes = record && editor && this.collect(editor, record);
        if (!changes) return;
        Object.assign(record, changes);
        this.unsaved.set(record.id, changes);
        if (this === shownAid()) drawAidList();
    }

    async store(id, changes) {
        try {
            await api.put(this.path + id, changes);
            this.unsaved.delete(id); // an older try that failed
        } catch (error) {
            if (!this.unsaved.has(id)) this.unsaved.set(id, changes);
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
            <div class="page list-detail-page">
                ${Segmented.render({ items: tabs, activeId: shownAidTab, label: t("Advanced Translation") })}
                <div class="list-detail">
                    <div class="card list-detail__list" id="aidList"></div>
                    <div class="card list-detail__detail" id="aidEditor"></div>
                </div>
            </div>`,
        { actions: AID_ACTIONS, onLeave: saveAids },
    );
    Segmented.wire(root, { onPick: switchAidTab });
    const editor = root.querySelector("#aidEditor");
    editor.addEventListener("input", ({ target }) => {
        if (target.type === "file") return;
        if (target.dataset.member) changeTerm(target);
        shownAid().scheduleSave();
    });
    await showAidTab();
}

async function saveAids() {
    const saved = await Promise.all(Object.values(TRANSLATION_AIDS).map((aid) => aid.save()));
    return saved.every(Boolean);
}

const AID_ACTIONS = {
    select: ({ dataset }) => selectAid(dataset.id),
    create: () => {
        shownAid().save();
        shownAid().openDialog();
    },
    delete: deleteAid,
    addTerm: addEmptyTerm,
    removeTerm,
    importTerms: () => document.getElementById("glossaryFile").click(),
    readTerms: readGlossaryTerms,
    exportTerms: exportGlossary,
};

async function switchAidTab(id) {
    if (id === shownAidTab) return;
    shownAid().save();
    shownAidTab = id;
    Segmented.setActive(document.querySelector(".list-detail-page"), { activeId: id });
    await showAidTab();
}

async function showAidTab() {
    const aid = shownAid();
    const list = document.getElementById("aidList");
    if (!list) return; // the user has gone elsewhere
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
            <button type="button" class="list-detail__item ${isSelected ? "selected" : ""}" data-action="select"
                data-id="${record.id}" aria-current="${isSelected}">
                <span class="truncate">${record.name}</span>
                <small class="text-muted">${describe(record)}</small>
            </button>`;
    });
    fill(document.getElementById("aidList"), html`
        <button type="button" class="list-detail__item list-detail__item--new" data-action="create">
            <span>+ ${t(newLabel)}</span>
        </button>${rows}`);
}

function drawAidEditor(record) {
    const { emptyText, editor } = shownAid();
    fill(document.getElementById("aidEditor"), record
        ? editor(record)
        : html`<div class="empty-state">${ICONS.book}<p>${t(emptyText)}</p></div>`);
    if (record?.entries) showTerms(record);
}

function selectAid(id) {
    const aid = shownAid();
    if (id === aid.selectedId) return;
    aid.save();
    aid.selectedId = id;
    drawAidList();
    drawAidEditor(aid.selected);
}

async function deleteAid() {
    const aid = shownAid();
    if (!(await showConfirm(t(aid.deleteQuestion), { type: "danger", confirmText: t("Delete") }))) return;
    aid.cancelSave();
    try {
        await api.delete(aid.path + aid.selectedId);
    } catch (error) {
        toast(displayError(error, t("Delete failed")), "error");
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
        create: async () => {
            const missing = problem(value);
            if (missing) {
                toast(tf("{0} required", [t(missing)]), "error");
                return;
            }
            try {
                aid.selectedId = (await api.post(aid.path, body(value))).id;
            } catch (error) {
                toast(displayError(error, t("Failed to create")), "error");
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
        <div class="list-detail__header">
            <strong>${languagePair(glossary)}</strong>
            <button type="button" class="btn btn-secondary btn-sm" data-action="exportTerms"
                ${host.present() ? "" : "hidden"}>${t("Export CSV")}</button>
            <button type="button" class="btn btn-secondary btn-sm" data-action="importTerms">${t("Import CSV")}</button>
            <button type="button" class="btn btn-ghost btn-ghost--danger btn-sm" data-action="delete">${t("Delete")}</button>
            <input type="file" id="glossaryFile" data-action="readTerms" accept=".csv,.tsv,.txt" hidden>
        </div>
        <div class="term-list" id="glossaryTerms"></div>
        <p class="form-help glossary-empty">${t("No entries yet")}</p>
        <button type="button" class="btn btn-secondary btn-square-md" data-action="addTerm" aria-label="${t("Add")}"
            title="${t("Add")}">+</button>`;
}

// The terms that show, also those that are not whole yet. What the page has no field for stays with its term.
let shownTerms = [];
let termList = null;

function showTerms({ entries }) {
    shownTerms = entries.map((entry) => ({ ...entry }));
    termList = new LongList(document.getElementById("glossaryTerms"), termRow, 40);
    termList.reset(shownTerms.length);
}

function termRow(place) {
    const { source, target } = shownTerms[place];
    const box = (member, value, label) => html`
        <input class="form-input" dir="auto" value="${value.replace(/\s*\n\s*/g, " ")}" data-member="${member}"
            placeholder="${label}" aria-label="${label}">`;
    return html`
        <div class="term-row" data-place="${place}">
            ${box("source", source, t("Source Term"))}${box("target", target, t("Target Term"))}
            <button type="button" class="btn btn-ghost btn-sm" data-action="removeTerm" title="${t("Delete")}"
                aria-label="${t("Delete")}">×</button>
        </div>`;
}

function placeOfTerm(element) {
    return Number(element.closest(".term-row").dataset.place);
}

function changeTerm(field) {
    const term = shownTerms[placeOfTerm(field)];
    Object.assign(term, { [field.dataset.member]: field.value.trim(), isChanged: true });
}

function addTerms(entries) {
    const first = shownTerms.length;
    shownTerms.push(...entries.map((entry) => ({ ...entry, isChanged: true })));
    termList.reset(shownTerms.length);
    termList.show(first);
    shownAid().scheduleSave();
}

function addEmptyTerm() {
    addTerms([{ source: "", target: "", case_sensitive: false, whole_word: true }]);
    termList.row(shownTerms.length - 1).querySelector("input").focus({ preventScroll: true });
}

function removeTerm(button) {
    if (!button.classList.contains("btn-danger")) {
        button.classList.replace("btn-ghost", "btn-danger");
        button.textContent = t("Confirm");
        return;
    }
    const place = placeOfTerm(button);
    shownTerms.splice(place, 1);
    termList.reset(shownTerms.length);
    if (shownTerms.length > 0) termList.row(Math.min(place, shownTerms.length - 1)).querySelector("button").focus();
    shownAid().scheduleSave();
}

// A term that was changed counts once it is whole; one that was not stays as it was stored.
function collectGlossary(editor, { name, source_lang, target_lang }) {
    const entries = shownTerms
        .filter(({ source, target, isChanged }) => !isChanged || (source && target))
        .map(({ isChanged, ...entry }) => entry);
    return { name, source_lang, target_lang, entries };
}

async function readGlossaryTerms(input) {
    const [file] = input.files;
    if (!file) return;
    const aid = shownAid();
    const { selectedId: id } = aid;
    let entries;
    try {
        const text = new TextDecoder("utf-8", { fatal: true }).decode(await file.arrayBuffer());
        entries = await whileOpen(host.invoke("read_glossary_csv", { text }));
    } catch (error) {
        console.warn("[Glossary] CSV not read:", error.message);
        toast(t("The file could not be read. Save it as CSV in UTF-8."), "error");
        return;
    } finally {
        input.value = ""; // the same file can be chosen again
    }
    if (aid !== shownAid()) return; // given up for the other tab
    selectAid(id); // another one may show by now
    const whole = entries.filter(({ source, target }) => source && target);
    if (whole.length === 0) toast(t("CSV file contains no valid entries"), "warning");
    else addTerms(whole);
}

async function exportGlossary() {
    const aid = shownAid();
    const id = aid.selectedId;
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
        <div class="list-detail__header">
            <input class="form-input list-detail__name" id="presetNameField" value="${name}"
                placeholder="${t("Preset Name")}" aria-label="${t("Preset Name")}">
            <button type="button" class="btn btn-ghost btn-ghost--danger btn-sm" data-action="delete">${t("Delete")}</button>
        </div>
        <label class="form-label">${t("Instruction Text")}
            <textarea class="form-input preset-text" id="presetTextField" rows="10"
                placeholder="${t("Enter custom translation instructions...")}">${instruction}</textarea>
        </label>`;
}

// A preset without a name keeps the one it had.
function collectPreset(editor, preset) {
    const name = editor.querySelector("#presetNameField").value.trim() || preset.name;
    return { name, instruction: editor.querySelector("#presetTextField").value };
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
