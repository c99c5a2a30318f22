// The editor's lines without a page: pairing, joining, cutting, undo and saving.
const assert = require("node:assert/strict");
const { test } = require("node:test");
const vm = require("node:vm");
const { readPageFile } = require("./pages.js");

for (const name of ["lines", "pairing", "document", "retranslation"]) vm.runInThisContext(readPageFile(`js/editor/${name}.js`), { filename: name });
const run = (name) => vm.runInThisContext(name);
const [pairLines, withText, withLineMergedUp, withLineSplit, EditedSubtitles] = [
    "pairLines", "withText", "withLineMergedUp", "withLineSplit", "EditedSubtitles",
].map(run);
run("console").warn = () => {};

const entry = (start, end, text = "") => ({ start: run("_msToSrt")(start), end: run("_msToSrt")(end), text, baseline: text });
const film = (count, length = 1000) => Array.from({ length: count }, (_, place) => entry(place * length, (place + 1) * length - 10, `s${place}`));
const shown = (lines) => lines.map(({ source, target }) => `${source?.text ?? "-"}|${target?.text ?? "-"}`).join(" ");

test("Time stamps", () => {
    for (const [stamp, milliseconds, text] of [
        ["00:01:23,456", 83456, "01:23,456"],
        ["1:23:45.6", 5025600, "83:45,6"],
        ["00:00:05.250", 5250, "00:05,250"],
        ["soon", 0, "soon"],
    ]) {
        assert.equal(run("_srtToMs")(stamp), milliseconds);
        assert.equal(run("formatSrtTimestamp")(stamp), text);
    }
    assert.equal(run("_msToSrt")(5025600.4), "01:23:45,600");
    assert.equal(run("_msToSrt")(-5), "00:00:00,000");
});

test("Lines are paired by their time", () => {
    const [s1, s2, s3, s4] = film(4);
    const merged = entry(1000, 2990, "t23");
    assert.equal(shown(pairLines([s1, s2, s3, s4], [entry(0, 990, "t1"), merged, entry(3000, 3990, "t4")])), "s0|t1 s1|t23 s2|- s3|t4");
    // One that only touches has no partner, and shows all the same.
    assert.equal(shown(pairLines([s1, s2], [entry(0, 990, "t"), entry(1990, 2500, "late")])), "s0|t s1|- -|late");
    // A translation of two lines stands beside the first, however long the second is, also once the first was cut.
    const long = entry(1000, 9000, "s1");
    const cut = withLineSplit(pairLines([entry(0, 1000, "AB"), long], [entry(0, 9000, "one two")]), 0, 1);
    assert.equal(shown(cut), "A|one B|two s1|-");
    const stored = (column) => run("entriesOf")(cut, column);
    assert.equal(shown(pairLines(stored("source"), stored("target"))), shown(cut));
    assert.equal(shown(pairLines([], [entry(0, 1, "t")])), "-|t");
    assert.equal(shown(pairLines([s1], [])), "s0|-");
});

test("Where the times tell nothing, the position does", () => {
    const texts = (count) => Array.from({ length: count }, (_, place) => place);
    const count = (sources, targets) => {
        const lines = pairLines(sources, targets);
        return lines.filter(({ source, target }) => source && target).map(({ source, target }) => [source.text, target.text]);
    };
    const shifted = film(200).map((each, place) => entry(place * 1000 + 90000, place * 1000 + 90900, `t${place}`));
    assert.deepEqual(count(film(200), shifted), texts(200).map((place) => [`s${place}`, `t${place}`]));
    // Half of the film merged in pairs, and a translation that is all longer lines, keep to their time.
    const halfMerged = [...film(100, 2000), ...film(400).slice(200)];
    assert.equal(count(film(400), halfMerged).at(-1).join(), "s399,s399");
    assert.equal(count(film(162), film(100, 1620)).length, 100);
    // So do subtitles without the film's opening, or with one that nobody heard.
    for (const missing of [30, 150]) {
        const pairs = [count(film(400), film(400).slice(missing)), count(film(400).slice(missing), film(400))];
        for (const each of pairs) assert.deepEqual(each, texts(400).slice(missing).map((place) => [`s${place}`, `s${place}`]));
    }
    // Two of four is enough, one is not.
    const late = (...places) => film(4).map((each, place) => (places.includes(place) ? entry(90000 + place, 90001 + place, "x") : each));
    assert.equal(count(film(4), late(2, 3)).length, 2);
    assert.equal(count(film(4), late(1, 2, 3)).length, 4);
});

test("Joining and cutting", () => {
    const join = run("_joinLineText");
    assert.equal(join("你好，", " 世界"), "你好，世界");
    assert.equal(join("Hello ", "世界"), "Hello 世界");
    assert.equal(join("", " a\n b "), "a b");

    const line = { source: { ...entry(0, 400, "AB"), speaker: "S" }, target: entry(0, 400, "good morning all") };
    const halves = withLineSplit([line], 0, 1);
    assert.equal(shown(halves), "A|good B|morning all");
    assert.deepEqual(halves.map(({ source }) => [source.end, source.speaker]), [["00:00:00,300", "S"], ["00:00:00,400", "S"]]);
    assert.equal(withLineMergedUp(halves, 1)[0].target.text, "good morning all");
    // A cue too short for two halves is cut in the middle; accents stay on their letters; one word stays whole.
    const short = withLineSplit([{ source: entry(0, 200, "e\u0301a"), target: entry(5000, 9000, "Danke") }], 0, 1);
    assert.equal(shown(short), "e\u0301|Danke a|");
    assert.deepEqual([short[0].source.end, short[0].target.end], ["00:00:00,100", "00:00:07,000"]);
});

