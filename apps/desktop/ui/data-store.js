// The pieces of the Data page and their cache. The page draws at once what was kept, and asks the engine again for
// a piece that is older than its life. Nothing here draws or sends.

export const PARTS = ["connectors", "tables", "status", "columns", "extras"];

// In milliseconds. Row counts live longest because they cost most.
export const LIFE = { connectors: 30000, tables: 30000, status: 30000, columns: 120000, extras: 60000, rows: 300000 };

const PREFIX = "tavro.data.v1:";

export function keyOf(slug, part, table) {
    return `${PREFIX}${slug || "default"}:${part}${table ? `:${table}` : ""}`;
}

// A storage may be full or forbidden, or hold garbage. The page then asks the engine instead.
function unlessItFails(work, fallback) {
    try {
        return work();
    } catch {
        return fallback;
    }
}

export function makeCache(storage, now = () => Date.now()) {
    function read(key) {
        const entry = JSON.parse(storage.getItem(key));
        return typeof entry?.at === "number" && "value" in entry ? entry : null;
    }

    function clear() {
        const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index));
        const ours = keys.filter((key) => key?.startsWith(PREFIX));
        for (const key of ours) storage.removeItem(key);
        return ours.length;
    }

    return {
        read: (key) => unlessItFails(() => read(key), null),
        write: (key, value) => unlessItFails(() => storage.setItem(key, JSON.stringify({ at: now(), value }))),
        age: (entry) => (entry ? now() - entry.at : Infinity),
        clear: () => unlessItFails(clear, 0),
    };
}

function sharedLoad(inflight, key, load) {
    if (!inflight.has(key)) {
        const pending = Promise.resolve().then(load);
        inflight.set(key, pending.finally(() => inflight.delete(key)));
    }
    return inflight.get(key);
}

// Stale while revalidate: gives `onData` what was kept, then the engine's answer when that was old and differs.
// Fails only when the engine fails and nothing was kept.
export async function swr({ cache, key, life, load, onData, inflight }) {
    const entry = cache.read(key);
    if (entry) {
        const age = cache.age(entry);
        onData(entry.value, { cached: true, age });
        // An entry from the future was written before the clock was set back, so its age says nothing.
        if (age >= 0 && age < life) return { source: "cache", cached: true };
    }
    let fresh;
    try {
        fresh = await sharedLoad(inflight, key, load);
    } catch (error) {
        if (!entry) throw error;
        return { source: "cache", cached: true, error };
    }
    cache.write(key, fresh);
    if (!entry || JSON.stringify(entry.value) !== JSON.stringify(fresh)) onData(fresh, { cached: false, age: 0 });
    return { source: "network", cached: Boolean(entry) };
}

// The members of what should be a list, without the null ones. An answer may lack the list, or hold something else.
export function listOf(value) {
    return Array.isArray(value) ? value.filter((member) => member !== null && member !== undefined) : [];
}

// A table may be called "constructor", which every object inherits.
function ownMember(record, name) {
    return record && Object.hasOwn(record, name) ? record[name] : undefined;
}

function withColumnsAndRows(table, pieces) {
    const columns = listOf(ownMember(pieces.columns?.columns, table.name));
    const whole = { ...table, columns, columns_loaded: Boolean(pieces.columns) };
    const count = ownMember(pieces.rows, table.name);
    return count ? { ...whole, rows: count.rows, rows_capped: Boolean(count.rows_capped) } : whole;
}

// Puts the pieces that have arrived together. `pieces.rows` maps a table's name to its count.
export function assemble(pieces = {}) {
    return {
        inventory: {
            connectors: listOf(pieces.connectors?.connectors),
            tables: listOf(pieces.tables?.tables).map((table) => withColumnsAndRows(table, pieces)),
            questions: listOf(pieces.extras?.questions),
            checks: listOf(pieces.extras?.checks),
        },
        // By the kind of object, how many more there are than the engine lists.
        unlisted: { ...pieces.connectors?.unlisted, ...pieces.tables?.unlisted, ...pieces.extras?.unlisted },
        health: pieces.status?.health ?? null,
        loaded: Object.fromEntries(PARTS.map((part) => [part, Boolean(pieces[part])])),
    };
}
