// What outlives a drawing: what a person has typed or ticked and not saved yet, the focus, which cards are open, and
// the place on the screen of the card in which they work. Every change draws all tabs again, and saving one card must
// not empty the others.

import { nameSuccessor } from "@tavro/ui/redraw.js";

const cardsIn = (root) => [...root.querySelectorAll(".card[aria-label]")];
const nameOf = (card) => card.dataset.name;

// Only an edited field is carried over, so that all others show what the server holds now.
export function isEdited(control) {
    return control.type === "checkbox"
        ? control.checked !== control.defaultChecked
        : control.value !== control.defaultValue;
}

// A field is recognised in the next drawing by its card's name and its own label.
function fieldsOf(cards) {
    const labelOf = (control) => control.getAttribute("aria-label") ?? control.closest("label")?.textContent;
    return new Map(cards.flatMap((card) => [...card.querySelectorAll("input")]
        .map((control) => [JSON.stringify([nameOf(card), labelOf(control)]), control])));
}

// The fields that are to outlive the next drawing. A card whose form is being sent starts afresh.
export function draftFields(root) {
    return fieldsOf(cardsIn(root).filter((card) => !card.querySelector("button[type=submit]:disabled")));
}

function carryOverFields(drafts, drawn) {
    for (const [key, control] of fieldsOf(cardsIn(drawn))) {
        const draft = drafts.get(key);
        if (!draft) continue;
        nameSuccessor(draft, control);
        if (!isEdited(draft)) continue;
        const property = { checkbox: "checked", file: "files" }[control.type] ?? "value";
        control[property] = draft[property];
        control.dispatchEvent(new Event("input", { bubbles: true }));
    }
}

// `drawn` is about to replace what is shown, of which `drafts` are the `draftFields`. A button hands the focus to its
// card and not to the button in its place, which a second Enter would press unseen.
export function carryOver(shown, drawn, drafts) {
    carryOverFields(drafts, drawn);
    const cards = cardsIn(drawn);
    for (const card of cardsIn(shown)) {
        const successor = cards.find((other) => nameOf(other) === nameOf(card));
        if (!successor) continue;
        nameSuccessor(card, successor);
        if (card.matches("details")) successor.open = card.open;
    }
}

// Runs `replace`, and scrolls so that the card whose button is at work stays where the person looks at it.
export function holdCardStill(root, replace) {
    const before = root.querySelector("button[aria-busy]")?.closest(".card");
    const top = before?.getBoundingClientRect().top;
    replace();
    const after = before && cardsIn(root).find((card) => nameOf(card) === nameOf(before));
    if (after) window.scrollBy({ top: after.getBoundingClientRect().top - top, behavior: "instant" });
}
