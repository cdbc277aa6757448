// The one warning above every page: why what it shows may be missing or old. The pages ask again by themselves.

import { engineLine } from "../account.js";
import { byId, errorText, setShown, setText } from "../frame.js";
import { announce, current, listen } from "../model.js";

const failures = new Map();  // what a page asked for -> why there was no answer

function reason() {
    const { engine, unanswered } = current.reply ?? {};
    if (engine && !engine.running) return engineLine();
    return unanswered ?? [...failures.values()][0] ?? "";
}

function drawWarning() {
    const text = reason();
    setText(byId("trouble-text"), text && `What you see may be missing or old: ${text}`);
    setShown(byId("trouble"), text !== "");
}

// Waits for the answer to what a page asks for, and warns of a failure until a later answer arrives. Gives null then.
export async function answerOrWarning(subject, promise) {
    try {
        const answer = await promise;
        failures.delete(subject);
        return answer;
    } catch (error) {
        failures.set(subject, errorText(error));
        return null;
    } finally {
        drawWarning();
    }
}

export const hasFailed = (subject) => failures.has(subject);

function forgetFailures() {
    failures.clear();
    drawWarning();
}

listen("reply", drawWarning);
listen("polled", () => failures.size > 0 && announce("retry"));
for (const topic of ["page", "leave"]) listen(topic, forgetFailures);
