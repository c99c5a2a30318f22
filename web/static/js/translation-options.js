// What the new-project form of an expert translation adds: style, domain, custom instructions with their presets, and
// glossaries.

const INSTRUCTIONS_LIMIT = 500;
const AUTO_NAME_LENGTH = 20;

function translationFields(prefix) {
    const form = ProjectConfigForm;
    const styles = Object.entries(TRANSLATION_STYLES);
    const domains = Object.entries(TRANSLATION_DOMAINS);
    return html`
        ${form._checkbox("translationEnabled", "Enhanced Translation")}
        <fieldset class="form-block" id="${prefix}translationFields" hidden>
            <div class="form-grid">
                ${form._selectField("translationStyle", "Translation Style", styles, {
                    texts: styles.map(([key, label]) => `${t(label)} — ${t(STYLE_HINTS[key])}`),
                })}
                ${form._selectField("translationDomain", "Industry Domain", domains, {
                    texts: domains.map(([key, label]) => `${DOMAIN_SIGNS[key]} ${t(label)}`),
                })}
            </div>
            ${form._selectField("ciPresetSelect", "Custom Instructions", [], {
                help: "Select a saved preset or write custom instructions below. Used presets are sorted by most recently used.",
            })}
            <textarea class="form-input form-group" id="${prefix}translationCustomInstructions" rows="3"
                maxlength="${INSTRUCTIONS_LIMIT}" aria-label="${t("Custom Instructions")}"
                placeholder="${t("e.g. Keep technical terms in English, distinguish the tone of two speakers...")}"></textarea>
            <div class="form-group form-row" id="${prefix}presetActions">
                <button type="button" class="btn btn-secondary btn-sm" data-action="savePreset">💾 ${t("Save as new preset")}</button>
                <button type="button" class="btn btn-secondary btn-sm" data-action="updatePreset"></button>
                <button type="button" class="btn btn-ghost btn-ghost--danger btn-sm" data-action="deletePreset">🗑️ ${t("Delete")}</button>
            </div>
            ${form._checkbox("glossaryEnabled", "Use Glossary", { help: "Glossary hint" })}
            <div class="form-group" id="${prefix}glossarySelector" hidden>
                <details class="glossary-picker">
                    <summary class="btn btn-secondary">▾ ${t("Select Glossaries")}</summary>
                    <div class="glossary-picker__list context-menu" id="${prefix}glossaryList">${t("Loading...")}</div>
                </details>
                <button type="button" class="btn btn-ghost" data-action="previewGlossaries"
                    id="${prefix}glossaryPreview" hidden>${t("Glossary Preview")}</button>
                <div class="form-choices" id="${prefix}glossaryChips"></div>
            </div>
        </fieldset>`;
}

const TRANSLATION_ACTIONS = {
    savePreset: () => savePresetUnderName(),
    updatePreset: () => updatePreset(),
    deletePreset: () => deletePreset(),
    previewGlossaries: () => showChosenGlossaries(),
    newGlossary: () => router.navigate("/glossaries"),
    dropGlossary: ({ dataset }) => {
        glossaryBoxes().find((box) => box.value === dataset.id).checked = false;
        drawChosenGlossaries();
        ProjectConfigForm.onUpdate?.();
    },
};

function showTranslationFields(isShown) {
    ProjectConfigForm.field("translationFields").hidden = !isShown;
}

function loadTranslationChoices() {
    const load = async (path, member, draw) => {
        let hasFailed = false;
        try {
            ProjectConfigForm[member] = (await api.get(path)) ?? [];
        } catch (error) {
            console.warn(`[Project] ${path} could not be loaded:`, error.message);
            hasFailed = true;
        }
        if (ProjectConfigForm.field("translationFields")) draw(hasFailed); // else the form has been left
    };
    drawPresets();
    return Promise.all([
        load("/glossaries/", "loadedGlossaries", drawGlossaries),
        load("/custom-instructions/", "loadedCIPresets", drawPresets),
    ]);
}

function collectTranslationSettings() {
    const form = ProjectConfigForm;
    if (!form.isOn("translationEnabled")) return {};
    return {
        glossary_ids: form.isOn("glossaryEnabled") ? chosenGlossaries().map(({ id }) => id) : [],
        translation_settings: {
            style: form.value("translationStyle"),
            domain: form.value("translationDomain"),
            custom_instructions: instructionText(),
        },
    };
}

// --- Glossaries ---

