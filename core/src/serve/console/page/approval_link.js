// The fragment of the link that an agent hands to the person who decides: #policy=<workspace>/<name>/<version>/<token>

const FRAGMENT = /^#policy=([^/]+)\/([^/]+)\/(\d+)\/([0-9a-f]+)$/;

// Null when the page's address holds no such link, or a malformed one.
export function approvalLink() {
    const match = FRAGMENT.exec(location.hash);
    if (!match) return null;
    const [, workspace, name, version, token] = match;
    try {
        const names = { workspace: decodeURIComponent(workspace), policy: decodeURIComponent(name) };
        return { ...names, version: Number(version), token };
    } catch {
        return null;
    }
}

export function clearApprovalLink() {
    history.replaceState(history.state, "", location.pathname + location.search);
}
