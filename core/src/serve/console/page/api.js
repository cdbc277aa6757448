// The administration API, as one token sees one workspace.

import { Failure } from "./failure.js";

// The page may be served under a path prefix.
const ADMIN = `${location.pathname.replace(/\/console\/?$/, "")}/admin`;

// The name under which the server records the page's decisions.
export const BY = "administrator";

// path`/teams/${name}` encodes every value, so that no name changes which route is called.
export function path(texts, ...values) {
    return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}

async function answerOf(route, request) {
    const response = await fetch(ADMIN + route, request).catch((error) => {
        throw new Failure(error.message);
    });
    const answer = (await response.json().catch(() => null)) ?? {};
    if (!response.ok) throw new Failure(answer.error || `HTTP ${response.status}`, response.status);
    return answer;
}

// Without a workspace the server takes its default one, which alone may have a name that no header can carry.
const HEADER_TEXT = /^[!-~]([ -~]*[!-~])?$/;

export function createApi(token, workspace) {
    const bearer = { Authorization: `Bearer ${token}` };
    const scope = { ...bearer, ...(HEADER_TEXT.test(workspace) && { "X-Tavro-Workspace": workspace }) };
    const json = { "Content-Type": "application/json" };
    const sender = (method) => (route, body) =>
        answerOf(route, { method, headers: { ...scope, ...json }, body: JSON.stringify(body) });
    return {
        get: sender("GET"),
        put: sender("PUT"),
        post: sender("POST"),
        delete: sender("DELETE"),
        upload(route, file, headers) {
            return answerOf(route, { method: "POST", headers: { ...scope, ...headers }, body: file });
        },
        // A usage event that gets lost is of no concern to the person.
        track(action, outcome = "ok") {
            const body = JSON.stringify({ action, outcome });
            answerOf("/track", { method: "POST", headers: { ...bearer, ...json }, body }).catch(() => {});
        },
    };
}
