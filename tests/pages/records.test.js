const assert = require("node:assert/strict");
const fs = require("node:fs");
const path = require("node:path");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

test("The glossary page reads tables as the program's import does", async () => {
    const page = await openPages();
    const cases = JSON.parse(fs.readFileSync(path.join(__dirname, "../records/glossary_csv_cases.json"), "utf8"));
    for (const { about, text, entries } of cases) {
        const read = page.run("parseGlossaryCsv")(text);
        const rows = Array.from(read, (entry) => [entry.source, entry.target, entry.case_sensitive, entry.whole_word]);
        assert.deepEqual(rows, entries, about);
    }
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
