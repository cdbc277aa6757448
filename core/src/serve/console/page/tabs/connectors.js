import { el, fill } from "@tavro/ui/dom.js";
import { Failure } from "@tavro/ui/server.js";
import { counted, localTime } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

import { BY, path } from "../api.js";
import { ask, button, field, fieldRow, input, storedForm } from "../controls.js";
import { absent, badge, emptyCard, foldedCard, inline, item, muted, part, strong, textOf } from "../elements.js";

const MOST_OPEN = 3;

// The account that secrets and a sign-in are for. The choice outlasts a redrawing, so that the sign-in which follows
// "Save secrets" is for the same account.
function connectionChoice(space, connector) {
    const key = `connection of ${connector.name}`;
    const names = connector.connections?.map(({ name }) => name) ?? ["default"];
    const option = (name) => el("option", { value: name, text: name, selected: name === space.memory.get(key) });
    const selector = el("select", {}, names.map(option));
    const newCode = input({ placeholder: "for example sales_eu" });
    const chosen = () => newCode.value.trim() || selector.value;
    const onChoice = (act) => [selector, newCode].forEach((control) => control.addEventListener("input", act));
    onChoice(() => space.memory.set(key, chosen()));
    const fields = [field("Connection (account):", selector), field("Or a new connection code", newCode)];
    return { fields, chosen, onChoice };
}

