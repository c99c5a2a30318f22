const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("A changed term leaves all others as they are", async () => {
    const entry = (source, target, more) => ({ source, target, case_sensitive: false, whole_word: true, ...more });
    const entries = [entry("New\nYork", "a"), entry("alone", ""), entry("API", "x", { case_sensitive: true })];
    const page = await openPages({
        path: "/glossaries",
        answers: {
            list_glossaries: () => [{ id: "g", name: "n", source_lang: "en", target_lang: "de", entries }],
            read_glossary_csv: () => [entry("read", "gelesen"), entry("half", "")],
        },
    });
    const saved = () => page.calls.filter(([name]) => name === "update_glossary").at(-1)?.[1].data.entries;
    const type = (row, column, text) => {
        const field = page.document.querySelectorAll(".term-row")[row].querySelectorAll("input")[column];
        field.value = text;
        field.dispatchEvent(new page.window.Event("input", { bubbles: true }));
    };
    type(2, 1, "y");
    page.click("[data-action=addTerm]"); // never filled in
    await page.run("saveLastWords")();
    assert.deepEqual(saved(), [entries[0], entries[1], { ...entries[2], target: "y" }]);

    await page.open("/glossaries");
    const file = page.document.querySelector("#glossaryFile");
    const bytes = new TextEncoder().encode("read,gelesen").buffer;
    Object.defineProperty(file, "files", { value: [{ arrayBuffer: async () => bytes }] });
    file.dispatchEvent(new page.window.Event("change", { bubbles: true }));
    await page.settle();
    for (let click = 0; click < 2; click++) page.click("[data-action=removeTerm]");
    await page.run("saveLastWords")();
    assert.deepEqual(saved().map(({ source }) => source), ["alone", "API", "read"]);
});

test("A preset that could not be stored is stored by leaving the page", async () => {
    let isFull = true;
    const page = await openPages({ path: "/glossaries", answers: {
        list_custom_instructions: () => [{ id: "p", name: "n", instruction: "old" }],
        update_custom_instruction: () => {
            if (isFull) throw "[ERR_DISK_FULL] x";
        },
    } });
    page.click("[data-tab=custom-instructions]");
    await page.settle();
    const field = page.document.getElementById("presetTextField");
    field.value = "new";
    field.dispatchEvent(new page.window.Event("input", { bubbles: true }));
    assert.equal(await page.run("saveLastWords()"), false);
    isFull = false;
    assert.equal(await page.run("saveLastWords()"), true);
    const saved = page.calls.filter(([name]) => name === "update_custom_instruction");
    assert.deepEqual(saved.map(([, { data }]) => data.instruction), ["new", "new"]);
});

test("Terms that take long to read go to the glossary that they were read for", async () => {
    let finish;
    const glossary = (id) => ({ id, name: id, source_lang: "en", target_lang: "de", entries: [] });
    const page = await openPages({ path: "/glossaries", answers: {
        list_glossaries: () => [glossary("one"), glossary("other")],
        read_glossary_csv: () => new Promise((resolve) => (finish = resolve)),
    } });
    page.window.Element.prototype.scrollIntoView = () => {}; // jsdom has none
    const file = page.document.querySelector("#glossaryFile");
    Object.defineProperty(file, "files", { value: [{ arrayBuffer: async () => new ArrayBuffer(1) }] });
    file.dispatchEvent(new page.window.Event("change", { bubbles: true }));
    await page.settle();
    page.click("[data-id=other]");
    finish([{ source: "sea", target: "Meer" }]);
    await page.settle();
    await page.run("saveLastWords")();
    const saved = page.calls.filter(([name]) => name === "update_glossary").map(([, call]) => call);
    assert.deepEqual(saved.map(({ glossaryId, data }) => [glossaryId, data.entries.length]), [["one", 1]]);
});

test("Voices: filters narrow the lists, last the program's life, and forget what is gone", async () => {
    const role = (id, category_id) => ({ id, name: id, gender: "male", category_id });
    const page = await openPages({
        path: "/custom-voice",
        answers: {
            get_all_config: () => ({ voice_filter_system_categories: ["gone"], voice_preview_lang: "zh-TW" }),
            get_custom_voices: () => ({ custom_voices: { xx: { odd: 1 }, zh: { b: 0 }, en: { a: 1 }, de: "damaged" } }),
            get_system_roles: () => ({
                categories: [{ id: "news", names: {} }, { id: "zoo", names: {} }],
                roles: { en: [...Array.from({ length: 450 }, (_, number) => role(`n${number}`, "news")), role("z", "zoo")] },
            }),
        },
    });
    const rows = () => [...page.document.querySelectorAll("#customVoices .voice-row")].map((row) => row.dataset.name).join();
    assert.equal(rows(), "a,b,odd");
    assert.equal(page.document.querySelectorAll(".voice-grid__item").length, 300);
    assert.match(page.text("#systemVoices"), /\(451\).*151 more voices/);
    page.click("#voiceCustomStatusDropdown [value=disabled]");
    await page.settle();
    assert.equal(rows(), "b");
    assert.deepEqual(page.calls.filter(([name]) => name === "set_config_batch").at(-1)[1].updates, {
        voice_filter_custom_langs: [],
        voice_filter_custom_status: "disabled",
        voice_filter_system_categories: [],
        voice_preview_lang: "en",
    });
});

test("Pages of feedback around the one that shows", async () => {
    const page = await openPages();
    const buttons = (shown, count) =>
        String(page.run("feedbackPages")(shown, count)).replace(/<[^>]*>/g, " ").trim().split(/\s+/).join(" ");
    assert.equal(buttons(6, 12), "Previous 1 ... 4 5 6 7 8 ... 12 Next");
    assert.equal(buttons(1, 1), "");
});

test("Error reports show what they hold as text", async () => {
    const page = await openPages({
        path: "/errors",
        answers: {
            list_errors: () => ({ errors: [{ id: "e1", message: "<b>x</b>", category: "voice" }], total: 41 }),
            get_error: () => ({ id: "e1", userMessage: "<i>whole</i>" }),
        },
    });
    assert.match(page.text("#errorList"), /anonymous Voice Error <b>x<\/b>/);
    assert.equal(page.text("#errorPages"), "Page 1 / 3, Total items: 41 Next");
    page.click("[data-action=details]");
    await page.settle();
    assert.match(page.text(".modal__body"), /<i>whole<\/i>$/);
});
