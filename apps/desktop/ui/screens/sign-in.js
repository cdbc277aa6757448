// The screen of somebody who is not signed in.

import { engineLine, lockNow, pollState } from "../account.js";
import { act, busy, byId, invoke, onClick, setShown, setText, track } from "../frame.js";
import { openDataLine } from "../lock.js";
import { account, current } from "../model.js";
import { isLeftToPerson, NO_BROWSER, signInLine } from "./left-to-person.js";

function problem() {
    const engine = current.reply?.engine;
    const engineFailed = !engine?.available || (!engine.running && engine.detail);
    return engineFailed ? engineLine() : account()?.error;
}

const BROWSER_OPENS = "The browser opens: choose your Google account, then come back here.";

function update() {
    const pending = Boolean(account()?.pending);
    // It stays enabled, because a page that was closed in the browser tells nobody: another click begins anew.
    setText(byId("b-signin"), pending ? "Signing in…" : "Sign in with Google");
    setText(byId("signin-state"), pending ? signInLine(BROWSER_OPENS) : problem());
    byId("signin-state").classList.toggle("bad", !pending);
    const openData = openDataLine(current.reply);
    setText(byId("open-data-line"), openData);
    setShown(byId("open-data"), openData !== "");
}

async function startSignIn() {
    await invoke("account_login");
    await pollState();
    // The engine may only have had to start.
    return account()?.signed_in ? "You are signed in." : isLeftToPerson() && NO_BROWSER;
}

onClick("b-lock", busy(lockNow));
onClick("b-signin", act(startSignIn, "account_login", "The browser opens: choose your Google account."));

export const signIn = { enter: () => track("signin_screen_shown"), update };
