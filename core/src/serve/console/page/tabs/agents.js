import { absent, inline, strong, tableCard } from "../elements.js";
import { askForPolicy, askToEdit, policyBadge } from "./policy_parts.js";

const USUAL_AGENTS = ["claude", "chatgpt"];

// One row for each agent. A retired policy is named only when the agent has no other.
function agentRows(policies) {
    const clientPolicies = policies.filter((policy) => policy.kind === "client");
    const agents = new Set([...USUAL_AGENTS, ...clientPolicies.map((policy) => policy.principal)]);
    return [...agents].map((agent) => {
        const own = clientPolicies.filter((policy) => policy.principal === agent);
        return { agent, policy: own.find((policy) => !policy.retired) ?? own[0] };
    });
}

function limits({ policy }) {
    return policy ? inline(policy.name, " ", policyBadge(policy)) : absent("none");
}

function handOver(space, { agent, policy }) {
    if (policy) return askToEdit(space, policy.name);
    return askForPolicy(space, "Ask Claude to limit it",
        `create an access policy for the agent client "${agent}". Ask me what it must never see in full`);
}

export const agentsTab = {
    key: "agents",
    title: "Agents",
    icon: "agent",
    intro: "An agent client is the assistant a person uses (Claude, ChatGPT…). Its rule only removes or masks on " +
        "top of what the person is allowed: it never adds. It applies to calls that name their assistant; all others " +
        'count as "unknown".',
    async draw(space) {
        const { policies } = await space.api.get("/policies");
        const columns = [
            { title: "Agent", cell: (row) => strong(row.agent) },
            { title: "Extra limits", kind: "prose", cell: limits },
            { title: "Actions", kind: "actions", cell: (row) => handOver(space, row) },
        ];
        return tableCard("Agent clients", columns, agentRows(policies));
    },
};
