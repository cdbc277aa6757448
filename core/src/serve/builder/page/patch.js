// Brings the shown elements in line with freshly drawn ones. Elements that exist in both stay in the document, and
// with them their focus, scroll position, typed text and listeners. So an element whose listener depends on a value
// carries that value in `data-key`, and so does one whose siblings of the same tag come and go.

// A node's identity among its siblings: its tag, its key, and how many such nodes came before it.
function byIdentity(nodes) {
    const counts = new Map();
    const identity = (node) => {
        const kind = `${node.nodeName} ${node.dataset?.key ?? ""}`;
        counts.set(kind, (counts.get(kind) ?? 0) + 1);
        return `${counts.get(kind)} ${kind}`;
    };
    return new Map([...nodes].map((node) => [identity(node), node]));
}

function patchNode(shown, drawn) {
    if (shown.isEqualNode(drawn)) return;
    if (shown.nodeType === Node.TEXT_NODE) {
        shown.data = drawn.data;
        return;
    }
    for (const name of shown.getAttributeNames()) if (!drawn.hasAttribute(name)) shown.removeAttribute(name);
    for (const { name, value } of drawn.attributes) {
        if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
    }
    patchChildren(shown, drawn);
}

export function patchChildren(shownParent, drawnParent) {
    const shown = byIdentity(shownParent.childNodes);
    const drawn = byIdentity(drawnParent.childNodes);
    for (const [identity, node] of shown) if (!drawn.has(identity)) node.remove();
    let next = shownParent.firstChild;
    for (const [identity, node] of drawn) {
        const kept = shown.get(identity);
        if (kept) patchNode(kept, node);
        if (kept && kept === next) next = next.nextSibling;
        else shownParent.insertBefore(kept ?? node, next);
    }
}
