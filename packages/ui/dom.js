// Builds elements. Texts only ever become text nodes, and unseen characters become marks, so whatever an agent or a
// provider wrote is safe to show.

import { visible } from "./visible.js";

const isAbsent = (value) => value === null || value === undefined || value === false;

// Lists are flattened; null, undefined, false and the empty text are left out.
const nodesOf = (children) => children.flat(Infinity)
    .filter((child) => !isAbsent(child) && child !== "")
    .map((child) => (child instanceof Node ? child : visible(child)));

// el("button", { class: "btn", text: "Save", disabled: busy, on: { click: save } }, ...children)
// `text` sets the text, `on` adds listeners, and every other key is an attribute. An attribute that is null, undefined
// or false is left out and one that is true is empty; those of ARIA, which need the words, get "true" and "false".
export function el(tag, attributes, ...children) {
    const element = document.createElement(tag);
    for (const [name, value] of Object.entries(attributes ?? {})) {
        if (name.startsWith("aria-") && typeof value === "boolean") element.setAttribute(name, value);
        else if (isAbsent(value)) continue;
        else if (name === "text") element.textContent = visible(value);
        else if (name === "on") Object.entries(value).forEach((listener) => element.addEventListener(...listener));
        else element.setAttribute(name, value === true ? "" : value);
    }
    element.append(...nodesOf(children));
    return element;
}

// Replaces an element's children, which are given as to `el`.
export function fill(element, ...children) {
    element.replaceChildren(...nodesOf(children));
    return element;
}

const FEW = 5;

// The first names, and the others behind their number.
export function fewOf(names) {
    if (names.length <= FEW + 1) return names.join(", ");
    const others = names.slice(FEW);
    return [
        names.slice(0, FEW).join(", "),
        el("details", { class: "more" }, el("summary", { text: `${others.length} more` }), others.join(", ")),
    ];
}
