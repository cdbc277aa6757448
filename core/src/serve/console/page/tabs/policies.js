import { el, fewOf } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { button } from "../controls.js";
import { badge, card, empty, failureNote, strong, tableCard } from "../elements.js";
import { failureText } from "../failure.js";
import { masksCard, transformsCard } from "./masks.js";
import { askForPolicy, askToEdit, policyBadge } from "./policy_parts.js";
import { openReview, policyLink, reviewBox } from "./policy_review.js";

const FOR_COLUMN = { title: "For", kind: "prose", cell: ({ kind, principal }) => `${kind} ${principal ?? ""}` };

function handOvers(space) {
    return el("div", { class: "inline hand-overs" },
        askForPolicy(space, "Ask Claude to create a team rule",
            "create an access policy for a team. Tell me which teams exist (team_list) and ask me, in plain words, " +
            "what the team may see", "primary"),
        askForPolicy(space, "Ask Claude to limit an agent",
            "create an access policy for an agent client (for example Claude over MCP). Ask me in plain words what " +
            "that agent must never see in full", ""));
}

function policiesCard(space, policies) {
    const columns = [
        // A retired policy cannot be read any more.
        { title: "Name", cell: (policy) => (policy.retired ? policy.name : policyLink(space, policy)) },
        FOR_COLUMN,
        { title: "Status", kind: "tight", cell: policyBadge },
        { title: "Actions", kind: "actions", cell: ({ name }) => askToEdit(space, name) },
    ];
    return tableCard("Policies", columns, policies, "No policy yet.");
}

function pendingCard(space, pending) {
    const requestButton = ({ policy, version }) =>
        button(`${policy} v${version}`, () => openReview(space, policy, version), { look: "small" });
    const columns = [
        { title: "Policy", cell: requestButton },
        FOR_COLUMN,
        { title: "Request", kind: "tight", cell: (request) => badge(request.action, "accent") },
        { title: "Since", kind: "time", cell: (request) => localTime(request.requested_at) },
    ];
    return tableCard("Waiting for a person", columns, pending, "No policy waits for approval.");
}

// The tasks that only differ in what has appeared, as one. What somebody sees in full comes first.
function groupedTasks(tasks) {
    const groups = new Map();
    for (const { table, reason, appeared, name, open, for_all: shared } of tasks) {
        const key = shared ?? reason;
        const group = groups.get(key) ?? { reason, shared: key, appeared, table, open, names: [] };
        group.names.push(name ?? table);
        groups.set(key, group);
    }
    return [...groups.values()].sort((one, other) => other.open - one.open);
}

function taskLine({ reason, shared, appeared, table, open, names }) {
    const tone = open && "bad";
    if (names.length === 1) return el("li", { class: tone }, table && strong(`${table}: `), reason);
    const count = strong(`${names.length} ${appeared ?? "task"}s: `);
    return el("li", { class: tone }, count, shared, el("p", {}, fewOf(names)));
}

function tasksCard(tasks) {
    return card("Review tasks (the schema changed)",
        tasks.length > 0
            ? el("ul", { class: "tasks" }, groupedTasks(tasks).map(taskLine))
            : empty("None: no table or column appeared or disappeared under an active policy."));
}

async function policyCards(space) {
    const { policies, pending, tasks } = await space.api.get("/policies");
    return [pendingCard(space, pending), policiesCard(space, policies), tasksCard(tasks)];
}

export const policiesTab = {
    key: "policies",
    title: "Access policies",
    icon: "shield-check",
    intro: "To create or change a rule, ask your agent: it writes the rule, the engine tests it, and only a person " +
        "activates it, here, with the single-use link.",
    async draw(space) {
        // Each part has a call of its own, and one that fails leaves the others standing.
        const parts = [policyCards, reviewBox, masksCard, transformsCard]
            .map((draw) => draw(space).catch((error) => failureNote(failureText(error))));
        return [handOvers(space), await Promise.all(parts)];
    },
};
