// The editors of watermarks and burned-in subtitles.
const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

// A canvas that remembers no more than whether something is painted.
const CANVAS = `({
    width: 4000, height: 2000,
    getContext: () => ({
        getImageData: () => ({ data: { length: 32e6, buffer: new ArrayBuffer(4) } }),
        putImageData() {}, clearRect() {}, beginPath() {}, arc() {}, fill() {},
    }),
})`;

test("A mask keeps strokes and rectangles apart, and as many steps back as fit the memory", async () => {
    const page = await openPages();
    const region = "{ x1: 100, y1: 100, x2: 200, y2: 150, kind: 'text', confidence: 1, selected: true }";
    const seen = page.run(`(() => {
        const mask = new WatermarkMask(${CANVAS});
        const seen = [mask.isEmpty];
        mask.regions = [${region}];
        seen.push(mask.isEmpty);
        mask.remember(true);
        mask.stroke({ x: 300, y: 125 }, { x: 195, y: 125 }, 10, true); // erasing touches the rectangle
        seen.push(mask.regions[0].selected);
        mask.undo();
        seen.push(mask.regions[0].selected);
        for (let step = 0; step < 30; step++) mask.remember(true);
        seen.push(mask.undoSteps.length);
        for (let step = 0; step < 30; step++) mask.remember();
        seen.push(mask.undoSteps.length);
        return seen;
    })()`);
    assert.deepEqual([...seen], [true, false, false, true, 4, 20]);
    const merged = page.run(`mergeRegions([${region}, { ...${region}, x1: 105, kind: "template" }, { ...${region}, x1: 170 }])`);
    assert.deepEqual([...merged].map(({ x1, kind }) => [x1, kind]), [[100, "text"], [170, "text"]]);
});

test("A removal goes on when its page is left, and is found again", async () => {
    let finish;
    const page = await openPages({
        answers: { subtitle_remove_video: () => new Promise((resolve) => (finish = resolve)) },
    });
    const project = '{ id: "p1", source_path: "/films/a.mp4" }';
    page.run(`globalThis.removal = removeSubtitles(${project}, 0.25); globalThis.drawn = []`);
    await page.settle();
    page.emit("subtitle-remove-progress", { frame: 9, total: 10, project_id: "another" });
    page.emit("subtitle-remove-progress", { frame: 5, total: 20, project_id: "p1" });
    page.run('watchRemoval("p1", (run) => drawn.push([isRemovalRunning("p1"), removalPercent(run)]), new AbortController().signal)');
    finish("/films/a_no_sub.mp4");
    assert.equal(await page.run("removal"), "/films/a_no_sub.mp4");
    assert.deepEqual(JSON.parse(page.run("JSON.stringify(drawn)")), [[true, 25], [false, 25]]);
    assert.deepEqual(page.calls.at(-1), ["subtitle_remove_video", { videoPath: "/films/a.mp4", threshold: 0.25, projectId: "p1" }]);
});

test("The list knows of a removal before its record does", async () => {
    const project = { id: "p1", name: "Sea", project_type: 102, source_path: "/films/a.mp4", status: 1 };
    const page = await openPages({
        answers: {
            get_all_config: () => ({ enable_subtitle_remove: true }),
            list_projects: () => ({ projects: [project] }),
            get_project: () => project,
            subtitle_remove_video: () => new Promise(() => {}),
        },
        path: "/subtitle-remove",
    });
    await page.settle();
    page.click("[data-action=start]");
    await page.settle();
    assert.equal(page.text(".tool-project .status-pill"), "Processing");
});

test("A removal that began before the page was loaded anew is followed and can be cancelled; its reason stays", async () => {
    const project = { id: "p1", project_type: 102, source_path: "/films/a.mp4", status: 31 };
    const page = await openPages({
        answers: { get_project: () => project, cancel_tool_operation: () => true, get_all_config: () => ({ enable_subtitle_remove: true }) },
        path: "/tool-subtitle/p1",
    });
    await page.settle();
    page.emit("subtitle-remove-progress", { frame: 5, total: 20, project_id: "p1" });
    assert.equal(page.text("[data-part=progressText]"), "25%");
    page.click("[data-action=cancel]");
    await page.settle();
    assert.deepEqual(page.calls.at(-1), ["cancel_tool_operation", { key: "p1" }]);
    Object.assign(project, { status: 20, error_message: "[ERR_DISK_FULL] The disk is full" });
    await page.run('removalRuns.get("p1").ended');
    await page.settle();
    assert.match(page.text("#content [role=alert]") ?? page.text("[role=alert]"), /^Processing failed: /);
    assert.equal(page.document.querySelector("[data-action=start]").hidden, false);
});
