// What the tabs are made of. A tone is "ok", "bad", "warn" or "accent", as tavro.css names them.

import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";

const NOTE_ICONS = { ok: "check-circle", bad: "alert", warn: "alert" };
const OUTCOME_TONES = { ok: "ok", error: "bad", failed: "bad", refused: "bad", conflict: "warn" };

export const classes = (...names) => names.filter(Boolean).join(" ");

// Members of an agent's specification may be any JSON value.
export const textOf = (value) => (typeof value === "string" ? value : JSON.stringify(value ?? null));

export const muted = (...children) => el("p", { class: "muted" }, children);
export const inline = (...children) => el("div", { class: "inline" }, children);
export const badge = (text, tone) => el("span", { class: classes("badge", tone), text });
export const strong = (text) => el("strong", { text });
export const columns = (...children) => el("div", { class: "columns" }, children);

// The words that stand where a value is missing, and where a list is empty.
export const absent = (text) => el("span", { class: "muted", text });
export const empty = (text, ...more) => el("div", { class: "empty" }, el("p", { text }), more);

export function emptyCard(iconName, text) {
    return el("div", { class: "card empty" }, icon(iconName), el("p", { text }));
}

// How a run or an audited action ended.
export const outcomeBadge = (outcome) => badge(outcome, OUTCOME_TONES[outcome]);

export function note(text, tone, ...more) {
    return el("div", { class: classes("note", tone) },
        icon(NOTE_ICONS[tone] ?? "info"),
        el("div", {}, el("p", { text }), more));
}

export function failureNote(text) {
    const failure = note(text, "bad");
    failure.setAttribute("role", "alert");
    return failure;
}

// `head` is the title, or { title, subtitle, actions, name }. The name tells the card from others in every drawing, and
// is the title unless that changes. The card can take the focus from a button that was redrawn.
export function card(head, ...children) {
    const { title, subtitle, actions, name = title } = typeof head === "string" ? { title: head } : head;
    const titles = el("div", { class: "titles" }, el("h3", { text: title }), subtitle && muted(subtitle));
    const attributes = { "role": "group", "aria-label": title, "data-name": name, "tabindex": -1 };
    return el("div", { class: "card stack", ...attributes },
        el("div", { class: "spread" }, titles, actions && inline(actions)),
        children);
}

// A card of which only the head shows until it is opened. `facts` stand at the head's right. `focusOn` focuses it.
export function foldedCard({ title, subtitle, facts, open }, ...children) {
    const titles = el("div", { class: "titles" }, el("h3", { text: title }), subtitle && muted(subtitle));
    const attributes = { "role": "group", "aria-label": title, "data-name": title, open };
    return el("details", { class: "card folded", ...attributes },
        el("summary", {}, el("div", { class: "spread" }, titles, inline(facts)), icon("chevron-down")),
        el("div", { class: "stack" }, children));
}

// A part of a card, below a hairline.
export function part(title, ...children) {
    return el("div", { class: "part stack" }, title && el("h4", { text: title }), children);
}

// One of a list of things in a card: what it is on the left, what can be done with it on the right.
export function item(description, ...actions) {
    return el("div", { class: "item spread" }, el("div", { class: "titles" }, description), inline(actions));
}

export function codeBlock(...children) {
    return el("pre", { tabindex: 0 }, children);
}

export const jsonText = (value) => JSON.stringify(value ?? null, null, 2);

export function captioned(caption, content) {
    return el("div", { class: "captioned" }, el("h4", { text: caption }), content);
}

export function folded(summary, ...children) {
    return el("details", {}, el("summary", { text: summary }), el("div", { class: "stack" }, children));
}

// A column is { title, cell(row), kind }. The kind is the class that sizes its cells in page.css; the title of the
// kind "actions" is only read aloud.
export function table(label, layout, rows) {
    const heading = ({ title, kind }) =>
        el("th", { scope: "col" }, el("span", { class: kind === "actions" && "sr-only", text: title }));
    const line = (row) => el("tr", {}, layout.map(({ cell, kind }) => el("td", { class: kind }, cell(row))));
    return el("div", { "class": "table-scroll", "role": "region", "aria-label": `Table: ${label}`, "tabindex": 0 },
        el("table", {},
            el("thead", {}, el("tr", {}, layout.map(heading))),
            el("tbody", {}, rows.map(line))));
}

export function tableCard(title, layout, rows, emptyText) {
    return card(title, rows.length > 0 ? table(title, layout, rows) : empty(emptyText));
}
