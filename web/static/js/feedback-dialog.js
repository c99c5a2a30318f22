// The dialog in which a user reports a problem or suggests something. What is attached goes to the program at once or
// at the end, under the provisional id "temp"; the submitted feedback names what of it belongs to it.

const LARGEST_ATTACHMENT = 50 * 1024 * 1024;
const PROVISIONAL_FEEDBACK = "temp";

class FeedbackDialog {
    constructor() {
        this._dialog = null;
        this._draft = null; // {type, fields, files}: what was typed and attached, until it is submitted
    }

    open() {
        if (this._dialog) return;
        const { type = "bug", fields = [], files = [] } = this._draft ?? {};
        this._attachments = files; // {name, size, file, mimeType, description, url, text}, or {name, size, isLog, serverFilename}
        this._uploads = []; // copies of logs that are on their way
        this._info = { ...systemInfo(), page: location.hash || "/" };
        this._dialog = createModal({
            title: t("Submit Feedback"),
            size: "large",
            body: this._form(),
            footer: html`
                <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
                <button type="submit" form="feedbackForm" class="btn btn-primary">${t("Submit Feedback")}</button>`,
            staysOpen: true,
            onClose: () => {
                this._keepDraft();
                this._dialog = null;
            },
        });
        const { body } = this._dialog;
        Segmented.wire(body, { attr: "type", onPick: (type) => this._switchType(type) });
        onActions(body, {
            submit: () => this._submit(),
            addFile: () => this._part("file").click(),
            preview: ({ dataset }) => previewAttachment(this._attachments[dataset.index]),
            remove: ({ dataset }) => this._remove(this._attachments[dataset.index]),
        });
        body.addEventListener("input", ({ target }) => this._count(target));
        body.addEventListener("change", ({ target }) => this._change(target));
        writeFields(body.querySelector("form"), fields);
        this._switchType(type);
        this._loadLogs();
    }

    _keepDraft() {
        const form = this._dialog.body.querySelector("form");
        const isChanged = ({ id, value }) => id && value !== form.elements[id].defaultValue;
        const files = this._attachments.filter(({ isLog }) => !isLog);
        this._draft = { type: this._type, fields: readFields(form).filter(isChanged), files };
    }

    close() {
        this._dialog?.close();
    }

    _part(name) {
        return this._dialog?.body.querySelector(`[data-part=${name}]`);
    }

    _form() {
        const types = [
            { id: "bug", label: t("Bug Report"), icon: ICONS.bug },
            { id: "feedback", label: t("Feedback & Suggestions"), icon: ICONS.lightbulb },
        ];
        const details = ["Steps to reproduce", "Expected result", "Actual result"].map((heading) => t(heading)).join("\n\n\n");
        const facts = [
            ["App Version", this._info.app_version],
            ["Operating System", this._info.os],
            ["Browser Engine", this._info.browser],
            ["Screen Resolution", this._info.resolution],
            ["Current Page", this._info.page],
        ].map(([label, value]) => html`<dt>${t(label)}</dt><dd>${value}</dd>`);
        return html`
            ${Segmented.render({ items: types, activeId: "bug", attr: "type", label: t("Type") })}
            <form id="feedbackForm" class="feedback-form" data-action="submit">
                ${feedbackField("title", t("Title"), 200, t("Briefly describe your issue or suggestion"))}
                ${feedbackField(
                    "description", t("Detailed Description"), 5000,
                    t("Please describe your issue or suggestion in detail..."), 6,
                )}
                <div data-bug>
                    ${textField({
                        id: "feedbackDetails",
                        label: t("Bug Details"),
                        value: `${details}\n`,
                        attributes: html`name="bug_details"`,
                        lines: 8,
                        hint: t("Help us reproduce the issue"),
                    })}
                </div>
                <div class="form-group">
                    <div class="form-label form-label-row">${t("Attachments (optional)")}</div>
                    <button type="button" class="btn btn-secondary btn-sm" data-action="addFile">${ICONS.paperclip}${t("Add File")}</button>
                    <input type="file" data-part="file" accept="video/*,image/*,.log,.txt" multiple hidden>
                    <div class="feedback-attachments" data-part="attachments"></div>
                    <p class="form-help">${t("You can preview attachments before uploading")}</p>
                </div>
                <div class="form-group" data-bug>
                    <label class="form-checkbox">
                        <input type="checkbox" name="with_logs" checked>${t("Auto include error logs")}
                    </label>
                    <fieldset class="feedback-logs" data-part="logs"></fieldset>
                </div>
                ${textField({
                    id: "feedbackEmail",
                    label: t("Contact email (optional)"),
                    placeholder: t("Email"),
                    attributes: html`type="email" name="email"`,
                    hint: t("We can contact you for more details"),
                })}
                <label class="form-checkbox">
                    <input type="checkbox" name="can_contact">${t("Allow us to contact you by email")}
                </label>
                <details>
                    <summary>${t("System Information (auto-collected)")}</summary>
                    <dl class="error-report-dialog__facts">${facts}</dl>
                </details>
            </form>`;
    }