test("Merging keeps every word and its time", () => {
    const both = withLineMergedUp(pairLines(film(2), film(2)), 1)[0];
    assert.deepEqual([both.source.text, both.target.text, both.target.end], ["s0 s1", "s0 s1", "00:00:01,990"]);
    const [s1, s2] = film(2);
    const one = withLineMergedUp([{ source: s1, target: null }, { source: { ...s2, speaker: "B" }, target: s2 }], 1)[0];
    assert.deepEqual([one.target, one.source.speaker], [s2, "B"]);
});

test("A translation typed into an empty line takes its time from its neighbours", () => {
    const lines = pairLines(film(3), [entry(0, 1990, "both"), entry(2000, 2990, "t3")]);
    const typed = withText(lines, 1, "target", "own");
    assert.equal(shown(typed), "s0|both s1|own s2|t3");
    assert.deepEqual([typed[0].target.end, typed[1].target.start], ["00:00:01,000", "00:00:01,000"]);

    const document = new EditedSubtitles(lines, async () => {});
    for (const text of ["o", "own", ""]) document.type(1, "target", text);
    document.endTyping();
    assert.equal(document.lines, lines);
    assert.equal(document.undo(), -1);
});

test("In a remix, a line without words of its own says those of the film", () => {
    const document = new EditedSubtitles([], async () => {});
    document.open(pairLines(film(2), film(2)), { isRemix: true });
    const type = (...edit) => {
        document.type(...edit);
        document.endTyping();
        return shown(document.lines);
    };
    assert.equal(type(0, "target", "own"), "s0|own s1|s1");
    assert.equal(type(0, "source", "heard"), "heard|own s1|s1");
    assert.equal(type(1, "source", "heard too"), "heard|own heard too|heard too");
    assert.equal(type(0, "target", ""), "heard|heard heard too|heard too");
});

test("Undo takes the whole list back", () => {
    const document = new EditedSubtitles(pairLines(film(9), film(9)), async () => {});
    const first = document.lines;
    document.type(5, "source", "typed");
    document.change(withLineMergedUp(document.lines, 3), { isStructural: true });
    assert.equal(document.lines[4].source.text, "typed");
    const merged = document.lines;
    assert.deepEqual([document.undo(), document.undo()], [2, 5]);
    assert.equal(document.lines, first);
    document.redo();
    document.redo();
    assert.equal(document.lines, merged);
    assert.equal(document.redo(), -1);

    for (let merge = 0; merge < 5; merge++) document.change(withLineMergedUp(document.lines, 1), { isStructural: true });
    while (document.undo() >= 0);
    assert.equal(document.lines, merged);
    for (let edit = 0; edit < 51; edit++) document.change(withText(document.lines, 0, "source", `${edit}`));
    assert.equal(document.undoStack.length, 50);
});

test("A new translation reaches the lines that are still what was sent", () => {
    // The second translation holds the words of the third line too.
    const sent = pairLines(film(5), [entry(0, 990, "t0"), entry(1000, 2990, "t12"), entry(3000, 3990, "t3"), entry(4000, 4990, "t4")]);
    const { texts, current } = run("_retranslateRows")(sent);
    assert.deepEqual(texts, ["s0", "s1 s2", "", "s3", "s4"]);
    assert.deepEqual(current, ["t0", "t12", "", "t3", "t4"]);
    const now = withText(sent, 3, "target", "typed meanwhile");
    const { lines, count } = run("withTranslations")(now, sent, { translated: ["n0", "n12", "", "n3", "n4"], locked: [4] });
    assert.equal(shown(lines), "s0|n0 s1|n12 s2|- s3|typed meanwhile s4|t4");
    assert.equal(count, 2);
    assert.equal(lines[0].target.baseline, "n0");
});

test("Saves never cross, and a failed one is made good", async (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const sent = [];
    const document = new EditedSubtitles(pairLines(film(2), film(2)), (type, entries) => {
        const answer = Promise.withResolvers?.() ?? {};
        if (!answer.promise) answer.promise = new Promise((resolve, reject) => Object.assign(answer, { resolve, reject }));
        sent.push({ type, entries, ...answer });
        return answer.promise;
    });
    const turn = () => new Promise(setImmediate);
    await document.save();
    assert.equal(sent.length, 0);

    document.type(0, "target", "one");
    const first = document.save();
    await turn();
    document.type(0, "target", "two");
    document.save();
    document.type(1, "target", "three");
    const last = document.save();
    await turn();
    assert.equal(sent.length, 1); // the others wait, and go as one
    sent[0].reject(new Error("[ERR_IO] full"));
    await assert.rejects(first);
    await turn();
    assert.deepEqual(sent[1].entries.map(({ text }) => text), ["two", "three"]);
    t.mock.timers.tick(15000);
    await assert.rejects(last, /ERR_SAVE_STALLED/);
    assert.equal(document.isSaved(), false);

    document.change(withLineMergedUp(document.lines, 1));
    const both = document.save();
    await turn();
    assert.deepEqual([sent[2].type, Object.keys(sent[2].entries)], ["both", ["source", "target"]]);
    assert.deepEqual(Object.keys(sent[2].entries.source[0]), ["start", "end", "text", "speaker", "emotion"]);
    sent[2].resolve();
    await both;
    assert.equal(document.isSaved(), true);
});
