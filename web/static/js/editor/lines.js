// The subtitles as the editor knows them: one list of lines, each with what is said in the film (`source`) and its
// translation (`target`). One of the two may be missing (null).
//
//     {source: {start, end, text, baseline, speaker, emotion}, target: {start, end, text, baseline}, _structural}
//
// `baseline` is the text as it was when the page opened; `_structural` marks lines that were joined or cut since then.
// Both files are this list read downwards. Nothing in it is changed in place: every change makes a new list, and a
// line that is still the same object is still what it was.

// "HH:MM:SS,mmm" in milliseconds; 0 for what is no time stamp.
function _srtToMs(stamp) {
    const [, hours, minutes, seconds, fraction] = /^(\d+):(\d\d):(\d\d)[,.](\d{1,3})$/.exec(stamp) ?? [0, 0, 0, 0, "0"];
    return ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000 + Number(fraction.padEnd(3, "0"));
}

function _msToSrt(milliseconds) {
    const total = Math.max(0, Math.round(milliseconds));
    const part = (unit, count, digits = 2) => String(Math.floor(total / unit) % count).padStart(digits, "0");
    return `${part(3600000, Infinity)}:${part(60000, 60)}:${part(1000, 60)},${part(1, 1000, 3)}`;
}

// As the table shows it: "83:45,678".
function formatSrtTimestamp(stamp) {
    const [, hours, minutes, rest] = /^(\d+):(\d\d):(\d\d[,.]\d{1,3})$/.exec(stamp) ?? [];
    if (!rest) return stamp;
    return `${String(Number(hours) * 60 + Number(minutes)).padStart(2, "0")}:${rest.replace(".", ",")}`;
}

// --- One line at a time ---

// All of one language, in the order of its file.
function entriesOf(lines, column) {
    return lines.map((line) => line[column]).filter(Boolean);
}

function withText(lines, place, column, text) {
    const line = lines[place];
    if (!line[column]) return _materializeTargetRow(lines, place, text);
    return lines.with(place, { ...line, [column]: { ...line[column], text } });
}

// `members`: speaker or emotion.
function withNotes(lines, place, members) {
    return lines.with(place, { ...lines[place], source: { ...lines[place].source, ...members } });
}

// A translation for a line that had none. Its neighbours make room, or two voices would speak at once.
function _materializeTargetRow(lines, place, text) {
    const { start, end } = lines[place].source;
    const [from, to] = [_srtToMs(start), _srtToMs(end)];
    const changed = [...lines];
    changed[place] = { ...lines[place], target: { start, end, text, baseline: "" } };
    const trim = (neighbour, member, stamp) => {
        const line = lines[neighbour];
        changed[neighbour] = { ...line, target: { ...line.target, [member]: stamp }, _structural: true };
    };
    const above = lines.findLastIndex((line, each) => each < place && line.target);
    const below = lines.findIndex((line, each) => each > place && line.target);
    const times = (neighbour) => [lines[neighbour].target.start, lines[neighbour].target.end].map(_srtToMs);
    if (above >= 0) {
        const [first, last] = times(above);
        if (first < from && last > from) trim(above, "end", start);
    }
    if (below >= 0) {
        const [first, last] = times(below);
        if (first < to && last > to) trim(below, "start", end);
    }
    return changed;
}

// Where the words of a line without a translation stand: the place of the neighbour whose translation is spoken
// meanwhile, or -1.
function holderOf(lines, place) {
    const { source, target } = lines[place];
    if (!source || target) return -1;
    const speaks = (each) => each >= 0 && _overlapMs(timesOf(source), timesOf(lines[each].target)) > 0;
    const above = lines.findLastIndex((line, each) => each < place && line.target);
    const below = lines.findIndex((line, each) => each > place && line.target);
    return [above, below].find(speaks) ?? -1;
}

// --- Joining and cutting ---

const EAST_ASIAN = /[\u3000-\u30ff\u3400-\u9fff\uf900-\ufaff\uff00-\uffef]/;

