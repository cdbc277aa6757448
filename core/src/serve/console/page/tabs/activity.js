import { el } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { outcomeBadge, tableCard } from "../elements.js";

const COLUMNS = [
    { title: "When", kind: "time", cell: (entry) => localTime(entry.at) },
    { title: "Who", kind: "prose", cell: (entry) => entry.actor },
    { title: "Tool", kind: "tight", cell: (entry) => el("code", { text: entry.tool }) },
    { title: "Result", kind: "tight", cell: (entry) => outcomeBadge(entry.outcome) },
    { title: "Detail", cell: (entry) => entry.summary },
];

export const activityTab = {
    key: "audit",
    title: "Activity",
    icon: "activity",
    draw: (space) => tableCard("Latest actions", COLUMNS, space.overview.audit, "No action yet."),
};
