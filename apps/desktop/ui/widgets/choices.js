// Groups of radio cards, and the arrow keys that they share with menus.

import { el } from "../dom.js";

// The control to which the key leads from the focused one; undefined for another key.
export function arrowTarget(controls, key) {
    const at = controls.indexOf(document.activeElement);
    const next = controls[(at + 1) % controls.length];
    const previous = controls.at(Math.max(at, 0) - 1);
    const [first, last] = [controls[0], controls.at(-1)];
    return { ArrowDown: next, ArrowRight: next, ArrowUp: previous, ArrowLeft: previous, Home: first, End: last }[key];
}

function moveChoice(event) {
    const target = arrowTarget([...event.currentTarget.parentElement.querySelectorAll("[role=radio]")], event.key);
    if (!target) return;
    event.preventDefault();
    target.focus();
    target.click();
}

// One card of a radio group. Tab reaches only the checked one, and the arrow keys the others.
export function choice({ checked, style = "", pick }, ...children) {
    const attributes = {
        type: "button",
        role: "radio",
        class: `choice ${style}`.trim(),
        "aria-checked": checked,
        tabindex: checked ? 0 : -1,
        on: { click: pick, keydown: moveChoice },
    };
    return el("button", attributes, children, el("span", { class: "choice-ring" }));
}
