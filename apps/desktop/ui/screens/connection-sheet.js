// The side sheet in which a person gives an agent-made connector its connections.

import { connectionWords, mendRequest, refusedConnections, savedWords } from "../connection.js";
import { labelOf, madeConnections, signInText } from "../connections.js";
import {
    askClaude, askWorkspace, busy, byId, dotted, el, errorText, listOf, onClick, onEnter, pretty, scheduleWords,
    setShown, setText, toast, toastError, track,
} from "../frame.js";
import { listen } from "../model.js";
import { localTime } from "../text.js";
import { button, confirmBySecondClick, whileBusy } from "../widgets/buttons.js";
import { logoTile, mutedLine, stateLine } from "../widgets/cards.js";
import { draw, drawOne } from "../widgets/draw.js";
import { Sheet } from "../widgets/sheet.js";
import { agentConnectors, iconOf } from "./agent-connectors.js";
import { emptyForm, firstField, holdForm, sayInForm, showForm, typedConnection } from "./connection-form.js";
import { signInAgain } from "./server-cards.js";
import { reloadServers, serverOf } from "./servers.js";

const CONFIRM_MS = 4000;
const NEEDS = ["secrets", "session", "oauth", "none"];

const sheet = new Sheet(byId("cx-conn"), { onClose: empty });

let connector = null;
let turns = 0;  // how often the sheet has turned to another view or closed

const rowsOf = () => madeConnections(connector);
const findConnector = (name) => agentConnectors().find((candidate) => candidate.name === name);

function empty() {
    turns += 1;
    connector = null;
    emptyForm();
    for (const id of ["cxc-logo", "cxc-title", "cxc-host", "cxc-rows", "cxc-sync"]) byId(id).replaceChildren();
}

function turnTo(view) {
    turns += 1;
    setShown(byId("cxc-listview"), view === "list");
    setShown(byId("cxc-formview"), view === "form");
    setShown(byId("b-cxc-back"), view === "form" && rowsOf().length > 0);
}

// Beside a form that asks for secrets nothing else stands.
function drawUses() {
    const isTyping = connector.needs === "secrets" && byId("cxc-listview").hidden;
    const uses = isTyping ? [] : listOf(connector.stream_list).filter((stream) => stream.table).map(describeUse);
    drawOne(byId("cxc-sync"), uses.length > 0 && { uses }, usedBy);
}

// A company server is signed in to from this window alone. Its sign-in goes on in the banner below the sheet.
function signInOf({ name, needs }) {
    const server = needs === "oauth" && serverOf(name);
    return server && (() => {
        sheet.close();
        signInAgain(server);
    });
}

function openForm(row) {
    turnTo("form");
    showForm(connector, row, signInOf(connector));
    drawUses();
    if (connector.needs !== "secrets") return sheet.open();
    if (!row) track("connection_add_started");
    sheet.open(firstField());
}

function openList() {
    const wasList = sheet.isOpen && !byId("cxc-listview").hidden;
    if (!wasList) turnTo("list");
    emptyForm();
    setShown(byId("b-cxc-save"), false);
    draw(byId("cxc-rows"), rowsOf().map(describeRow), connectionCard);
    drawUses();
    if (!wasList) sheet.open();
}

function showConnector(found) {
    if (!found) return sheet.close();
    connector = found;
    const title = pretty(found.name);
    drawOne(byId("cxc-logo"), { title, picture: iconOf(found) }, ({ picture }) => logoTile(title, picture, "logo"));
    setText(byId("cxc-title"), title);
    setText(byId("cxc-host"), found.host || found.login_host);
    if (rowsOf().length) openList();
    else openForm(null);
}

export function openConnectionSheet(name) {
    const found = findConnector(name);
    sheet.close();
    track("connector_sheet_opened", NEEDS.includes(found?.needs) ? found.needs : "none");
    showConnector(found);
}

// Sends an action on a connection and tells its outcome with `tell(answer)`, wherever the person is by then. Only a
// sheet that has not turned meanwhile is refreshed, or shows a failure by `showFailure`.
async function change(body, action, tell, showFailure = toastError) {
    const { name } = connector;
    const turnsBefore = turns;
    try {
        tell((await askWorkspace("connection_action", { body: { ...body, connector: name } })) ?? {});
    } catch (error) {
        track(action, "error");
        return turns === turnsBefore ? showFailure(error) : toastError(error);
    }
    await reloadServers();
    if (turns === turnsBefore) showConnector(findConnector(name));
}

function tellSaved(label, { check, changes_to_decide: changes }) {
    if (check?.checked) track("connection_check", check.ok ? "ok" : "refused");
    const [text, isBad] = savedWords(label, check);
    const waiting = "Changes from before wait for your decision in the console, under Write-back.";
    toast(changes ? `${text} ${waiting}` : text, isBad);
}

async function save() {
    const { refusal, ...typed } = typedConnection();
    if (refusal) return sayInForm(refusal, true);
    const action = typed.connection ? "connection_update" : "connection_create";
    sayInForm("Saving…");
    function tell(answer) {
        track(action);
        tellSaved(typed.label, answer);
    }
    holdForm(true);
    await change({ action: "save", ...typed }, action, tell, (error) => sayInForm(errorText(error), true));
    holdForm(false);
}

