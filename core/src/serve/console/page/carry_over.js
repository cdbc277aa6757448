// What outlives a drawing: a draft, which is what a person has typed or ticked and not saved yet, the focus, what they
// have opened, and the place on the screen of the card in which they work. Every change draws all tabs again.
//
// A draft stays because its fields stay in the document, together with the buttons that act on them: a person may be
// typing on. Such a group of fields is a form, or an element with `data-fields`, whose value names it within its card.

import { nameSuccessor, redraw, STOPS } from "@tavro/ui/redraw.js";

const GROUP = "[data-fields], form:not([data-fields] form)";

const cardsIn = (root) => [...root.querySelectorAll(".card[aria-label]")];
const nameOf = (card) => card.dataset.name;

function isEdited(control) {
    return control.type === "checkbox"
        ? control.checked !== control.defaultChecked
        : control.value !== control.defaultValue;
}

const fieldsIn = (element) => [...element.querySelectorAll("input")];
export const holdsDraft = (element) => fieldsIn(element).some(isEdited);

// Whether there is a draft anywhere in the element.
export const holdsDrafts = (element) => [...element.querySelectorAll(GROUP)].some(holdsDraft);

// Remembers what the fields around a button hold. The result is called once that is stored: whatever differs from it by
// then is the next draft. A password field never shows what is stored, so an empty one holds no draft.
export function sentFields(button) {
    const group = button.closest(GROUP);
    const held = (group ? fieldsIn(group) : [])
        .map((field) => ({ field, checked: field.checked, value: field.value }));
    return () => {
        for (const { field, checked, value } of held) {
            if (field.type === "checkbox") field.defaultChecked = checked;
            else if (field.type !== "password" || field.value === value) field.defaultValue = value;
        }
    };
}

// Whether the person works in a field of another card by now, which must keep the focus.
export function hasGoneOn(cardName) {
    const card = document.activeElement.matches("input, select") && document.activeElement.closest(".card");
    return Boolean(card) && nameOf(card) !== cardName;
}

function groupsIn(root) {
    const key = (group) => JSON.stringify([nameOf(group.closest(".card")), group.dataset.fields]);
    return new Map([...root.querySelectorAll(GROUP)].map((group) => [key(group), group]));
}

// Beside a draft, the other fields of its group show what the server holds now.
function bringUpToDate(group, drawn) {
    const selects = drawn.querySelectorAll("select");
    group.querySelectorAll("select").forEach((select, index) => {
        // An option that is moved forgets whether it was the chosen one.
        const { value } = selects[index];
        select.replaceChildren(...selects[index].options);
        select.value = value;
        select.dispatchEvent(new Event("input"));
    });
    const latest = fieldsIn(drawn);
    fieldsIn(group).forEach((field, index) => {
        if (isEdited(field) || latest[index]?.type !== field.type) return;
        if (field.type === "checkbox") field.checked = field.defaultChecked = latest[index].checked;
        else if (field.value !== latest[index].value) field.value = field.defaultValue = latest[index].value;
    });
}

// The shown groups that hold a draft, and the elements around them, by the drawn elements in whose places they stay.
function stayingElements(shown, drawn) {
    const staying = new Map();
    const successors = groupsIn(drawn);
    for (const [key, group] of groupsIn(shown)) {
        let successor = successors.get(key);
        if (!successor || !holdsDraft(group)) continue;
        bringUpToDate(group, successor);
        for (let element = group; element !== shown; element = element.parentElement) {
            staying.set(successor, element);
            successor = successor.parentElement;
        }
    }
    return staying;
}

function redrawAround(shown, drawn, staying, successor) {
    const nodes = [...drawn.childNodes];
    for (const node of nodes) {
        const element = staying.get(node);
        if (element && !element.matches(GROUP)) redrawAround(element, node, staying, element.closest(".card"));
    }
    redraw(shown, nodes.map((node) => staying.get(node) ?? node), successor);
}

function pairUp(controls, successors) {
    controls.forEach((control, index) => {
        const successor = successors[index];
        if (!successor || successor.disabled) return;
        nameSuccessor(control, successor);
        if (control.matches("summary")) successor.parentElement.open = control.parentElement.open;
    });
}

// A control hands the focus to the one in its place. Where there are more of them by now, or fewer, another thing may
// stand there: then its card gets the focus.
function pairUpIfAlike(controls, successors) {
    if (controls.length === successors.length) pairUp(controls, successors);
}

const stopsIn = (element) => [...element.querySelectorAll(STOPS)];
const stopsOutsideCards = (element) => stopsIn(element).filter((stop) => !stop.closest(".card"));

function nameSuccessors(shown, drawn) {
    pairUpIfAlike(stopsOutsideCards(shown), stopsOutsideCards(drawn));
    const cards = cardsIn(drawn);
    for (const card of cardsIn(shown)) {
        const successor = cards.find((other) => nameOf(other) === nameOf(card));
        if (!successor) continue;
        nameSuccessor(card, successor);
        pairUpIfAlike(stopsIn(card), stopsIn(successor));
        pairUp(fieldsIn(card), fieldsIn(successor));
        if (card.matches("details")) successor.open = card.open;
    }
}

// Shows the children of `drawn` in place of those of `shown`, of which drafts stay. The card whose button is at work
// stays where the person looks at it. `successor` gets the focus of what has no successor in `drawn`.
export function replaceChildren(shown, drawn, successor) {
    const before = shown.querySelector("button[aria-busy]")?.closest(".card");
    const top = before?.getBoundingClientRect().top;
    nameSuccessors(shown, drawn);
    const staying = stayingElements(shown, drawn);
    redrawAround(shown, drawn, staying, successor);
    // A form tells in its card's title that it holds a draft, and that title is new.
    for (const form of shown.querySelectorAll("form")) form.dispatchEvent(new Event("input"));
    const after = before && cardsIn(shown).find((card) => nameOf(card) === nameOf(before));
    if (after) window.scrollBy({ top: after.getBoundingClientRect().top - top, behavior: "instant" });
}
