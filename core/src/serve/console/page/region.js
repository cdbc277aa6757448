import { el, fill } from "@tavro/ui/dom.js";

import { draftFields, restoreDrafts } from "./drafts.js";
import { failureNote } from "./elements.js";
import { failureText } from "./failure.js";

// A part of the page that is drawn from answers. It keeps what it shows until the next content is ready, and when
// answers arrive out of order the drawing that began last wins.
export class Region {
    element = el("div", { class: "region" });
    #latest = 0;

    // `content` gives children as `el` takes them, or a promise of them. Its failure is shown in their place.
    async draw(content) {
        const ticket = ++this.#latest;
        const drafts = draftFields(this.element);
        if (!this.element.hasChildNodes()) fill(this.element, el("p", { class: "muted", text: "Loading…" }));
        let children;
        try {
            children = await content();
        } catch (error) {
            children = failureNote(failureText(error));
        }
        if (ticket === this.#latest) restoreDrafts(fill(this.element, children), drafts);
    }

    clear() {
        ++this.#latest;
        fill(this.element);
    }
}
