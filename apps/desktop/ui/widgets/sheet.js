// Side sheets and the modal panel. Each takes the focus when it opens and keeps it from what lies behind. Escape closes
// it, and it gives the focus back.

import { listen } from "../model.js";
import { refocus, STOPS } from "../redraw.js";

const opened = [];  // the topmost is the last

export class Sheet {
    #element;
    #modal;
    #onClose;
    #opener = null;

    // `onClose` empties what the sheet showed and what was typed into it. A side sheet belongs to its page and
    // workspace and closes with them; a modal one stays until the data is locked or the person signs out.
    constructor(element, { modal = false, onClose }) {
        this.#element = element;
        this.#modal = modal;
        this.#onClose = onClose;
        for (const topic of modal ? ["forget"] : ["leave", "page"]) listen(topic, () => this.close());
        document.addEventListener("keydown", (event) => this.#keepFocusInside(event));
    }

    get isOpen() {
        return opened.includes(this);
    }

    // Focuses `field`, or the sheet itself.
    open(field = this.#element) {
        const focused = document.activeElement;
        // A sheet that turns to another view has lost the focus with the view that went.
        if (focused !== document.body && !this.#element.contains(focused)) this.#opener = focused;
        if (!this.isOpen) {
            if (!this.#modal) [...opened].forEach((other) => other.close());
            opened.push(this);
            this.#setShown(true);
        }
        field.focus();
    }

    close() {
        if (!this.isOpen) return;
        const focused = document.activeElement;
        const holdsFocus = focused === document.body || this.#element.contains(focused);
        opened.splice(opened.indexOf(this), 1);
        this.#setShown(false);
        this.#onClose();
        if (holdsFocus) refocus(this.#opener);
        this.#opener = null;
    }

    #setShown(shown) {
        this.#element.hidden = !shown;
        if (!this.#modal) return;
        for (const behind of document.querySelectorAll("body > :not(.overlay, .toast)")) behind.inert = shown;
    }

    #keepFocusInside(event) {
        if (event.key !== "Tab" || opened.at(-1) !== this) return;
        const focused = document.activeElement;
        const holdsFocus = this.#element.contains(focused);
        // The mouse may have gone on beside a side sheet.
        if (!holdsFocus && !this.#modal && focused !== document.body) return;
        const isReachable = (control) => control.tabIndex >= 0 && !control.disabled && control.offsetParent;
        const stops = [...this.#element.querySelectorAll(STOPS)].filter(isReachable);
        const [edge, around] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
        const leaves = focused === edge || (event.shiftKey && focused === this.#element);
        if (holdsFocus && !leaves) return;
        event.preventDefault();
        around.focus();
    }
}

document.addEventListener("keydown", (event) => {
    if (event.key === "Escape") opened.at(-1)?.close();
});
