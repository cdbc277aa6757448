// Why a connector's tables are old: what is wrong, since when, and the button that mends it.

import { connectionWords, failingStreams, mendRequest, refusedConnections } from "@tavro/ui/connection.js";
import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";
import { localTime } from "@tavro/ui/text.js";

import { ask, button } from "../controls.js";
import { inline, muted, strong } from "../elements.js";
import { cardOf, signIn } from "./connector_account.js";
import { switchSchedule } from "./connector_streams.js";

function troubleNote(title, lines, ...actions) {
    return el("div", { class: "note bad" },
        icon("alert"),
        el("div", { class: "stack" }, el("div", { class: "titles" }, el("p", {}, strong(title)), lines), inline(actions)));
}

const earliest = (times) => times.filter(Boolean).sort()[0];

function sinceLine(runs) {
    const since = earliest(runs.map((run) => run.since));
    const latest = (times) => times.filter(Boolean).sort().at(-1);
    const good = latest(runs.map((run) => run.last_ok));
    return since && muted(`Since ${localTime(since)}, last tried on ${localTime(latest(runs.map((run) => run.at)))}. `,
        good ? `The last good run was on ${localTime(good)}.` : "No run has brought everything yet.");
}

// Leads to the field that takes what the service gave.
function toSecrets(connector, { connection }) {
    const card = cardOf(connector);
    const selector = card.querySelector("select");
    selector.value = connection;
    selector.dispatchEvent(new Event("input"));
    card.querySelector("input[type=password]").focus();
}

function refusedNote(space, connector, row) {
    const streams = failingStreams(connector, row.connection);
    const runs = streams.flatMap((stream) => stream.runs.filter((run) => run.connection === row.connection));
    const account = connector.connections.length > 1 ? `${row.label}: ` : "";
    const refusal = row.check?.ok === false && row.check.detail;
    const why = refusal || runs.find((run) => run.cause === "sign_in")?.why || connectionWords(row).text;
    const mend = connector.login_host && connector.auth === "oauth2"
        ? button("Sign in again", () => signIn(space, connector, row.connection), { look: "primary" })
        : connector.secrets.length > 0 && button(row.state === "missing" ? "Enter the key" : "Enter a new key",
            () => toSecrets(connector, row), { look: "primary" });
    return troubleNote(`${account}${why}`,
        [sinceLine(runs), streams.length > 0 && muted(`Waiting for it: ${streams.map(({ name }) => name).join(", ")}.`)],
        mend);
}

function failedNote(space, connector, stream, run) {
    const { name, every_minutes: minutes, enabled, tried, next_run: next } = stream;
    const runNow = minutes && tried && button("Run now", () => switchSchedule(space, connector, stream, true));
    const request = mendRequest(connector, stream, run);
    const isAway = run.cause === "unanswered";
    const title = isAway ? `${name}: the service could not answer` : `${name}: ${run.why}`;
    return troubleNote(title,
        [isAway && muted(run.why), sinceLine([run]), enabled && muted(`It runs again at ${localTime(next)}.`)],
        request && ask(space, "Ask Claude to mend it", request), runNow);
}

export function troubleNotes(space, connector) {
    const refused = refusedConnections(connector);
    const isRefused = (run) => refused.some(({ connection }) => connection === run.connection);
    return [
        refused.map((row) => refusedNote(space, connector, row)),
        connector.stream_list.map((stream) => stream.runs
            .filter((run) => run.why && !run.running && !isRefused(run))
            .map((run) => failedNote(space, connector, stream, run))),
    ];
}
