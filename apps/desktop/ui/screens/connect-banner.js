// Connects the open workspace to one company server at a time, and tells how it goes in the banner at the foot of the
// window.

import { Answers, sleep } from "../answers.js";
import {
    ask, askWorkspace, byId, errorText, onClick, onEnter, setShown, setText, toast, toastError, track,
} from "../frame.js";
import { displayName, idle, openable, POLL_MAX_MS, POLL_MS, reduce, shouldPoll } from "../mcp-state.js";
import { announce, listen } from "../model.js";
import { refocus } from "../redraw.js";
import { releaseButtons, whileBusy } from "../widgets/buttons.js";
import { stateLine } from "../widgets/cards.js";
import { drawOne } from "../widgets/draw.js";
import { reloadServers, serverRows } from "./servers.js";

const DETAIL_MAX = 200;
const TONES = { ready: "info", connected: "ok", failed: "bad" };

const banner = byId("srv-panel");
const tokenField = byId("srv-token");
const answers = new Answers();  // those of the attempt under way

// The state of mcp-state.js, to which the banner adds `detail` (why it failed), `tokenError`, and `verifying` while
// the tools are read. A sign-in that went through is not called connected before the server has given its tools.
let flow = idle();
let opener = null;

const send = (name, args) => answers.hold(askWorkspace(name, args));
const cut = (text) => String(text ?? "").slice(0, DETAIL_MAX);
const shownStep = () => (flow.verifying ? "probing" : flow.step);

// Whether an attempt to connect that address is under way.
export function isConnecting(url) {
    return flow.server?.url === url && !["failed", "connected"].includes(shownStep());
}

function stateText(step, name) {
    return {
        probing: "Checking…",
        ready: flow.tokenError || flow.tag?.text,
        starting: "Opening the sign-in…",
        waiting: `Waiting for you to sign in at ${name}…`,
        connected: `Connected to ${name}`,
        failed: flow.detail ? `${flow.message} (${flow.detail})` : flow.message,
    }[step];
}

function drawBanner() {
    const step = shownStep();
    const name = displayName(flow.server);
    const how = step === "ready" ? flow.tag.how : null;
    const outcome = flow.tokenError ? "failed" : step;
    banner.dataset.step = outcome;
    setShown(banner, step !== "idle");
    setText(byId("srv-panel-title"), flow.server && `Connect ${name}`);
    setText(byId("srv-panel-line"), flow.server?.url);
    const state = { text: stateText(step, name), tone: TONES[outcome] ?? "wait" };
    drawOne(byId("srv-panel-state"), state, ({ text, tone }) => stateLine(text, tone));
    setText(byId("b-srv-signin"), how === "signin" ? `Sign in with ${name}` : "Connect");
    setShown(byId("b-srv-signin"), how === "signin" || how === "none");
    setShown(byId("srv-token-row"), how === "token");
    setText(byId("b-srv-cancel"), step === "connected" || step === "failed" ? "Close" : "Cancel");
}

function advance(event, additions) {
    flow = { ...reduce(flow, event), ...additions };
    announce("servers");
    drawBanner();
}

function fail(why, error) {
    track("mcp_connect", "error");
    advance({ type: "failed", why }, { detail: cut(errorText(error)), verifying: false });
}

// Reading the tools proves that the connection works. The engine keeps a sign-in by itself; a token, or a server
// that needs nothing, it keeps only when asked.
async function readTools({ token = null, keep = false }) {
    const args = { url: flow.server.url, token, tool: null };
    await send("mcp_server", { action: "tools", ...args });
    const keeping = keep ? askWorkspace("mcp_server", { action: "keep", ...args }) : Promise.resolve();
    await answers.hold(keeping.then(reloadServers));
}

