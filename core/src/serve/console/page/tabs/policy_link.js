// Leads from the name of a policy to what it shows.

import { button } from "../controls.js";
import { policiesTab } from "./policies.js";
import { rememberReview } from "./policy_review.js";

export function policyLink(space, { name, active_version: active, latest_version: latest }) {
    const open = () => {
        rememberReview(space, name, active ?? latest);
        return space.openCard(policiesTab.key, "review");
    };
    return button(name, open, { look: "quiet small link", title: "See what this policy shows" });
}
