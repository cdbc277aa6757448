// What the window shows of a workspace's protection. `lock` is the member of that name in the answer of `get_state`
// and may be null. Nothing here draws or sends.

export const COPY = {
    unlockLine: "Your data is encrypted on this Mac. Your Google account opens it.",
    lockedLine: "Locked. Unlock to let Claude in.",
    browserLine: "Sign in on the page that has opened in your browser. If that page is gone, click again.",
    touch: "Unlock with Google",
    recovery: "Use my recovery key",
    protectTitle: "Protect your data",
    protectLine:
        "Everything in this workspace is encrypted on this Mac. Turning this on keeps its key in two halves: one " +
        "in your Mac's keychain, one with your Google account. Opening it needs both, so a copied disk or a lost Mac " +
        "reveals nothing.",
    protectWarning:
        "There is no recovery key. If you lose this Mac's keychain or your Google account, this copy of your data " +
        "cannot be opened.",
    protectButton: "Protect with Google",
    recoveryTitle: "Save your recovery key",
    recoveryLine: "It opens your data if Touch ID stops working. It is shown once.",
    lostWarning: "If you lose both Touch ID and this key, your data cannot be recovered.",
};

const CONFIRMING_SYMBOLS = 4;

export function lockScreen(lock) {
    return lock?.locked ? "unlock" : null;
}

// The main button of the unlock screen: "touch" or "recovery".
export function unlockPrimary(lock) {
    const preferred = lock?.recovery_primary || lock?.availability === "no_biometrics";
    return lock?.has_recovery && preferred ? "recovery" : "touch";
}

export function touchOffered(lock) {
    return Boolean(lock) && lock.availability !== "no_biometrics";
}

export function protectOffered(lock) {
    return lock?.availability === "available" && !lock.protected;
}

export function settingsLine(lock) {
    const unprotected = { state: "Not protected", reason: "", canEnable: false, canDisable: false };
    if (!lock) return unprotected;
    if (lock.protected) {
        return {
            state: "Protected by your Google account",
            reason: "Your data opens only with this Mac and your Google account.",
            canEnable: false,
            canDisable: true,
        };
    }
    if (lock.availability !== "available") {
        return { ...unprotected, reason: lock.reason || "Protection is not available." };
    }
    const reason = "Turn on protection: your data will open only with this Mac and your Google account.";
    return { ...unprotected, reason, canEnable: true };
}

function keySymbols(text) {
    return String(text ?? "").replace(/[^A-Za-z2-7]/g, "").toUpperCase();
}

// Whether the person has shown that they hold the recovery key: by copying it, or by typing its beginning.
export function canConfirmSaved({ copied, typed, key }) {
    if (copied) return true;
    const beginning = keySymbols(key).slice(0, CONFIRMING_SYMBOLS);
    return beginning.length === CONFIRMING_SYMBOLS && keySymbols(typed).startsWith(beginning);
}

export function waitText(seconds) {
    return seconds > 0 ? `Too many tries. Wait ${seconds} seconds.` : "";
}

export function unlockOutcome(answer) {
    return ["ok", "cancel", "fallback"].includes(answer) ? answer : "error";
}

// What the person calls the locked workspace. The default one keeps what all others share, and nobody knows it by name.
export function lockedWorkspace(settings) {
    const name = settings?.workspace ?? "";
    return name === "default" ? "" : name;
}

// The line that says which workspace is locked and which account opens it.
export function unlockWho(workspace, identity) {
    const subject = workspace ? `Workspace “${workspace}”` : "This workspace";
    if (!identity?.email) return `${subject}. Use the Google account you protected it with.`;
    const host = String(identity.service ?? "").replace(/^https?:\/\//, "").replace(/\/$/, "");
    const pieces = [subject, `protected with ${identity.email}`];
    if (host) pieces.push(`on ${host}`);
    return `${pieces.join(" · ")}. Choose that Google account in the browser.`;
}
