// Loads the pieces of the Data page for the open workspace, through the cache.

import { Answers } from "../answers.js";
import { assemble, keyOf, LIFE, PARTS, swr } from "../data-store.js";
import { askWorkspace, track } from "../frame.js";
import { announce, listen, openWorkspace } from "../model.js";
import { dataCache } from "../storage.js";
import { answerOrWarning } from "./trouble.js";

const REDRAW_MS = 16;

const answers = new Answers();

let held = nothingHeld();
let redrawTimer = null;

function nothingHeld() {
    // The counts are by table name, and a table may be called "__proto__".
    return { pieces: { rows: Object.create(null) }, inflight: new Map() };
}

export const dataNow = () => assemble(held.pieces);

// A timer, unlike an animation frame, also runs in a hidden window.
function redrawSoon() {
    redrawTimer ??= setTimeout(() => {
        redrawTimer = null;
        announce("data");
    }, REDRAW_MS);
}

function askPiece({ part, table, life, onData }) {
    const load = () => askWorkspace("data_part", table ? { part, table } : { part });
    const key = keyOf(openWorkspace().slug, part, table);
    return swr({ cache: dataCache, key, life, load, onData, inflight: held.inflight });
}

// An empty list is what changes next, as soon as an agent builds something. So it is asked for again each time.
const lifeOf = (part) => (held.pieces[part]?.[part]?.length === 0 ? 0 : LIFE[part]);

async function loadPart(part, forced) {
    function onData(value) {
        held.pieces[part] = value ?? {};
        redrawSoon();
    }
    const { error } = await answers.hold(askPiece({ part, life: forced ? 0 : lifeOf(part), onData }));
    // What was kept is shown, but it is old.
    if (error) throw error;
}

// Each piece is of use without the others. Fails with the first failure once all were asked for.
async function loadParts(forced) {
    const failures = [];
    for (const part of PARTS) await loadPart(part, forced).catch((error) => failures.push(error));
    if (failures.length > 0) throw failures[0];
}

// Draws what is kept, then asks for what is too old; `forced` asks for everything.
export async function loadData({ forced = false } = {}) {
    answers.drop();
    for (const part of PARTS) held.pieces[part] ??= dataCache.read(keyOf(openWorkspace().slug, part))?.value;
    announce("data");
    // This machine has nothing of such a workspace.
    if (openWorkspace().elsewhere) return;
    await answerOrWarning("data", loadParts(forced));
    announce("data");
}

// Counting is costly, so it is done only for the table whose card is opened.
export async function loadRows(table) {
    function onData(count) {
        held.pieces.rows[table] = { rows: count?.rows ?? null, rows_capped: count?.rows_capped };
        announce("data");
    }
    try {
        const { source, error } = await askPiece({ part: "rows", table, life: LIFE.rows, onData });
        track("data_rows_opened", source === "cache" && !error ? "cached" : "fresh");
    } catch {
        track("data_rows_opened", "error");
    }
}

listen("leave", () => {
    answers.drop();
    held = nothingHeld();
    announce("data");
});
