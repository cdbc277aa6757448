// Draws lists without disturbing the person. A screen describes each item as plain data and may do so as often as it
// likes: an item's element is built anew only when its description changed, and the focus moves over to it.

import { nameSuccessor, redraw } from "../redraw.js";

const CONTROLS = "button, input, a[href]";

const descriptions = new WeakMap();  // element -> { key, text }

export function controlsOf(element) {
    return [...(element.matches(CONTROLS) ? [element] : []), ...element.querySelectorAll(CONTROLS)];
}

function nameSuccessors(replaced, fresh) {
    const controls = controlsOf(fresh);
    controlsOf(replaced).forEach((control, index) => nameSuccessor(control, controls[index] ?? controls.at(-1)));
}

function elementFor(item, before, build) {
    const text = JSON.stringify(item);
    if (before && descriptions.get(before).text === text) return before;
    const element = build(item);
    descriptions.set(element, { key: item.key, text });
    if (before) nameSuccessors(before, element);
    return element;
}

// Makes the container's children those of `items`, and gives them. Each item has a `key` that names it in the list.
// `build(item)` may use nothing but the item and what its handlers look up when they run.
export function draw(container, items, build) {
    const known = new Map([...container.children].map((child) => [descriptions.get(child)?.key, child]));
    known.delete(undefined);
    const elements = items.map((item) => {
        const before = known.get(item.key);
        known.delete(item.key);
        return elementFor(item, before, build);
    });
    redraw(container, elements);
    return elements;
}

// As `draw`, for a container that shows one thing, or nothing when the item is null.
export function drawOne(container, item, build) {
    draw(container, item ? [{ key: "only", ...item }] : [], build);
}
