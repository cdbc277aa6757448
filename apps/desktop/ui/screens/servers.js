// The company servers that the open workspace is connected to.

import { Answers } from "../answers.js";
import { askWorkspace, listOf, track } from "../frame.js";
import { connectionRow, FEATURED } from "../mcp-state.js";
import { announce, isOnline, listen } from "../model.js";
import { localTime } from "../text.js";
import { loadConnectors } from "./agent-connectors.js";
import { answerOrWarning } from "./trouble.js";

const answers = new Answers();
const statesTracked = new Set();

let byAddress = new Map();
let areKnown = false;

// The person has yet to say of these tools whether they only read.
export let toolQuestions = [];

// Whether the connections were told, so that a server without one is really not connected.
export const areServersKnown = () => areKnown;

// Gives a Map from each server's address to its `connectionRow`.
export const serverRows = () => byAddress;

const isFeatured = (url) => FEATURED.some((server) => server.url === url);

// The suggested servers, and those that the person has added.
export function knownServers() {
    const added = [...byAddress].filter(([url]) => !isFeatured(url));
    return [
        ...FEATURED,
        ...added.map(([url, { name }]) => ({ url, name, title: name, description: "A server you added." })),
    ];
}

// The server that a connector reads, if its sign-in is made in this window.
export const serverOf = (connector) =>
    knownServers().find(({ url }) => byAddress.get(url)?.connector === connector);

export const isInUse = (row) => row !== undefined && row.state !== "disconnected";

export const isAnyServerInUse = () => [...byAddress.values()].some(isInUse);

function trackOnce(connection) {
    const { state } = connectionRow(connection);
    const pair = JSON.stringify([connection.id, state]);
    if (!statesTracked.has(pair)) track("mcp_state_shown", state);
    statesTracked.add(pair);
}

function inLocalTime({ last_read_at: read, last_ok_at: success, ...connection }) {
    return { ...connection, last_read_at: localTime(read), last_ok_at: localTime(success) };
}

// After a failure, what was known stays. Online no company server can be connected.
export function loadServers() {
    const asking = isOnline() ? Promise.resolve({}) : answerOrWarning("servers", askWorkspace("mcp_connections"));
    return answers.newest(asking, (answer) => {
        if (!answer) return announce("servers");
        areKnown = true;
        toolQuestions = listOf(answer?.questions).filter(({ reads }) => reads === null);
        const connections = listOf(answer?.connections).map(inLocalTime);
        connections.forEach(trackOnce);
        const rowOf = (connection) => ({ ...connectionRow(connection), connector: connection.id });
        byAddress = new Map(connections.map((connection) => [connection.url, rowOf(connection)]));
        announce("servers");
    });
}

// After something was done to a server or to a connector. Both tell of one connection, if the connector reads a server.
export const reloadServers = () => Promise.all([loadServers(), loadConnectors()]);

listen("leave", () => {
    byAddress = new Map();
    areKnown = false;
    toolQuestions = [];
});
