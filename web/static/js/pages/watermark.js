// The watermark of a picture or film: marked with brush, eraser and rectangles, then removed. Fills the editor area of the
// tools page.
//
// The page only stretches three layers over one another: the picture, what is marked, and the rectangles' outlines. They
// keep their size in pixels of the picture at every zoom.

const ZOOM_STEPS = { in: 1.25, out: 0.8 };
const LEAST_ZOOM = 0.05;
const MOST_ZOOM = 20;
const LEAST_RECTANGLE = 5; // pixels of the picture
const MATCH_THRESHOLD = 0.7;

function drawWatermarkEditor(area, project, signal) {
    takeUpRemoval(project);
    if (project.output_path && !isRemovalRunning(project.id)) return drawRemovedWatermark(area, project, signal);
    return new WatermarkEditor(area, project, signal).open();
}

class WatermarkEditor {
    constructor(area, project, signal) {
        Object.assign(this, { area, project, signal });
        this.isFilm = project.project_type === 101;
        this.source = project.source_path ?? project.source_file;
        this.tool = "brush";
        this.brushSize = 20; // pixels of the screen, from side to side
        this.zoom = 1;
        this.isBusy = false;
    }

    async open() {
        onActions(
            this.area,
            {
                tool: ({ dataset }) => this.chooseTool(dataset.tool),
                detect: () => this.detect(),
                undo: () => this.undo(),
                clear: () => this.change(() => this.mask.clear()),
                zoom: ({ dataset }) => this.zoomTo(this.zoom * ZOOM_STEPS[dataset.zoom]),
                fit: () => this.zoomTo(1),
                remove: () => this.remove(),
                cancel: () => cancelRemoval(this.project.id),
                select: (box) => this.change(() => this.select(Number(box.dataset.region), box.checked)),
                only: ({ dataset }) => this.change(() => this.selectOnly(Number(dataset.region))),
            },
            this.signal,
        );
        this.draw();
        this.drawButtons();
        if (isRemovalRunning(this.project.id)) return this.showRemoval();
        return this.load();
    }

    part(name) {
        return this.area.querySelector(`[data-part=${name}]`);
    }

    // --- Drawing ---

    draw() {
        const button = (action, picture, label, more = "") => html`
            <button type="button" class="btn btn-ghost btn-square-md" data-action="${action}" ${more}
                title="${label}" aria-label="${label}">${icon(picture, 18)}</button>`;
        const tool = (name, picture, label) => button("tool", picture, label, html`data-tool="${name}" aria-pressed="${name === this.tool}"`);
        fill(this.area, html`
            <div class="removal-editor">
                <div class="removal-editor__tools" role="toolbar" aria-label="${t("Tools")}" data-part="tools">
                    ${tool("brush", "brush", t("Brush"))}${tool("eraser", "eraser", t("Eraser"))}
                    ${tool("rectangle", "selection", t("Select Region"))}
                    <input type="range" data-part="brushSize" min="5" max="80" value="${this.brushSize}"
                        aria-label="${t("Brush Size")}" title="${t("Brush Size")}">
                    ${button("detect", "sparkle", t("Auto Detect"))}${button("undo", "undo", t("Undo"))}
                    ${button("clear", "trash", t("Clear Mask"))}
                    <span class="removal-editor__zoom">
                        <button type="button" class="btn btn-ghost btn-square-md" data-action="zoom" data-zoom="out"
                            title="${t("Zoom Out")}" aria-label="${t("Zoom Out")}">−</button>
                        <button type="button" class="btn btn-ghost" data-action="fit" title="${t("Fit to Window")}"
                            data-part="scale">100%</button>
                        <button type="button" class="btn btn-ghost btn-square-md" data-action="zoom" data-zoom="in"
                            title="${t("Zoom In")}" aria-label="${t("Zoom In")}">+</button>
                    </span>
                    <button type="button" class="btn btn-primary" data-action="remove" disabled>${t("Remove Watermark")}</button>
                </div>
                <div data-part="failure">${removalFailure(this.project)}</div>
                <div class="removal-editor__view" data-part="view" tabindex="0" aria-label="${t("Original")}">
                    <div class="removal-editor__stage" data-part="stage">
                        <img data-part="picture" crossorigin="anonymous" alt="" draggable="false">
                        <div class="removal-editor__marks" data-part="marks"><canvas data-part="strokes"></canvas><div data-part="fills"></div></div>
                        <div data-part="outlines"></div>
                        <div class="removal-editor__ring" data-part="ring" hidden></div>
                    </div>
                </div>
                <section class="removal-editor__regions" data-part="regions" hidden></section>
                <section class="removal-editor__running" data-part="running" hidden>
                    <p>${this.isFilm ? t("Processing video...") : t("Processing image...")}</p>
                    ${removalProgressBar()}
                    <button type="button" class="btn btn-danger" data-action="cancel">${t("Cancel")}</button>
                </section>
            </div>`);
        this.part("brushSize").addEventListener("input", ({ target }) => (this.brushSize = Number(target.value)));
        this.listenToPointer(this.part("stage"));
        this.sizes = new ResizeObserver(() => this.layOut());
        this.sizes.observe(this.part("view"));
        this.signal.addEventListener("abort", () => this.sizes.disconnect());
    }

