// What Teams, Access policies and Agents have in common.

import { ask } from "../controls.js";
import { badge } from "../elements.js";

export function askForPolicy(space, label, request, look) {
    return ask(space, label, `${request}. Test it with policy_test; I will approve it myself.`, look);
}

export function askToEdit(space, name) {
    return askForPolicy(space, "Ask Claude to edit",
        `show me the access policy "${name}" (policy_list, policy_explain) and help me change it. Ask me what ` +
        "should change, in plain words");
}

export function policyBadge(policy) {
    if (policy.broken) return badge("broken", "bad");
    if (policy.retired) return badge("retired");
    return policy.active_version ? badge(`active v${policy.active_version}`, "ok") : badge("draft");
}

// The same beside a name of the policy alone. `pending` are the requests that wait for a person.
export function stateBadge(policy, pending) {
    const waits = pending.some(({ policy: name }) => name === policy.name);
    return waits && !policy.active_version ? badge("waits for approval", "accent") : policyBadge(policy);
}
