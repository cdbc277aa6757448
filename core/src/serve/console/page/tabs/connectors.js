// The connectors with their accounts, their streams, and what is wrong with them.

import { connectorWords, isRunning, PLACES } from "@tavro/ui/connection.js";
import { el } from "@tavro/ui/dom.js";
import { counted } from "@tavro/ui/text.js";

import { ask } from "../controls.js";
import { badge, emptyCard, foldedCard, inline, muted, part, textOf } from "../elements.js";
import { follow } from "../follow.js";
import { accountPart } from "./connector_account.js";
import { streamItem } from "./connector_streams.js";
import { troubleNotes } from "./connector_troubles.js";

const MOST_OPEN = 3;

const missingSecrets = ({ secrets }) => secrets.filter(({ set, optional }) => !set && !optional).length;

function facts(connector) {
    const { text, tone } = connectorWords(connector);
    if (connector.detached) return badge("Detached");
    const missing = missingSecrets(connector);
    const scheduled = connector.stream_list.filter((stream) => stream.every_minutes);
    const on = scheduled.filter((stream) => stream.enabled).length;
    return [
        missing > 0 ? badge(`${counted(missing, "secret")} missing`, "bad") : badge(text, tone),
        scheduled.length > 0 && badge(`${on} of ${counted(scheduled.length, "schedule")} on`),
    ];
}

function detachedParts(space, { name }) {
    return [
        muted("Nothing fills its tables any more. They are kept as they were, with their history."),
        inline(ask(space, "Ask Claude to attach it again",
            `attach the detached connector "${name}" again (connector_get, connector_define). Then I enter its secrets.`)),
    ];
}

function liveParts(space, connector) {
    const { name, stream_list: streams } = connector;
    return [
        troubleNotes(space, connector),
        inline(ask(space, "Ask Claude to change it",
            `change the connector "${name}" (connector_get). Ask me what should change, then test it and do a dry ` +
            "run before any real run.")),
        accountPart(space, connector),
        part("Streams", streams.map((stream) => streamItem(space, connector, stream)),
            streams.length === 0 && muted("No stream yet.")),
    ];
}

function connectorCard(space, connector, open) {
    const { name, host, auth, version, detached } = connector;
    const head = {
        title: name,
        subtitle: `${textOf(host ?? "no address")} · auth ${auth || "none"} · version ${version}`,
        facts: facts(connector),
        open,
    };
    return foldedCard(head, detached ? detachedParts(space, connector) : liveParts(space, connector));
}

// What needs something comes first, and the first of it is open.
function connectorCards(space, connectors) {
    const place = (connector) => {
        if (connector.detached) return PLACES.length;
        return missingSecrets(connector) > 0 ? 0 : PLACES.indexOf(connectorWords(connector).tone);
    };
    const needsPerson = (connector) => place(connector) < PLACES.indexOf("info");
    return connectors.toSorted((one, other) => place(one) - place(other))
        .map((connector, index) =>
            connectorCard(space, connector, index < MOST_OPEN && (needsPerson(connector) || connectors.length <= MOST_OPEN)));
}

export function askForConnector(space) {
    return ask(space, "Ask Claude to create a connector",
        "connect a new tool. Ask me which tool, find how it lets me in, set up the connection, check it before " +
        "loading anything, and ask me for an access key only when you need one.", "primary");
}

export const connectorsTab = {
    key: "connectors",
    title: "Connectors",
    icon: "plug",
    intro: "Your agent builds and changes connectors; you set their secrets here and enable their schedules.",
    drawnWhenShown: true,
    async draw(space) {
        const answer = await space.api.get("/ui/connectors");
        // One that is still being built has no version, and nothing to set.
        const connectors = answer.connectors.filter(({ version }) => version !== null);
        const isUnderWay = space.memory.has("sign-in") ||
            answer.connectors.some((connector) => connector.stream_list?.some(isRunning));
        follow(space, "/ui/connectors", answer, isUnderWay);
        return [
            inline(askForConnector(space)),
            connectorCards({ ...space, redirectAddress: answer.redirect_uri }, connectors),
            connectors.length === 0 && emptyCard("plug",
                "No connector yet: an agent defines them (connector_define); you set their secrets here and enable " +
                "their schedules."),
        ];
    },
};