    async load() {
        try {
            const path = this.isFilm
                ? await host.invoke("watermark_first_frame", { projectId: this.project.id })
                : this.source;
            if (this.signal.aborted) return;
            const picture = this.part("picture");
            picture.src = host.fileUrl(path);
            await picture.decode();
            if (!picture.naturalWidth) throw new Error(t("Video has no decodable frames"));
        } catch (error) {
            if (this.signal.aborted) return;
            const fallback = this.isFilm ? t("Failed to load video") : t("Failed to load image");
            fill(this.area, html`<p class="text-error" role="alert">${displayError(error, fallback)}</p>`);
            return;
        }
        if (this.signal.aborted) return;
        const { naturalWidth: width, naturalHeight: height } = this.part("picture");
        const canvas = this.part("strokes");
        Object.assign(canvas, { width, height });
        const mask = new WatermarkMask(canvas);
        if ([FAILED_STATUS, CANCELLED_STATUS].includes(this.project.status)) await this.loadMask(mask);
        if (this.signal.aborted) return;
        this.mask = mask;
        this.layOut();
        this.drawMask();
    }

    // Of the last try, when it left one.
    async loadMask(mask) {
        const picture = new Image();
        picture.crossOrigin = "anonymous";
        picture.src = savedMaskUrl(this.project);
        await picture.decode().then(() => mask.takeIn(picture), (error) => console.warn("[Watermark]", error));
    }

    // The picture's size on the screen.
    layOut() {
        if (!this.mask) return;
        const { width, height } = this.mask.canvas;
        const { clientWidth, clientHeight } = this.part("view");
        const fit = Math.min((clientWidth || 800) / width, (clientHeight || 600) / height);
        this.scale = fit * this.zoom;
        const stage = this.part("stage");
        stage.style.width = `${Math.round(width * this.scale)}px`;
        stage.style.height = `${Math.round(height * this.scale)}px`;
        this.part("scale").textContent = `${Math.round(this.scale * 100)}%`;
        this.area.querySelector("[data-zoom=in]").disabled = this.scale >= 8;
        this.area.querySelector("[data-zoom=out]").disabled = this.scale <= 0.1;
    }

    // What stands in the middle of the view stays there.
    zoomTo(zoom) {
        const [view, stage] = [this.part("view"), this.part("stage")];
        const [frame, box] = [view.getBoundingClientRect(), stage.getBoundingClientRect()];
        const x = (frame.x + frame.width / 2 - box.x) / box.width;
        const y = (frame.y + frame.height / 2 - box.y) / box.height;
        this.zoom = Math.min(Math.max(zoom, LEAST_ZOOM), MOST_ZOOM);
        this.layOut();
        view.scrollTo(x * stage.offsetWidth - view.clientWidth / 2, y * stage.offsetHeight - view.clientHeight / 2);
    }

    chooseTool(name) {
        this.tool = name;
        for (const button of this.area.querySelectorAll("[data-tool]")) {
            button.setAttribute("aria-pressed", button.dataset.tool === name);
        }
        this.part("stage").dataset.tool = name;
    }

    // --- What is marked ---

    change(work) {
        if (!this.mask || this.isBusy) return;
        work();
        this.drawMask();
    }

