// A tool of a remote MCP server that lists records in a random form, always the same one for a seed:
//
//   const list = randomList(7);
//   ... list.form, list.properties, list.answer({ page: 2 }) ...
//   list.change();            // deletes, edits and adds records
//   list.shown();             // the records that the tool gives, on all its pages, to a call without arguments
//
// It may have filters, a period, a length of its pages, and one of many ways to the next page, each under a random name.

// Numbers from 0 to 1 that follow from the seed.
function randomNumbers(seed) {
    let state = Math.imul(seed, 2654435761) >>> 0;
    return () => {
        state = (state + 0x6d2b79f5) | 0;
        const mixed = Math.imul(state ^ (state >>> 15), 1 | state);
        return (((mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
    };
}

// By default these filter nothing.
const FILTERS = {
    status: ["string", (record, value) => record.status === value],
    query: ["string", (record, value) => record.name.includes(value)],
    team: ["integer", (record, value) => record.team === value],
    user_id: ["integer", (record, value) => record.id === value],
    start_team: ["integer", (record, value) => record.team >= value],
    page_owner: ["integer", (record, value) => record.owner === value],
};

// These hide records by default.
const HIDING = {
    days: { schema: { type: "integer", default: 30 }, holds: (record, value) => record.age < value },
    week: { schema: { type: "integer", default: 0 }, holds: (record, value) => Math.floor(record.age / 7) === value },
    state: { schema: { type: "string", default: "open" }, holds: (record, value) => record.status === value },
};

// What each value of the argument leads to: the place of a record, in pages of `size`.
const WAYS = {
    none: [],
    offset: [["offset", "skip", "versatz"], "integer", (value) => value],
    "offset from 1": [["startIndex", "ab"], "integer", (value) => value - 1],
    page: [["page", "p", "seite"], "integer", (value, size) => (value - 1) * size],
    "page from 0": [["page", "pageIndex", "blatt"], "integer", (value, size) => value * size],
    "page as a text": [["page", "seite"], "string", (value, size) => (Number(value) - 1) * size],
    cursor: [["cursor", "after", "weiter"], "string", (value) => Number(value.slice(1))],
};

const refusal = (text) => ({ isError: true, content: [{ type: "text", text }] });

export function randomList(seed) {
    const random = randomNumbers(seed);
    const upTo = (most) => Math.floor(random() * (most + 1));
    const pick = (list) => list[upTo(list.length - 1)];
    const has = (chance) => random() < chance;

    const records = [];
    const add = (count) => {
        for (let i = 0; i < count; i++)
            records.push({
                id: (records.at(-1)?.id ?? upTo(2)) + 1,
                name: `n${upTo(999)}`,
                status: pick(["open", "open", "closed"]),
                team: 1 + upTo(2),
                owner: 1 + upTo(40),
                age: upTo(40),
            });
    };
    add(pick([1, 3, 6, 12, 20, 30, 47, 60, 130]));
    const isNewestFirst = has(0.6);

    const way = pick(Object.keys(WAYS));
    const [names, type, placeOf] = WAYS[way];
    const next = names && pick(names);
    const size = pick([5, 10, 20, 30, 50]);
    const length = (names || has(0.4)) && has(0.65) ? pick(["limit", "per_page", "count", "anzahl"]) : null;
    const end = pick(["none", "none", "error", "sentence"]);
    const beside = pick([{}, {}, { ok: true }, { by: "crm" }, { account: 987654 }]);
    const word = pick(["none", "total", "has_more"]);

    const filters = Object.keys(FILTERS).filter(() => has(0.3));
    const hiding = has(0.2) ? pick(Object.keys(HIDING)) : null;
    const properties = Object.fromEntries([
        ...filters.map((name) => [name, { type: FILTERS[name][0], ...(has(0.5) && { default: null }) }]),
        ...(hiding ? [[hiding, HIDING[hiding].schema]] : []),
        ...(length ? [[length, { type: "integer", default: size }]] : []),
        ...(next ? [[next, { type }]] : []),
    ]);

    const listed = (given) => {
        const found = records.filter(
            (record) =>
                filters.every((name) => (given[name] ?? null) === null || FILTERS[name][1](record, given[name])) &&
                (!hiding || HIDING[hiding].holds(record, given[hiding] ?? HIDING[hiding].schema.default)),
        );
        return isNewestFirst ? found.reverse() : found;
    };

    const answer = (given) => {
        for (const [name, value] of Object.entries(given)) {
            const wanted = properties[name]?.type.replace("integer", "number");
            if (wanted && value !== null && typeof value !== wanted) return refusal(`${name}: no ${wanted}`);
        }
        const found = listed(given);
        const count = length ? (given[length] ?? size) : names ? size : found.length;
        const from = (given[next] ?? null) === null ? 0 : placeOf(given[next], count);
        if (!(from >= 0) || count < 0) return refusal("There is no such page.");
        if (from > 0 && from >= found.length && end === "error") return refusal(`There is no page ${given[next]}.`);
        if (from > 0 && from >= found.length && end === "sentence")
            return { content: [{ type: "text", text: "No more items." }] };
        const hasMore = from + count < found.length;
        const page = { ...beside, items: found.slice(from, from + count) };
        if (way === "cursor") page.next_page = hasMore ? `c${from + count}` : null;
        if (word === "total") page.total = found.length;
        if (word === "has_more") page.has_more = hasMore;
        return { structuredContent: page, content: [] };
    };

    return {
        form: `${way}, ${JSON.stringify({ length, size, hiding, end, word, beside, records: records.length })}`,
        properties,
        answer,
        shown: () => listed({}),
        // Whether somebody who knows the tool would say that all its records come in the end.
        isWhole: !hiding && Boolean(names || !length),
        change() {
            for (let i = upTo(3); i > 0 && records.length > 3; i--) records.splice(upTo(records.length - 1), 1);
            pick(records).name = "changed";
            add(pick([0, 2, 20, 60]));
        },
    };
}
