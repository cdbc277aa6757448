// The form of the connection sheet: the secrets of one connection, or what to do for a connector that has none.

import { codeName, isShownWhileTyped, labelOf, madeConnections, signInOf, signInText } from "../connections.js";
import { fill } from "../dom.js";
import { busy, byId, consoleLink, el, listOf, openAddress, pretty, setShown, setText } from "../frame.js";
import { isOnline } from "../model.js";
import { button, releaseButtons } from "../widgets/buttons.js";
import { showPage } from "./shell.js";

const LEADS = new Map([
    ["session", "This connector reads a website with your own session, so no password is needed."],
    ["oauth", "This connector signs in at the provider with OAuth. Signing in from the Mac app is not available yet."],
]);

const labelField = byId("cxc-label");
const secretLabel = (secret) => secret.label || pretty(secret.name);

// { row, fields }: the connection that is edited (null for a new one), and a { secret, input } for each secret.
let form = null;

export function sayInForm(text, isError = false) {
    setText(byId("cxc-msg"), text);
    byId("cxc-msg").classList.toggle("bad", isError);
}

export function emptyForm() {
    holdForm(false);
    for (const { input } of form?.fields ?? []) input.value = "";
    form = null;
    labelField.value = "";
    for (const id of ["cxc-lead", "cxc-slug", "cxc-type", "cxc-fields", "cxc-msg"]) byId(id).replaceChildren();
    releaseButtons(byId("b-cxc-save"));
}

// While the form is saved it takes no more text, which would get lost with it.
export function holdForm(isHeld) {
    for (const input of [labelField, ...(form?.fields ?? []).map((field) => field.input)]) input.readOnly = isHeld;
}

function showCodeName() {
    if (!form) return;
    const fixed = form.row && `${form.row.connection} (fixed: rows already carry it)`;
    const code = fixed || codeName(labelField.value) || "the name written without spaces or accents";
    setText(byId("cxc-slug"), `In code: ${code}`);
}

function secretField(secret) {
    const input = el("input", {
        type: isShownWhileTyped(secret.name) ? "text" : "password",
        autocomplete: "off",
        spellcheck: "false",
        placeholder: secret.set ? "Already set. Type to replace it" : null,
    });
    const help = secret.help && el("span", { class: "fine-print", text: secret.help });
    const element = el("label", { class: "field" }, el("span", { text: secretLabel(secret) }), input, help);
    return { secret, input, element };
}

function secretsLead(connector, row) {
    const place = isOnline() ? "in your workspace" : "on this Mac";
    const lead = signInOf(connector.auth) === "login_password"
        ? `Type the login and password for this service. Tavro keeps them encrypted ${place} and never shows them`
        : `Paste what this service gave you. Tavro keeps it encrypted ${place} and never shows it`;
    return `${row ? "Change this connection. " : ""}${lead} to Claude.`;
}

function siteButton(text, host, style) {
    return host && button(text, busy(() => openAddress(`https://${host}`)), { style, glyph: "external" });
}

// The connector's own list tells which secrets its default connection has; a new connection has none.
function secretsOf(connector, row) {
    return row ? listOf(row.secrets) : listOf(connector.secrets).map((secret) => ({ ...secret, set: false }));
}

function showSecrets(connector, row) {
    const isFirst = madeConnections(connector).length === 0;
    const again = row?.needs_review ? " The connector now asks for something else: type this connection again." : "";
    const docs = siteButton(`Where do I find it? (${connector.docs_host})`, connector.docs_host, "quiet link");
    form = { row, fields: secretsOf(connector, row).map(secretField) };
    // One account needs no name of its own; a second one is told from it.
    labelField.value = row ? labelOf(row) : isFirst ? pretty(connector.name) : "";
    showCodeName();
    setText(byId("cxc-lead"), secretsLead(connector, row));
    setText(byId("cxc-type"), `Sign-in: ${signInText(connector.auth)}.${again}`);
    setText(byId("b-cxc-save"), row ? "Save" : "Connect");
    fill(byId("cxc-fields"), form.fields.map((field) => field.element), docs);
}

function sessionSteps(connector) {
    const site = connector.login_host || connector.host;
    const steps = [
        `Open ${site || "the website"} in your browser and sign in.`,
        "Click the Tavro Companion icon in the browser toolbar.",
        "Choose “Use my session”.",
    ];
    return [
        el("ol", { class: "numbered" }, steps.map((text) => el("li", { text }))),
        siteButton(`Open ${site}`, site, "primary"),
        button("Set up the browser extension", () => showPage("home"), { style: "quiet link", glyph: "browser" }),
    ];
}

// `row` is the connection to change, or null for a new one. `signIn` begins the sign-in at a company server.
export function showForm(connector, row, signIn) {
    const needsSecrets = connector.needs === "secrets";
    emptyForm();
    setShown(byId("cxc-namebox"), needsSecrets);
    setShown(byId("b-cxc-save"), needsSecrets);
    if (needsSecrets) return showSecrets(connector, row);
    if (signIn) {
        setText(byId("cxc-lead"), "You sign in to this company server in your browser.");
        const label = connector.has_secrets ? "Sign in again" : "Sign in";
        return fill(byId("cxc-fields"), button(label, signIn, { style: "primary" }));
    }
    setText(byId("cxc-lead"), LEADS.get(connector.needs) ?? "This connector needs no sign-in.");
    if (connector.needs === "session") fill(byId("cxc-fields"), sessionSteps(connector));
    if (connector.needs === "oauth") {
        fill(byId("cxc-fields"), el("p", null, consoleLink("Sign in from the console instead", "connectors")));
    }
}

// Where the person begins: what the service gave them goes into the first field.
export const firstField = () => form.fields[0]?.input ?? labelField;

// What was typed, as { connection, label, values }; or { refusal } when something is missing.
export function typedConnection() {
    const label = labelField.value.trim();
    if (!label) return { refusal: "Give this connection a name." };
    const missing = form.fields.filter(({ secret, input }) => !secret.set && !input.value);
    if (missing.length) return { refusal: `Fill in: ${missing.map(({ secret }) => secretLabel(secret)).join(", ")}.` };
    const filled = form.fields.filter(({ input }) => input.value);
    const values = Object.fromEntries(filled.map(({ secret, input }) => [secret.name, input.value]));
    return { connection: form.row?.connection ?? null, label, values };
}

labelField.addEventListener("input", showCodeName);