    // A rectangle that goes again is no watermark to be found in other pictures either.
    undo() {
        const before = this.mask.regions;
        this.change(() => this.mask.undo());
        for (const { template } of before)
            if (template && !this.mask.regions.some((region) => region.template === template)) template.forget();
    }

    drawMask() {
        const { width, height } = this.mask.canvas;
        const { regions } = this.mask;
        const place = ({ x1, y1, x2, y2 }) =>
            `left:${(x1 / width) * 100}%;top:${(y1 / height) * 100}%;width:${((x2 - x1) / width) * 100}%;height:${((y2 - y1) / height) * 100}%`;
        fill(this.part("fills"), regions.filter(({ selected }) => selected).map((region) => html`<i style="${place(region)}"></i>`));
        fill(this.part("outlines"), regions.map((region, index) => html`
            <i class="removal-region removal-region--${region.selected ? region.kind : "off"}" style="${place(region)}">
                ${regionName(region, index)}
            </i>`));
        this.drawRegionList();
        this.drawButtons();
    }

    drawButtons() {
        const remove = this.area.querySelector("[data-action=remove]");
        remove.disabled = this.isBusy || !this.mask || this.mask.isEmpty;
        this.area.querySelector("[data-action=detect]").disabled = this.isBusy || !this.mask;
        this.area.querySelector("[data-action=undo]").disabled = !this.mask?.undoSteps.length;
    }

    drawRegionList() {
        const { regions } = this.mask;
        const chosen = regions.filter(({ selected }) => selected).length;
        const list = this.part("regions");
        list.hidden = regions.length === 0;
        fill(list, html`
            <h3 class="form-label">${t("Detected Regions")} <span class="tag">${chosen}/${regions.length}</span></h3>
            <p class="form-help">${t("Uncheck regions that are not the watermark")}</p>
            <ul>${regions.map((region, index) => html`
                <li>
                    <label class="form-checkbox">
                        <input type="checkbox" data-action="select" data-region="${index}" ${region.selected ? "checked" : ""}>
                        <span class="removal-swatch removal-region--${region.kind}"></span>
                        ${regionName(region, index)} · ${region.x2 - region.x1} × ${region.y2 - region.y1} px
                        (${region.x1}, ${region.y1})
                    </label>
                    <button type="button" class="btn btn-ghost" data-action="only" data-region="${index}"
                        title="${t("Keep only this region")}" ${chosen === 1 && region.selected ? "disabled" : ""}>${t("Only")}</button>
                </li>`)}
            </ul>`);
    }

    select(index, isOn) {
        this.mask.remember();
        this.mask.regions[index].selected = isOn;
    }

    selectOnly(index) {
        this.mask.remember();
        this.mask.regions.forEach((region, place) => (region.selected = place === index));
    }

    // --- The pointer ---

    listenToPointer(stage) {
        let last = null; // where the stroke or rectangle is
        let start = null;
        const ring = this.part("ring");
        const at = (event) => {
            const box = stage.getBoundingClientRect();
            return { x: (event.clientX - box.left) / this.scale, y: (event.clientY - box.top) / this.scale };
        };
        const paint = (to) => {
            this.mask.stroke(last, to, this.brushSize / 2 / this.scale, this.tool === "eraser");
            last = to;
        };
        stage.addEventListener("pointerdown", (event) => {
            if (event.button !== 0 || !this.mask || this.isBusy) return;
            stage.setPointerCapture(event.pointerId);
            last = start = at(event);
            if (this.tool === "rectangle") return;
            this.mask.remember(true);
            paint(last);
            if (this.tool === "eraser") this.drawMask();
        });
        stage.addEventListener("pointermove", (event) => {
            const point = at(event);
            this.showRing(ring, point);
            if (!last) return;
            if (this.tool === "rectangle") {
                last = point;
                this.showRectangle(ring, start, point);
                return;
            }
            const chosen = this.mask.regions.filter(({ selected }) => selected).length;
            paint(point);
            if (chosen !== this.mask.regions.filter(({ selected }) => selected).length) this.drawMask();
        });
        const end = () => {
            if (!last) return;
            const finish = last;
            last = null;
            ring.hidden = true;
            if (this.tool === "rectangle") this.addRectangle(start, finish);
            else if (this.tool === "eraser") this.mask.lookForStrokes();
            this.drawMask();
        };
        stage.addEventListener("pointerup", end);
        stage.addEventListener("pointercancel", end);
        stage.addEventListener("pointerleave", () => !last && (ring.hidden = true));
    }

