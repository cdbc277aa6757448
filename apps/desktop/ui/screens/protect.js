// Turning protection on, and the screen that shows a recovery key once.

import { pollState } from "../account.js";
import { copyText } from "../copy.js";
import { busy, byId, errorText, invoke, onClick, setText, toast, toastError, track } from "../frame.js";
import { canConfirmSaved } from "../lock.js";
import { announce, current } from "../model.js";
import { keepCacheOffDisk, storePreferencesAgain } from "../storage.js";
import { setEnabled } from "../widgets/buttons.js";

const typedField = byId("recovery-typed");

// The key on screen: { key, copied, why }. `why` is "enable", or "rearm" when an unlock has replaced the key.
let shown = null;

function setFlow(flow) {
    current.flow = flow;
    announce("route");
}

function showKey(recovery) {
    shown = recovery;
    typedField.value = "";
    setText(byId("recovery-key"), recovery?.key);
    updateSavedButton();
}

function endFlow() {
    showKey(null);
    setFlow(null);
}

export function showProtect() {
    setText(byId("protect-error"), "");
    setFlow("protect");
}

export function showRecoveryKey(key, why) {
    showKey({ key, copied: false, why });
    track("recovery_key_shown");
    setFlow("recovery");
}

async function enable() {
    setText(byId("protect-error"), "");
    setEnabled(byId("b-protect-skip"), false);
    try {
        const key = await invoke("protect_enable");
        keepCacheOffDisk(true);
        storePreferencesAgain();
        if (key) return showRecoveryKey(key, "enable");
        track("protect_enabled");
        await pollState();
        endFlow();
        toast("Protected: your data now opens only with this Mac and your Google account.");
    } catch (error) {
        track("protect_enabled", "error");
        setText(byId("protect-error"), errorText(error));
    } finally {
        setEnabled(byId("b-protect-skip"), true);
    }
}

function updateSavedButton() {
    setEnabled(byId("b-key-saved"), canConfirmSaved({ ...shown, typed: typedField.value }));
}

async function copyKey() {
    const recovery = shown;
    try {
        await copyText(recovery.key);
    } catch {
        return toast("Could not copy: type the first 4 characters instead.", true);
    }
    recovery.copied = true;
    updateSavedButton();
    toast("Recovery key copied. Keep it somewhere safe.");
}

async function confirmSaved() {
    if (shown.why === "enable") {
        await invoke("protect_confirm");
        track("protect_enabled");
    }
    await pollState();
    endFlow();
}

onClick("b-protect", busy(enable));
onClick("b-protect-skip", endFlow);
onClick("b-key-copy", busy(copyKey));
onClick("b-key-saved", busy(() => confirmSaved().catch(toastError)));
typedField.addEventListener("input", updateSavedButton);
