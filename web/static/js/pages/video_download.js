// The editor of a download: what lies behind the address, the choice of a quality, the progress, the film.

const PARSED_STATUS = 32;

function drawDownloadEditor(area, project, signal, { isNew = false } = {}) {
    const editor = new DownloadEditor(area, project, signal);
    return isNew ? editor.parse() : editor.draw();
}

// Also ends a look at the project's address.
async function cancelProjectDownload(projectId) {
    const { download_id: downloadId } = await loadProject(projectId);
    for (const id of [projectId, downloadId]) if (id) await host.invoke("cancel_download", { downloadId: id });
}

class DownloadEditor {
    constructor(area, project, signal) {
        Object.assign(this, { area, project, signal, formats: null, info: {} });
        onActions(area, {
            parse: () => this.parse(),
            chooseFormat: () => this.loadFormats(),
            download: () => this.start(),
            cancel: () => {
                this.isCancelled = true;
                return cancelProjectDownload(project.id);
            },
            openFolder: () => openProjectDir(folderOf(this.project.output_path)),
            translate: () => requestNewProject(this.project.output_path),
        }, signal);
    }

    async draw() {
        const { status, output_path: film, error_message: reason } = this.project;
        if (status === PROCESSING_STATUS || status === 3) {
            this.show(this.progress());
            await this.follow();
        } else if (isFinishedStatus(status) && film) {
            this.show(html`
                <h3 class="form-label">${t("Video Preview")}</h3>
                <video class="tool-film" src="${host.fileUrl(film)}" controls preload="metadata"></video>
                <div class="tool-actions">
                    <button type="button" class="btn btn-primary" data-action="translate">${t("Translate this video")}</button>
                    <button type="button" class="btn btn-secondary" data-action="openFolder">${t("Open Folder")}</button>
                </div>`);
        } else if (status === PARSED_STATUS) {
            this.show(actionButton("chooseFormat", "Download"));
        } else if (status === FAILED_STATUS || status === CANCELLED_STATUS) {
            const problem = status === FAILED_STATUS && html`
                <p class="text-error" role="alert">${t("Download failed")}: ${reason ? displayError(reason) : t("Unknown error")}</p>`;
            this.show(html`${problem}${actionButton("chooseFormat", "Retry Download")}`);
        } else {
            this.show(html`${this.addressField()}${actionButton("parse", "Parse Video")}`);
        }
    }

    addressField() {
        return textField({ id: "downloadAddress", label: t("Video URL"), value: this.project.video_url });
    }

    // The video's own facts above whatever can be done next. Pages load pictures by https alone, which sites offer
    // also where yt-dlp names the other.
    show(content) {
        if (this.signal.aborted) return;
        const { video_url: url, video_title: title, video_thumbnail: picture } = this.project;
        const facts = (picture || title) && html`
            <div class="video-facts">
                ${picture && html`<img src="${picture.replace(/^http:/, "https:")}" alt="" referrerpolicy="no-referrer">`}
                <div>
                    <h2 class="card__title">${title || t("Unknown")}</h2>
                    <p class="text-muted video-facts__address">${url}</p>
                    <p class="text-muted">${this.platformAndLength()}</p>
                </div>
            </div>`;
        fill(this.area, html`${facts}<div>${content}</div>`);
        this.area.querySelector("img")?.addEventListener("error", ({ target }) => target.remove());
    }

    platformAndLength() {
        const { video_platform: platform, video_duration: seconds } = this.project;
        const name = platform && platform !== "unknown" ? platform[0].toUpperCase() + platform.slice(1) : "";
        return [name, formatDuration(seconds)].filter(Boolean).join(" • ");
    }

    showProblem(error, fallback, action) {
        if (this.isCancelled) return this.draw();
        const message = displayError(error, fallback);
        console.warn("[Download]", message);
        const address = action === "parse" && this.addressField(); // which may be mistyped
        return this.show(html`<p class="text-error form-group" role="alert">${message}</p>${address}${actionButton(action, "Retry")}`);
    }

    async reload() {
        toolProjectChanged(this.area);
        this.project = await loadProject(this.project.id);
    }

    async parse() {
        const { id } = this.project;
        const url = this.area.querySelector("#downloadAddress")?.value.trim() ?? this.project.video_url;
        if (!url) {
            toast(t("No video URL"), "error");
            return;
        }
        try {
            if (url !== this.project.video_url) {
                await api.post(`/projects/${id}/fields`, { fields: { video_url: url } });
                this.project.video_url = url;
            }
            const info = await this.lookAtAddress(t("Parsing video info..."));
            const fields = {
                video_title: info.title ?? "",
                video_thumbnail: info.thumbnail ?? "",
                video_duration: info.duration ?? 0,
                video_platform: info.platform ?? "",
            };
            await api.post(`/projects/${id}/fields`, { fields });
            await api.post(`/projects/${id}/status`, { status: PARSED_STATUS });
            await this.reload();
            this.showFormats(info);
        } catch (error) {
            this.showProblem(error, t("Failed to parse video"), "parse");
        }
    }

