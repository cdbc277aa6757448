// What pages say of connections and of the streams that use them. Pure.

import { counted } from "./text.js";

// By the state that the server gives. Only an answer of the service makes a connection green.
const STATES = new Map(Object.entries({
    works: { text: "Connected", tone: "ok" },
    untried: { text: "Not tried yet", tone: "info" },
    refused: { text: "Needs a new sign-in", tone: "bad" },
    failed: { text: "The last check failed", tone: "warn" },
    outdated: { text: "The connector changed how it signs in. Type this connection again", tone: "warn" },
    missing: { text: "Waiting for connection", tone: "warn" },
}));

// In this order, the first one that a connection has is that of its connector.
const ORDER = ["refused", "outdated", "works", "failed", "untried", "missing"];

// By the tone of its state, what needs a person comes first.
export const PLACES = ["bad", "warn", "info", "ok"];

export const connectionWords = ({ state }) => STATES.get(state) ?? STATES.get("missing");

const isRefused = ({ state }) => state === "refused" || state === "outdated";

const runsOf = (stream) => stream.runs ?? [];

// A run tells of it where nothing else does: a session that has ended, or a key that was never entered.
const stopsRuns = ({ stream_list: streams }, { connection }) => (streams ?? []).some((stream) =>
    runsOf(stream).some((run) => run.cause === "sign_in" && run.connection === connection));

// The connections that work again only once a person has given them something new.
export const refusedConnections = (connector) =>
    (connector.connections ?? []).filter((row) => isRefused(row) || stopsRuns(connector, row));

// What became of a connection whose secrets were just saved, by the answer of its check: [text, whether it is bad].
export function savedWords(label, check) {
    if (!check?.checked) return [`${label} is saved. The next run tries it.`, false];
    if (check.ok) return [`${label} is connected and verified.`, false];
    // A service that is away may take it later.
    const outcome = check.refused ? "the service did not accept it" : "the check failed";
    return [`${label} is saved, but ${outcome}: ${check.detail ?? ""}.`, true];
}

const LONGEST_REASON = 500;

// What an agent is asked about a run that failed, after the words that name the workspace. Empty where the connector is
// not to blame.
export function mendRequest({ name }, stream, { why, cause }) {
    if (cause) return "";
    return `the stream "${stream.name}" of the connector "${name}" fails: ${why.slice(0, LONGEST_REASON)}\n` +
        "Find out why (connector_run_list, connector_get), mend it, then test it and do a dry run before any real run.";
}

// The streams whose last run did not bring everything, on one connection or on any. One that somebody stopped has not
// failed.
export function failingStreams({ stream_list: streams }, connection) {
    const isAsked = (run) => connection === undefined || run.connection === connection;
    const fails = (run) => run.why && run.cause !== "interrupted" && isAsked(run);
    return (streams ?? []).filter((stream) => runsOf(stream).some(fails));
}

// A run is under way, or is about to begin.
export function isRunning(stream) {
    const { enabled, next_run: next } = stream;
    const isDue = enabled && next && new Date(`${next.replace(" ", "T")}Z`) <= new Date();
    return isDue || runsOf(stream).some((run) => run.running);
}

// A connector without any sign-in is known by its runs alone.
function signInState({ needs, connections, stream_list: streams }) {
    if (needs !== "none") return ORDER.find((state) => connections?.some((row) => row.state === state)) ?? "missing";
    return (streams ?? []).some((stream) => runsOf(stream).some((run) => run.status === "ok")) ? "works" : "untried";
}

export function connectorWords(connector) {
    if (connector.detached) return { text: "Detached: its tables are kept as they were", tone: "info" };
    const state = signInState(connector);
    const failing = failingStreams(connector).length;
    if (failing === 0 || state === "refused" || state === "outdated") return STATES.get(state);
    return { text: `${counted(failing, "stream")} ${failing === 1 ? "fails" : "fail"}`, tone: "bad" };
}
