import { el } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { outcomeBadge, tableCard } from "../elements.js";

// A tool's name may wrap after each word.
const toolName = (name) => el("code", {}, name.split(/(?<=_)/).map((word) => [word, el("wbr")]));

const COLUMNS = [
    { title: "When", kind: "time", cell: (entry) => localTime(entry.at) },
    { title: "Who", kind: "person", cell: (entry) => entry.actor },
    { title: "Tool", kind: "name", cell: (entry) => toolName(entry.tool) },
    { title: "Result", kind: "tight", cell: (entry) => outcomeBadge(entry.outcome) },
    { title: "Detail", kind: "prose", cell: (entry) => entry.summary },
];

export const activityTab = {
    key: "audit",
    title: "Activity",
    icon: "activity",
    draw: (space) => tableCard("Latest actions", COLUMNS, space.overview.audit, "No action yet."),
};