    // Some sites answer a byte now and then, for ever.
    lookAtAddress(text) {
        this.isCancelled = false;
        this.show(html`${workingLine(text)}${actionButton("cancel", "Cancel", "secondary")}`);
        return host.invoke("parse_video", { url: this.project.video_url, projectId: this.project.id });
    }

    async loadFormats() {
        try {
            this.showFormats(await this.lookAtAddress(t("Loading formats...")));
        } catch (error) {
            this.showProblem(error, t("Failed to load formats"), "chooseFormat");
        }
    }

    showFormats(info) {
        this.info = info;
        this.formats = info.formats.length > 0 ? info.formats : [
            { format_id: "best", quality: t("Best Quality"), format: "mp4", has_audio: true },
            { format_id: "worst", quality: t("Worst Quality"), format: "mp4", has_audio: true },
        ];
        // A download that broke off goes on in its own quality. yt-dlp lists the best last.
        const isOffered = (format) => this.formats.some(({ format_id: id }) => id === format);
        const before = this.project.download_format_id;
        const value = isOffered(before) ? before : info.formats.at(-1)?.format_id ?? "best";
        const choices = this.formats.map(({ format_id: id, quality, format, filesize, has_audio: hasAudio }) => {
            const size = filesize ? ` (~${formatSize(filesize)})` : "";
            return [id, `${quality} - ${format}${size}${hasAudio ? "" : ` (${t("Auto-merge audio")})`}`];
        });
        this.show(html`
            ${selectField({ id: "downloadFormat", label: t("Format"), choices, value })}
            ${actionButton("download", "Start Download")}`);
    }

    async start() {
        const { id, name, video_url: url } = this.project;
        const chosen = this.formats.find((each) => each.format_id === this.area.querySelector("#downloadFormat").value);
        this.show(workingLine(t("Starting download...")));
        try {
            await host.invoke("start_download", {
                url,
                title: this.info.title || name,
                thumbnail: this.info.thumbnail ?? "",
                platform: this.info.platform || "unknown",
                formatId: chosen.format_id,
                qualityLabel: chosen.quality,
                format: chosen.format,
                projectId: id,
            });
            toast(t("Download started"), "info");
            await this.reload();
        } catch (error) {
            toolProjectChanged(this.area);
            this.showProblem(error, t("Download failed"), "chooseFormat");
            return;
        }
        await this.draw();
    }

    progress() {
        return html`
            <div class="progress-bar" role="progressbar" aria-label="${t("Download")}" aria-valuemin="0" aria-valuemax="100"
                aria-valuenow="0">
                <div class="progress-bar__fill"></div>
            </div>
            <p class="tool-progress">0%</p>
            ${actionButton("cancel", "Cancel", "secondary")}`;
    }

    // The program itself notes the end in the project, also when nobody looks.
    async follow() {
        const onEvent = ({ payload }) => {
            if (payload.download_id !== this.project.download_id) return;
            if (payload.status === "downloading") this.showProgress(payload);
            else this.finish(payload);
        };
        await host.listen("download-progress", onEvent, this.signal);
        const { status } = await loadProject(this.project.id);
        if (status !== this.project.status) await this.finish({}); // it ended before the page could hear of it
    }

    showProgress({ percent, speed, eta }) {
        const bar = this.area.querySelector(".progress-bar");
        if (!bar) return;
        bar.firstElementChild.style.width = `${percent}%`;
        bar.setAttribute("aria-valuenow", Math.round(percent));
        const parts = [
            `${Math.round(percent)}%`,
            speed > 0 && `${(speed / 1024 ** 2).toFixed(1)} MB/s`,
            eta > 0 && `ETA: ${formatDuration(eta)}`,
        ];
        this.area.querySelector(".tool-progress").textContent = parts.filter(Boolean).join(" - ");
    }

    async finish({ status, error_message: reason }) {
        if (this.signal.aborted || isFinishedStatus(this.project.status)) return;
        await this.reload();
        await this.draw();
        if (status === "completed") toast(t("Download completed"));
        else if (status === "failed") toast(displayError(reason, t("Download failed")), "error");
    }
}

function actionButton(action, label, look = "primary") {
    return html`
        <div class="tool-actions">
            <button type="button" class="btn btn-${look}" data-action="${action}">${t(label)}</button>
        </div>`;
}
