// The streams of a connector: what they fill, when they run, and how they last did.

import { el } from "@tavro/ui/dom.js";
import { dotted, localTime } from "@tavro/ui/text.js";

import { BY, path } from "../api.js";
import { ask, button } from "../controls.js";
import { item, muted, strong, textOf } from "../elements.js";

// With the version, the server enables only the connector that is shown here.
export async function switchSchedule(space, connector, stream, enabled) {
    const decision = { enabled, by: BY, version: connector.version };
    await space.api.put(path`/schedules/${connector.name}/${stream.name}`, decision);
    await space.reload();
}

function scheduleText({ every_minutes: minutes, enabled, paused_reason: reason }) {
    if (!minutes) return "no schedule declared";
    return dotted(`every ${textOf(minutes)} min`, enabled ? "ENABLED" : `paused${reason ? ` (${reason})` : ""}`);
}

function lastRunText({ runs }) {
    if (runs.some((run) => run.running)) return "running now";
    const newest = runs.toSorted((one, other) => other.at.localeCompare(one.at));
    // One account may fail while the others bring everything.
    const last = newest.find((run) => run.why) ?? newest[0];
    return last ? `last: ${last.status} ${localTime(last.at)}` : "never run";
}

export function streamItem(space, connector, stream) {
    const name = el("p", {}, strong(textOf(stream.name)), " → ", textOf(stream.table));
    const toggle = () => switchSchedule(space, connector, stream, !stream.enabled);
    // A schedule is enabled only for code that was tried.
    const tryIt = stream.every_minutes && !stream.tried && ask(space, "Ask Claude to try it",
        `do a dry run of the stream "${stream.name}" of the connector "${connector.name}" and show me what it brings. ` +
        "Then I enable its schedule.");
    return item([name, muted(dotted(scheduleText(stream), lastRunText(stream)))],
        stream.every_minutes && button(stream.enabled ? "Pause" : "Enable schedule", toggle),
        tryIt);
}
