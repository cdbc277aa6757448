import { clickMade } from "@tavro/ui/aim.js";
import { Answers } from "@tavro/ui/answers.js";
import { el, fill } from "@tavro/ui/dom.js";

import { replaceChildren } from "./carry_over.js";
import { failureNote } from "./elements.js";
import { failureText } from "./failure.js";

async function childrenOf(content) {
    try {
        return await content();
    } catch (error) {
        return failureNote(failureText(error));
    }
}

// A part of the page that is drawn from answers. It keeps what it shows until the next content is ready, and when
// answers arrive out of order the drawing that began last wins. All but drafts is drawn anew, so that a button only ever
// acts on what stands beside it.
export class Region {
    element = el("div", { class: "region" });
    #drawings = new Answers();

    // `content` gives children as `el` takes them, or a promise of them. Its failure is shown in their place.
    async draw(content) {
        if (!this.element.hasChildNodes()) fill(this.element, el("p", { class: "muted", text: "Loading…" }));
        this.#drawings.drop();
        const drawn = childrenOf(content).finally(clickMade);
        await this.#drawings.newest(drawn, (children) => {
            this.#show(el("div", {}, children));
        });
    }

    clear() {
        this.#drawings.drop();
        this.#show(el("div"));
    }

    #show(drawn) {
        replaceChildren(this.element, drawn, this.element.closest(".card, section"));
    }
}
