const assert = require("node:assert/strict");
const fs = require("node:fs");
const path = require("node:path");
const { test } = require("node:test");
const { openPages, readPageFile, ROOT } = require("./pages.js");

const languages = Object.fromEntries(
    fs.readdirSync(path.join(ROOT, "i18n")).map((name) => {
        const { "": nothing, ...texts } = JSON.parse(readPageFile(`i18n/${name}`));
        return [path.basename(name, ".json"), texts];
    }),
);
const slots = (text) => (text.match(/\{\w+\}/g) ?? []).sort().join();

test("Every language has every text, with the same places for values", async () => {
    const page = await openPages();
    assert.deepEqual([...page.run("Object.keys(LANGUAGES)")].sort(), Object.keys(languages).sort());
    const english = Object.keys(languages.en);
    for (const [language, texts] of Object.entries(languages)) {
        assert.deepEqual(Object.keys(texts).sort(), english.sort(), language);
        for (const [key, text] of Object.entries(texts)) {
            const forms = typeof text === "string" ? { other: text } : text;
            const known = new Intl.PluralRules(language).resolvedOptions().pluralCategories;
            assert.ok(forms.other, `${language}: "${key}" is empty`);
            for (const [category, form] of Object.entries(forms)) {
                assert.ok(known.includes(category), `${language} has no "${category}": ${key}`);
                assert.equal(slots(form), slots(languages.en[key].other ?? languages.en[key]), `${language}: ${key}`);
            }
        }
    }
});

test("Every text of the pages is in the dictionary", () => {
    const scripts = fs
        .readdirSync(path.join(ROOT, "js"), { recursive: true })
        .filter((name) => name.endsWith(".js"));
    for (const name of ["index.html", ...scripts.map((script) => `js/${script}`)]) {
        const source = readPageFile(name).replace(/^\s*\/\/.*$/gm, "");
        const inScript = [...source.matchAll(/\btf?\(\s*("(?:[^"\\]|\\.)*")/g)].map(([, text]) => JSON.parse(text));
        const inMarkup = [...source.matchAll(/data-i18n(?:-\w+)?="([^"$]+)"/g)].map(([, text]) => text);
        for (const key of [...inScript, ...inMarkup]) {
            assert.ok(key in languages.en, `${name}: tools/texts ${JSON.stringify(key)} "..." is still to do`);
        }
    }
});

test("The language is the user's, and switches while the program runs", async () => {
    const answers = { get_all_config: () => ({ default_system_language: "zh" }) };
    const page = await openPages({ answers, path: "/settings" });
    assert.equal(page.text("#pageName"), "设置");
    for (const [language, settings] of [["fr-CA", "Paramètres"], ["zh-TW", "設定"], ["xx", "Settings"]]) {
        await page.run("I18N").setLang(language);
        await page.settle();
        assert.equal(page.text("#pageName"), settings);
    }
    assert.deepEqual(page.calls.find(([name]) => name === "set_config_batch")[1], {
        updates: { default_system_language: "fr-CA" },
    });
    assert.equal(page.run("tf")("File {0} of {1}", [3, 7]), "File 3 of 7");
    assert.deepEqual([1, 2].map((count) => page.run("tf")("{0} voices", [count])), ["1 voice", "2 voices"]);
    assert.equal(page.run("t")("no such text"), "no such text");
    assert.ok(page.unknownTexts.delete("no such text")); // else every test fails at its end
});
