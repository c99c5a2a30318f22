// Makes a voice of the user's own from a recording, and shows what to read aloud for one.

function renderCustomVoiceNew() {
    const browse = html`<button type="button" class="btn btn-secondary" data-action="browse">${t("Browse")}</button>`;
    showPage(
        html`
            <div class="page new-voice-page">
                <a class="back-link" href="#/custom-voice">${icon("chevronLeft", 16)}${t("Voice Roles")}</a>
                <form class="card" id="newVoiceForm" data-action="create" novalidate>
                    ${textField({ id: "voiceName", label: t("Name"), placeholder: t("Role Name"), attributes: "required data-autofocus" })}
                    ${selectField({
                        id: "voiceLanguage",
                        label: t("Language"),
                        choices: Object.entries(LANGUAGES).filter(([code]) => code in REFERENCE_TEXTS),
                        attributes: html`data-action="language"`,
                    })}
                    ${pathField({
                        id: "voiceFile",
                        label: t("Voice file"),
                        placeholder: t("Please select a voice file"),
                        beside: browse,
                        hint: "mp3, wav, m4a",
                    })}
                    ${radioField({
                        name: "enabled",
                        label: t("Status"),
                        choices: translated([["1", "Enabled"], ["0", "Disabled"]]),
                        value: "1",
                    })}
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
}

async function browseVoiceFile() {
    try {
        const file = await NativeBridge.browseAudioFile();
        const field = document.getElementById("voiceFile");
        if (!file || !field) return; // the user has gone elsewhere
        field.value = file;
        showFieldError("voiceFile", "");
    } catch (error) {
        toast(displayError(error, t("File picker not available. Please try again.")), "error");
    }
}

async function createVoice(form) {
    const value = (id) => form.querySelector(`#${id}`).value.trim();
    const isNamed = Boolean(value("voiceName"));
    showFieldError("voiceName", isNamed ? "" : t("Please enter a role name"));
    showFieldError("voiceFile", !isNamed || value("voiceFile") ? "" : t("Please select a voice file"));
    if (!isNamed || !value("voiceFile")) return;
    try {
        await api.post("/custom-voice/", {
            name: value("voiceName"),
            language: value("voiceLanguage"),
            source_file: value("voiceFile"),
            enabled: Number(new FormData(form).get("enabled")),
        });
        toast(t("Voice role created"), "success", 3000);
        if (form.isConnected) router.navigate("/custom-voice");
    } catch (error) {
        if (errorCodeOf(error) === "ERR_ALREADY_EXISTS") {
            showFieldError("voiceName", t("A voice with the same name already exists"));
        } else {
            showError(displayError(error, t("Failed to create")), "voice", { level: "modal", error });
        }
    }
}
