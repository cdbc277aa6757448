// Draws lists without disturbing the person. A screen describes each item as plain data and may do so as often as it
// likes: an item's element is built anew only when its description changed, and the focus moves over to it.

const CONTROLS = "button, input, a[href]";

const descriptions = new WeakMap();  // element -> { key, text }
const successors = new WeakMap();  // control of a replaced element -> the control in its place

export function controlsOf(element) {
    return [...(element.matches(CONTROLS) ? [element] : []), ...element.querySelectorAll(CONTROLS)];
}

function noteSuccessors(replaced, fresh) {
    const controls = controlsOf(fresh);
    controlsOf(replaced).forEach((control, index) => successors.set(control, controls[index] ?? controls.at(-1)));
}

// Focuses the control, or the one that was drawn in its place since.
export function refocus(control) {
    while (control && !control.isConnected) control = successors.get(control);
    control?.focus({ preventScroll: true });
}

function elementFor(item, before, build) {
    const text = JSON.stringify(item);
    if (before && descriptions.get(before).text === text) return before;
    const element = build(item);
    descriptions.set(element, { key: item.key, text });
    if (before) noteSuccessors(before, element);
    return element;
}

// Makes the container's children those of `items`, and gives them. Each item has a `key` that names it in the list.
// `build(item)` may use nothing but the item and what its handlers look up when they run.
export function draw(container, items, build) {
    const focused = container.contains(document.activeElement) ? document.activeElement : null;
    const known = new Map([...container.children].map((child) => [descriptions.get(child)?.key, child]));
    known.delete(undefined);
    const elements = items.map((item) => {
        const before = known.get(item.key);
        known.delete(item.key);
        return elementFor(item, before, build);
    });

    const wanted = new Set(elements);
    for (const child of [...container.childNodes]) if (!wanted.has(child)) child.remove();
    let place = container.firstChild;
    for (const element of elements) {
        if (element === place) place = place.nextSibling;
        else container.insertBefore(element, place);
    }
    if (focused && focused !== document.activeElement) refocus(focused);
    return elements;
}

// As `draw`, for a container that shows one thing, or nothing when the item is null.
export function drawOne(container, item, build) {
    draw(container, item ? [{ key: "only", ...item }] : [], build);
}
