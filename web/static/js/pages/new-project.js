// The page that makes a new project of the type whose list was open.

const NEW_PROJECT_VIDEOS = ".mp4,.mkv,.avi,.mov,.webm,.flv";

// {type, name, fields, voice, cloudVoices}: the form as it was left for another page, say to make a glossary. The next
// one of its type goes on with it.
let unfinishedProject = null;

// {name, percent}: the project that is being made, also while another page shows.
let projectInMaking = null;

async function showNewProjectForm() {
    _batchStopPolling();
    const type = shownProjectType || 2;
    const { root, signal } = showPage(
        html`
            <div class="page new-project-page">
                <button type="button" class="back-link" data-action="back">${icon("chevronLeft", 16)}${t("Back")}</button>
                <form class="card" id="newProjectForm" data-action="create">
                    ${textField({
                        id: "projectName",
                        label: t("Project name"),
                        placeholder: t("Project name"),
                        attributes: "required data-autofocus",
                    })}
                    ${pathField({
                        id: "sourcePathDisplay",
                        label: t("Video File Path"),
                        placeholder: t("Please select a video file"),
                        attributes: html`tabindex="-1"`,
                        beside: html`
                            <button type="button" class="btn btn-secondary" data-action="browse"
                                aria-describedby="sourcePathError">${t("Browse")}</button>`,
                        hint: "mp4, mkv, avi, mov",
                        errorId: "sourcePathError",
                    })}
                    <input type="file" id="sourceFileInput" accept="${NEW_PROJECT_VIDEOS}" hidden>
                    ${ProjectConfigForm.buildFormHTML({ projectType: type, hidePostTranslationOptions: type === 1 })}
                    <p class="form-error form-group" id="createProjectAdvice" role="status"></p>
                    <button type="submit" class="btn btn-primary btn-lg" id="createProjectBtn">${t("Create Project")}</button>
                    <div class="project-creation" id="projectCreation" hidden>
                        <span role="status">${t("Creating project...")}</span>
                        <span data-part="percent"></span>
                        <button type="button" class="btn btn-secondary btn-sm" data-action="cancelCreation">${t("Cancel")}</button>
                        <div class="progress-bar"><div class="progress-bar__fill"></div></div>
                    </div>
                </form>
            </div>`,
        {
            actions: {
                back: () => {
                    currentPage.onLeave = null;
                    router.dispatch();
                },
                browse: browseSourceVideo,
                create: handleCreateProject,
                cancelCreation: () => cancelProjectCreation(projectInMaking.name),
            },
            onLanguage: showNewProjectForm,
        },
    );
    setPageName(t("New Project"));
    root.querySelector("#sourceFileInput").addEventListener("change", ({ target }) => showSourcePath(target.files[0]?.name));
    const loading = ProjectConfigForm.initForm({ onUpdate: checkCreateButton });
    checkCreateButton();
    showCreation(projectInMaking);
    await loading;
    if (signal.aborted) return;
    if (unfinishedProject?.type === type) {
        writeFields(root.querySelector("form"), unfinishedProject.fields);
        ProjectConfigForm.bytedanceVoices = unfinishedProject.cloudVoices;
        ProjectConfigForm._chooseVoice(unfinishedProject.voice);
    }
    unfinishedProject = null;
    showSourcePath(window._pendingNewProjectFile); // dropped on the window
    window._pendingNewProjectFile = null;
    currentPage.onLeave = () => {
        const { charSelectedVoice: voice, bytedanceVoices: cloudVoices } = ProjectConfigForm;
        const form = root.querySelector("form");
        unfinishedProject = { type, name: form.elements.projectName.value, fields: readFields(form), voice, cloudVoices };
    };
}

function showSourcePath(path) {
    if (!path) return;
    const field = document.getElementById("sourcePathDisplay");
    if (!field) {
        window._pendingNewProjectFile = path; // chosen after the form was left, which waits for the user's return
        return;
    }
    field.value = path;
    document.getElementById("sourcePathError").textContent = "";
}

