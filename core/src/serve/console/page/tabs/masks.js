// The two kinds of code that mask columns and that only a person may enable: built-in packs and agents' transforms.

import { el } from "@tavro/ui/dom.js";
import { dotted, localTime } from "@tavro/ui/text.js";

import { BY, path } from "../api.js";
import { button, checkboxes } from "../controls.js";
import {
    badge, captioned, card, codeBlock, columns, empty, folded, inline, muted, part, textOf,
} from "../elements.js";

const STATE_TONES = { on: "ok", requested: "accent" };

const HOOKS = {
    policy: "in access policies",
    fetch: "before a connector stores what it reads",
    view: "in views and queries",
};

async function decide(space, route, decision) {
    await space.api.put(route, { ...decision, by: BY });
    return space.reload;
}

function heading(name, state, ...lines) {
    return el("div", { class: "titles" },
        inline(el("h4", { text: name }), badge(state, STATE_TONES[state])),
        lines.filter(Boolean).map((line) => muted(line)));
}

function packPart(space, pack) {
    const isOn = pack.state === "on";
    const offered = [...new Set(pack.transforms.flatMap((transform) => transform.hooks))];
    const hooks = checkboxes("Hooks: where the masks may run", offered, pack.granted_hooks);
    // The hooks are granted with the enabling, so they change only while the pack is paused.
    hooks.element.disabled = isOn;
    const toggle = () => decide(space, path`/packs/${pack.id}`, { enabled: !isOn, hooks: hooks.chosen() });
    const enable = button("Enable masks", toggle, { look: "primary", disabled: pack.granted_hooks.length === 0 });
    hooks.element.addEventListener("input", () => (enable.disabled = hooks.chosen().length === 0));
    return part(null,
        heading(pack.name, pack.state, pack.purpose),
        folded("Code", pack.transforms.map(({ mask, code }) => captioned(mask, codeBlock(code)))),
        el("div", { "class": "stack", "data-fields": pack.id },
            hooks.element,
            muted(offered.map((hook) => `${hook}: ${HOOKS[hook]}`).join(" · ")),
            inline(isOn ? button("Pause masks", toggle) : enable)));
}

function decisionLine(transform) {
    return dotted(
        transform.requested_by && `Requested by ${transform.requested_by} ${localTime(transform.requested_at)}`.trim(),
        transform.enabled_by && `Enabled by ${transform.enabled_by} ${localTime(transform.enabled_at)}`.trim(),
        transform.reason,
    );
}

function transformSwitch(space, transform) {
    // With the hash, the server enables only the code that is shown here.
    const set = (enabled) => decide(space, path`/transforms/${transform.name}`, { enabled, hash: transform.hash });
    if (transform.state === "on") return button("Pause transform", () => set(false));
    return [
        button("Enable transform", () => set(true), { look: "primary", disabled: !transform.tested_this_version }),
        !transform.tested_this_version && badge("this code has no clean test", "warn"),
    ];
}

const quoted = (value) => (value === null ? "nothing" : `“${textOf(value)}”`);

// What became of the values on which the transform was tried. Those of tables are not kept.
function trialList({ values }) {
    const before = ({ from, input }) => (from === "table" ? "a stored value" : quoted(input));
    return el("ul", {}, values.map((value) => el("li", {}, `${before(value)} → ${quoted(value.output)}`)));
}

function transformPart(space, transform) {
    const about = [transform.title, transform.purpose].filter(Boolean).join(": ");
    return part(null,
        heading(transform.name, transform.state, about, decisionLine(transform)),
        columns(
            captioned("Code", codeBlock(transform.code)),
            captioned("What it made of the values that it was tried on", transform.test ? trialList(transform.test)
                : muted("No test yet."))),
        inline(transformSwitch(space, transform)));
}

export async function masksCard(space) {
    const { extensions } = await space.api.get("/packs");
    return card("Built-in masks", extensions.map((pack) => packPart(space, pack)));
}

export async function transformsCard(space) {
    const { transforms } = await space.api.get("/transforms");
    const parts = transforms.map((transform) => transformPart(space, transform));
    return card("Transforms", parts.length > 0 ? parts : empty("No transform yet."));
}
