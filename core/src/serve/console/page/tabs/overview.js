import { backupTime, localTime } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

import { button } from "../controls.js";
import { card, muted, note, outcomeBadge, tableCard } from "../elements.js";

const RUN_COLUMNS = [
    { title: "Stream", cell: (run) => `${run.connector}.${run.stream}` },
    { title: "Status", kind: "tight", cell: (run) => outcomeBadge(run.last_status) },
    { title: "When", kind: "time", cell: (run) => localTime(run.last_run) },
];

async function backUp(space) {
    const { backup } = await space.api.post("/backup");
    toast(`Backup written: ${backup}`);
    await space.reload();
}

function healthCard(space) {
    const { health } = space.overview;
    const actions = button("Back up now", () => backUp(space), { look: "primary" });
    return card({ title: `Space ${space.overview.space}`, actions },
        health.ok ? note("Healthy", "ok") : note(`Needs attention: ${health.problems.join("; ")}`, "bad"),
        muted(
            `${health.tables} tables, ${health.views} views, ${health.questions} questions`,
            ` · encrypted at rest: ${health.encrypted_at_rest}`,
            ` · last backup: ${health.last_backup ? backupTime(health.last_backup) : "none"}`));
}

export const overviewTab = {
    key: "health",
    title: "Overview",
    icon: "overview",
    draw: (space) => [
        healthCard(space),
        tableCard("Latest real runs", RUN_COLUMNS, space.overview.health.connector_streams, "No run yet."),
    ],
};
