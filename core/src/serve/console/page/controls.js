// Buttons, fields and forms.

import { assistantUrl } from "@tavro/ui/assistant.js";
import { copyText } from "@tavro/ui/copy.js";
import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";
import { returnFocus } from "@tavro/ui/redraw.js";
import { Failure } from "@tavro/ui/server.js";
import { endFailure, toast } from "@tavro/ui/toast.js";
import { visible } from "@tavro/ui/visible.js";

import { holdsDraft, sentFields } from "./carry_over.js";
import { badge, classes } from "./elements.js";
import { toastFailure } from "./failure.js";

const REQUEST_LIMIT = 1500;

// The control and the buttons beside it are disabled while the action runs, so that a double click sends once, and no
// second decision overtakes the first. A failure is toasted. An action that has stored what the control's fields hold
// gives the function that is to follow, which draws the page anew.
export async function runAction(control, action) {
    const markStored = sentFields(control);
    const resting = [...control.parentElement.querySelectorAll(":scope > button:enabled")];
    for (const button of resting) button.disabled = true;
    control.setAttribute("aria-busy", true);
    endFailure();
    try {
        const follow = await action();
        if (follow) markStored();
        await follow?.();
    } catch (error) {
        toastFailure(error);
    }
    for (const button of resting) button.disabled = false;
    control.removeAttribute("aria-busy");
    returnFocus(control);
}

// `look` holds classes of .btn; all other options are attributes.
export function button(label, action, { look, ...attributes } = {}) {
    const element = el("button", { type: "button", class: classes("btn", look), ...attributes }, label);
    element.addEventListener("click", () => runAction(element, action));
    return element;
}

// Enter in a field of its form presses it too.
export function submitButton(label, action) {
    return button(label, action, { type: "submit", look: "primary" });
}

export function form(...children) {
    const submit = (event) => event.preventDefault();
    return el("form", { class: "stack", novalidate: true, on: { submit } }, children);
}

// Fields side by side, with their button at the end.
export const fieldRow = (...children) => el("div", { class: "field-row" }, children);

// Fields that hold what is stored. What a person changes there looks as if it were in force, so the card's title says
// that it is not saved yet, and only then is the form's button the primary one.
export function storedForm(fields, label, save) {
    const submit = button(label, save, { type: "submit" });
    const hint = el("span", {}, " ", badge("Not saved yet", "warn"));
    const element = form(fieldRow(fields, submit));
    element.addEventListener("input", () => {
        const edited = holdsDraft(element);
        submit.classList.toggle("primary", edited);
        if (edited) element.closest(".card").querySelector("h3").append(hint);
        else hint.remove();
    });
    return element;
}

export function field(label, control) {
    return el("label", { class: "field" }, el("span", { text: label }), control);
}

export function input(attributes) {
    return el("input", { type: "text", autocomplete: "off", spellcheck: "false", ...attributes });
}

export function checkbox(label, control) {
    return el("label", { class: "check" }, control, label);
}

// One checkbox for each name. `chosen()` gives the checked names in their order, and `stored()` those that were checked
// before the person changed anything.
export function checkboxes(legend, names, checked) {
    const boxes = names.map((name) => el("input", { type: "checkbox", value: name, checked: checked.includes(name) }));
    return {
        element: el("fieldset", { class: "checks" },
            el("legend", { text: legend }),
            boxes.map((box) => checkbox(box.value, box))),
        chosen: () => boxes.filter((box) => box.checked).map((box) => box.value),
        stored: () => boxes.filter((box) => box.defaultChecked).map((box) => box.value),
    };
}

const SEARCH_PAUSE_MS = 300;

// Searches once for each pause in typing.
export function searchField(label, value, search) {
    const control = input({ type: "search", placeholder: label, value });
    let pause;
    control.addEventListener("input", () => {
        clearTimeout(pause);
        pause = setTimeout(() => search(control.value), SEARCH_PAUSE_MS);
    });
    return el("label", { class: "search" }, el("span", { class: "sr-only", text: label }), icon("search"), control);
}

async function copy(text) {
    try {
        await copyText(text);
    } catch {
        throw new Failure("Copy failed");
    }
    toast("Copied");
}

export function copyButton(text, attributes) {
    return button("Copy", () => copy(text), attributes);
}

// Hands a request that needs an agent to the person's assistant. `look` holds classes of .btn. The agent reads nothing
// that the person would not see.
export function ask(space, label, request, look = "small") {
    const text = visible(`Using Tavro, in workspace "${space.called}", ${request}`).slice(0, REQUEST_LIMIT);
    const link = el("a", {
        class: classes("btn", look),
        href: assistantUrl(text),
        target: "_blank",
        rel: "noopener noreferrer",
        on: { click: () => space.api.track("console_ask_claude") },
    }, icon("sparkle"), label);
    const copyLook = classes("quiet", look.includes("small") && "small");
    return el("span", { class: "pair ask" },
        link,
        copyButton(text, { look: copyLook, title: "Copy the request" }));
}