    showRing(ring, { x, y }) {
        ring.hidden = this.tool === "rectangle" || !this.mask;
        ring.className = `removal-editor__ring removal-editor__ring--${this.tool}`;
        const half = this.brushSize / 2;
        ring.style.cssText = `left:${x * this.scale - half}px;top:${y * this.scale - half}px;width:${this.brushSize}px;height:${this.brushSize}px`;
    }

    showRectangle(ring, start, point) {
        const { x1, y1, x2, y2 } = this.rectangle(start, point);
        ring.hidden = false;
        ring.className = "removal-editor__ring removal-editor__ring--rectangle";
        ring.style.cssText = `left:${x1 * this.scale}px;top:${y1 * this.scale}px;width:${(x2 - x1) * this.scale}px;height:${(y2 - y1) * this.scale}px`;
    }

    rectangle(one, other) {
        const { width, height } = this.mask.canvas;
        const inside = (value, end) => Math.round(Math.min(Math.max(value, 0), end));
        return {
            x1: inside(Math.min(one.x, other.x), width), y1: inside(Math.min(one.y, other.y), height),
            x2: inside(Math.max(one.x, other.x), width), y2: inside(Math.max(one.y, other.y), height),
        };
    }

    // Counts at once, and is kept for other pictures.
    addRectangle(one, other) {
        const box = this.rectangle(one, other);
        if (box.x2 - box.x1 <= LEAST_RECTANGLE || box.y2 - box.y1 <= LEAST_RECTANGLE) return;
        this.mask.remember();
        const template = new DrawnTemplate(this.source, box);
        this.mask.regions.push({ ...box, kind: "template", confidence: 1, selected: true, template });
        template.kept.then(
            () => toast(t("Watermark template extracted")),
            (error) => {
                console.warn("[Watermark]", error);
                toast(t("Failed to extract template"), "error");
            },
        );
    }

    // --- Work of the native side ---

    async detect() {
        if (this.isBusy || !this.mask) return;
        this.setBusy(true);
        const button = this.area.querySelector("[data-action=detect]");
        button.title = t("Detecting...");
        try {
            const [found, matches] = await Promise.all([
                host.invoke("watermark_detect", { imagePath: this.source }),
                this.isFilm ? [] : this.findTemplates(),
            ]);
            if (this.signal.aborted) return;
            this.mask.remember();
            this.mask.regions = mergeRegions([
                ...found.map((region) => ({ confidence: 1, ...region, kind: "text", selected: true })),
                ...matches.map(({ region }) => ({ ...region, kind: "template", selected: true })),
            ]);
            const { length } = this.mask.regions;
            toast(length ? t("Detected {n} watermark region(s)").replace("{n}", length) : t("No watermark detected"), length ? "success" : "info");
        } catch (error) {
            if (!this.signal.aborted) showError(displayError(error, t("Processing failed")), "processing", { error });
        } finally {
            if (!this.signal.aborted) {
                button.title = t("Auto Detect");
                this.setBusy(false);
                this.drawMask();
            }
        }
    }

    // Without them, what the detector found still counts.
    async findTemplates() {
        try {
            const matches = await host.invoke("watermark_auto_match", { imagePath: this.source, threshold: MATCH_THRESHOLD });
            for (const { template_id: templateId } of matches) {
                host.invoke("watermark_update_template", { templateId, incrementUseCount: true }).catch(() => {});
            }
            return matches;
        } catch (error) {
            console.warn("[Watermark] No templates:", error);
            return [];
        }
    }

    setBusy(isBusy) {
        this.isBusy = isBusy;
        this.drawButtons();
    }

    async remove() {
        if (this.isBusy || this.mask.isEmpty) return;
        this.setBusy(true);
        const { id } = this.project;
        try {
            const maskData = await this.mask.png();
            await host.invoke("watermark_save_mask", { projectId: id, maskData }).catch((error) => console.warn("[Watermark]", error));
            const removal = this.isFilm
                ? runRemoval(id, "watermark_remove_video_inpaint", { videoPath: this.source, maskData })
                : runRemoval(id, "watermark_remove_inpaint", { imagePath: this.source, maskData });
            if (!this.signal.aborted) this.showRemoval();
            await removal;
        } catch (error) {
            showRemovalFailure(error);
            if (!this.signal.aborted) this.setBusy(false);
        }
    }

