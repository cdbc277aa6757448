import { el } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { path } from "../api.js";
import { ask, button, checkbox, searchField } from "../controls.js";
import { card, empty, inline, outcomeBadge, table } from "../elements.js";
import { Region } from "../region.js";

// A tool's name may wrap after each word.
const toolName = (name) => el("code", {}, name.split(/(?<=_)/).map((word) => [word, el("wbr")]));

// The tools that write rows.
const WRITERS = ["sql_execute", "table_upsert", "import_run", "connector_run", "outbox_cancel", "outbox_take_theirs"];

// What was loaded into which table, and whether it was a dry run, in the words of a person.
function shownSummary(summary) {
    const [, source, target, dry] = /^(.*) -> (\w+) dry=(true|false)$/.exec(summary ?? "") ?? [];
    return target ? `${source} → ${target}${dry === "true" ? " (dry run: nothing written)" : ""}` : summary;
}

// Leads from a figure to the rows that have changed it.
function askForFigure(space, { tool, outcome, summary }) {
    if (outcome === "refused" || (tool !== "question_define" && tool !== "question_run")) return null;
    return el("div", {}, ask(space, "Why did it change?",
        `find out why the question "${summary}" gives another figure than before. Ask me which one I noted, and ` +
        "when. Compare it with the recorded ones (question_history), and show me the rows that have changed since, with " +
        "their old and new values (table_history).", "quiet small link"));
}

// Leads to the rows that the entry's action has changed.
function askForRows(space, { at, actor, tool, outcome, summary }) {
    if (outcome === "refused" || !WRITERS.includes(tool) || summary?.endsWith(" dry=true")) return null;
    // Two of them may have ended within the same second.
    return el("div", {}, ask(space, "What changed?",
        `show me which rows ${actor} changed with ${tool}, which ended at ${at} UTC, with their old and new values ` +
        `(table_history). Undo it only if I then ask you to. The activity says of it: ${summary}`, "quiet small link"));
}

const columns = (space) => [
    { title: "When", kind: "time", cell: (entry) => localTime(entry.at) },
    { title: "Who", kind: "person", cell: (entry) => entry.actor },
    { title: "Tool", kind: "name", cell: (entry) => toolName(entry.tool) },
    { title: "Result", kind: "tight", cell: (entry) => outcomeBadge(entry.outcome) },
    { title: "Detail", kind: "prose", cell: (entry) =>
        [shownSummary(entry.summary), askForRows(space, entry), askForFigure(space, entry)] },
];

const DAY = /^(\d{4})-(\d\d)-(\d\d)$/;

// What the server is to look for: a text, or a day by the person's own clock, in the server's times.
function queryFor(text) {
    const [, year, month, day] = DAY.exec(text) ?? [];
    if (!day) return path`search=${text}`;
    const start = (date) => new Date(year, month - 1, date).toISOString().slice(0, 19).replace("T", " ");
    return path`from=${start(day)}&until=${start(Number(day) + 1)}`;
}

// A day as the search takes it.
const today = () => localTime(new Date().toISOString()).slice(0, 10);

const nothingFound = (text) => (DAY.test(text) ? "Nothing found." : `Nothing found. A day is written like ${today()}.`);

function draw(space) {
    const list = new Region();
    const withReads = el("input", { type: "checkbox", on: { change: () => list.draw(() => drawAfter([])) } });
    let search = "";

    async function drawAfter(entries) {
        const only = withReads.checked ? "" : "changes";
        const { audit, has_more: hasMore } = await space.api.get(`/activity?${queryFor(search)}` +
            path`&before=${entries.at(-1)?.id ?? ""}&only=${only}`);
        entries = [...entries, ...audit];
        if (entries.length === 0) return empty(search ? nothingFound(search) : "No action yet.");
        const showOlder = () => list.draw(() => drawAfter(entries));
        return [table("Latest actions", columns(space), entries), hasMore && inline(button("Show older", showOlder))];
    }

    const find = (text) => {
        search = text.trim();
        list.draw(() => drawAfter([]));
    };
    find("");
    return card("Latest actions",
        searchField(`Table, figure, person or a day like ${today()}`, "", find),
        checkbox("Also show what people under an access policy have read", withReads),
        list.element);
}

export const activityTab = {
    key: "audit",
    title: "Activity",
    icon: "activity",
    intro: "Who changed what in this workspace, newest first. An agent acts in the name of its person. To undo a " +
        "change, choose “What changed?”, and then ask Claude to undo it.",
    drawnWhenShown: true,
    draw,
};
