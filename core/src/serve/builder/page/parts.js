// The small pieces that several phases are drawn with.

import { el } from "@tavro/ui/dom.js";
import { icon, spinner } from "@tavro/ui/icons.js";
import { returnFocus } from "@tavro/ui/redraw.js";

export const muted = (text, id) => text && el("p", { class: "muted", id, text });

export const badge = (text, tone = "") => el("span", { "class": `badge ${tone}`, "data-key": "badge", text });

export const section = (key, ...children) => el("section", { "class": "stack", "data-key": key }, children);

// More rows than this scroll: few ones are all shown, so that none is overlooked.
const MOST_SHOWN = 8;
export const rowsClass = (items) => (items.length > MOST_SHOWN ? "rows long" : "rows");

// The keyboard has to reach a list that scrolls.
export const rows = (items) =>
    items.length > 0 && el("ul", { class: rowsClass(items), tabindex: items.length > MOST_SHOWN ? 0 : null }, items);

// One entry of `rows`: a symbol, a title with a badge at the right edge, and details below them.
export function row(symbol, title, aside, ...details) {
    const head = el("div", { class: "title" }, el("b", { text: title }), aside);
    return el("li", { class: "row" }, symbol, el("div", { class: "grow" }, head, details));
}

export function note(tone, symbol, ...body) {
    const kind = `note ${tone}`;
    return el("div", { "class": kind, "data-key": kind }, symbol, el("div", { class: "grow" }, body));
}

export function atWork(session, text) {
    return !session.agentHasStopped && note("", spinner(), el("p", { text }));
}

// The frame may not navigate, so a link is a button that asks the host to open the address.
export function link(session, text, url) {
    if (!url) return null;
    const attributes = { "class": "btn quiet small link", "role": "link", "title": url, "data-key": url };
    return el("button", { ...attributes, on: { click: () => session.openLink(url) } }, text, icon("external"));
}

const atWorkNow = new Set();  // the texts of the buttons whose action has not ended

// The text is the button's key, so a button that does something else must have another text. While `action` runs, the
// screen may disable the button or remove it.
export function button(text, { primary = false, disabled = false }, action) {
    async function click({ currentTarget }) {
        atWorkNow.add(text);
        await action();
        atWorkNow.delete(text);
        currentTarget.removeAttribute("aria-busy");
        returnFocus(currentTarget);
    }
    const look = { "class": primary ? "btn primary" : "btn", "aria-busy": atWorkNow.has(text) || null };
    return el("button", { ...look, "data-key": text, text, disabled, on: { click } });
}

export const actions = (...children) => el("div", { "class": "inline", "data-key": "actions" }, children);
