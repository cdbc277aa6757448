// Buttons: the plain one, the busy one, and the one that asks for a second click.

import { el } from "../dom.js";
import { icon } from "../icons.js";
import { returnFocus } from "../redraw.js";
import { endFailure } from "../toast.js";

const running = new Map();  // button -> the token of the work that it waits for
const switchedOff = new WeakSet();

// `style` holds classes of tavro.css, `glyph` names an icon, and the rest are attributes.
export function button(text, click, { style = "", glyph, ...attributes } = {}) {
    const fixed = { type: "button", class: `btn ${style}`.trim(), on: { click } };
    return el("button", { ...fixed, ...attributes }, glyph && icon(glyph), text);
}

function update(control) {
    control.toggleAttribute("disabled", running.has(control) || switchedOff.has(control));
    if (running.has(control)) control.setAttribute("aria-busy", true);
    else control.removeAttribute("aria-busy");
}

// A busy button stays disabled whatever is set here.
export function setEnabled(control, enabled) {
    if (enabled) switchedOff.delete(control);
    else switchedOff.add(control);
    update(control);
}

// Ends the wait of buttons whose answers were dropped; of all when none is named.
export function releaseButtons(...controls) {
    for (const control of controls.length ? controls : [...running.keys()]) {
        running.delete(control);
        update(control);
    }
}

// Disables the button until `work` is done. While it is busy, more work is ignored.
export async function whileBusy(control, work) {
    if (running.has(control)) return;
    const token = {};
    const hadFocus = document.activeElement === control;
    running.set(control, token);
    update(control);
    endFailure();
    try {
        await work();
    } finally {
        if (running.get(control) === token) releaseButtons(control);
        if (hadFocus) returnFocus(control);
    }
}

// The first click shows `question` on the button for that long; only a second click in that time runs `work`.
export function confirmBySecondClick(control, question, milliseconds, work) {
    const label = control.textContent;
    let timer = null;

    function setArmed(armed) {
        clearTimeout(timer);
        timer = armed ? setTimeout(() => setArmed(false), milliseconds) : null;
        control.textContent = armed ? question : label;
        control.classList.toggle("danger", armed);
    }

    control.addEventListener("click", () => {
        const confirmed = timer !== null;
        setArmed(!confirmed);
        if (confirmed) whileBusy(control, work);
    });
    return control;
}
