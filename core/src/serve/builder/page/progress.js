// What has become of each chosen entity, and the end of the session.

import { el } from "@tavro/ui/dom.js";
import { icon, spinner } from "@tavro/ui/icons.js";
import { counted } from "@tavro/ui/text.js";

import { badge, muted, note, row, rows, section } from "./parts.js";

function tinted(name, tone) {
    const symbol = icon(name);
    symbol.classList.add(tone);
    return symbol;
}

function builtDetails({ table, columns, unmapped = [], note: remark }) {
    const properties = unmapped.map(({ property, reason }) => (reason ? `${property} (${reason})` : property));
    return [
        el("p", { class: "muted" }, el("code", { text: table }), columns > 0 && ` · ${counted(columns, "column")}`),
        properties.length > 0 && muted(`Not brought in: ${properties.join(", ")}`),
        muted(remark),
    ];
}

function entityRow(state, name, status) {
    const title = state.entities?.find((entity) => entity.name === name)?.label || name;
    if (status.state === "done") {
        return row(tinted("check-circle", "ok"), title, badge("Done", "ok"), builtDetails(status));
    }
    if (status.state === "failed") {
        return row(tinted("alert", "bad"), title, badge("Failed", "bad"), muted(status.note));
    }
    if (name === state.current) return row(spinner(), title, badge("Being built", "accent"));
    return row(tinted("clock", "muted"), title, badge("Waiting"));
}

export function entityProgress({ state }) {
    const statuses = Object.entries(state.entity_status ?? {});
    return section("progress", rows(statuses.map(([name, status]) => entityRow(state, name, status))));
}

const CHECKS = {
    ok: { tone: "ok", symbol: "check-circle", title: "The check passed" },
    partial: { tone: "warn", symbol: "alert", title: "The check passed in part" },
};

// What a failed check needs, by the phase to which it led: the secrets were refused, or something else is wrong.
const FAILURES = {
    secrets: { heading: "The access was refused", advice: "Type it again, and the agent goes on." },
    verify: {
        heading: "The check failed",
        advice: "The agent looks for the cause. Type the access again only if it was wrong.",
    },
};

export const failedCheck = ({ phase, verify }) => verify?.status === "failed" && FAILURES[phase];

// The heading tells that the check failed, so the note only tells why.
function failureNote({ verify }, { advice }) {
    return note("bad", icon("alert"), verify.note && el("p", { text: verify.note }), el("p", { text: advice }));
}

export function checkNote({ state }) {
    const failure = failedCheck(state);
    if (failure) return failureNote(state, failure);
    const check = CHECKS[state.verify?.status];
    if (!check) return null;
    const { note: text } = state.verify;
    return note(check.tone, icon(check.symbol), el("p", {}, el("b", { text: check.title }), text && `: ${text}`));
}

export function closingWords() {
    return muted("Nothing runs by itself yet: ask your agent to fill the tables, and enable their schedules in the " +
        "console.");
}
