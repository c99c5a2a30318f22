// Dropping a video on the window opens the new-project form with its path.

const VIDEO_FILE = /\.(mp4|mov|avi|mkv|webm)$/i;

class DragDropManager {
    constructor() {
        this._depth = 0; // elements that the drag has entered and not left
        this._paths = []; // of the files that are held over the page; its own events do not tell them
        this._overlay = this._createOverlay();
        host.listen("files-dragged", ({ payload }) => this._hold(payload.paths));

        document.addEventListener("dragenter", () => this._depth++);
        document.addEventListener("dragleave", () => {
            this._depth = Math.max(0, this._depth - 1);
            if (this._depth === 0) this._hold([]);
        });
        document.addEventListener("dragover", (event) => {
            if (this._paths.length > 0) event.preventDefault(); // says that they may be dropped
        });
        document.addEventListener("drop", (event) => {
            const paths = this._paths;
            this._depth = 0;
            this._hold([]);
            if (paths.length === 0) return;
            event.preventDefault();
            this.openDropped(paths);
        });
    }

    _hold(paths) {
        this._paths = topModal() ? [] : paths; // an open dialog comes first
        this._overlay.classList.toggle("drop-zone--visible", this._paths.length > 0);
    }

    openDropped(paths) {
        const video = paths.find((path) => VIDEO_FILE.test(path));
        if (video) requestNewProject(video);
        else toast(t("Unsupported file format, please drop video files"), "error");
    }

    _createOverlay() {
        const overlay = document.createElement("div");
        overlay.className = "drop-zone";
        fill(overlay, html`
            ${ICONS.dropZone}
            <div class="drop-zone__text" data-i18n="Drop video files here">${t("Drop video files here")}</div>
            <div data-i18n="Supports MP4, MOV, AVI and other formats">
                ${t("Supports MP4, MOV, AVI and other formats")}
            </div>`);
        document.body.append(overlay);
        return overlay;
    }
}

document.addEventListener("DOMContentLoaded", () => {
    window.dragDropManager = new DragDropManager();
});
