// The screen of somebody who is not signed in.

import { engineLine, pollState } from "../account.js";
import { copyText } from "../copy.js";
import { act, byId, invoke, onClick, setText, track } from "../frame.js";
import { account, current } from "../model.js";

function problem() {
    const engine = current.reply?.engine;
    const engineFailed = !engine?.available || (!engine.running && engine.detail);
    return engineFailed ? engineLine() : account()?.error;
}

const NO_BROWSER = "No browser could be opened.";

// The address that the person must open themselves.
const leftToPerson = () => account()?.open_in_browser;

function waiting() {
    return leftToPerson()
        ? `${NO_BROWSER} Copy the address of the sign-in, and open it in one on this computer.`
        : "The browser opens: choose your Google account, then come back here.";
}

function update() {
    const pending = Boolean(account()?.pending);
    // It stays enabled, because a page that was closed in the browser tells nobody: another click begins anew.
    setText(byId("b-signin"), pending ? "Signing in…" : "Sign in with Google");
    setText(byId("signin-state"), pending ? waiting() : problem());
    byId("signin-state").classList.toggle("bad", !pending);
    byId("b-signin-copy").hidden = !leftToPerson();
}

async function startSignIn() {
    await invoke("account_login");
    await pollState();
    // The engine may only have had to start.
    return account()?.signed_in ? "You are signed in." : leftToPerson() && NO_BROWSER;
}

onClick("b-signin", act(startSignIn, "account_login", "The browser opens: choose your Google account."));

onClick("b-signin-copy", act(() => copyText(leftToPerson()), null, "Address copied."));

export const signIn = { enter: () => track("signin_screen_shown"), update };