    _switchType(type) {
        this._type = type;
        const { body } = this._dialog;
        Segmented.setActive(body, { attr: "type", activeId: type });
        for (const part of body.querySelectorAll("[data-bug]")) part.hidden = type !== "bug";
        this._drawAttachments();
    }

    _count({ name, value, maxLength }) {
        const counter = name && this._dialog.body.querySelector(`[data-count=${name}]`);
        if (counter) counter.textContent = `${value.length}/${maxLength}`;
    }

    _change(field) {
        if (field.dataset.part === "file") this._addFiles([...field.files]).finally(() => (field.value = ""));
        else if (field.name === "with_logs") this._loadLogs();
        else if (field.name === "log") this._switchLog(field);
    }

    // --- Logs ---

    async _loadLogs() {
        const list = this._part("logs");
        this._attachments = this._attachments.filter(({ isLog }) => !isLog);
        this._drawAttachments();
        list.hidden = !this._dialog.body.querySelector("[name=with_logs]").checked;
        if (list.hidden) {
            list.replaceChildren();
            return;
        }
        let logs;
        try {
            logs = (await api.get("/feedback/logs/list")).logs;
        } catch {
            list.textContent = t("Failed to load log files");
            return;
        }
        const today = new Date().toISOString().slice(0, 10);
        const rows = logs.map(({ filename, date, modified, size, is_compressed: isCompressed }) => {
            const facts = [date || modified, formatSize(size) || "0 B", isCompressed && t("Compressed")].filter(Boolean).join(" · ");
            return html`
                <label class="form-checkbox">
                    <input type="checkbox" name="log" value="${filename}"
                        ${filename.includes(today) && !isCompressed ? "checked" : ""}>
                    <span>${filename} <small class="text-muted">${facts}</small></span>
                </label>`;
        });
        fill(list, html`<legend class="form-help">${t(rows.length > 0 ? "Select log files to upload" : "No log files found")}</legend>${rows}`);
        for (const box of list.querySelectorAll(":checked")) this._switchLog(box);
    }

    _switchLog(box) {
        if (box.checked) this._uploads.push(this._uploadLog(box));
        else this._remove(this._attachments.find(({ isLog, serverFilename }) => isLog && serverFilename === box.value));
    }

    async _uploadLog(box) {
        try {
            const answer = await api.post("/feedback/logs/upload", {
                feedback_id: PROVISIONAL_FEEDBACK,
                log_filename: box.value,
            });
            if (!box.checked || !box.isConnected) return; // taken off meanwhile
            this._attachments.push({ isLog: true, name: answer.filename, size: answer.file_size, serverFilename: answer.filename });
            this._drawAttachments();
        } catch (error) {
            box.checked = false;
            toast(displayError(error, t("Failed to upload log file")), "error");
        }
    }

    // --- Files ---

    async _addFiles(files) {
        for (const file of files) {
            if (file.size > LARGEST_ATTACHMENT) {
                toast(`${t("File too large. Maximum size is 50MB.")} ${file.name}`, "warning");
                continue;
            }
            const description = await showPrompt(`${t("Attachment description (optional)")}\n${t("File")}: ${file.name}`);
            const attachment = await describeAttachment(file, description ?? "");
            if (!this._dialog) return;
            this._attachments.push(attachment);
            this._drawAttachments();
        }
    }

    _remove(attachment) {
        if (!attachment) return;
        this._attachments = this._attachments.filter((each) => each !== attachment);
        const box = [...this._dialog.body.querySelectorAll("[name=log]")].find(({ value }) => value === attachment.serverFilename);
        if (box) box.checked = false;
        this._drawAttachments();
    }

    // Suggestions come without logs.
    _included() {
        return this._attachments.filter(({ isLog }) => !isLog || this._type === "bug");
    }

    _drawAttachments() {
        const list = this._part("attachments");
        if (!list) return;
        const rows = this._included().map((attachment) => {
            const { name, size, description = "" } = attachment;
            const index = this._attachments.indexOf(attachment);
            return html`
                <div class="feedback-attachment">
                    <button type="button" class="feedback-attachment__body" data-action="preview" data-index="${index}">
                        ${attachmentPicture(attachment)}
                        <span class="truncate">${name}<small class="text-muted">${exactSize(size)} ${description}</small></span>
                    </button>
                    <button type="button" class="btn btn-ghost btn-square-sm" data-action="remove" data-index="${index}"
                        aria-label="${t("Remove")}" title="${t("Remove")}">×</button>
                </div>`;
        });
        fill(list, rows);
    }

