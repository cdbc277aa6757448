// The cards of the Data page. Each is described as plain data first, so that only changed ones are built again.

import { factsLine, KINDS, streamTarget, streamTone, streamTooltip, toneOf } from "../data-facts.js";
import { el, listOf, pretty } from "../frame.js";
import { icon } from "../icons.js";
import { counted } from "../text.js";
import { iconTile } from "../widgets/cards.js";

const TONE_NAMES = { idle: "Idle", ok: "Working", warn: "Warning", bad: "Failing" };

// Gives the element the colour of the kind. The page's content policy ignores style attributes.
export function inColourOf(kind, element) {
    element.style.setProperty("--k", `var(--kind-${kind})`);
    return element;
}

export function kindTile(kind) {
    return iconTile(KINDS.get(kind).glyph, "kind");
}

// Each tone has a shape and a name besides its colour.
export function statusDot(tone) {
    const name = TONE_NAMES[tone];
    return el("span", { class: `dot ${tone}`, role: "img", title: name, "aria-label": name });
}

export function describeObject(kind, object) {
    return { key: object.name, kind, facts: factsLine(kind, object), tone: toneOf(kind, object) };
}

// `tables` are those that the connector fills, and `isListed(name)` tells whether a table has a card anywhere.
export function describeConnector(connector, tables, isListed) {
    const describeStream = (stream) => ({
        name: pretty(stream.name),
        target: streamTarget(stream),
        tone: streamTone(stream),
        tooltip: streamTooltip(stream),
        table: isListed(stream.table) ? stream.table : null,
    });
    return {
        ...describeObject("connector", connector),
        verb: connector.detached ? "Filled" : "Fills",
        streams: listOf(connector.streams).map(describeStream),
        tables: tables.map((table) => describeObject("table", table)),
    };
}

function headOf({ key: name, kind, facts, tone }) {
    const needsLook = kind === "check" && (tone === "warn" || tone === "bad");
    const body = el("span", { class: "gcard-body" },
        el("span", { class: "eyebrow", text: KINDS.get(kind).label }),
        el("b", { text: pretty(name) }),
        el("span", { class: `one-line ${needsLook ? "warn" : "muted"}`, text: facts }));
    return [kindTile(kind), body, tone && statusDot(tone)];
}

// A card opens the object that its `data-kind` and `data-name` name; the page listens for all of them at once.
export function objectCard(item) {
    const attributes = { type: "button", class: "card gcard gcard-head", "data-kind": item.kind, "data-name": item.key };
    return inColourOf(item.kind, el("button", attributes, headOf(item)));
}

function streamRow({ name, target, tone, tooltip, table }) {
    const opens = table && { type: "button", "data-table": table };
    return el(table ? "button" : "div", { class: "stream", title: tooltip, ...opens },
        icon("activity"),
        el("span", { class: "one-line", text: name }),
        el("span", { class: "one-line muted", text: target }),
        statusDot(tone));
}

export function connectorCard(item) {
    const { key: name, verb, streams, tables } = item;
    const fills = tables.length > 0 && el("div", { class: "gcard-fills" },
        el("p", { class: "eyebrow", text: `${verb} ${counted(tables.length, "table")}` }),
        el("div", { class: "data-grid" }, tables.map(objectCard)));
    const card = el("div", { class: "card gcard", "data-kind": "connector", "data-name": name },
        el("button", { type: "button", class: "gcard-head" }, headOf(item)),
        streams.length > 0 && el("div", { class: "streams" }, streams.map(streamRow)),
        fills);
    return inColourOf("connector", card);
}
