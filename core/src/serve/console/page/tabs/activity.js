import { el } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { path } from "../api.js";
import { button, checkbox, searchField } from "../controls.js";
import { card, empty, inline, outcomeBadge, table } from "../elements.js";
import { Region } from "../region.js";

// A tool's name may wrap after each word.
const toolName = (name) => el("code", {}, name.split(/(?<=_)/).map((word) => [word, el("wbr")]));

const COLUMNS = [
    { title: "When", kind: "time", cell: (entry) => localTime(entry.at) },
    { title: "Who", kind: "person", cell: (entry) => entry.actor },
    { title: "Tool", kind: "name", cell: (entry) => toolName(entry.tool) },
    { title: "Result", kind: "tight", cell: (entry) => outcomeBadge(entry.outcome) },
    { title: "Detail", kind: "prose", cell: (entry) => entry.summary },
];

function draw(space) {
    const list = new Region();
    const withReads = el("input", { type: "checkbox", on: { change: () => list.draw(() => drawAfter([])) } });
    let search = "";

    async function drawAfter(entries) {
        const only = withReads.checked ? "" : "changes";
        const { audit, has_more: hasMore } =
            await space.api.get(path`/activity?search=${search}&before=${entries.at(-1)?.id ?? ""}&only=${only}`);
        entries = [...entries, ...audit];
        if (entries.length === 0) return empty(search ? "Nothing found." : "No action yet.");
        const showOlder = () => list.draw(() => drawAfter(entries));
        return [table("Latest actions", COLUMNS, entries), hasMore && inline(button("Show older", showOlder))];
    }

    const find = (text) => {
        search = text.trim();
        list.draw(() => drawAfter([]));
    };
    find("");
    return card("Latest actions",
        searchField("Table, person or connector", "", find),
        checkbox("Also show what people under an access policy have read", withReads),
        list.element);
}

export const activityTab = {
    key: "audit",
    title: "Activity",
    icon: "activity",
    intro: "Who changed what in this workspace, newest first.",
    drawnWhenShown: true,
    draw,
};
