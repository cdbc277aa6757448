// The connectors that an agent made in the open workspace, and the icons of their sites.

import { Answers } from "../answers.js";
import { ask, askWorkspace, listOf } from "../frame.js";
import { announce, isShown, listen } from "../model.js";
import { answerOrWarning } from "./trouble.js";

const POLL_MS = 5000;
const ICON_PAUSE_MS = 60_000;

const answers = new Answers();
const iconAsks = new Map();  // host -> the promise of its icon
const icons = new Map();  // host -> data address

let connectors = [];
let pollTimer;

export const agentConnectors = () => connectors;

const hostsOf = (connector) => [connector.docs_host, connector.host, connector.login_host].filter(Boolean);

// The data address of the connector's icon, when one is known.
export function iconOf(connector) {
    return hostsOf(connector).map((host) => icons.get(host)).find(Boolean);
}

// A site without an icon keeps its letter. It is asked again after a pause, since only the network may have been down.
async function fetchIcon(host) {
    const answer = await ask("favicon", { host }).catch(() => null);
    if (!answer?.icon) setTimeout(() => iconAsks.delete(host), ICON_PAUSE_MS);
    return answer?.icon;
}

function askIcon(host) {
    if (!iconAsks.has(host)) iconAsks.set(host, fetchIcon(host));
    return iconAsks.get(host);
}

async function findIcon(connector) {
    for (const host of hostsOf(connector)) {
        const address = await askIcon(host);
        if (!address) continue;
        icons.set(host, address);
        return announce("connectors");
    }
}

function take(list) {
    connectors = list;
    announce("connectors");
    connectors.filter((connector) => !iconOf(connector)).forEach(findIcon);
}

export async function loadConnectors() {
    // After a failure the page keeps what it shows.
    const asking = answerOrWarning("connectors", askWorkspace("connectors_state"));
    await answers.newest(asking, (answer) => answer && take(listOf(answer.connectors)));
    // Agents and runs may go on while the person looks on. A window that comes back asks anew.
    clearTimeout(pollTimer);
    pollTimer = setTimeout(() => isShown("connectors") && !document.hidden && loadConnectors(), POLL_MS);
}

listen("leave", () => {
    clearTimeout(pollTimer);
    take([]);
});
listen("forget", () => {
    iconAsks.clear();
    icons.clear();
});
