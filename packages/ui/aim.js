// Refuses clicks on what the person did not aim at. A page that draws itself anew can put another button under a
// resting pointer, and the second of two quick clicks would press it unread. The same goes for the focus and Enter.
//
// Whoever did aim keeps their click: a page that replaces its controls first waits for `clickMade`.

import { sleep } from "./answers.js";

const REST_MS = 500;
const LOOK_MS = 20;
const CONTROLS = "button, a[href], input, select, textarea, summary, label";

// What the page itself brought to the pointer and to the focus, and when.
const brought = { pointer: null, focus: null };

let pointer = null;  // the place of its last event: { clientX, clientY }
let aimedAt = null;  // the { control, text } that lies there
let aimedSince = -Infinity;  // when the pointer came to it or was pressed, until the click
let wheeledAt = -Infinity;

const now = () => performance.now();

function controlAt({ clientX, clientY }) {
    const control = document.elementFromPoint(clientX, clientY)?.closest(CONTROLS) ?? null;
    return { control, text: control?.textContent };
}

// A button that says something else is another button.
const isSame = (one, other) => one?.control === other.control && one.text === other.text;

function followPointer(event) {
    pointer = event;
    const found = controlAt(event);
    const isOther = !isSame(aimedAt, found);
    if (isOther || event.type === "pointerdown") aimedSince = found.control ? now() : -Infinity;
    if (!isOther) return;
    aimedAt = found;
    brought.pointer = null;
}

function noticeChange() {
    if (!pointer) return;
    const found = controlAt(pointer);
    if (!isSame(aimedAt, found)) brought.pointer = { control: found.control, at: now() };
    aimedAt = found;
}

// The page moved the focus to this control.
export function bringFocus(control) {
    brought.focus = { control, at: now() };
}

// Settles once no click is on its way, at the latest a moment after the pointer came to a control or was pressed there.
// When the control is replaced before the press, `refuseStray` refuses the click, and the browser drops it when that
// happens during the press.
export async function clickMade() {
    while (now() - aimedSince < REST_MS) await sleep(LOOK_MS);
}

// A refused click begins the rest anew, so that none of a whole series gets through.
function refuseStray(event) {
    aimedSince = -Infinity;
    const arrival = event.detail > 0 ? brought.pointer : brought.focus;
    const control = event.target.closest?.(CONTROLS);
    if (!control || arrival?.control !== control || now() - arrival.at >= REST_MS) return;
    arrival.at = now();
    event.preventDefault();
    event.stopImmediatePropagation();
}

// Guards the whole page. Called once, before the page adds listeners of its own.
export function guardClicks() {
    const early = { capture: true, passive: true };
    for (const type of ["pointermove", "pointerdown"]) document.addEventListener(type, followPointer, early);
    document.addEventListener("wheel", () => (wheeledAt = now()), early);
    // Whoever turns the wheel brings the controls to the pointer on purpose.
    document.addEventListener("scroll", () => now() - wheeledAt >= REST_MS && noticeChange(), early);
    document.addEventListener("click", refuseStray, true);
    const attributeFilter = ["class", "hidden", "open"];
    new MutationObserver(noticeChange)
        .observe(document, { subtree: true, childList: true, characterData: true, attributeFilter });
}