function _joinLineText(left, right) {
    const [first, second] = [left, right].map((text) => text.replace(/\s+/g, " ").trim());
    const isClose = EAST_ASIAN.test(first.at(-1)) && EAST_ASIAN.test(second[0]);
    return first && second ? first + (isClose ? "" : " ") + second : first || second;
}

function joinEntries(upper, lower) {
    if (!upper || !lower) return upper ?? lower;
    return {
        ...upper,
        text: _joinLineText(upper.text, lower.text),
        end: _srtToMs(lower.end) > _srtToMs(upper.end) ? lower.end : upper.end,
        speaker: upper.speaker ?? lower.speaker,
        emotion: upper.emotion ?? lower.emotion,
    };
}

function withLineMergedUp(lines, place) {
    const [upper, lower] = [lines[place - 1], lines[place]];
    return lines.toSpliced(place - 1, 2, {
        source: joinEntries(upper.source, lower.source),
        target: joinEntries(upper.target, lower.target),
        _structural: true,
    });
}

const MIN_HALF_MS = 300;
const CHARACTERS = new Intl.Segmenter();
const WORDS = new Intl.Segmenter(undefined, { granularity: "word" });

// What a reader counts as one character, accents and joined emoji included.
function visibleCharacters(text) {
    return Array.from(CHARACTERS.segment(text), ({ segment }) => segment);
}

// Cuts a line behind so many characters of what is said in the film; the translation follows by its share.
function withLineSplit(lines, place, position) {
    const { source, target } = lines[place];
    const characters = visibleCharacters(source.text.trim());
    const share = position / characters.length;
    const [from, to] = timesOf(source);
    const moment = splitMoment(source, from + (to - from) * share);
    const [first, last] = timesOf(target);
    const isSpoken = first < moment && moment < last;
    const targetMoment = splitMoment(target, isSpoken ? moment : first + (last - first) * share);
    const sources = halves(source, moment, [characters.slice(0, position).join(""), characters.slice(position).join("")]);
    const targets = halves(target, targetMoment, cutBetweenWords(target.text, share));
    return lines.toSpliced(place, 1, ...[0, 1].map((half) => ({
        source: sources[half],
        target: targets[half],
        _structural: true,
    })));
}

function splitMoment(entry, moment) {
    const [start, end] = timesOf(entry);
    if (end - start <= MIN_HALF_MS) return Math.round((start + end) / 2);
    return Math.max(start + MIN_HALF_MS, Math.min(Math.round(moment), end - MIN_HALF_MS));
}

function halves(entry, moment, [before, after]) {
    const stamp = _msToSrt(moment);
    return [
        { ...entry, end: stamp, text: before.trim() },
        { ...entry, start: stamp, text: after.trim(), baseline: "" },
    ];
}

// In two where joining them gives the same text again, as near to the share as words allow. A single word stays whole.
function cutBetweenWords(text, share) {
    const whole = _joinLineText(text, "");
    const ends = Array.from(WORDS.segment(whole), ({ index }) => index);
    const cuts = ends
        .map((end) => [whole.slice(0, end), whole.slice(end)])
        .filter(([before, after]) => before.trim() && after.trim() && _joinLineText(before, after) === whole);
    const distance = ([before]) => Math.abs(before.length - share * whole.length);
    return cuts.sort((one, other) => distance(one) - distance(other))[0] ?? [whole, ""];
}

const lineNumbers = new WeakMap();

// For each line {source, target}: their numbers in the two files, from 1; 0 where there is none.
function numberLines(lines) {
    if (!lineNumbers.has(lines)) {
        const last = { source: 0, target: 0 };
        const next = (line, column) => (line[column] ? ++last[column] : 0);
        lineNumbers.set(lines, lines.map((line) => ({ source: next(line, "source"), target: next(line, "target") })));
    }
    return lineNumbers.get(lines);
}
