// What the window shows of a workspace's protection. `lock` is the member of that name in the answer of `get_state`
// and may be null. Nothing here draws or sends.

export const COPY = {
    unlockLine: "Your data is encrypted on this Mac. Your Google account opens it.",
    lockedLine: "Locked. Unlock to let Claude in.",
    browserLine:
        "If your keychain asks for its password, type it. Then sign in on the page that opens in your browser. If that " +
        "page is gone, click again.",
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

// The address of the account that holds half of the key, unless it is the one that is signed in. Empty when it is not
// known. Takes the answer of `get_state`.
export function otherHolder({ lock, identity, account }) {
    const holder = (lock?.protected && identity?.email) || "";
    return holder === account?.email ? "" : holder;
}

export const othersKeyLine = (holder) =>
    `All Tavro data on this Mac opens only with the Google account ${holder}, not with yours.`;

// What somebody who is not signed in has to know of protected data that is not locked. Empty when there is none.
export function openDataLine({ engine, lock, identity }) {
    if (!engine?.running || !lock?.protected || lock.locked) return "";
    const account = identity?.email ? `the Google account ${identity.email}` : "the Google account that protects it";
    return "Your Tavro data is still open: agent programs on this Mac can read and change it. Once it is locked, it " +
        `opens only with ${account}.`;
}

// A sentence about a sign-in that needs the key, with the account that it takes where that is known.
export function withHolder(sentence, identity) {
    return identity?.email ? `${sentence} It takes the Google account ${identity.email}.` : sentence;
}

// `holder` is that of `otherHolder`.
export function settingsLine(lock, holder = "") {
    const unprotected = { state: "Not protected", reason: "", canEnable: false, canDisable: false };
    if (!lock) return unprotected;
    if (lock.protected) {
        return {
            state: holder ? "Protected by another Google account" : "Protected by your Google account",
            reason: holder ? othersKeyLine(holder) : "Your data opens only with this Mac and your Google account.",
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
