// The card of a server, a connector, an extension or a step, and the small things that it is made of.

import { el } from "../dom.js";
import { icon, spinner } from "../icons.js";
import { initialOf } from "../state.js";
import { withMenu } from "./menu.js";

export function iconTile(name, style = "") {
    return el("span", { class: `tile ${style}`.trim() }, icon(name));
}

// The picture, or the first letter of the name when there is none or it does not load.
export function logoTile(name, picture, style = "") {
    const tile = el("span", { class: `tile ${style}`.trim(), "aria-hidden": true });
    const showLetter = () => tile.replaceChildren(initialOf(name));
    if (!picture) showLetter();
    else tile.append(el("img", { alt: "", referrerpolicy: "no-referrer", src: picture, on: { error: showLetter } }));
    return tile;
}

const TONE_ICONS = { ok: "check-circle", warn: "alert", bad: "alert", info: "info" };

// A line that tells a state. `tone` is "ok", "warn", "bad", "info", or "wait" for a spinner. `glyph` replaces the
// tone's icon.
export function stateLine(text, tone, { glyph = TONE_ICONS[tone], ...attributes } = {}) {
    const lead = glyph ? icon(glyph) : spinner();
    return el("p", { class: `state-line ${tone}`, ...attributes }, lead, el("span", { text }));
}

export function mutedLine(text) {
    return text ? el("p", { class: "muted", text }) : null;
}

// What a list shows in place of its items while it waits for them.
export function noticeRow({ text }) {
    return el("div", { class: "card notice" }, stateLine(text, "wait", { role: "status" }));
}

// A tile, a body of `title`, `tag` and `lines`, and an action at the right. The rest are attributes.
export function card({ tile, title, tag, lines, action, style = "", ...attributes }) {
    const head = el("div", { class: "item-title" }, el("b", { text: title }), tag);
    const body = el("div", { class: "item-body" }, head, lines);
    const side = action && el("div", { class: "item-action" }, action);
    return el("div", { class: `card item ${style}`.trim(), ...attributes }, tile, body, side);
}

// `label` is the button's name and `title` its tooltip. `hoverGlyph` replaces `glyph` while the card is hovered.
export function roundButton({ glyph, hoverGlyph, label, title = label, disabled, click }) {
    const style = hoverGlyph ? "round done" : "round";
    const attributes = { type: "button", class: style, title, "aria-label": label, disabled, on: click && { click } };
    return el("button", attributes, glyph ? icon(glyph) : spinner(), hoverGlyph && icon(hoverGlyph));
}

export function waitingButton(title, label) {
    return roundButton({ title, label, disabled: true });
}

// The check mark of something that is set up. It opens a menu of one entry. `choose` is a click handler as for the
// check mark itself, which is what can show that it is busy once the menu has closed.
export function optionsButton(name, { glyph, text, choose }) {
    const label = `Options for ${name}`;
    const button = roundButton({ glyph: "check", hoverGlyph: "more-vertical", title: "Options", label });
    return withMenu(button, [{ lead: icon(glyph), text, choose: () => choose({ currentTarget: button }) }]);
}

// One card of the radio group of that name.
export function choice({ name, checked, style = "", pick }, ...children) {
    const input = el("input", { type: "radio", name, checked, on: { change: pick } });
    return el("label", { class: `card choice ${style}`.trim() }, children, input);
}
