// The administration API, as one token sees one workspace.

import { askServer } from "@tavro/ui/server.js";

// The page may be served under a path prefix.
const ADMIN = `${location.pathname.replace(/\/console\/?$/, "")}/admin`;

const SILENCE = "The server does not answer. Make sure that Tavro is running on its machine.";

// The name under which the server records the page's decisions.
export const BY = "administrator";

// path`/teams/${name}` encodes every value, so that no name changes which route is called.
export function path(texts, ...values) {
    return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}

// Without a workspace the server takes its default one, which alone may have a name that no header can carry.
const HEADER_TEXT = /^[!-~]([ -~]*[!-~])?$/;

// `showTruth` has the page drawn anew. It runs after every change that failed: what the page shows may be outdated, or
// the server may have made the change all the same.
export function createApi(token, workspace, showTruth) {
    const bearer = { Authorization: `Bearer ${token}` };
    const scope = { ...bearer, ...(HEADER_TEXT.test(workspace) && { "X-Tavro-Workspace": workspace }) };
    const json = { "Content-Type": "application/json" };
    const ask = (route, request) => askServer(ADMIN + route, request, { silence: SILENCE });
    async function change(route, request) {
        try {
            return await ask(route, request);
        } catch (error) {
            await showTruth();
            throw error;
        }
    }
    const sender = (method, send = change) => (route, body) =>
        send(route, { method, headers: { ...scope, ...json }, body: JSON.stringify(body) });
    return {
        get: (route) => ask(route, { headers: scope }),
        // A question that has a body. It changes nothing, so its failure leaves the page as it is.
        ask: sender("POST", ask),
        put: sender("PUT"),
        patch: sender("PATCH"),
        post: sender("POST"),
        delete: sender("DELETE"),
        upload(route, file, headers) {
            return change(route, { method: "POST", headers: { ...scope, ...headers }, body: file });
        },
        // A usage event that gets lost is of no concern to the person.
        track(action, outcome = "ok") {
            const body = JSON.stringify({ action, outcome });
            ask("/track", { method: "POST", headers: { ...bearer, ...json }, body }).catch(() => {});
        },
    };
}
