import { el } from "@tavro/ui/dom.js";
import { localTime } from "@tavro/ui/text.js";

import { card, emptyCard } from "../elements.js";

function feedbackCard({ person, at, message }) {
    return card(`${person} · ${localTime(at)}`, el("p", { class: "message", text: message }));
}

export const feedbackTab = {
    key: "feedback",
    title: "Feedback",
    icon: "message",
    draw({ overview: { feedback } }) {
        return feedback.length > 0 ? feedback.map(feedbackCard) : emptyCard("message", "No feedback yet.");
    },
};
