// The page's one short message. The page holds <div id="toast" class="toast" role="status" aria-live="polite" hidden>.

import { STOPS } from "./redraw.js";
import { visible } from "./visible.js";

// A long message stays long enough to be read.
const timeFor = (message) => Math.max(4500, 60 * message.length);

let timer;

// Whoever works by keyboard must see what has the focus. Where the message would lie on it, it goes to the upper edge.
function keepOffFocus() {
    const box = document.getElementById("toast");
    if (box.hidden) return;
    box.classList.remove("high");
    const focused = document.activeElement;
    if (!focused.matches(STOPS) || !focused.matches(":focus-visible")) return;
    const [message, control] = [box, focused].map((element) => element.getBoundingClientRect());
    const isBeside = message.right < control.left || message.left > control.right;
    const isApart = message.bottom < control.top || message.top > control.bottom;
    box.classList.toggle("high", !isBeside && !isApart);
}

// The browser scrolls to what gets the focus only after it has told of it.
document.addEventListener("focusin", () => requestAnimationFrame(keepOffFocus));

// Shows the message until the next one, as while something is under way.
export function lastingToast(message, isError = false) {
    const box = document.getElementById("toast");
    // Screen readers announce a change of text only in a region that is shown already.
    box.hidden = false;
    box.classList.toggle("bad", isError);
    box.textContent = visible(message);
    keepOffFocus();
    clearTimeout(timer);
}

// A new try makes the failure of an earlier one old.
export function endFailure() {
    const box = document.getElementById("toast");
    if (box.classList.contains("bad")) box.hidden = true;
}

export function toast(message, isError) {
    lastingToast(message, isError);
    timer = setTimeout(() => (document.getElementById("toast").hidden = true), timeFor(message));
}