function drawGlossaries(hasFailed) {
    const rows = ProjectConfigForm.loadedGlossaries.map((glossary) => {
        const languages = `${_langDisplayName(glossary.source_lang)} → ${_langDisplayName(glossary.target_lang)}`;
        return html`
            <label class="form-checkbox context-menu__item">
                <input type="checkbox" name="${ProjectConfigForm.idPrefix}glossaryChoice" value="${glossary.id}">
                <span>${glossary.name}
                    <small class="form-help">${languages} · ${tf("{0} terms", [glossary.entries?.length ?? 0])}
                        <strong data-misfit hidden>· ${t("For other languages")}</strong></small>
                </span>
            </label>`;
    });
    const none = html`
        <p class="form-help">${t(hasFailed ? "Load failed" : "No glossaries yet")}</p>
        <button type="button" class="btn btn-secondary btn-sm" data-action="newGlossary">${t("New Glossary")}</button>`;
    fill(ProjectConfigForm.field("glossaryList"), rows.length > 0 ? rows : none);
    drawChosenGlossaries();
}

// Others take no part in the translation. The forms of Chinese share theirs.
function fitsLanguages(glossary) {
    const plain = (code) => (code?.startsWith("zh-") ? "zh" : code);
    const fits = (one, other) => !one || !other || other === "auto" || plain(one) === plain(other);
    const form = ProjectConfigForm;
    return fits(glossary.source_lang, form.value("sourceLang")) && fits(glossary.target_lang, form.value("targetLang"));
}

document.addEventListener("click", ({ target }) => {
    const open = document.querySelector(".glossary-picker[open]");
    if (open && !open.contains(target)) open.open = false;
});

function glossaryBoxes() {
    return [...ProjectConfigForm.field("glossaryList").querySelectorAll("input")];
}

function chosenGlossaries() {
    const ids = glossaryBoxes()
        .filter((box) => box.checked)
        .map((box) => box.value);
    return ProjectConfigForm.loadedGlossaries.filter(({ id }) => ids.includes(id));
}

function drawChosenGlossaries() {
    const misfits = ProjectConfigForm.loadedGlossaries.filter((glossary) => !fitsLanguages(glossary));
    const isMisfit = (id) => misfits.some((glossary) => glossary.id === id);
    for (const box of glossaryBoxes()) {
        box.closest("label").querySelector("[data-misfit]").hidden = !isMisfit(box.value);
    }
    const chosen = chosenGlossaries();
    const chips = chosen.map(
        ({ id, name }) => html`
            <span class="tag ${isMisfit(id) ? "tag--warning" : "tag--brand"}">
                ${name} ${isMisfit(id) && `· ${t("For other languages")}`}
                <button type="button" data-action="dropGlossary" data-id="${id}" aria-label="${t("Remove")}">×</button>
            </span>`,
    );
    fill(ProjectConfigForm.field("glossaryChips"), chips);
    ProjectConfigForm.field("glossaryPreview").hidden = chosen.length === 0;
}

function showChosenGlossaries() {
    const tables = chosenGlossaries().map(({ name, entries = [] }) => {
        const rows = entries.map(
            ({ source, target }) => html`<tr><td>${source}</td><td>${target}</td></tr>`,
        );
        return html`
            <h3>${name}</h3>
            <table class="data-table">
                <thead><tr><th>${t("Source")}</th><th>${t("Target")}</th></tr></thead><tbody>${rows}</tbody>
            </table>`;
    });
    createModal({ title: t("Glossary Preview"), body: tables, size: "large" });
}

// --- Custom instructions and their presets ---

function instructionText() {
    return ProjectConfigForm.value("translationCustomInstructions").trim();
}

function selectedPreset() {
    return ProjectConfigForm.loadedCIPresets.find(({ id }) => id === ProjectConfigForm.selectedCIPresetId);
}

function drawPresets() {
    const { loadedCIPresets: presets, selectedCIPresetId: selected } = ProjectConfigForm;
    const select = ProjectConfigForm.field("ciPresetSelect");
    select.replaceChildren(
        new Option(t("Select a preset..."), ""),
        ...presets.map(({ id, name }) => new Option(name, id)),
        new Option(`🆕 ${t("New preset...")}`, "__new__"),
    );
    select.value = selected ?? "";
    drawPresetActions();
}

function drawPresetActions() {
    const actions = ProjectConfigForm.field("presetActions");
    const button = (action) => actions.querySelector(`[data-action=${action}]`);
    const preset = selectedPreset();
    const text = instructionText();
    button("savePreset").hidden = !text;
    button("updatePreset").hidden = !preset || text === ProjectConfigForm.originalCIContent.trim();
    button("updatePreset").textContent = `🔄 ${tf('Update "{0}"', [preset?.name])}`;
    button("deletePreset").hidden = !preset;
}

function showPreset(preset) {
    const form = ProjectConfigForm;
    form.selectedCIPresetId = preset?.id ?? null;
    form.originalCIContent = preset?.instruction ?? "";
    form.field("translationCustomInstructions").value = form.originalCIContent;
    drawPresets();
}

