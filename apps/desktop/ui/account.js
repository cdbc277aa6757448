// The state poll, and what several screens do with the person's account and workspaces.

import { Answers } from "./answers.js";
import { ask, errorText, invoke, listOf, toast, toastError, track } from "./frame.js";
import { account, announce, current, feed, isOnline, listen, lock, openWorkspace } from "./model.js";
import { view } from "./state.js";
import { dataCache, keepCacheOffDisk } from "./storage.js";

const states = new Answers();
const lists = new Answers();

let toldWorkspace = null;  // the one that the engine takes for shown

function takeState(reply) {
    if (!reply) return;
    current.reply = reply;
    keepCacheOffDisk(Boolean(lock()?.protected));
    feed({ type: "account", signedIn: Boolean(account()?.signed_in) });
    announce("reply");
    announce("route");
}

export function askState() {
    const asking = invoke("get_state").then(
        (reply) => ({ ...reply, unanswered: null }),
        (error) => current.reply && { ...current.reply, unanswered: errorText(error) });
    return states.newest(asking, takeState);
}

export async function pollState() {
    if (document.hidden) return;
    await askState();
    announce("polled");
}

export async function signOut() {
    try {
        await invoke("account_logout");
    } catch (error) {
        track("account_logout", "error");
        return toastError(error);
    }
    track("account_logout");
    dataCache.clear();
    // The sign-in screen takes an earlier toast away when it comes up.
    await pollState();
    toast("Signed out. Sign in again to carry on.");
}

export async function lockNow() {
    track("lock_now");
    dataCache.clear();
    await invoke("lock_now").catch(toastError);
    await pollState();
}

// The account service does not know the sign-in, so asking again is of no use.
export class SignInRefused extends Error {}

async function askForWorkspaces() {
    const answer = await ask("workspace_api", { method: "GET", path: "/workspaces", body: null });
    if (answer?.sign_in_refused) throw new SignInRefused(answer.error);
    return answer;
}

// While the service is away, this takes the last list and then fails with the reason.
function takeList(answer) {
    feed({ type: "workspaces", list: listOf(answer?.workspaces) });
    if (answer?.error) throw new Error(answer.error);
}

export async function loadWorkspaces() {
    try {
        await lists.newest(askForWorkspaces(), takeList);
    } catch (error) {
        if (error instanceof SignInRefused) await signOut();
        throw error;
    }
}

export function switchWorkspace(slug) {
    track("workspace_switched");
    feed({ type: "switch", slug });
}

// The sign-ins that the browser's companion shares go to the workspace that shows. An engine that does not answer is
// told at a later poll.
async function tellWorkspace() {
    const { workspace } = view(current.state);
    if (!workspace || workspace === toldWorkspace || isOnline()) return;
    toldWorkspace = workspace;
    await invoke("show_workspace", { workspace }).catch(() => (toldWorkspace = null));
}

for (const topic of ["routed", "polled"]) listen(topic, tellWorkspace);

// Several workspaces of one name are told apart by their slugs.
export function workspaceName({ name, slug }) {
    const isShared = view(current.state).list.some((other) => other.slug !== slug && other.name === name);
    return name && isShared ? `${name} (${slug})` : name || slug;
}

export function workspaceLine({ kind, role, elsewhere }) {
    const place = kind === "cloud" ? "Cloud" : elsewhere ? "Not on this Mac" : "On this Mac";
    return role ? `${place} · you are ${role}` : place;
}

// The signed-in person as the window names them.
export function person() {
    const { name, email, provider, domain, picture } = account() ?? {};
    return {
        who: name || String(email ?? "").split("@")[0],
        email: email ?? "",
        how: `Signed in with ${provider || "Google"}${domain ? ` · ${domain}` : ""}`,
        picture: picture ?? "",
    };
}

export function engineLine() {
    const { available, running, version, encrypted, detail, work } = current.reply?.engine ?? {};
    if (!available) return "The engine is missing from this build.";
    if (!running) return detail || work || "Starting…";
    const open = openWorkspace();
    const name = open ? workspaceName(open) : "";
    return `Running (version ${version || "?"}, space '${name}', encrypted: ${encrypted ? "yes" : "no"}).`;
}
