import assert from "node:assert/strict";
import { test } from "node:test";

import { assemble, keyOf, makeCache, swr } from "../../apps/desktop/ui/data-store.js";

function storageOf(texts) {
    return {
        getItem: (key) => texts[key] ?? null,
        setItem: (key, text) => (texts[key] = text),
        removeItem: (key) => delete texts[key],
        key: (index) => Object.keys(texts)[index],
        get length() {
            return Object.keys(texts).length;
        },
    };
}

const NOW = 1_000_000;
const busy = () => Promise.reject("busy");

test("what is kept is drawn at once, and the engine asked only when it is old", async () => {
    const cases = [
        { age: null, answer: "new", drawn: ["new"], result: { source: "network", cached: false }, kept: "new" },
        { age: 999, answer: "new", drawn: ["old"], result: { source: "cache", cached: true }, kept: "old" },
        { age: 1000, answer: "new", drawn: ["old", "new"], result: { source: "network", cached: true }, kept: "new" },
        { age: 1000, answer: "old", drawn: ["old"], result: { source: "network", cached: true }, kept: "old" },
        { age: -5, answer: "new", drawn: ["old", "new"], result: { source: "network", cached: true }, kept: "new" },
        { age: 1000, drawn: ["old"], result: { source: "cache", cached: true, error: "busy" }, kept: "old" },
        { age: null, drawn: [], result: "busy", kept: undefined },
    ];
    for (const { age, answer, ...expected } of cases) {
        const texts = age === null ? {} : { k: JSON.stringify({ at: NOW - age, value: "old" }) };
        const cache = makeCache(storageOf(texts), () => NOW);
        const drawn = [];
        const options = { cache, key: "k", life: 1000, onData: (value) => drawn.push(value), inflight: new Map() };
        const result = await swr({ ...options, load: answer ? async () => answer : busy }).catch((error) => error);
        assert.deepEqual({ drawn, result, kept: cache.read("k")?.value }, expected);
    }
});

test("asks at the same time share one load, which is then forgotten even when it failed", async () => {
    for (const outcome of [async () => 1, busy]) {
        let loads = 0;
        const load = () => ++loads && outcome();
        const options = { cache: makeCache(storageOf({})), key: "k", life: 0, load, onData() {}, inflight: new Map() };
        await Promise.allSettled([swr(options), swr(options)]);
        assert.deepEqual([loads, options.inflight.size], [1, 0]);
    }
});

test("clearing removes the pieces of every workspace and nothing else", () => {
    const texts = { "tavro.tools_step": "done" };
    const cache = makeCache(storageOf(texts));
    cache.write(keyOf("a", "tables"), 1);
    cache.write(keyOf(null, "rows", "deals"), 2);
    assert.deepEqual(Object.keys(texts).slice(1), ["tavro.data.v1:a:tables", "tavro.data.v1:default:rows:deals"]);
    assert.equal(cache.clear(), 2);
    assert.deepEqual(texts, { "tavro.tools_step": "done" });
});

test("garbage and a storage that refuses count as nothing kept", () => {
    for (const k of ["{", "null", "7", '{"at":1}', '{"at":"1","value":1}']) {
        assert.equal(makeCache(storageOf({ k })).read("k"), null);
    }
    const refusing = makeCache(new Proxy({}, { get: () => assert.fail("forbidden") }));
    refusing.write("k", 1);
    assert.deepEqual([refusing.read("k"), refusing.clear()], [null, 0]);
});

test("a table gets its own columns and rows, also when objects inherit its name", () => {
    const tables = { tables: [{ name: "deals" }, null, { name: "constructor" }] };
    const columns = { columns: { deals: [{ name: "id" }] } };
    const { inventory, loaded, health } = assemble({ tables, columns, rows: { deals: { rows: 5 } } });
    assert.deepEqual(inventory.tables, [
        { name: "deals", columns: [{ name: "id" }], columns_loaded: true, rows: 5, rows_capped: false },
        { name: "constructor", columns: [], columns_loaded: true },
    ]);
    assert.deepEqual(loaded, { connectors: false, tables: true, status: false, columns: true, extras: false });
    assert.equal(health, null);
});
