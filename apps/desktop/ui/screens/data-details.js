// What the sheet of the Data page shows of one object.

import { copyText } from "../copy.js";
import {
    changeRequest, detailsOf, fillingStream, KINDS, streamLine, streamTarget, streamTone, synchronisationOf,
} from "../data-facts.js";
import { act, askClaude, busy, dotted, el, listOf, pretty, scheduleWords, track } from "../frame.js";
import { icon } from "../icons.js";
import { button } from "../widgets/buttons.js";
import { mutedLine } from "../widgets/cards.js";
import { inColourOf, kindTile, statusDot } from "./data-cards.js";

// `find(kind, name)` gives an object of the page, or undefined.
export function describeDetails(kind, object, find) {
    const stream = kind === "table" ? fillingStream(object, find("connector", object.source?.connector)) : null;
    const neighbours = (list) => listOf(list).map((other) =>
        ({ kind: other.kind, name: other.name, isListed: Boolean(find(other.kind, other.name)) }));
    return {
        kind,
        description: object.description,
        ...detailsOf(kind, object),
        synchronisation: stream ? synchronisationOf(stream, object.source.connector) : [],
        hasSchedule: Boolean(stream?.every_minutes),
        up: neighbours(object.up),
        down: neighbours(object.down),
        streams: listOf(object.streams),
        columns: listOf(object.columns),
    };
}

function section(title, items, draw) {
    return items.length > 0 && el("section", { class: "sheet-section" }, el("h3", { text: title }), draw(items));
}

function pairList(style, pairs) {
    const entry = ([label, value]) => el("div", null, el("dt", { text: label }), el("dd", { text: value }));
    return pairs.length > 0 && el("dl", { class: style }, pairs.map(entry));
}

const synchronisation = (hasSchedule) => (pairs) => {
    const note = "Set by your agent: use “Ask Claude to change it” below.";
    return [pairList("facts", pairs), el("p", { class: "fine-print" }, note, hasSchedule && scheduleWords())];
};

function chip({ kind, name, isListed }) {
    const shownKind = KINDS.has(kind) ? kind : "table";
    const opens = isListed && { type: "button", "data-kind": kind, "data-name": name };
    const content = [icon(KINDS.get(shownKind).glyph), el("span", { class: "one-line", text: pretty(name) })];
    const attributes = { class: "chip", title: KINDS.get(shownKind).label, ...opens };
    return inColourOf(shownKind, el(isListed ? "button" : "span", attributes, content));
}

function streamEntry(stream) {
    const target = el("span", { class: "muted", text: streamTarget(stream) });
    const title = el("p", null, el("b", { text: pretty(stream.name) }), " ", target);
    return el("div", { class: "stream-entry" },
        statusDot(streamTone(stream)),
        el("div", null, title, mutedLine(streamLine(stream))));
}

function columnTag({ name, type, description }) {
    return el("code", { class: "column", title: dotted(type || "text", description), text: name });
}

const wrapped = (draw) => (items) => el("div", { class: "chips" }, items.map(draw));

export function detailsBody(details) {
    const { kind } = details;
    return el("div", { class: "sheet-stack selectable" },
        details.description && el("p", { text: details.description }),
        pairList("stats", details.stats),
        pairList("facts", details.facts),
        section("Synchronisation", details.synchronisation, synchronisation(details.hasSchedule)),
        section(kind === "check" ? "Reads" : "Upstream", details.up, wrapped(chip)),
        section(kind === "connector" ? "Fills" : "Downstream", details.down, wrapped(chip)),
        section("Streams", details.streams, (streams) => streams.map(streamEntry)),
        section("Columns", details.columns, wrapped(columnTag)));
}

export function detailsHead({ kind, name }) {
    const texts = el("div", null, el("h2", { text: pretty(name) }), mutedLine(KINDS.get(kind).label));
    return el("div", { class: "sheet-title" }, kindTile(kind), texts);
}

export function detailsFoot({ kind, name }) {
    const request = changeRequest(kind, name);
    function ask() {
        track("data_ask_claude", kind);
        return askClaude(request);
    }
    const copy = () => copyText(request).catch(() => Promise.reject(new Error("Copy failed.")));
    return el("div", { class: "inline" },
        button("Ask Claude to change it", busy(ask), { style: "primary", glyph: "sparkle" }),
        button("Copy the request", act(copy, null, "Request copied: paste it into Claude."), { style: "quiet" }));
}
