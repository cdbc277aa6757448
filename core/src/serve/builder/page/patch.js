// Brings the shown elements in line with freshly drawn ones. Elements that exist in both stay in the document, and
// with them their focus, scroll position, typed text and listeners. So an element whose listener depends on a value
// carries that value in `data-key`, and so does one whose siblings of the same tag come and go.

import { redraw } from "@tavro/ui/redraw.js";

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

function patchNode(shown, drawn, successor) {
    if (shown.isEqualNode(drawn)) return;
    if (shown.nodeType === Node.TEXT_NODE) {
        shown.data = drawn.data;
        return;
    }
    for (const name of shown.getAttributeNames()) if (!drawn.hasAttribute(name)) shown.removeAttribute(name);
    for (const { name, value } of drawn.attributes) {
        if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
    }
    patchChildren(shown, drawn, successor);
}

// `successor` gets the focus of what goes.
export function patchChildren(shownParent, drawnParent, successor) {
    const shown = byIdentity(shownParent.childNodes);
    const nodes = [...byIdentity(drawnParent.childNodes)].map(([identity, drawn]) => {
        const kept = shown.get(identity);
        if (kept) patchNode(kept, drawn, successor);
        return kept ?? drawn;
    });
    redraw(shownParent, nodes, successor);
}
