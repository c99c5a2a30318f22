// What the user marked on a picture: brush strokes, and rectangles of which some count. Both stay apart until the mask
// is made, so that a rectangle can be taken out again without harm to a stroke.
//
// All numbers are pixels of the picture. The strokes are a canvas of the picture's size; the page only stretches it.

const MOST_UNDO_STEPS = 20;
const WM_UNDO_BYTE_BUDGET = 128 * 1024 * 1024;
const BYTES_PER_REGION = 64;
const MARK_COLOR = "rgb(255, 60, 60)";

class WatermarkMask {
    constructor(canvas) {
        this.canvas = canvas;
        this.context = canvas.getContext("2d", { willReadFrequently: true });
        this.regions = []; // {x1, y1, x2, y2, kind, confidence, selected}
        this.hasStrokes = false;
        this.undoSteps = []; // {regions, pixels}; pixels only where a stroke changes them
    }

    get isEmpty() {
        return !this.hasStrokes && !this.regions.some((region) => region.selected);
    }

    // Before a change. `paints`: it may change the strokes too.
    remember(paints = false) {
        const { width, height } = this.canvas;
        const pixels = paints ? this.context.getImageData(0, 0, width, height) : null;
        this.undoSteps.push({ regions: this.regions.map((region) => ({ ...region })), pixels });
        dropOldUndoSteps(this.undoSteps);
    }

    undo() {
        const step = this.undoSteps.pop();
        if (!step) return;
        this.regions = step.regions;
        if (!step.pixels) return;
        this.context.putImageData(step.pixels, 0, 0);
        this.lookForStrokes();
    }

    clear() {
        this.remember(true);
        this.regions = [];
        this.context.clearRect(0, 0, this.canvas.width, this.canvas.height);
        this.hasStrokes = false;
    }

    // Dabs so close that a fast stroke has no gaps. The eraser also takes out the rectangles it touches.
    stroke(from, to, radius, erases) {
        const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / radius));
        this.context.globalCompositeOperation = erases ? "destination-out" : "source-over";
        this.context.fillStyle = MARK_COLOR;
        for (let step = 0; step <= steps; step++) {
            const x = from.x + ((to.x - from.x) * step) / steps;
            const y = from.y + ((to.y - from.y) * step) / steps;
            this.context.beginPath();
            this.context.arc(x, y, radius, 0, 2 * Math.PI);
            this.context.fill();
            if (erases) this.regions.filter((region) => touches(region, x, y, radius)).forEach((region) => (region.selected = false));
        }
        this.context.globalCompositeOperation = "source-over";
        if (!erases) this.hasStrokes = true;
    }

    // A mask as png() made it.
    takeIn(picture) {
        this.context.drawImage(picture, 0, 0, this.canvas.width, this.canvas.height);
        this.lookForStrokes();
    }

    // After erasing, something may be left or not.
    lookForStrokes() {
        const { width, height } = this.canvas;
        const pixels = new Uint32Array(this.context.getImageData(0, 0, width, height).data.buffer);
        this.hasStrokes = pixels.some((pixel) => pixel >>> 24 > 128);
    }

    // As a PNG file's bytes: red where something is to go.
    async png() {
        const whole = document.createElement("canvas");
        whole.width = this.canvas.width;
        whole.height = this.canvas.height;
        const context = whole.getContext("2d");
        context.drawImage(this.canvas, 0, 0);
        context.fillStyle = MARK_COLOR;
        for (const { x1, y1, x2, y2, selected } of this.regions) if (selected) context.fillRect(x1, y1, x2 - x1, y2 - y1);
        const blob = await new Promise((resolve) => whole.toBlob(resolve, "image/png"));
        return Array.from(new Uint8Array(await blob.arrayBuffer()));
    }
}

// The newest always stays.
function dropOldUndoSteps(steps) {
    const bytes = ({ regions, pixels }) => (pixels?.data.length ?? 0) + regions.length * BYTES_PER_REGION;
    let total = steps.reduce((sum, step) => sum + bytes(step), 0);
    while (steps.length > 1 && (steps.length > MOST_UNDO_STEPS || total > WM_UNDO_BYTE_BUDGET)) total -= bytes(steps.shift());
}

function touches({ x1, y1, x2, y2 }, x, y, radius) {
    const nearest = { x: Math.min(Math.max(x, x1), x2), y: Math.min(Math.max(y, y1), y2) };
    return Math.hypot(x - nearest.x, y - nearest.y) <= radius;
}

// The same place found twice counts once, as what it was found as first.
function mergeRegions(regions) {
    const kept = [];
    for (const region of regions) if (!kept.some((earlier) => overlapOverUnion(earlier, region) > 0.5)) kept.push(region);
    return kept;
}

function overlapOverUnion(one, other) {
    const area = ({ x1, y1, x2, y2 }) => Math.max(0, x2 - x1) * Math.max(0, y2 - y1);
    const shared = area({
        x1: Math.max(one.x1, other.x1), y1: Math.max(one.y1, other.y1),
        x2: Math.min(one.x2, other.x2), y2: Math.min(one.y2, other.y2),
    });
    return shared / (area(one) + area(other) - shared || 1);
}