async function browseSourceVideo() {
    if (!host.present()) {
        document.getElementById("sourceFileInput").click();
        return;
    }
    try {
        showSourcePath(await NativeBridge.browseFile());
    } catch (error) {
        toast(displayError(error, t("File picker not available. Please try again.")), "error");
    }
}

// A translation into the same language makes sense only for its subtitles.
function checkCreateButton() {
    const button = document.getElementById("createProjectBtn");
    if (!button) return;
    const source = ProjectConfigForm.value("sourceLang");
    const isPointless = source === ProjectConfigForm.value("targetLang") && !ProjectConfigForm.isOn("subtitleEnabled");
    // The form of an expert translation has no switch for subtitles.
    const advice =
        ProjectConfigForm.projectType === 1
            ? t("The video is already in this language. Choose another target language.")
            : t("When source and target languages are the same, subtitles must be enabled");
    button.disabled = isPointless;
    document.getElementById("createProjectAdvice").textContent = isPointless ? advice : "";
}

async function handleCreateProject() {
    if (projectInMaking) return;
    const name = document.getElementById("projectName").value;
    const endWork = startWork(document.getElementById("createProjectBtn"), "Creating project...");
    let project = null;
    try {
        const data = await collectNewProject(name);
        if (data) {
            showCreation({ name, percent: 0 });
            project = await createProject(data, (percent) => showCreation({ name, percent }));
        }
    } catch (error) {
        showProjectFailure(error, t("Failed to create"), name);
    }
    endWork();
    showCreation(null);
    if (project) showCreated(project);
}

// The user may be elsewhere by now, even in the next form.
function showCreated({ id, name }) {
    toast(t("Project created"), "success", 3000);
    if (document.getElementById("projectName")?.value === name) {
        currentPage.onLeave = null;
        viewPipeline(id);
        return;
    }
    if (unfinishedProject?.name === name) unfinishedProject = null;
    if (document.querySelector(".projects-page")) router.dispatch();
}

function showCreation(creation) {
    projectInMaking = creation;
    const progress = document.getElementById("projectCreation");
    if (!progress) return;
    progress.hidden = !creation;
    document.getElementById("createProjectBtn").hidden = Boolean(creation);
    const percent = `${creation?.percent ?? 0}%`;
    progress.querySelector("[data-part=percent]").textContent = percent;
    progress.querySelector(".progress-bar__fill").style.width = percent;
}

// The maker's service translates, and only for who is signed in: better known now than after an hour of recognition.
function isTranslated({ source_language: source, target_language: target }) {
    return Boolean(target) && source !== target;
}

// What the record begins with; nothing when a field still has to be filled in.
async function collectNewProject(name) {
    stopAllPreviews();
    for (const slot of document.querySelectorAll("#newProjectForm .form-error")) slot.textContent = "";
    const source = document.getElementById("sourcePathDisplay").value.trim();
    if (!source) {
        showMissing(document.getElementById("sourcePathError"), t("Please fill in the video file path"));
        return null;
    }
    let duration = 0;
    try {
        duration = await host.invoke("probe_video_duration", { path: source });
    } catch (error) {
        console.warn("[Projects] The video's length is not known:", error);
        if (isExpectedError(error)) {
            showMissing(document.getElementById("sourcePathError"), displayError(error));
            return null;
        }
    }
    const form = ProjectConfigForm;
    const settings = form.collectConfig();
    if (isTranslated(settings) && !(await requireLogin())) return null;
    if (form.projectType === 1) form.autoSaveCIPresetIfNeeded();
    if (!form.checkVoice(settings)) return null;
    if ([1, 2].includes(form.projectType)) {
        settings.custom_ref_audio_path =
            (await form.resolveBuiltinRoleAudioPath()) ?? (await form.resolveCustomRoleAudioPath());
    }
    return {
        name,
        project_type: form.projectType,
        source_file: source,
        ...settings,
        ...(duration > 0 && { video_duration: duration }),
    };
}