// The address comes from an agent's specification, and a script address would run beside the administrator's token.
function requireWebAddress(address) {
    if (!/^https?:\/\//i.test(address)) throw new Failure("The sign-in address is not an http or https address");
}

// The button that signs in at the provider. What it was answered stays below it: the address that has to be registered
// there first, and a link, since a browser opens no page by itself when the answer was slow.
function signInPart(space, connector, connection) {
    const key = `sign-in at ${connector.name}`;
    const place = el("div", { class: "titles", role: "status" });
    const ending = el("div");
    const showEnding = () => {
        const until = connector.connections.find(({ name }) => name === connection.chosen())?.signed_in_until;
        fill(ending, until && muted(`Signed in until ${localTime(until)}. Connect the account again before then.`));
    };
    const showAnswer = () => {
        const { redirect_uri: own, authorize_url: href } = space.memory.get(key) ?? {};
        const link = () => el("a", { href, target: "_blank", rel: "noopener noreferrer", text: "open the sign-in page" });
        fill(place,
            own && muted("Redirect address to register at the provider: ", el("code", { text: own })),
            href && muted("If no new tab has opened, ", link(), "."));
    };
    const start = async () => {
        const route = path`/oauth/${connector.name}/start`;
        const answer = await space.api.post(route, { connection: connection.chosen() });
        requireWebAddress(answer.authorize_url);
        space.memory.set(key, answer);
        showAnswer();
        window.open(answer.authorize_url, "_blank", "noopener,noreferrer");
    };
    connection.onChoice(showEnding);
    showEnding();
    showAnswer();
    return [inline(button("Connect the account (OAuth)", start)), ending, place];
}

function secretField(secret) {
    const label = textOf(secret.label ?? secret.name);
    const control = input({ "type": "password", "autocomplete": "new-password", "aria-label": label });
    const state = el("span");
    const title = el("span", { class: "inline" }, label, " ", state);
    const help = secret.help && el("span", { class: "muted", text: textOf(secret.help) });
    const showState = (isSet) => {
        control.placeholder = isSet ? "set — type to replace" : "not set";
        fill(state, isSet ? badge("set", "ok") : secret.optional ? badge("optional") : badge("missing", "bad"));
    };
    return { name: secret.name, control, showState, element: el("label", { class: "field" }, title, help, control) };
}

function secretsPart(space, connector, connection) {
    const fields = connector.secrets.map(secretField);
    const stored = new Map(connector.connections.map(({ name, secrets_set: names }) => [name, new Set(names)]));
    const showStates = () => {
        const names = stored.get(connection.chosen());
        fields.forEach(({ name, showState }) => showState(names?.has(name)));
    };
    const save = async () => {
        const typed = fields.filter(({ control }) => control.value);
        if (typed.length === 0) return toast("Nothing to save");
        const values = Object.fromEntries(typed.map(({ name, control }) => [name, control.value]));
        const account = connection.chosen();
        await space.api.put(path`/connectors/${connector.name}/secrets`, { values, connection: account });
        toast("Secrets saved (never shown again)");
        // What was typed meanwhile is not saved, so it stays.
        for (const { name, control } of typed) if (control.value === values[name]) control.value = "";
        stored.set(account, new Set([...stored.get(account) ?? [], ...Object.keys(values)]));
        showStates();
        return space.reload;
    };
    connection.onChoice(showStates);
    showStates();
    return part("Secrets (for the connection chosen above)",
        storedForm(fields.map(({ element }) => element), "Save secrets", save));
}

function scheduleText(stream, schedule) {
    const state = schedule?.enabled ? "ENABLED" : "paused";
    const reason = schedule?.paused_reason ? ` (${schedule.paused_reason})` : "";
    const last = schedule?.last_status ? ` · last: ${schedule.last_status}` : "";
    return `every ${textOf(stream.every_minutes)} min · ${state}${reason}${last}`;
}

function streamItem(space, connector, stream) {
    const name = el("p", {}, strong(textOf(stream.name)), " → ", textOf(stream.table));
    if (!stream.every_minutes) return item(name, absent("no schedule declared"));
    const schedule = space.overview.schedules?.find(
        (entry) => entry.connector === connector.name && entry.stream === stream.name);
    const toggle = async () => {
        // With the version, the server enables only the connector that is shown here.
        const decision = { enabled: !schedule?.enabled, by: BY, version: connector.version };
        await space.api.put(path`/schedules/${connector.name}/${stream.name}`, decision);
        await space.reload();
    };
    return item([name, muted(scheduleText(stream, schedule))],
        schedule?.enabled ? button("Pause", toggle) : button("Enable schedule", toggle));
}

const missingSecrets = ({ secrets }) => secrets.filter(({ set, optional }) => !set && !optional).length;

function facts(space, connector) {
    const { name, streams } = connector;
    const missing = missingSecrets(connector);
    const scheduled = streams.filter((stream) => stream.every_minutes).length;
    const on = space.overview.schedules?.filter((entry) => entry.connector === name && entry.enabled).length ?? 0;
    return [
        missing > 0 && badge(`${counted(missing, "secret")} missing`, "bad"),
        scheduled > 0 && badge(`${on} of ${counted(scheduled, "schedule")} on`, on > 0 && "ok"),
    ];
}

function connectorCard(space, connector, open) {
    const { name, host, auth, version, secrets, streams } = connector;
    const connection = connectionChoice(space, connector);
    const head = {
        title: name,
        subtitle: `${textOf(host ?? "no address")} · auth ${textOf(auth ?? "none")} · version ${version}`,
        facts: facts(space, connector),
        open,
    };
    return foldedCard(head,
        inline(ask(space, "Ask Claude to change it",
            `change the connector "${name}" (connector_get). Ask me what should change, then test it and do a dry ` +
            "run before any real run.")),
        el("div", { "class": "stack", "data-fields": "account" },
            part(null, fieldRow(connection.fields), auth === "oauth2" && signInPart(space, connector, connection)),
            secrets.length > 0 && secretsPart(space, connector, connection)),
        part("Streams", streams.map((stream) => streamItem(space, connector, stream)),
            streams.length === 0 && muted("No stream yet.")));
}

// What needs something comes first, and the first of it is open.
function connectorCards(space) {
    const { connectors } = space.overview;
    const needy = connectors.filter(missingSecrets);
    const others = connectors.filter((connector) => !missingSecrets(connector));
    const areFew = connectors.length <= MOST_OPEN;
    return [
        needy.map((connector, index) => connectorCard(space, connector, index < MOST_OPEN)),
        others.map((connector) => connectorCard(space, connector, areFew)),
    ];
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
    intro: "Read-only. Your agent builds and changes connectors; you set their secrets here and enable their " +
        "schedules.",
    draw: (space) => [
        inline(askForConnector(space)),
        connectorCards(space),
        space.overview.connectors.length === 0 && emptyCard("plug",
            "No connector yet: an agent defines them (connector_define); you set their secrets here and enable " +
            "their schedules."),
    ],
};
