// Redraws a part of a page without taking the keyboard from the person. Which elements stay is for the page to say.
// Those keep their place in the document, and one that goes hands the focus to its successor.

import { bringFocus } from "./aim.js";

// What Tab can reach.
export const STOPS = 'a[href], button, input, select, textarea, summary, [tabindex="0"]';

const successors = new WeakMap();  // element -> what gets the focus once the element is gone

// Names the successor of an element, and of everything in it that has none of its own.
export function nameSuccessor(element, successor) {
    successors.set(element, successor);
}

function successorOf(element) {
    while (element && !successors.has(element)) element = element.parentElement;
    return successors.get(element);
}

// Chromium leads Tab past everything in a <details> that can take the focus itself. So its summary takes it.
export function focusOn(element) {
    const place = element.matches("details") ? element.querySelector("summary") : element;
    place.focus({ preventScroll: true });
    return place;
}

// Focuses the element, or what took its place since.
export function refocus(element) {
    // A frame must not take the focus from the page around it.
    if (window.parent !== window && !document.hasFocus()) return;
    let target = element;
    while (target && !target.isConnected) target = successorOf(target);
    if (!target) return;
    const focused = focusOn(target);
    if (target === element) return;
    bringFocus(focused);
    if (typeof element.selectionStart === "number" && target.type === element.type)
        target.setSelectionRange(element.selectionStart, element.selectionEnd);
}

// For a control that lost the focus because it was disabled or redrawn. Whatever has the focus by now keeps it.
export function returnFocus(control) {
    if (document.activeElement === document.body) refocus(control);
}

// Makes these nodes the container's children. `successor` is that of the ones that go and have none yet.
export function redraw(container, nodes, successor) {
    const focused = container.contains(document.activeElement) ? document.activeElement : null;
    const staying = new Set(nodes);
    for (const node of [...container.childNodes]) {
        if (staying.has(node)) continue;
        node.remove();
        if (successor && !successors.has(node)) successors.set(node, successor);
    }
    let place = container.firstChild;
    for (const node of nodes) {
        if (node === place) place = place.nextSibling;
        else container.insertBefore(node, place);
    }
    if (focused && focused !== document.activeElement) refocus(focused);
}
