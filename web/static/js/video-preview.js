// The source video and the finished one side by side, as the editor and the preview page show them. The page keeps
// the state ({synced, startTime}) and may use other element ids.

const VideoPreview = {
    READY_TIMEOUT_MS: 3000,
    IDS: {
        original: "originalVideo",
        target: "targetVideo",
        originalPlaceholder: "originalPlaceholder",
        targetPlaceholder: "targetPlaceholder",
        play: "btnSyncPlay",
        stop: "btnStopSync",
    },

    // Where the video can be loaded from; null while it does not exist yet.
    async resolveSource(projectId, videoType) {
        const answer = await host.invoke("get_project_video_path", { projectId, videoType });
        return answer?.path ? host.fileUrl(answer.path) : null;
    },

    // Shows the video in place of its placeholder as soon as it can.
    attach(video, placeholder, url) {
        const say = (text) => this._say(placeholder, text);
        const show = () => {
            stopListening();
            video.classList.remove("hidden");
            placeholder?.classList.add("hidden");
        };
        const fail = () => {
            stopListening();
            video.classList.add("hidden");
            placeholder?.classList.remove("hidden");
            say(t("Failed to load video"));
        };
        const listeners = [["loadedmetadata", show], ["loadeddata", show], ["canplay", show], ["error", fail]];
        const stopListening = () => listeners.forEach(([name, listener]) => video.removeEventListener(name, listener));
        listeners.forEach(([name, listener]) => video.addEventListener(name, listener));
        video.controls = true; // only now: making them takes as long as drawing the editor's lines
        video.preload = "auto";
        video.src = url;
        setTimeout(() => {
            if (video.readyState < 2 && !video.error) say(t("Loading video..."));
        }, this.READY_TIMEOUT_MS);
    },

    // Ends at the video's first sign of life, good or bad, or after the time.
    waitForReady(video, timeout = this.READY_TIMEOUT_MS) {
        if (video.readyState >= 2) return Promise.resolve();
        return new Promise((resolve) => {
            ["loadeddata", "canplay", "error"].forEach((name) => video.addEventListener(name, resolve, { once: true }));
            setTimeout(resolve, timeout);
        });
    },

    // Also the film of an earlier run, until a new one takes its place. One that was finished and is gone is missed.
    hasTargetVideo: (project) => Boolean(project?.has_film) || isFinishedStatus(project?.status),

    applyFirstFrameBackdrop(placeholder, path) {
        if (!placeholder || !path) return;
        placeholder.style.background = `#000 url("${host.fileUrl(path)}") center / contain no-repeat`;
        placeholder.querySelector("svg, .review-placeholder__icon")?.classList.add("hidden");
    },

    async loadPair(project, projectId, state, ids = this.IDS) {
        const { original, target, originalPlaceholder, targetPlaceholder } = this._elements(ids);
        if (!original || !target) return;
        this.applyFirstFrameBackdrop(originalPlaceholder, project.thumbnail_full_path);
        if (this.hasTargetVideo(project)) this._say(targetPlaceholder, t("Loading video..."));
        if (project.status >= 4) {
            await this._load(projectId, "original", original, originalPlaceholder, state.startTime);
            await this.waitForReady(original); // two decoders never start together
        }
        if (!target.isConnected) return;
        if (this.hasTargetVideo(project)) {
            await this._load(projectId, "target", target, targetPlaceholder, state.startTime);
        } else {
            target.classList.add("hidden");
            targetPlaceholder?.classList.remove("hidden");
            this._say(targetPlaceholder, `${t("Video not yet generated")} (${t("Current progress")}: ${getStatusLabel(project.status)})`);
        }
        if (target.isConnected) this.attachSeekSync(state, ids);
    },

    // While synced, a seek of the one paused video moves the other along.
    attachSeekSync(state, ids = this.IDS) {
        if (state._seekListenersAttached) return;
        const { original, target } = this._elements(ids);
        if (!original || !target) return;
        state._seekListenersAttached = true;
        for (const [moved, follower] of [[original, target], [target, original]]) {
            moved.addEventListener("seeked", () => {
                if (!state.synced || state._isSyncingSeek || !moved.paused) return;
                this._seekAlong(state, follower, moved.currentTime, 300);
            });
            moved.addEventListener("ended", () => state.synced && this.syncStop(state, ids));
        }
    },

    async syncPlay(state, ids = this.IDS) {
        const { original, target, play, stop } = this._elements(ids);
        if (!original || !target) return;
        state.synced = true;
        this._seekAlong(state, target, original.currentTime, 200);
        const starts = await Promise.allSettled([original.play(), target.play()]);
        const names = [t("Original Video"), t("Translated Video")];
        starts.forEach(({ reason }, index) => reason && console.warn(`[VideoPreview] ${names[index]}:`, reason.message));
        if (starts.some(({ status }) => status === "rejected")) {
            this.syncStop(state, ids);
            return;
        }
        play?.classList.add("hidden");
        stop?.classList.remove("hidden");
    },

    syncStop(state, ids = this.IDS) {
        const { original, target, play, stop } = this._elements(ids);
        state.synced = false;
        original?.pause();
        target?.pause();
        play?.classList.remove("hidden");
        stop?.classList.add("hidden");
    },

    // Frees the decoders. For the moment when the page is left.
    releaseVideos(ids = this.IDS) {
        const { original, target } = this._elements(ids);
        [original, target].filter(Boolean).forEach(releaseVideo);
    },

    _elements: (ids) =>
        Object.fromEntries(Object.entries(ids).map(([name, id]) => [name, document.getElementById(id)])),

    _say(placeholder, text) {
        const line = placeholder?.querySelector(".review-placeholder__text");
        if (line) line.textContent = text;
    },

    async _load(projectId, videoType, video, placeholder, startTime = 0) {
        try {
            const url = await this.resolveSource(projectId, videoType);
            if (!video.isConnected) return; // the page was left: nothing would end a film that begins now
            if (url) this.attach(video, placeholder, `${url}#t=${startTime}`);
            else this._say(placeholder, t("The video is no longer there"));
        } catch (error) {
            console.error(`[VideoPreview] No ${videoType} video:`, error);
            this._say(placeholder, t("Failed to load video"));
        }
    },

    // Marks the seek, so that its echo moves nothing back.
    _seekAlong(state, video, time, markedFor) {
        state._isSyncingSeek = true;
        video.currentTime = time;
        setTimeout(() => (state._isSyncingSeek = false), markedFor);
    },
};

// One of the two films, under VideoPreview.IDS; `words` stand there until it shows. Controls that come or go later would
// cost a paused film its picture.
function videoPanel(id, title, words) {
    return html`
        <figure class="video-panel">
            <figcaption>${title}</figcaption>
            <div class="video-panel__screen">
                <video id="${id}Video" class="hidden" playsinline aria-label="${title}"></video>
                <div id="${id}Placeholder" class="review-placeholder"><span class="review-placeholder__text">${words}</span></div>
            </div>
        </figure>`;
}