// `event` is the one that leads to "connected".
async function verify(event, { keep } = {}) {
    advance(event, { verifying: true });
    try {
        await readTools({ keep });
    } catch (error) {
        // A server that wants more rights than the sign-in gave says so here, and its card then offers another one.
        await answers.hold(reloadServers());
        return fail(serverRows().get(flow.server.url)?.state === "needs_sign_in" ? "refused" : "down", error);
    }
    track("mcp_connect");
    advance({ type: "tools" }, { verifying: false });
}

async function waitForSignIn() {
    while (flow.step === "waiting") {
        await answers.hold(sleep(POLL_MS));
        if (performance.now() - flow.since >= POLL_MAX_MS) advance({ type: "timeout" });
        if (!shouldPoll(flow, { hidden: document.hidden, now: performance.now() })) continue;
        // A failure is not shown, because the next round asks again.
        const answer = await send("mcp_probe", { url: flow.server.url }).catch(() => null);
        const event = { type: "poll", last: answer?.last };
        if (event.last === "ok") return verify(event);
        advance(event, { detail: cut(answer?.why) });
    }
    track("mcp_connect", "error");
}

async function startSignIn() {
    if (flow.step !== "ready") return;
    track("mcp_connect_start");
    if (flow.tag.how === "none") return verify({ type: "connected" }, { keep: true });
    advance({ type: "signin" });
    try {
        const answer = await send("mcp_oauth_start", { url: flow.server.url });
        if (answer?.needs_setup) return fail("setup", answer.error);
        const url = answer?.authorization_url;
        if (!openable(url)) throw new Error("bad address");
        await answers.hold(ask("open_url", { url }));
        advance({ type: "started", url, now: performance.now() });
    } catch (error) {
        return fail("down", error);
    }
    await waitForSignIn();
}

async function connectWithToken() {
    const token = tokenField.value.trim();
    if (!token) return toast("Paste the token.", true);
    track("mcp_connect_start");
    advance({}, { tokenError: null });
    try {
        await readTools({ token, keep: true });
    } catch (error) {
        track("mcp_connect", "error");
        return advance({}, { tokenError: errorText(error) });
    }
    track("mcp_connect");
    tokenField.value = "";
    advance({ type: "connected" });
    byId("b-srv-cancel").focus();
}

function dropAttempt() {
    answers.drop();
    tokenField.value = "";
    releaseButtons(byId("b-srv-token"));
}

// Connects the server, and opens its sign-in when it has one. `again` does so even when a sign-in is kept.
export async function connectServer(server, { again = false } = {}) {
    dropAttempt();
    opener = document.activeElement;
    track("catalog_card_opened");
    advance({ type: "open", server });
    banner.focus();
    const probe = await send("mcp_probe", { url: server.url })
        .catch((error) => ({ kind: "error", why: errorText(error) }));
    advance({ type: "probed", kind: probe?.kind });
    if (flow.step === "failed") return advance({}, { detail: cut(probe?.why) });
    if (probe.signed_in && !again) return verify({ type: "connected" });
    if (flow.tag.how === "token") return tokenField.focus();
    await startSignIn();
}

function stop() {
    dropAttempt();
    advance({ type: "cancel" });
    refocus(opener);
    opener = null;
}

// The page in the browser may still be open, and must connect nothing any more.
function cancel() {
    const { step, server } = flow;
    stop();
    if (step !== "starting" && step !== "waiting") return;
    askWorkspace("mcp_server", { action: "cancel", url: server.url, token: null, tool: null })
        .then(reloadServers, toastError);
}

const submitToken = () => whileBusy(byId("b-srv-token"), connectWithToken);

onClick("b-srv-signin", startSignIn);
onClick("b-srv-cancel", cancel);
onClick("b-srv-token", submitToken);
onEnter(tokenField, submitToken);
banner.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    cancel();
});
listen("leave", stop);

// The pages and the toast keep clear of the banner, whose height depends on its texts.
new ResizeObserver(() => {
    document.body.style.setProperty("--banner", `${banner.hidden ? 0 : banner.offsetHeight + 16}px`);
}).observe(banner);
