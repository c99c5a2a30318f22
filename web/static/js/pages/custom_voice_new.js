// Makes a voice of the user's own from a recording, and shows what to read aloud for one.

function renderCustomVoiceNew() {
    const languages = Object.keys(LANGUAGES)
        .filter((code) => code in REFERENCE_TEXTS)
        .map((code) => html`<option value="${code}">${LANGUAGES[code]}</option>`);
    const status = [[1, "Enabled"], [0, "Disabled"]].map(
        ([value, label]) => html`
            <label class="form-checkbox">
                <input type="radio" name="enabled" value="${value}" ${value ? "checked" : ""}>${t(label)}
            </label>`,
    );
    const { root } = showPage(
        html`
        <div class="page new-voice-page">
            <a class="back-link" href="#/custom-voice">${icon("chevronLeft", 16)}${t("Voice Roles")}</a>
            <form class="card" id="newVoiceForm" data-action="create" novalidate>
                <div class="form-group">
                    <label class="form-label" for="voiceName">${t("Name")}</label>
                    <input class="form-input" id="voiceName" placeholder="${t("Role Name")}" required
                        aria-describedby="voiceNameError">
                    <p class="form-error" id="voiceNameError" role="alert"></p>
                </div>
                <div class="form-group">
                    <label class="form-label" for="voiceLanguage">${t("Language")}</label>
                    <select class="form-input" id="voiceLanguage" data-action="language">${languages}</select>
                </div>
                <div class="form-group">
                    <label class="form-label" for="voiceFile">${t("Voice file")}</label>
                    <div class="form-row">
                        <input class="form-input" id="voiceFile" readonly placeholder="${t("Please select a voice file")}"
                            aria-describedby="voiceFileError">
                        <button type="button" class="btn btn-secondary" data-action="browse">${t("Browse")}</button>
                    </div>
                    <p class="form-help">mp3, wav, m4a</p>
                    <p class="form-error" id="voiceFileError" role="alert"></p>
                </div>
                <fieldset class="form-group">
                    <legend class="form-label form-label-row">${t("Status")}</legend>
                    <div class="form-choices">${status}</div>
                </fieldset>
                <button type="submit" class="btn btn-primary">${t("OK")}</button>
            </form>
            <section class="card">
                <h2 class="card__title">${t("Please generate audio based on the reference text below")}</h2>
                <p class="reading-passage selectable" id="readingPassage">${REFERENCE_TEXTS.en}</p>
            </section>
        </div>`,
        {
            actions: {
                browse: browseVoiceFile,
                create: createVoice,
                language: ({ value }) => {
                    document.getElementById("readingPassage").textContent = REFERENCE_TEXTS[value];
                },
            },
            onLanguage: () => {
                const fields = readFields(document.getElementById("newVoiceForm"));
                renderCustomVoiceNew();
                writeFields(document.getElementById("newVoiceForm"), fields);
            },
        },
    );
    root.querySelector("#voiceName").addEventListener("input", () => showVoiceProblem("voiceName", ""));
}

function showVoiceProblem(field, text) {
    document.getElementById(`${field}Error`).textContent = text;
}

async function browseVoiceFile() {
    try {
        const file = await NativeBridge.browseAudioFile();
        if (!file) return;
        document.getElementById("voiceFile").value = file;
        showVoiceProblem("voiceFile", "");
    } catch (error) {
        toast(displayError(error, t("File picker not available. Please try again.")), "error");
    }
}

async function createVoice(form) {
    const value = (id) => form.querySelector(`#${id}`).value.trim();
    const isNamed = Boolean(value("voiceName"));
    showVoiceProblem("voiceName", isNamed ? "" : t("Please enter a role name"));
    showVoiceProblem("voiceFile", !isNamed || value("voiceFile") ? "" : t("Please select a voice file"));
    if (!isNamed || !value("voiceFile")) return;
    try {
        await api.post("/custom-voice/", {
            name: value("voiceName"),
            language: value("voiceLanguage"),
            source_file: value("voiceFile"),
            enabled: Number(new FormData(form).get("enabled")),
        });
        toast(t("Voice role created"), "success", 3000);
        router.navigate("/custom-voice");
    } catch (error) {
        if (errorCodeOf(error) === "ERR_ALREADY_EXISTS") {
            showVoiceProblem("voiceName", t("A voice with the same name already exists"));
        } else {
            showError(displayError(error, t("Failed to create")), "voice", { level: "modal", error });
        }
    }
}