    // --- Sending ---

    async _submit() {
        const dialog = this._dialog;
        const endWork = startWork(dialog.footer.querySelector("[type=submit]"), "Submitting...");
        try {
            await Promise.all(this._uploads);
            const attachmentIds = await this._uploadAttachments();
            if (dialog !== this._dialog) return; // cancelled meanwhile
            const answer = await api.post("/system/feedback", this._record(attachmentIds));
            if (answer?.status !== "success") throw new Error(answer?.message || t("Submit failed"));
            toast(tf("Thank you! This is kept on your computer, in {0}", [window._settingsData.feedback_dir]));
            this.close();
            for (const { url } of this._attachments) URL.revokeObjectURL(url);
            this._draft = null;
        } catch (error) {
            toast(displayError(error, t("Failed to submit feedback")), "error");
        }
        endWork();
    }

    async _uploadAttachments() {
        const names = [];
        for (const { isLog, serverFilename, name, file, description } of this._included()) {
            if (isLog) {
                names.push(serverFilename);
                continue;
            }
            try {
                const data = await readDataUrl(file);
                const upload = { feedback_id: PROVISIONAL_FEEDBACK, filename: name, data, description };
                names.push((await api.post("/feedback/upload/file", upload)).filename);
            } catch (error) {
                toast(displayError(error, tf("{0} could not be attached", [name])), "warning");
            }
        }
        return names;
    }

    _record(attachmentIds) {
        const fields = new FormData(this._dialog.body.querySelector("form"));
        const { app_version, os, browser, resolution, page } = this._info;
        return {
            type: this._type,
            title: fields.get("title").trim(),
            description: fields.get("description").trim(),
            ...(this._type === "bug" && { bug_details: fields.get("bug_details") }),
            email: fields.get("email"),
            can_contact: fields.has("can_contact"),
            system_info: { app_version, os, browser, resolution, page },
            attachment_ids: attachmentIds,
        };
    }
}

function feedbackField(name, label, most, placeholder, lines) {
    return textField({
        id: `feedback-${name}`,
        label: html`${label} <small class="text-muted" data-count="${name}">0/${most}</small>`,
        placeholder,
        attributes: html`name="${name}" maxlength="${most}" required`,
        lines,
    });
}

function readDataUrl(file) {
    return new Promise((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(reader.result);
        reader.onerror = () => reject(reader.error);
        reader.readAsDataURL(file);
    });
}

// "1.50 MB"
function exactSize(bytes) {
    const units = ["B", "KB", "MB", "GB"];
    const power = bytes > 0 ? Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1) : 0;
    return `${Number((bytes / 1024 ** power).toFixed(2))} ${units[power]}`;
}

const SHOWN_TEXT = 64 * 1024; // bytes of a text file that a preview shows

// A picture or film gets an address, a text its beginning; null when the file only claims to be a text.
async function describeAttachment(file, description) {
    const { name, size, type: mimeType } = file;
    const attachment = { file, name, size, mimeType, description };
    if (/^(image|video)\//.test(mimeType)) return { ...attachment, url: URL.createObjectURL(file) };
    if (!mimeType.startsWith("text/") && !/\.(log|txt)$/i.test(name)) return attachment;
    try {
        const begin = await file.slice(0, SHOWN_TEXT).arrayBuffer();
        const text = new TextDecoder("utf-8", { fatal: true }).decode(begin, { stream: true });
        return { ...attachment, text: text + (size > SHOWN_TEXT ? "..." : "") };
    } catch {
        return { ...attachment, text: null };
    }
}

function attachmentPicture({ mimeType, url, text }) {
    if (!url && !text) return ICONS.doc;
    if (!url) return html`<code>${text.length > 100 ? `${text.slice(0, 100)}...` : text}</code>`;
    return mimeType.startsWith("image/") ? html`<img src="${url}" alt="">` : ICONS.video;
}

function previewAttachment({ name, size, mimeType = "", url, text }) {
    let body = html`<p>${t("Preview not available for this file type")}</p><p class="text-muted">${exactSize(size)} ${mimeType}</p>`;
    if (text === null) body = html`<p>${t("Unable to preview this file")}</p>`;
    else if (text !== undefined) body = html`<pre>${text}</pre>`;
    else if (url && mimeType.startsWith("image/")) body = html`<img class="attachment-preview" src="${url}" alt="">`;
    else if (url) body = html`<video class="attachment-preview" src="${url}" controls></video>`;
    createModal({ title: name, size: "large", body });
}

window.feedbackDialog = new FeedbackDialog();

function openFeedbackDialog() {
    window.feedbackDialog.open();
}
