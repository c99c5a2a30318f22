// The dialog that makes a project of a tool: of an address for the downloads, of a file for the others.

const FILE_DIALOGS = {
    "image-watermark": "browse_image_file",
    "video-watermark": "browse_video_file",
    "subtitle-remove": "browse_video_or_image_file",
};

function showToolProjectCreationForm(tool, type, onCreated) {
    let newName = "";
    const isDownload = tool === "download";
    const source = isDownload
        ? textField({
            id: "toolSource",
            label: t("Video URL"),
            placeholder: t("Paste video page URL here"),
            attributes: "data-autofocus",
        })
        : pathField({
            id: "toolSource",
            label: t("Source File"),
            placeholder: t("Select file..."),
            beside: html`
                <button type="button" class="btn btn-secondary" data-action="browse" data-autofocus>${t("Browse")}</button>`,
        });
    const dialog = createModal({
        title: t("New Project"),
        size: "large",
        onClose: () => cancelProjectCreation(newName),
        body: html`
            <form id="toolProjectForm" data-action="create">
                ${textField({ id: "toolProjectName", label: t("Project name") })}${source}
            </form>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="submit" form="toolProjectForm" class="btn btn-primary" disabled>${t("Create Project")}</button>`,
    });
    const [nameField, sourceField] = ["#toolProjectName", "#toolSource"].map((id) => dialog.body.querySelector(id));
    const button = dialog.footer.querySelector(".btn-primary");
    const defaultName = nextToolProjectName(type).then((name) => (nameField.placeholder = name));
    const checkSource = () => {
        button.disabled = !sourceField.value.trim();
    };
    sourceField.addEventListener("input", checkSource);

    onActions(dialog.modal, {
        browse: async () => {
            const file = await host.invoke(FILE_DIALOGS[tool]);
            if (!file) return;
            sourceField.value = file;
            checkSource();
        },
        create: async () => {
            if (button.disabled) return;
            const name = (newName = nameField.value.trim() || (await defaultName));
            const endWork = startWork(button, "Creating...");
            try {
                const data = { name, project_type: type, [isDownload ? "video_url" : "source_file"]: sourceField.value.trim() };
                const project = await createProject(data, (percent) => (button.textContent = `${t("Creating...")} ${percent}%`));
                dialog.close();
                if (project) onCreated(project);
            } catch (error) {
                showProjectFailure(error, t("Create failed"), name);
            }
            endWork();
        },
    });
}

// "20260301-004": the day, and a number behind those that are there.
async function nextToolProjectName(type) {
    const now = new Date();
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, "0")).join("");
    const { projects } = await api.get("/projects/", { type }).catch(() => ({ projects: [] }));
    const numbers = projects.map(({ name }) => Number(name?.match(/^(\d{8})-(\d+)$/)?.[1] === day ? name.slice(9) : 0));
    return `${day}-${String(Math.max(0, ...numbers) + 1).padStart(3, "0")}`;
}
