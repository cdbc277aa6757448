// Menus that a button opens. At most one is open; a click elsewhere, Escape and Tab close it.

import { el } from "../dom.js";
import { listen } from "../model.js";

let open = null;  // { button, popup }

function setOpen({ button, popup }, isOpen) {
    popup.hidden = !isOpen;
    button.setAttribute("aria-expanded", isOpen);
}

function closeMenu() {
    if (!open) return;
    if (open.popup.contains(document.activeElement)) open.button.focus();
    setOpen(open, false);
    open = null;
}

export function isMenuOpenIn(container) {
    return open !== null && container.contains(open.popup);
}

const entriesOf = (popup) => [...popup.querySelectorAll("button")];

function openMenu(menu) {
    closeMenu();
    open = menu;
    setOpen(menu, true);
    (menu.popup.querySelector("[aria-checked=true]") ?? entriesOf(menu.popup)[0])?.focus();
    menu.popup.scrollIntoView({ block: "nearest" });
}

// Makes the button open and close the popup, whose buttons are the entries.
export function attachMenu(button, popup, onOpen) {
    const menu = { button, popup };
    button.setAttribute("aria-haspopup", "menu");
    setOpen(menu, false);
    button.addEventListener("click", () => {
        if (open === menu) return closeMenu();
        openMenu(menu);
        onOpen?.();
    });
    // The menu closes before an entry's handler runs, so that what the entry opens gives the focus back to the button.
    popup.addEventListener("click", (event) => event.target.closest("button") && closeMenu(), true);
}

// `lead` is the icon or tile in front. An entry with `checked` true or false is one of several to choose from.
export function menuEntry({ lead, text, checked, choose }) {
    const role = checked === undefined ? "menuitem" : "menuitemradio";
    const attributes = { type: "button", role, "aria-checked": checked, tabindex: -1, on: { click: choose } };
    return el("button", attributes, lead, el("span", { class: "one-line", text }));
}

// The button with a menu of these entries below it.
export function withMenu(button, entries) {
    const popup = el("div", { class: "menu", role: "menu" }, entries.map(menuEntry));
    attachMenu(button, popup);
    return el("div", { class: "menu-anchor" }, button, popup);
}

// The entry to which the key leads from the focused one; undefined for another key.
function arrowTarget(entries, key) {
    const at = entries.indexOf(document.activeElement);
    const next = entries[(at + 1) % entries.length];
    const previous = entries.at(Math.max(at, 0) - 1);
    return { ArrowDown: next, ArrowUp: previous, Home: entries[0], End: entries.at(-1) }[key];
}

function onKey(event) {
    if (!open?.popup.isConnected) return;
    if (event.key === "Tab") return closeMenu();
    const target = arrowTarget(entriesOf(open.popup), event.key);
    if (!target && event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    if (target) target.focus();
    else closeMenu();
}

// Keys are heard on their way down, so that Escape closes an open menu and not also the sheet beneath it.
document.addEventListener("keydown", onKey, true);
document.addEventListener("click", (event) => {
    if (open && !open.button.contains(event.target) && !open.popup.contains(event.target)) closeMenu();
});
listen("leave", closeMenu);
