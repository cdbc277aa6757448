// One version of an access policy, as the person who decides reads it.

import { el } from "@tavro/ui/dom.js";
import { counted } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

import { BY, path } from "../api.js";
import { approvalLink, clearApprovalLink } from "../approval_link.js";
import { hasGoneOn } from "../carry_over.js";
import { ask, button } from "../controls.js";
import { badge, captioned, card, codeBlock, columns, folded, inline, jsonText, muted, note, part } from "../elements.js";
import { toastFailure } from "../failure.js";
import { changesPart, effectPart, endingNote } from "./policy_effect.js";
import { askToEdit } from "./policy_parts.js";

// The key under which a space's memory holds the { policy, version } of the open review. After a decision, the card
// says so with `decided`, one of OUTCOMES. A retired policy cannot be read again: `retired` keeps what was shown.
// `refused` is the token of a link with which a decision has failed.
const OPEN_REVIEW = "review";

// `shows_nothing` is one of the warnings. It stands at the top of the card, and this line is not green then.
function testLine(report) {
    if (!report) return note("The leak probes have not run on this draft yet.");
    if (!report.passed) return note("Leak probes did NOT pass", "bad");
    const { checks, warnings = [], shows_nothing: alarm } = report;
    const others = warnings.filter((warning) => warning !== alarm);
    const more = others.length > 0 ? ` — warnings: ${others.join("; ")}` : "";
    return note(`Leak probes passed (${counted(checks, "check")})${more}`, !alarm && "ok");
}

// The link's token is for one version of one policy of one workspace.
function tokenFor(space, review) {
    const link = approvalLink();
    const fits = link?.workspace === space.name && link.policy === review.policy && link.version === review.version;
    return fits ? link.token : null;
}

// `status` is that of the version for as long as the sentence is true.
const OUTCOMES = {
    activate: { text: "Approved: this version is active.", tone: "ok", status: "active" },
    retire: { text: "Approved: the policy is retired.", tone: "ok", status: "retired" },
    reject: { text: "Rejected: nothing changed." },
};

async function decide(space, review, token, decision) {
    const { policy, version, awaiting } = review;
    const route = path`/policies/${policy}/${decision}`;
    const answer = await space.api.post(route, { version, token, by: BY }).catch(async (error) => {
        if (approvalLink()?.token === token) {
            space.memory.set(OPEN_REVIEW, { policy, version, refused: token });
            await space.redraw();
        }
        throw error;
    });
    toast(decision === "approve" ? `Approved: ${policy}` : "Rejected");
    // Another link may have been pasted in the meantime.
    if (approvalLink()?.token === token) {
        clearApprovalLink();
        const decided = OUTCOMES[decision === "approve" ? awaiting : "reject"];
        const retired = answer.retired && { ...review, status: "retired" };
        space.memory.set(OPEN_REVIEW, { policy, version, decided, retired });
    }
    await space.reload();
}

// Only the agent is given the link, and only once. It may also have written a policy and never asked for its approval.
function askForLink(space, { policy, status }) {
    const request = status === "active" ? `retire the access policy "${policy}". Ask for my approval (policy_retire)`
        : `activate the access policy "${policy}". Test it (policy_test), ask for my approval (policy_request_activation)`;
    return inline(ask(space, "Ask Claude for the link", `I want to ${request}, and give me the link.`));
}

// A link is for a draft that was tested, and void once the agent has changed that.
function draftNote({ status, test_report: report }, token) {
    if (!token) return muted("No request for your approval of this draft is waiting.");
    const isNewer = !report || status === "tested";
    return note(isNewer ? "Your agent has changed this policy since it gave you the link. Above is the newer draft."
        : "This link no longer works.");
}

// Null where there is nothing to decide.
function decisionRow(space, review, { decided, refused }) {
    if (decided && (!decided.status || decided.status === review.status)) return note(decided.text, decided.tone);
    const token = tokenFor(space, review);
    const isAwaited = review.awaiting && review.awaiting_version === review.version;
    if (!isAwaited) {
        const isDraft = ["draft", "tested", "pending"].includes(review.status);
        if (isDraft) return [draftNote(review, token), askForLink(space, review)];
        if (token) return note("This link was used already, and nothing is waiting for a decision.");
        return review.broken_reason && inline(askToEdit(space, review.policy));
    }
    if (!token) {
        return [
            muted("To approve, open the single-use link the agent obtained with policy_request_activation."),
            askForLink(space, review),
        ];
    }
    const isRefused = review.awaiting === "activate" && Boolean(review.broken_reason);
    const buttons = inline(
        button("Approve", () => decide(space, review, token, "approve"), { look: "primary", disabled: isRefused }),
        badge(`Request: ${review.awaiting}`, review.awaiting === "retire" ? "warn" : "accent"),
        button("Reject", () => decide(space, review, token, "reject"), { look: "danger last" }));
    // An agent that has asked again was given a new link, and the older ones are refused since.
    return token === refused ? [buttons, askForLink(space, review)] : buttons;
}

function reviewCard(space, review, open) {
    const { policy, version, kind, principal, status, broken_reason: problem } = review;
    const title = `${policy} · version ${version} · ${kind} "${principal ?? ""}" · ${problem ? "broken" : status}`;
    const isEnding = review.awaiting === "retire" && review.awaiting_version === version && status === "active";
    const decision = decisionRow(space, review, open);
    return card({ title, name: "review" },
        isEnding && endingNote(review),
        problem && note(`Broken until the tables fit again or a new version is approved (${problem})`, "bad"),
        review.test_report?.shows_nothing && note(review.test_report.shows_nothing, "warn"),
        captioned("The rule, in plain words:", el("p", { class: "rule", text: review.text })),
        effectPart(review),
        changesPart(review),
        !problem && testLine(review.test_report),
        folded("For experts: the closed form and its SQL", columns(
            captioned("Its closed form (what the engine validated):", codeBlock(jsonText(review.spec))),
            captioned("The SQL the engine generated from it:", codeBlock(jsonText(review.generated_sql))))),
        decision && part(null, decision));
}

// The card of the open review; null when there is none, or when it cannot be read.
async function openCard(space) {
    const open = space.memory.get(OPEN_REVIEW);
    if (!open) return null;
    try {
        const review = open.retired || await space.api.get(path`/policies/${open.policy}?version=${open.version}`);
        return reviewCard(space, review, open);
    } catch (error) {
        if (space.memory.get(OPEN_REVIEW) === open) space.memory.delete(OPEN_REVIEW);
        toastFailure(error);
        return null;
    }
}

export async function reviewBox(space) {
    return el("div", { id: "review", class: "review" }, await openCard(space));
}

// The next drawing of Access policies shows this review.
export function rememberReview(space, policy, version) {
    space.memory.set(OPEN_REVIEW, { policy, version });
}

export function revealReview() {
    if (hasGoneOn("review")) return;
    const shown = document.querySelector("#review > .card");
    shown?.focus({ preventScroll: true });
    shown?.scrollIntoView();
}

export function openReview(space, policy, version) {
    rememberReview(space, policy, version);
    return space.openCard("policies", "review");
}

export function policyLink(space, { name, active_version: active, latest_version: latest }) {
    const open = () => {
        space.api.track("console_open_policy");
        return openReview(space, name, active ?? latest);
    };
    return button(name, open, { look: "quiet small link", title: "See what this policy shows" });
}