    // Until it ends; then the result, or the mask as it was.
    showRemoval() {
        this.showWork(true);
        toolProjectChanged(this.area);
        let guessed = 30; // a picture has no frames to count
        if (!this.isFilm) {
            drawRemovalProgress(this.area, guessed, "");
            repeatUntil(this.signal, 500, () => {
                guessed = Math.min(90, guessed + 10);
                if (isRemovalRunning(this.project.id)) drawRemovalProgress(this.area, guessed, "");
            });
        }
        watchRemoval(
            this.project.id,
            (run) => {
                if (!isRemovalRunning(this.project.id)) this.showEnd();
                else if (this.isFilm) drawRemovalProgress(this.area, removalPercent(run), removalCount(run));
            },
            this.signal,
        );
    }

    showWork(isRunning) {
        this.part("running").hidden = !isRunning;
        for (const name of ["tools", "failure", "view"]) this.part(name).hidden = isRunning;
        this.part("regions").hidden = isRunning || !this.mask?.regions.length;
    }

    async showEnd() {
        const project = await loadProject(this.project.id).catch(() => null);
        if (this.signal.aborted) return;
        toolProjectChanged(this.area);
        if (project?.status === 17 && project.output_path) {
            this.sizes.disconnect();
            drawRemovedWatermark(this.area, project, this.signal);
            return;
        }
        if (project) this.project = project;
        fill(this.part("failure"), removalFailure(this.project));
        this.showWork(false);
        this.isBusy = false;
        if (this.mask) {
            this.layOut();
            this.drawButtons();
        } else await this.load();
    }
}

// What a rectangle shows, kept among the watermarks.
class DrawnTemplate {
    constructor(imagePath, { x1, y1, x2, y2 }) {
        this.begun = Date.now();
        this.kept = host.invoke("watermark_extract_template", { imagePath, x1, y1, x2, y2 });
    }

    // One that was there before stays. The library counts whole seconds.
    async forget() {
        try {
            const templateId = await this.kept;
            const entry = (await host.invoke("watermark_list_templates")).find(({ id }) => id === templateId);
            if (Date.parse(entry?.created_at) > this.begun - 1000) await host.invoke("watermark_delete_template", { templateId });
        } catch (error) {
            console.warn("[Watermark]", error);
        }
    }
}

function regionName({ kind, confidence }, index) {
    return `#${index + 1} ${kind} ${Math.round(confidence * 100)}%`;
}

function savedMaskUrl(project) {
    return `${host.fileUrl(`${project.project_dir.replace(/\/$/, "")}/mask.png`)}?t=${Date.now()}`;
}

// --- The result ---

function drawRemovedWatermark(area, project, signal) {
    fill(area, html`
        <div class="removal-editor removal-editor--scrolls">
            <div class="form-row">
                <button type="button" class="btn btn-secondary" data-action="folder">${icon("folderOpen", 16)}${t("Open Folder")}</button>
                <button type="button" class="btn btn-secondary" data-action="mask" aria-pressed="false" hidden>${t("Show Mask")}</button>
            </div>
            ${comparedFiles({ source: project.source_path ?? project.source_file, result: project.output_path })}
        </div>`);
    const source = area.querySelector("[data-file=source] .compared-files__media");
    const film = source.querySelector("video");
    if (film) film.muted = true;

    const mask = new Image();
    mask.className = "compared-files__mask";
    mask.alt = "";
    mask.hidden = true;
    mask.addEventListener("load", () => {
        source.append(mask);
        area.querySelector("[data-action=mask]").hidden = false;
    });
    mask.src = savedMaskUrl(project);
    onActions(
        area,
        {
            folder: () => host.invoke("open_directory", { path: folderOf(project.output_path) }),
            mask: (button) => {
                mask.hidden = !mask.hidden;
                button.textContent = mask.hidden ? t("Show Mask") : t("Hide Mask");
                button.setAttribute("aria-pressed", !mask.hidden);
            },
        },
        signal,
    );
}