function choosePreset(id) {
    const form = ProjectConfigForm;
    if (id === "__new__") {
        drawPresets();
        openPresetDialog();
        return;
    }
    const preset = form.loadedCIPresets.find((each) => each.id === id);
    showPreset(preset);
    if (!preset) return;
    if (preset.style) form.field("translationStyle").value = preset.style;
    if (preset.domain) form.field("translationDomain").value = preset.domain;
    api.put(`/custom-instructions/${id}`, {}).catch(() => {}); // it counts as used just now
}

function presetBody(fields) {
    const form = ProjectConfigForm;
    const source = form.value("sourceLang");
    return {
        ...fields,
        source_lang: source === "auto" ? "" : source,
        target_lang: form.value("targetLang", "en"),
        style: form.value("translationStyle", "standard"),
        domain: form.value("translationDomain", "general"),
    };
}

async function createPreset(name, instruction) {
    const body = presetBody({ name, instruction });
    const preset = { ...body, ...(await api.post("/custom-instructions/", body)) };
    ProjectConfigForm.loadedCIPresets.push(preset);
    return preset;
}

async function savePresetUnderName() {
    const name = (await showPrompt(t("Enter preset name")))?.trim();
    if (!name) return;
    try {
        showPreset(await createPreset(name, instructionText()));
        toast(t("Preset saved"));
    } catch (error) {
        toast(displayError(error, t("Failed to save preset")), "error");
    }
}

async function updatePreset() {
    const preset = selectedPreset();
    const instruction = instructionText();
    try {
        const body = presetBody({ instruction });
        await api.put(`/custom-instructions/${preset.id}`, body);
        Object.assign(preset, body);
        ProjectConfigForm.originalCIContent = instruction;
        drawPresetActions();
        toast(t("Preset updated"));
    } catch (error) {
        toast(displayError(error, t("Failed to update preset")), "error");
    }
}

async function deletePreset() {
    const preset = selectedPreset();
    if (!(await showConfirm(tf('Delete preset "{0}"?', [preset.name]), { type: "danger" }))) return;
    try {
        await api.delete(`/custom-instructions/${preset.id}`);
    } catch (error) {
        toast(displayError(error, t("Delete failed")), "error");
        return;
    }
    ProjectConfigForm.loadedCIPresets = ProjectConfigForm.loadedCIPresets.filter((each) => each !== preset);
    showPreset(null);
}

function openPresetDialog() {
    const presets = ProjectConfigForm.loadedCIPresets;
    const dialog = createModal({
        title: t("New Custom Instruction"),
        size: "large",
        body: html`
            ${presets.length > 0 && selectField({
                id: "presetBase",
                label: t("Based on existing"),
                choices: [["", t("Select a base preset...")], ...presets.map(({ id, name }) => [id, name])],
            })}
            ${textField({ id: "presetName", label: t("Preset Name"), placeholder: t("Enter preset name") })}
            ${textField({
                id: "presetText",
                label: t("Instruction Text"),
                placeholder: t("Enter custom translation instructions..."),
                attributes: html`maxlength="${INSTRUCTIONS_LIMIT}"`,
                lines: 5,
            })}`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="button" class="btn btn-primary" data-action="create">${t("Create")}</button>`,
    });
    const [name, text] = ["#presetName", "#presetText"].map((id) => dialog.body.querySelector(id));
    dialog.body.querySelector("#presetBase")?.addEventListener("change", ({ target }) => {
        text.value = presets.find(({ id }) => id === target.value)?.instruction ?? "";
    });
    onActions(dialog.modal, { create: () => submitPreset(dialog, name, text) });
}

async function submitPreset(dialog, name, text) {
    const missing = [
        [name, "Please enter a preset name"],
        [text, "Please enter instruction text"],
    ].find(([field]) => !field.value.trim());
    if (missing) {
        toast(t(missing[1]), "warning");
        missing[0].focus();
        return;
    }
    try {
        showPreset(await createPreset(name.value.trim(), text.value.trim()));
        dialog.close();
        toast(t("Preset created"));
    } catch (error) {
        toast(displayError(error, t("Failed to create preset")), "error");
    }
}

// Typed instructions are kept for the next project.
async function autoSavePreset() {
    const form = ProjectConfigForm;
    const text = instructionText();
    if (!text || form.loadedCIPresets.some(({ instruction }) => instruction?.trim() === text)) return;
    const characters = [...text];
    const begin = characters.slice(0, AUTO_NAME_LENGTH).join("") + (characters.length > AUTO_NAME_LENGTH ? "…" : "");
    const source = form.value("sourceLang");
    const languages = `${source === "auto" ? "Auto" : _langDisplayName(source)}→${_langDisplayName(form.value("targetLang"))}`;
    const typedName = document.getElementById("presetName")?.value.trim();
    try {
        await createPreset(typedName || `${begin} (${languages})`, text);
    } catch (error) {
        console.warn("[CI] Auto-save failed:", error.message);
    }
}
