// The page's one short message. The page holds <div id="toast" class="toast" role="status" aria-live="polite" hidden>.

import { visible } from "./visible.js";

// A long message stays long enough to be read.
const timeFor = (message) => Math.max(4500, 60 * message.length);

let timer;

// Shows the message until the next one, as while something is under way.
export function lastingToast(message, isError = false) {
    const box = document.getElementById("toast");
    // Screen readers announce a change of text only in a region that is shown already.
    box.hidden = false;
    box.classList.toggle("bad", isError);
    box.textContent = visible(message);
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
