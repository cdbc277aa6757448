// The inputs for a connector's secrets. What is typed lives in these inputs alone, until it goes into the one call.

import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";

import { actions, badge, button, link, muted, note, section } from "./parts.js";
import { failedCheck } from "./progress.js";

const filledInputs = () => [...document.querySelectorAll(".slot input")].filter((input) => input.value.trim() !== "");

async function save(session) {
    const inputs = filledInputs();
    if (inputs.length === 0) return document.querySelector(".slot input").focus();
    const values = Object.fromEntries(inputs.map(({ name, value }) => [name, value]));
    if (!(await session.act("secrets", { values }))) return;
    // What was typed while the request ran has not been saved, so it stays.
    for (const input of inputs) if (input.value === values[input.name]) input.value = "";
}

function slotField(session, { name, label, secret, filled }) {
    const isRefused = session.state.phase === "secrets" && failedCheck(session.state);
    const saved = filled && !isRefused && badge("Saved", "ok");
    const id = `slot-${name}`;
    // The frame may not submit a form, so the Enter key is handled here.
    const keydown = (event) => event.key === "Enter" && !event.isComposing && save(session);
    return el("div", { "class": "slot", "data-key": name },
        el("div", { class: "inline" }, el("label", { for: id, text: label }), saved),
        el("input", {
            id,
            name,
            type: secret ? "password" : "text",
            placeholder: filled && "Type again to replace it",
            autocomplete: "off",
            autocapitalize: "off",
            spellcheck: "false",
            on: { keydown },
        }));
}

function signInNote({ state }) {
    const text = `After saving, you finish the sign-in to ${state.name} in the console, under Connectors.`;
    return state.oauth_sign_in_in_window && note("", icon("info"), el("p", { text }));
}

export function secretInputs(session) {
    const slots = session.state.slots ?? [];
    if (slots.length === 0) return section("secrets", signInNote(session));
    const primary = session.state.phase === "secrets";
    return section("secrets",
        muted("What you type here goes to Tavro. The agent never sees it."),
        slots.map((slot) => slotField(session, slot)),
        signInNote(session),
        actions(
            button("Save", { primary, disabled: session.acting }, () => save(session)),
            link(session, "How to get it", slots.find((slot) => slot.help_url)?.help_url)));
}
