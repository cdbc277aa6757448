// What a policy does, in words: whom it binds, and which tables and columns vanish, are masked or stay open.

import { el, fewOf } from "@tavro/ui/dom.js";
import { counted, someOf } from "@tavro/ui/text.js";

import { captioned, muted, note, strong } from "../elements.js";

function maskLine({ column, mask, example, shown }) {
    const left = shown ? `“${example}” reads “${shown}”` : "nothing of it is left";
    return el("p", {}, "Masked: ", strong(column), ", ", example === null ? `by ${mask}` : left);
}

const isOwnColumn = (name) => !name.startsWith("_");
const namesLine = (says, names) => names.length > 0 && el("p", {}, `${says}: `, fewOf(names));

function tableItem({ table, rows, open, masked, hidden }) {
    const which = rows ? ["only the rows where ", el("code", { text: rows })] : "all rows";
    return el("li", { class: "item titles" },
        el("p", {}, strong(table), ": ", which),
        namesLine("Open", open),
        masked.map(maskLine),
        namesLine("Hidden", hidden.filter(isOwnColumn)));
}

function peopleLine({ kind, principal }, { people }) {
    if (kind !== "team") return muted("It binds everybody who comes through ", strong(principal), ".");
    const team = ["the team ", strong(principal)];
    if (people.length === 0) return muted("It binds ", team, ", which has no member yet.");
    return muted("It binds ", team, `, ${people.length === 1 ? "one person" : `${people.length} people`}: `, fewOf(people));
}

const tablesLine = (names, says) =>
    names.length > 0 && muted(`${says} ${counted(names.length, "other table")}: `, fewOf(names));

// What the approval of a request to retire a policy does.
export function endingNote({ kind, principal, effect }) {
    const { people, bound_alone: alone } = effect ?? {};
    return note([
        "This request ends the policy.",
        kind !== "team" && `Whoever comes through ${principal} will see all data that their rights and teams allow.`,
        alone?.length > 0 && `No policy will bind ${someOf(alone)}: they will see all data that their rights allow.`,
        people?.length > alone?.length && "Whoever is bound by other teams' policies too will see only what those show.",
    ].filter(Boolean).join(" "), "warn");
}

export function effectPart(review) {
    const { effect, kind, status } = review;
    if (!effect) return muted("This rule does not fit the server any more, so it shows nothing.");
    return captioned(status === "retired" ? "What it did:" : "What it does:", el("div", { class: "stack" },
        peopleLine(review, effect),
        effect.tables.length > 0 && el("ul", { class: "plain" }, effect.tables.map(tableItem)),
        tablesLine(effect.hidden_tables, kind === "team" ? "It does not show" : "It hides"),
        tablesLine(effect.kept_tables, "It changes nothing in"),
        kind === "team" && muted("Whoever is in several teams sees what any of their policies shows.")));
}

export function changesPart({ changes, diff_with_active: diff }) {
    if (!diff) return null;
    const line = ({ what, before, after }) => el("li", {}, strong(what), `: ${before} → ${after}`);
    return captioned(`What changes against the active version ${diff.against_version}:`,
        changes.length > 0 ? el("ul", {}, changes.map(line)) : muted("Nothing that anybody sees."));
}
