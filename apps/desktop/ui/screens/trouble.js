// The one warning above every page: why what it shows may be missing or old. The pages ask again by themselves.

import { askState } from "../account.js";
import { byId, errorText, setShown, setText } from "../frame.js";
import { account, announce, current, listen, openWorkspace } from "../model.js";

const failures = new Map();  // what a page asked for -> why there was no answer

// The engine's last words are for Settings: here a person reads what is wrong, and the button beside it mends it.
function engineTrouble({ available, detail }) {
    if (!available) return "The engine is missing from this build.";
    return detail ? "The engine has stopped. Until it runs again, nothing new is read or saved." : "Starting…";
}

// The browser's companion has told the person that the sign-in is shared.
function signInTrouble({ site, reason }) {
    return `Your sign-in at ${site} was not stored: ${reason}. Once that is mended, or another workspace is open, ` +
        "share it again.";
}

const ELSEWHERE = "The data of this workspace is not on this Mac. To work with it here, create a new workspace and, " +
    "on its Data page, choose “Move the data to or from another Mac”.";

function warning() {
    const { engine, unanswered } = current.reply ?? {};
    if (engine && !engine.running) return engineTrouble(engine);
    const unsavedSignIn = account()?.unsaved_sign_in;
    if (unsavedSignIn) return signInTrouble(unsavedSignIn);
    if (openWorkspace()?.elsewhere) return ELSEWHERE;
    const reason = unanswered ?? [...failures.values()][0];
    return reason ? `What you see may be missing or old: ${reason}` : "";
}

function drawWarning() {
    const text = warning();
    setText(byId("trouble-text"), text);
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
        // The engine may have stopped since the last poll, which then is the reason.
        await askState();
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
