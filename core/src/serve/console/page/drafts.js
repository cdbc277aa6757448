// What a person has typed or ticked and not saved yet. Every change draws all tabs again, and saving one card must not
// empty the others.

const cardsIn = (root) => [...root.querySelectorAll(".card[aria-label]")];

// Only an edited field is carried over, so that all others show what the server holds now.
function isEdited(control) {
    return control.type === "checkbox"
        ? control.checked !== control.defaultChecked
        : control.value !== control.defaultValue;
}

// A field is recognised in the next drawing by its card's title and its own label.
function fieldsOf(cards) {
    const labelOf = (control) => control.getAttribute("aria-label") ?? control.closest("label")?.textContent;
    return new Map(cards.flatMap((card) => [...card.querySelectorAll("input")]
        .map((control) => [JSON.stringify([card.getAttribute("aria-label"), labelOf(control)]), control])));
}

// The fields that are to outlive the next drawing. A card whose form is being sent starts afresh.
export function draftFields(root) {
    return fieldsOf(cardsIn(root).filter((card) => !card.querySelector("button[type=submit]:disabled")));
}

export function restoreDrafts(root, drafts) {
    for (const [key, control] of fieldsOf(cardsIn(root))) {
        const draft = drafts.get(key);
        if (!draft || !isEdited(draft)) continue;
        const property = { checkbox: "checked", file: "files" }[control.type] ?? "value";
        control[property] = draft[property];
    }
}
