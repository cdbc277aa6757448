// The screen that offers to connect the usual tools, once on each machine, before the shell opens.

import { byId, onClick, setShown, track } from "../frame.js";
import { announce, current, isOnline, listen } from "../model.js";
import { store, stored } from "../storage.js";
import { drawServerCards } from "./server-cards.js";
import { isAnyServerInUse, loadServers } from "./servers.js";

const TOOLS_STEP = "tavro.tools_step";

// A storage that cannot be read would bring the screen back at every start, so the step then counts as done.
let state = stored(TOOLS_STEP, "done") === "done" ? "none" : "unknown";

function finish(action) {
    if (action) track(action);
    store(TOOLS_STEP, "done");
    state = "none";
    byId("tools-grid").replaceChildren();
    announce("route");
}

async function decide() {
    state = "deciding";
    await loadServers();
    if (isAnyServerInUse()) return finish();
    state = "show";
    track("tools_step_shown");
    announce("route");
}

// "deciding", "show" or "none". The first call begins to decide. Online no company server can be connected.
export function onboardingState() {
    if (isOnline()) return "none";
    if (state === "unknown") decide();
    return state;
}

function update() {
    if (current.screen !== "onboarding") return;
    drawServerCards(byId("tools-grid"));
    setShown(byId("b-tools-skip"), !isAnyServerInUse());
    setShown(byId("b-tools-done"), isAnyServerInUse());
}

onClick("b-tools-skip", () => finish("tools_step_skip"));
onClick("b-tools-done", () => finish("tools_step_continue"));
onClick("b-onb-quit", () => finish("tools_step_quit"));
listen("servers", update);
listen("leave", () => {
    if (state !== "none") state = "unknown";
    byId("tools-grid").replaceChildren();
});

export const onboarding = { update };
