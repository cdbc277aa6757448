// The two questions to the person: how to sign in, and what to bring in.

import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";

import { actions, badge, button, link, muted, row, rows, rowsClass, section } from "./parts.js";

// The input is named by the label alone; the details describe it.
function choice(id, input, label, details, aside) {
    return el("div", { "class": "row choice", "data-key": id },
        el("input", { id, "aria-describedby": `${id}-details`, ...input }),
        el("div", { class: "grow" },
            el("div", { class: "title" }, el("label", { for: id, text: label }), aside),
            el("div", { id: `${id}-details`, class: "grow" }, details)));
}

const group = (role, items) => el("div", { "class": rowsClass(items), role, "aria-labelledby": "status" }, items);

function methodChoice(session, method, index) {
    const checked = index === (session.draft.method ?? 0);
    const input = { type: "radio", name: "method", checked, on: { change: () => session.choose({ method: index }) } };
    const scopes = method.scopes ?? [];
    return choice(`method-${index}`, input, method.label, [
        el("p", { text: method.how_to_get_summary }),
        muted(method.notes),
        scopes.length > 0 && el("div", { class: "inline" }, muted("Scopes"), scopes.map((scope) => badge(scope))),
        link(session, "How to get it", method.how_to_get_url),
    ]);
}

export function authChoice(session) {
    const methods = session.state.auth_methods ?? [];
    const send = () => session.act("answer", { step: "auth", index: session.draft.method ?? 0 });
    return section("auth",
        group("radiogroup", methods.map((method, index) => methodChoice(session, method, index))),
        actions(button("Continue", { primary: true, disabled: session.acting }, send)));
}

const tickedNames = (session) => session.draft.entities ?? session.state.preselected ?? [];

function tick(session, name, ticked) {
    const others = tickedNames(session).filter((other) => other !== name);
    session.choose({ entities: ticked ? [...others, name] : others });
}

function entityChoice(session, { name, label, description }) {
    const status = session.state.entity_status?.[name];
    const change = (event) => tick(session, name, event.target.checked);
    const input = { type: "checkbox", checked: tickedNames(session).includes(name), on: { change } };
    const failed = status?.state === "failed";
    const failure = failed && status.note && el("p", { class: "bad", text: status.note });
    const details = [muted(description), failure];
    return choice(`entity-${name}`, input, label || name, details, failed && badge("Failed", "bad"));
}

function builtStreams(names) {
    const line = (name) => row(icon("table"), name, badge("Built", "ok"));
    return names.length > 0 && section("built", el("h2", { text: "Already in this connector" }), rows(names.map(line)));
}

// Two entries of a report can have the same name, and the answer could not tell them apart.
function distinctEntities({ entities }) {
    return (entities ?? []).filter(({ name }, index) => entities.findIndex((other) => other.name === name) === index);
}

export function entitiesChoice(session) {
    const chosen = () => distinctEntities(session.state).map(({ name }) => name)
        .filter((name) => tickedNames(session).includes(name));
    const send = () => session.act("answer", { step: "entities", names: chosen() });
    const entities = distinctEntities(session.state);
    return [
        builtStreams(session.state.existing_streams ?? []),
        section("entities",
            group("group", entities.map((entity) => entityChoice(session, entity))),
            actions(
                button("Bring these in", { primary: true, disabled: session.acting || chosen().length === 0 }, send),
                muted(`${chosen().length} of ${entities.length} chosen`))),
    ];
}
