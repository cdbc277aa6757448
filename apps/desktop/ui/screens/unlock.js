// The screen of a protected workspace that is locked.

import { pollState } from "../account.js";
import { busy, byId, errorText, invoke, onClick, onEnter, setShown, setText, track } from "../frame.js";
import {
    COPY, lockedWorkspace, lockScreen, touchOffered, unlockOutcome, unlockPrimary, unlockWho, waitText,
} from "../lock.js";
import { current, lock } from "../model.js";
import { dataCache } from "../storage.js";
import { setEnabled, whileBusy } from "../widgets/buttons.js";
import { signInLine } from "./left-to-person.js";
import { showRecoveryKey } from "./protect.js";

const WRONG_ACCOUNT = "Could not open this workspace. Check your connection, and sign in with the Google account " +
    "you protected it with.";

const keyField = byId("recovery-input");

let isRecoveryOpen = false;
let message = "";
const underWay = [];  // the actions of the attempts that have no outcome yet

// An unlock opens the key first and starts the engine second. The pages would find no engine in between.
export function isUnlockNeeded() {
    return lockScreen(lock()) === "unlock" || (underWay.length > 0 && !current.reply.engine?.running);
}

function drawRecovery() {
    const hasKey = Boolean(lock()?.has_recovery);
    const isPrimary = unlockPrimary(lock()) === "recovery";
    byId("b-touch").classList.toggle("primary", !isPrimary);
    byId("b-recovery-go").classList.toggle("primary", isPrimary);
    setShown(byId("recovery-box"), hasKey && (isPrimary || isRecoveryOpen));
    setText(byId("b-recovery-toggle"), isPrimary ? "" : COPY.recovery);
    setShown(byId("b-recovery-toggle"), hasKey && !isPrimary && !isRecoveryOpen);
}

function update() {
    const workspace = lockedWorkspace(current.reply.settings);
    const wait = waitText(lock()?.retry_in);
    // The countdown replaces the refusal that began it, which would be untrue once the wait is over.
    if (wait) message = "";
    setText(byId("unlock-title"), workspace || "Tavro");
    setText(byId("unlock-who"), unlockWho(workspace, current.reply.identity));
    setText(byId("unlock-error"), wait || message);
    setShown(byId("b-touch"), touchOffered(lock()));
    // A sign-in page that was closed tells nobody, so a new click can begin anew for as long as the key is locked.
    const isLocked = lockScreen(lock()) === "unlock";
    setEnabled(byId("b-touch"), isLocked);
    const isWaiting = isLocked && underWay.includes("unlock");
    const line = isWaiting ? signInLine(COPY.browserLine) : `${COPY.unlockLine} ${COPY.lockedLine}`;
    setText(byId("unlock-line"), current.reply.engine?.work || line);
    drawRecovery();
}

function say(text) {
    message = text;
    update();
}

// Runs one way of unlocking. A failure is tracked under `action` and shown.
async function attempt(action, work) {
    underWay.push(action);
    say("");
    try {
        await work();
    } catch (error) {
        track(action, "error");
        say(errorText(error));
    }
    underWay.splice(underWay.indexOf(action), 1);
    await pollState();
}

async function unlockWithAccount() {
    const outcome = unlockOutcome(await invoke("unlock_touch_id"));
    track("unlock", outcome);
    if (outcome === "fallback") say(WRONG_ACCOUNT);
}

function closeRecovery() {
    keyField.value = "";
    isRecoveryOpen = false;
}

async function unlockWithKey() {
    const answer = await invoke("unlock_recovery", { text: keyField.value });
    track("recovery_key_used");
    closeRecovery();
    if (answer?.new_recovery) showRecoveryKey(answer.new_recovery, "rearm");
}

async function signOutLocked() {
    try {
        await invoke("account_logout");
    } catch (error) {
        track("account_logout_locked_click", "error");
        return say(errorText(error));
    }
    track("account_logout_locked_click");
    dataCache.clear();
    say("Signed out of Tavro on this Mac. Unlock with Google, then sign in again.");
    await pollState();
}

const submitKey = () => whileBusy(byId("b-recovery-go"), () => attempt("recovery_key_used", unlockWithKey));

// The second click of a double one would leave the sign-in that the first has just begun.
onClick("b-touch", (event) => event.detail < 2 && attempt("unlock", unlockWithAccount));
onClick("b-recovery-go", submitKey);
onEnter(keyField, submitKey);
onClick("b-signout-locked", busy(signOutLocked));
onClick("b-recovery-toggle", () => {
    isRecoveryOpen = true;
    update();
    keyField.focus();
});

export const unlock = {
    enter() {
        closeRecovery();
        message = "";
        track("unlock_shown");
    },
    update,
};
