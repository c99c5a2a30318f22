// What the scripts must keep to, since they share one global scope and write their markup themselves.
const assert = require("node:assert/strict");
const fs = require("node:fs");
const path = require("node:path");
const { test } = require("node:test");
const { ROOT } = require("./pages.js");

const sources = fs
    .readdirSync(path.join(ROOT, "js"), { recursive: true })
    .filter((name) => name.endsWith(".js"))
    .map((name) => [name, fs.readFileSync(path.join(ROOT, "js", name), "utf8")]);

test("No top-level name stands twice", () => {
    const owners = {};
    for (const [name, source] of sources) {
        for (const [, known] of source.matchAll(/^(?:async )?(?:function|const|let|class) (\w+)/gm)) {
            assert.equal(owners[known], undefined, `${known} stands in ${owners[known]} and ${name}`);
            owners[known] = name;
        }
    }
});

test("Markup is written with html``, which escapes what is put in", () => {
    for (const [name, source] of sources) {
        if (["html.js", "icons.js"].includes(name)) continue;
        for (const [found] of source.matchAll(/(?<!html)[`"']\s*<[a-z][^`\n]{0,40}/g)) assert.fail(`${name}: ${found}`);
    }
});
