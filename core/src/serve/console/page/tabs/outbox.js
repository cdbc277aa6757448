// The changes on their way to providers, and what a person can do about one that is stuck.

import { sleep } from "@tavro/ui/answers.js";
import { el } from "@tavro/ui/dom.js";
import { lastingToast, toast } from "@tavro/ui/toast.js";
import { agreed } from "@tavro/ui/visible.js";

import { BY, path } from "../api.js";
import { button } from "../controls.js";
import { badge, tableCard, textOf } from "../elements.js";

const MOST_LOOKS = 30, LOOK_MS = 500;

const STATUS_TONES = { done: "ok", failed: "bad", conflict: "bad" };

const ACTIONS = {
    conflict: [["Keep mine", "keep_mine"], ["Take theirs", "take_theirs"]],
    failed: [["Retry", "retry"], ["Cancel", "cancel"]],
    queued: [["Cancel", "cancel"]],
};

// A conflict that was settled keeps its error, but takes no further action.
function statusOf({ status, error_kind: kind }) {
    return status === "failed" && kind === "conflict" ? "conflict" : status;
}

// The provider's record also has columns that nobody wrote here.
function differences({ yours, provider }) {
    const text = (value) => textOf(value ?? "");
    return Object.entries(provider ?? {})
        .filter(([name]) => Object.hasOwn(yours ?? {}, name))
        .map(([name, value]) => ({ name, mine: text(yours[name]), theirs: text(value) }))
        .filter(({ mine, theirs }) => mine !== theirs)
        .map(({ name, mine, theirs }) => `${name}: yours "${mine}" / provider "${theirs}"`);
}

function detail(entry) {
    const parts = [entry.error, entry.provider_id && `provider id ${entry.provider_id}`];
    if (statusOf(entry) === "conflict") parts.push(...differences(entry));
    return parts.filter(Boolean).join(" - ");
}

// What is lost by the action; undefined when nothing is.
function lossBy(action, entry) {
    if (action === "take_theirs") {
        return [`Replace what you wrote in ${entry.table} by what the provider has?`, ...differences(entry)].join("\n");
    }
    if (action === "cancel" && entry.op === "create") return `Remove the new row from ${entry.table}?`;
}

// The queued entry after its next send, or as it still waits after a while.
async function afterSend(space, entry) {
    for (let look = 0; look < MOST_LOOKS && !entry.error && ["queued", "sending"].includes(entry.status); ++look) {
        await sleep(LOOK_MS);
        const { outbox } = await space.api.get("/writeback");
        entry = outbox.find(({ id }) => id === entry.id) ?? entry;
    }
    return entry;
}

function tellOutcome({ status, error }) {
    if (status === "done") toast(error ? `Sent, but ${error}` : "Sent: the provider has the change");
    else if (status === "failed") toast(`Failed: ${error}`, true);
    else toast(error ? `Not sent yet: ${error}` : "Waits to be sent");
}

async function settle(space, entry, action) {
    const loss = lossBy(action, entry);
    if (loss && !agreed(loss)) return;
    const { status, row } = await space.api.post(path`/outbox/${entry.id}/${action}`, { by: BY });
    if (status === "queued") {
        lastingToast("Sending…");
        tellOutcome(await afterSend(space, { id: entry.id, status }));
    } else {
        toast(`Cancelled: ${row}`);
    }
    await space.redraw();
}

function actionButtons(space, entry) {
    const offer = ([label, action]) => button(label, () => settle(space, entry, action), { look: "small" });
    return el("span", { class: "pair" }, ACTIONS[statusOf(entry)]?.map(offer));
}

export function outboxCard(space, entries) {
    const columns = [
        { title: "Entry", kind: "tight", cell: (entry) => `#${entry.id}` },
        { title: "Table", cell: (entry) => entry.table },
        { title: "Operation", kind: "tight", cell: (entry) => entry.op },
        { title: "Status", kind: "tight", cell: (entry) => badge(statusOf(entry), STATUS_TONES[statusOf(entry)]) },
        { title: "Detail", kind: "prose", cell: detail },
        { title: "Actions", kind: "actions", cell: (entry) => actionButtons(space, entry) },
    ];
    return tableCard("Outbox", columns, entries, "Nothing sent yet.");
}
