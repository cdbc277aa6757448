// Starts the window and decides which screen shows. Each screen's module wires its own buttons when it is loaded.

import { pollState } from "./account.js";
import { guardClicks } from "./aim.js";
import { byId, forgetEverything, leaveWorkspace, setShown } from "./frame.js";
import { icon, mark } from "./icons.js";
import { COPY } from "./lock.js";
import { account, announce, current, listen } from "./model.js";
import { drawChip } from "./screens/account-chip.js";
import { chooser } from "./screens/chooser.js";
import "./screens/connectors.js";
import "./screens/data.js";
import "./screens/extensions.js";
import "./screens/home.js";
import { loading } from "./screens/loading.js";
import { onboarding, onboardingState } from "./screens/onboarding.js";
import "./screens/settings.js";
import { shell } from "./screens/shell.js";
import { signIn } from "./screens/sign-in.js";
import "./screens/start-again.js";
import { isUnlockNeeded, unlock } from "./screens/unlock.js";
import { view } from "./state.js";

const STATE_POLL_MS = 2000;

// `enter` runs when a screen comes up, and `update` after that and on every later route. A screen that `forgets` is
// shown to somebody who may not see the data.
const SCREENS = {
    unlock: { id: "screen-unlock", forgets: true, ...unlock },
    protect: { id: "screen-protect" },
    recovery: { id: "screen-recovery" },
    signed_out: { id: "screen-signin", forgets: true, ...signIn },
    loading: { id: "screen-loading", ...loading },
    onboarding: { id: "screen-tools", ...onboarding },
    choose: { id: "screen-choose", ...chooser },
    shell: { id: "shell", ...shell },
};

let routedWorkspace = null;

// Whether anybody is signed in is not known before the engine has started.
function isAccountUnknown() {
    const engine = current.reply?.engine;
    return !current.reply || (!account() && engine?.available && !engine.detail);
}

function wantedScreen() {
    if (isUnlockNeeded()) return "unlock";
    if (current.flow) return current.flow;
    if (isAccountUnknown()) return "loading";
    const { screen } = view(current.state);
    if (screen !== "shell") return screen;
    return { deciding: "loading", show: "onboarding", none: "shell" }[onboardingState()];
}

function bringUp(name) {
    current.screen = name;
    if (SCREENS[name].forgets) forgetEverything();
    document.body.dataset.screen = name;
    for (const [other, { id }] of Object.entries(SCREENS)) setShown(byId(id), other === name);
    byId(SCREENS[name].id).focus();
}

function route() {
    const { workspace } = view(current.state);
    const isNewWorkspace = workspace !== routedWorkspace;
    routedWorkspace = workspace;
    // Before the screen is decided, which asks for what belongs to the new workspace.
    if (isNewWorkspace) leaveWorkspace();
    const name = wantedScreen();
    const isNewScreen = name !== current.screen;
    if (isNewScreen) bringUp(name);
    if (isNewScreen || (isNewWorkspace && name === "shell")) SCREENS[name].enter?.();
    SCREENS[name].update?.();
    drawChip();
    announce("routed");
}

guardClicks();
for (const place of document.querySelectorAll("[data-icon]")) place.prepend(icon(place.dataset.icon));
for (const place of document.querySelectorAll("[data-mark]")) place.prepend(mark());
for (const place of document.querySelectorAll("[data-copy]")) place.append(COPY[place.dataset.copy]);

listen("reply", () => (document.body.dataset.platform = current.reply.platform ?? "mac"));
listen("route", route);
document.addEventListener("visibilitychange", pollState);
setInterval(pollState, STATE_POLL_MS);
route();
pollState();
