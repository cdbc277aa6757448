// How the connections of an agent-made connector are named and described. Nothing here draws or sends.

import { listOf } from "./data-store.js";

const CODE_MAX = 41;
const LIGATURES = { œ: "oe", Œ: "OE", æ: "ae", ß: "ss" };

const SIGN_IN_TEXTS = new Map([
    ["token", "Token or API key"],
    ["login_password", "Login and password"],
    ["session", "Your browser session"],
    ["oauth", "Sign-in at the provider (OAuth)"],
    ["none", "No sign-in"],
]);

const SIGN_IN_OF_AUTH = new Map([
    ["basic", "login_password"],
    ["login_exchange", "login_password"],
    ["oauth2", "oauth"],
    ["mcp_oauth", "oauth"],
]);

// The name under which the server will store a connection with that label.
export function codeName(label) {
    const plain = label.normalize("NFD").replace(/[\u0300-\u036f]/g, "").replace(/[œŒæß]/g, (sign) => LIGATURES[sign]);
    const joined = plain.replace(/[^A-Za-z0-9]+/g, "_").replace(/^_/, "");
    return joined.slice(0, CODE_MAX).replace(/_$/, "");
}

// The kind of sign-in that a connector's `auth` or a connection's `type` stands for.
export const signInOf = (auth) => (SIGN_IN_TEXTS.has(auth) ? auth : SIGN_IN_OF_AUTH.get(auth) ?? "token");

export const signInText = (auth) => SIGN_IN_TEXTS.get(signInOf(auth));

// The connections that a person has made. For a connector without any, the server lists an empty "default".
export function madeConnections(connector) {
    const rows = connector.needs === "secrets" ? listOf(connector.connections) : [];
    const isEmptyDefault = (row) => labelOf(row) === "default" && !listOf(row.secrets).some((secret) => secret.set);
    return rows.length === 1 && isEmptyDefault(rows[0]) ? [] : rows;
}

export const labelOf = (row) => row.label || row.connection;

// Whether the secret of that name says who signs in, and so may be seen while it is typed.
export const isShownWhileTyped = (name) => /(login|user|email|account|id)$/i.test(name);
