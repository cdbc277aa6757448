// What the Data page says of each kind of object. Nothing here draws or sends.

import { labelOf, signInText } from "./connections.js";
import { listOf } from "./data-store.js";
import { counted, dotted, localTime, pretty } from "./text.js";

// The colour of a kind is the token --kind-<name>.
export const KINDS = new Map([
    ["connector", { label: "Connector", glyph: "plug" }],
    ["table", { label: "Table", glyph: "table" }],
    ["view", { label: "View", glyph: "eye" }],
    ["question", { label: "Question", glyph: "layers" }],
    ["check", { label: "Check", glyph: "shield-check" }],
]);

const isKnown = (value) => value !== null && value !== undefined;
const joined = (list) => listOf(list).join(", ");

const number = (value) => (isKnown(value) ? Number(value).toLocaleString("en-US") : "—");

const bareHost = (connector) => String(connector.host ?? "").replace(/^https?:\/\//, "");
const columnCount = (table) => listOf(table.columns).length || table.column_count || 0;
const rowCount = (table) => `${number(table.rows)}${table.rows_capped ? "+" : ""}`;
const rowsText = (table) => (table.rows === 1 ? "1 row" : `${rowCount(table)} rows`);
// Any other status may begin with the name of a connection, such as "okta: failed".
const isGoodStatus = (status) => status === "ok";

function checkResult(check, notRun, passing) {
    if (!isKnown(check.ok)) return notRun;
    return check.ok ? passing : `${number(check.violations)} to look at`;
}

const LINES = {
    connector(connector) {
        if (connector.detached) return "Detached: its tables are kept as they were";
        return bareHost(connector) || counted(listOf(connector.streams).length, "stream");
    },
    table: (table) => (isKnown(table.rows) ? rowsText(table) : counted(columnCount(table), "column")),
    view(view) {
        const sources = listOf(view.up).map((source) => pretty(source.name));
        return sources.length ? `from ${sources.join(", ")}` : counted(columnCount(view), "column");
    },
    question: ({ measures, dimensions }) =>
        `${counted(listOf(measures).length, "measure")} · ${counted(listOf(dimensions).length, "dimension")}`,
    check: (check) => checkResult(check, "Not run yet", "Passing"),
};

// The one line of facts on an object's card.
export const factsLine = (kind, object) => LINES[kind](object);

// "idle", "ok", "warn" or "bad"; null for a kind that has no state.
export function toneOf(kind, object) {
    if (kind === "connector") {
        if (object.detached) return null;
        const statuses = listOf(object.streams).map((stream) => stream.last_status).filter(Boolean);
        if (!statuses.length) return "idle";
        return statuses.every(isGoodStatus) ? "ok" : "bad";
    }
    if (kind !== "check") return null;
    if (!isKnown(object.ok)) return "idle";
    if (object.ok) return "ok";
    return object.severity === "error" ? "bad" : "warn";
}

export function streamTone(stream) {
    if (!stream.last_status) return "idle";
    return isGoodStatus(stream.last_status) ? "ok" : "bad";
}

export const streamTarget = (stream) => `→ ${pretty(stream.table) || "—"}`;

export function streamTooltip({ last_run: run, last_status: status }) {
    return run ? `Last run ${localTime(run)}${status ? ` (${status})` : ""}` : null;
}

const lastRun = ({ last_run: run, last_status: status }) =>
    status && [status, localTime(run)].filter(Boolean).join(", ");

export function streamLine(stream) {
    return dotted(
        stream.scheduled ? `every ${stream.every_minutes} min` : "on demand",
        joined(listOf(stream.connections).map(labelOf)),
        lastRun(stream) && `last: ${lastRun(stream)}`,
    );
}

// Makes [label, value] pairs, without those that have no value.
function pairs(values) {
    return Object.entries(values).filter(([, value]) => value).map(([label, value]) => [label, String(value)]);
}

function tableStats(table, rows) {
    return pairs({ "Rows": rows, "Columns": columnCount(table), "Filled by": pretty(table.source?.connector) });
}

const DETAILS = {
    connector: (connector) => ({
        stats: pairs({
            "Streams": String(listOf(connector.streams).length),
            "Webhooks": listOf(connector.webhooks).length,
        }),
        facts: pairs({
            "Address": bareHost(connector),
            "Sign-in": connector.auth && (connector.auth === "none" ? "Open" : signInText(connector.auth)),
            "Version": connector.version && `v${connector.version}`,
        }),
    }),
    table: (table) => ({ stats: tableStats(table, table.rows === undefined ? "…" : rowCount(table)), facts: [] }),
    view: (view) => ({ stats: tableStats(view, null), facts: [] }),
    question: ({ unit, measures, dimensions }) =>
        ({ stats: [], facts: pairs({ Unit: unit, Measures: joined(measures), Dimensions: joined(dimensions) }) }),
    check: (check) => ({
        stats: [],
        facts: pairs({
            "On table": pretty(check.table),
            "Severity": check.severity,
            "Last result": checkResult(check, "not run yet", "passing"),
            "Last run": localTime(check.at),
        }),
    }),
};

// The figures (`stats`) and the other `facts` in an object's sheet, as [label, value] pairs.
export const detailsOf = (kind, object) => DETAILS[kind](object);

function runsText({ scheduled, every_minutes: minutes }) {
    if (scheduled) return `by itself, every ${minutes} min`;
    return minutes ? `on demand (every ${minutes} min when switched on)` : "on demand";
}

function connectionFacts(stream) {
    const named = ({ label, connection }) => (label && label !== connection ? `${label} (${connection})` : connection);
    const names = joined(listOf(stream.connections).map(named));
    if (!names) return {};
    const perRecord = "one row per record (the connection that read it last)";
    return {
        Connections: `${names}${stream.connections_restricted ? "" : " (all)"}`,
        Key: stream.connection_in_key ? "one row per record and connection" : perRecord,
    };
}

// The connector's stream that fills the table; undefined when it is not among its own.
export const fillingStream = (table, connector) =>
    listOf(connector?.streams).find(({ name }) => name === table.source?.stream);

// How the stream fills its table, as [label, value] pairs.
export function synchronisationOf(stream, connectorName) {
    return pairs({
        "Flow": `${pretty(stream.name)} of ${pretty(connectorName)}`,
        "Runs": runsText(stream),
        "Last run": lastRun(stream) || "never",
        ...connectionFacts(stream),
    });
}

// It ends in a blank, so that the person types on what to change.
export function changeRequest(kind, name) {
    return `Using Tavro, change the ${KINDS.get(kind).label.toLowerCase()} "${name}" in my workspace: `;
}