function check(row) {
    return change({ action: "check", connection: row.connection }, "connection_check", ({ ok, detail }) => {
        track("connection_check", { true: "ok", false: "refused" }[ok] ?? "unknown");
        if (ok === true) toast(`${labelOf(row)} is signed in.`);
        else if (ok === false) toast(`${labelOf(row)}: ${detail ?? ""}`, true);
        else toast(detail || "Done.");
    });
}

function changeRow(row, action, usageEvent, outcome) {
    return change({ action, connection: row.connection }, usageEvent, () => {
        track(usageEvent);
        toast(`${labelOf(row)} ${outcome}`);
    });
}

async function remove(row) {
    await changeRow(row, "delete", "connection_delete", "was deleted. The data already brought in stays.");
    // The button that had the focus went with its card.
    const isGone = sheet.isOpen && !rowsOf().some((other) => other.connection === row.connection);
    if (isGone && document.activeElement === document.body) byId("b-cxc-add").focus();
}

function rowButtons({ row, needsKey }) {
    const quiet = (text, click, title) => button(text, click, { style: "quiet small", title });
    const edit = (usageEvent) => () => {
        track(usageEvent);
        openForm(row);
    };
    const makeDefault = () => changeRow(row, "default", "connection_default_set", "is now the default connection.");
    return [
        quiet("Open", edit("connection_opened"), "See this connection"),
        quiet(needsKey ? "New key" : "Edit", edit("connection_edit_started"), "Change this connection"),
        row.can_check && quiet("Check", busy(() => check(row)), "Ask the service whether this connection is signed in"),
        !row.default && quiet("Make default", busy(makeDefault)),
        confirmBySecondClick(quiet("Delete"), "Click again to delete", CONFIRM_MS, () => remove(row)),
    ];
}

// What the service said stands beside the state when it did not accept the connection.
function stateOf(row) {
    const { text, tone } = connectionWords(row);
    const reason = tone !== "ok" && row.check?.ok === false && row.check.detail;
    return stateLine(dotted(text, reason, row.default && "Default"), tone);
}

function describeRow(row) {
    const needsKey = connector.needs === "secrets" && refusedConnections(connector).includes(row);
    return { key: row.connection, row, needsKey };
}

function connectionCard({ row, needsKey }) {
    return el("div", { class: "card connection", "data-connection": row.connection },
        el("b", { text: labelOf(row) }),
        el("code", { class: "muted selectable", text: row.connection }),
        mutedLine(signInText(row.type)),
        stateOf(row),
        el("div", { class: "connection-buttons" }, rowButtons({ row, needsKey })));
}

// Of a connector whose connections no person has named. What is wrong stands in a line of its own.
function signInState() {
    if (refusedConnections(connector).length > 0) return "";
    return connector.connected ? "signed in" : "no connection";
}

function describeUse(stream) {
    const named = listOf(stream.connections);
    const labelOfCode = (code) => labelOf(rowsOf().find((row) => row.connection === code) ?? { connection: code });
    const labels = named.length ? named.map(labelOfCode) : rowsOf().map(labelOf);
    const when = stream.enabled && stream.every_minutes ? `every ${stream.every_minutes} min` : "on demand";
    const account = labels.join(", ") || (connector.needs !== "none" && signInState());
    const line = dotted(`Flow ${pretty(stream.name)}`, when, account);
    const hasSchedule = Boolean(stream.every_minutes);
    return { table: pretty(stream.table), line, hasSchedule, troubles: troublesOf(stream) };
}

// What became of each account whose last run did not bring everything. `request` is for an agent, where neither a new
// sign-in nor the service itself mends it.
function troublesOf(stream) {
    return listOf(stream.runs).filter((run) => run.why).map((run) => {
        const row = rowsOf().find(({ connection }) => connection === run.connection);
        const account = rowsOf().length > 1 && row && labelOf(row);
        const since = run.since && `since ${localTime(run.since)}`;
        const isRefused = refusedConnections(connector).some(({ connection }) => connection === run.connection);
        return {
            trouble: dotted(account, run.cause === "unanswered" ? "The service could not answer" : run.why, since),
            request: !isRefused && mendRequest(connector, stream, run),
        };
    });
}

function mendButton(request) {
    const askToMend = busy(() => askClaude(`Using Tavro, ${request}`));
    return button("Ask Claude to mend it", askToMend, { style: "small", glyph: "sparkle" });
}

function usedBy({ uses }) {
    const note = "Your agent sets the synchronisation. Open the table in Data to see it in full.";
    return el("section", { class: "sheet-section" },
        el("h3", { text: "Used by" }),
        uses.map(({ table, line, troubles }) =>
            el("div", null, el("b", { text: table }), mutedLine(line),
                troubles.map(({ trouble, request }) => [stateLine(trouble, "bad"), request && mendButton(request)]))),
        el("p", { class: "fine-print" }, note, uses.some(({ hasSchedule }) => hasSchedule) && scheduleWords()));
}

// A run may have tried what the person entered. A form stays as it is.
listen("connectors", () => {
    const found = sheet.isOpen && !byId("cxc-listview").hidden && findConnector(connector.name);
    if (found && madeConnections(found).length > 0) showConnector(found);
});

const submit = () => whileBusy(byId("b-cxc-save"), save);

onClick("b-cxc-save", submit);
onEnter(byId("cxc-formview"), submit);
onClick("b-cxc-add", () => openForm(null));
onClick("b-cxc-back", openList);
onClick("b-cxc-close", () => sheet.close());
