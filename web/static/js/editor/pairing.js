// Which translation belongs to which line of the film. The two files need not have equally many: a translation may put
// two short lines into one. So lines are paired by their time; by their position only where the times tell nothing.

const _PAIR_BAND = 60;
const _PAIR_MAX_DRIFT = 20;
const FILM_TIMES_SHARE = 2 / 3; // lines that only happen to meet share less
const PAIR_WORTH = 1e11; // more than all that follows together: the number of pairs counts first
const COMMON_START_WORTH = 1e6; // then beginning together: a translation of two lines stands beside the first of them

function timesOf({ start, end }) {
    return [_srtToMs(start), _srtToMs(end)];
}

// Negative for two that do not meet; 0 for those that only touch.
function _overlapMs(one, other) {
    return Math.min(one[1], other[1]) - Math.max(one[0], other[0]);
}

// The lines of the editor, from the entries of both files.
function pairLines(sources, targets) {
    const lines = [];
    let [source, target] = [0, 0];
    const comesFirst = (nextSource, nextTarget) =>
        target >= nextTarget || (source < nextSource && _srtToMs(sources[source].start) <= _srtToMs(targets[target].start));
    const takeSingles = (nextSource, nextTarget) => {
        while (source < nextSource || target < nextTarget) {
            if (comesFirst(nextSource, nextTarget)) lines.push({ source: sources[source++], target: null });
            else lines.push({ source: null, target: targets[target++] });
        }
    };
    for (const [nextSource, nextTarget] of choosePairs(sources, targets)) {
        takeSingles(nextSource, nextTarget);
        lines.push({ source: sources[source++], target: targets[target++] });
    }
    takeSingles(sources.length, targets.length);
    return lines;
}

// [place in sources, place in targets], upwards.
function choosePairs(sources, targets) {
    const [spoken, translated] = [sources.map(timesOf), targets.map(timesOf)];
    const count = Math.min(sources.length, targets.length);
    if (count === 0) return [];
    const byPlace = () => Array.from({ length: count }, (_, place) => [place, place]);
    // A translation fresh from the service.
    if (sources.length === targets.length && spoken.join() === translated.join()) return byPlace();
    const pairs = _alignByTimeline(spoken, translated);
    const drift = _medianDriftRow(pairs, sources.length, targets.length);
    // Where an opening is missing, or half of the film was merged in pairs, they drift too, but lie upon one another.
    const hasFilmTimes = sharedTime(pairs, spoken, translated) > count * FILM_TIMES_SHARE;
    if (2 * pairs.length >= count && (hasFilmTimes || Math.abs(drift) <= _PAIR_MAX_DRIFT)) return pairs;
    console.warn(`[Editor] The translation has other times: ${pairs.length} pairs in ${sources.length} lines, drift ${drift.toFixed(1)}`);
    return byPlace();
}

// The pairs that do not cross and are most, and among these those that overlap longest. Only so many translations
// around those of the same time are looked at, so that the work grows with the film and not with its square.
function _alignByTimeline(sources, targets) {
    const starts = targets.map(([start]) => start).sort((one, other) => one - other);
    let centre = 0; // so many begin before this line
    const rows = []; // rows[i]: the best that the first i sources reach, for the numbers of targets from `low` on
    const bestOf = ({ low, best }, count) => best[Math.max(0, Math.min(count - low, best.length - 1))];
    const pairWorth = (above, source, count) => {
        const target = targets[count - 1];
        // Nearly all lie elsewhere, and this is asked half a million times.
        if (target[0] >= source[1] || target[1] <= source[0]) return 0;
        const worth = _overlapMs(source, target) + (target[0] === source[0] ? COMMON_START_WORTH : 0);
        return bestOf(above, count - 1) + PAIR_WORTH + worth;
    };
    for (let row = 0; row <= sources.length; row++) {
        while (centre < targets.length && starts[centre] < sources[row - 1]?.[0]) centre++;
        const low = Math.max(0, Math.min(centre - _PAIR_BAND, targets.length));
        const high = Math.min(targets.length, Math.max(centre + _PAIR_BAND, low));
        const best = new Float64Array(high - low + 1);
        rows.push({ low, best });
        if (row === 0) continue;
        const [above, source] = [rows[row - 1], sources[row - 1]];
        let value = 0;
        for (let count = low; count <= high; count++) {
            value = Math.max(value, bestOf(above, count), count > 0 ? pairWorth(above, source, count) : 0);
            best[count - low] = value;
        }
    }
    const pairs = [];
    for (let [row, count] = [sources.length, targets.length]; row > 0 && count > 0; ) {
        const { low, best } = rows[row];
        const above = rows[row - 1];
        const value = bestOf(rows[row], count);
        if (count >= low + best.length) count--;
        else if (bestOf(above, count) === value) row--; // of two that fit equally, the earlier line has it
        else if (pairWorth(above, sources[row - 1], count) === value) pairs.push([--row, --count]);
        else count--;
    }
    return pairs.reverse();
}

// The number of pairs, of which each counts by the share of its shorter line that lies upon the other.
function sharedTime(pairs, sources, targets) {
    const share = ([source, target]) => {
        const [one, other] = [sources[source], targets[target]];
        return _overlapMs(one, other) / Math.min(one[1] - one[0], other[1] - other[0]);
    };
    return pairs.reduce((sum, pair) => sum + share(pair), 0);
}

// How far the paired translations stand from where their share of the list would put them.
function _medianDriftRow(pairs, sourceCount, targetCount) {
    const drifts = pairs.map(([source, target]) => target - (source * targetCount) / sourceCount);
    return drifts.sort((one, other) => one - other)[Math.floor(drifts.length / 2)] ?? 0;
}
