// The console's frame: the token, the workspace switcher, and the load that feeds the tabs.
//
// Each load makes a `space`: { name, called, api, overview, memory, reload() }. `called` is the name that people know.
// Its `api` is bound to its workspace and every button to the space it was drawn from, so a button can only change the
// workspace that it shows. `memory` is a Map for what a tab keeps from one drawing to the next; it is forgotten with a
// switch.

import { guardClicks } from "@tavro/ui/aim.js";
import { Answers } from "@tavro/ui/answers.js";
import { el, fill } from "@tavro/ui/dom.js";
import { mark } from "@tavro/ui/icons.js";
import { agreed } from "@tavro/ui/visible.js";

import { createApi } from "./api.js";
import { approvalLink } from "./approval_link.js";
import { holdsDrafts } from "./carry_over.js";
import { runAction } from "./controls.js";
import { note } from "./elements.js";
import { failureText, toastFailure } from "./failure.js";
import { currentPlace, enterPlace, onReturn } from "./place.js";
import { storedToken, storeToken } from "./stored_token.js";
import { Tabs } from "./tabs.js";
import { policiesTab } from "./tabs/policies.js";
import { rememberReview, revealReview } from "./tabs/policy_review.js";

const TOKEN_PLACES = [
    "With the Tavro app, the token is in a file on your Mac. In the Finder, choose “Go”, then “Go to Folder”, and " +
        "type ~/Library/Application Support/Tavro. Open the file admin.token there with TextEdit, and copy all of it.",
    "After “make run”, the file is in ~/.config/tavro. Another server has the token in CORE_ADMIN_TOKEN.",
];

const byId = (id) => document.getElementById(id);
const tabs = new Tabs(byId("rail"), byId("tabs"));
const loads = new Answers();

// What the next load asks for; `link` is an approval link that is still to be followed.
let wanted = { token: storedToken(), workspace: currentPlace().workspace, link: null };
// The token and the space of what the page shows; null until a load has succeeded.
let shown = null;

function welcome(...sentences) {
    fill(byId("welcome"), mark(), sentences.map((text) => el("p", { text })));
}

function askForToken() {
    const purpose = approvalLink() ? "to review the access policy of this link" : "to see your workspace";
    welcome(`Type the administrator token above and choose “Open” ${purpose}.`, ...TOKEN_PLACES);
}

// It stays until the next try.
function showRefusal(error) {
    const text = error.status === 401 ? "The server refused this token." : failureText(error);
    fill(byId("refusal"), note(text, "bad"));
}

function fillSwitcher(choices, current) {
    const option = ({ workspace, called }) => el("option", { value: workspace, text: called });
    const switcher = fill(byId("workspace"), choices.map(option));
    switcher.value = current;
    switcher.disabled = false;
}

// The workspaces as people know them. Two accounts may have given the same name to one each.
async function fetchChoices(token) {
    const { choices } = await createApi(token, "").get("/workspaces");
    const isShared = (name) => choices.filter(({ called }) => called === name).length > 1;
    return choices.map(({ workspace, called }) =>
        ({ workspace, called: isShared(called) ? `${called} (${workspace})` : called }));
}

async function fetchSpace({ token, workspace }) {
    // Without the list, the switcher offers the open workspace alone.
    const listed = await fetchChoices(token).catch((error) => {
        if (error.status === 401) throw error;
        return [];
    });
    const overview = await createApi(token, workspace || (listed[0]?.workspace ?? "")).get("/overview");
    const name = overview.space;
    const isListed = listed.some((choice) => choice.workspace === name);
    const choices = isListed ? listed : [{ workspace: name, called: name }, ...listed];
    const { called } = choices.find((choice) => choice.workspace === name);
    return { name, called, api: createApi(token, name, load), overview, choices };
}

async function showSpace({ choices, ...fetched }) {
    const { token, link } = wanted;
    const memory = shown?.space.name === fetched.name ? shown.space.memory : new Map();
    const space = { ...fetched, memory, reload: load };
    if (!shown) space.api.track("console_open");
    shown = { token, space };
    wanted = { token, workspace: space.name, link: null };
    storeToken(token);

    fillSwitcher(choices, space.name);
    byId("who").textContent = "administrator";
    byId("open").classList.remove("primary");
    byId("welcome").hidden = true;
    byId("tabs").hidden = false;
    if (link) {
        rememberReview(space, link.policy, link.version);
        tabs.show(policiesTab.key);
    }
    await tabs.draw(space);
    if (link) revealReview();
}

async function showFailure(error) {
    byId("who").textContent = "";
    const { token, workspace, link } = wanted;
    const isLost = !shown && workspace && error.status !== 401;
    const isSignIn = token !== shown?.token && !isLost;
    if (isSignIn) showRefusal(error);
    else toastFailure(error);
    wanted = { token: shown?.token ?? token, workspace: shown?.space.name ?? "", link: null };
    if (shown) byId("workspace").value = shown.space.name;
    // A workspace that this server lacks must not keep the person out of the console.
    else if (isLost) await load();
    else askForToken();
}

// A load that a later one has overtaken is dropped.
async function load() {
    fill(byId("refusal"));
    if (!shown) welcome("Loading…");
    // While another workspace is on its way, the switcher no longer names what the tabs show.
    byId("tabs").inert = wanted.workspace !== shown?.space.name;
    const loaded = fetchSpace(wanted).then(
        (fetched) => () => showSpace(fetched),
        (error) => () => showFailure(error),
    );
    loads.drop();
    await loads.newest(loaded, (finish) => {
        byId("tabs").inert = false;
        return finish();
    });
}

function openConsole() {
    const link = approvalLink();
    wanted = { token: wanted.token, workspace: link?.workspace ?? wanted.workspace, link };
    return load();
}

function submitToken(event) {
    event.preventDefault();
    wanted.token = byId("token").value.trim() || wanted.token;
    runAction(byId("open"), openConsole);
}

// Whatever is typed in one workspace has no place in another.
const leavesNothing = () => !holdsDrafts(byId("tabs")) ||
    agreed(`Leave ${shown.space.called}? What you have not saved there yet is lost.`);

function openWorkspace(workspace) {
    wanted = { token: shown.token, workspace, link: null };
    load();
}

function switchWorkspace() {
    if (!leavesNothing()) {
        byId("workspace").value = shown.space.name;
        return;
    }
    shown.space.api.track("console_switch_workspace");
    openWorkspace(byId("workspace").value);
}

function goBack({ workspace, tab }) {
    const leaves = shown && workspace !== shown.space.name;
    if (leaves && !leavesNothing()) {
        enterPlace(shown.space.name, tabs.current);
        return;
    }
    tabs.show(tab);
    if (leaves) openWorkspace(workspace);
}

const lastAction = ({ audit }) => audit[0]?.id;

// The person may have been with their agent, who changes what the page shows. The focus also comes back from the
// browser's own fields, and then nothing is drawn anew.
async function refresh() {
    if (!shown) return;
    const { space } = shown;
    const latest = await space.api.get("/activity").catch(toastFailure);
    if (latest && shown.space === space && lastAction(latest) !== lastAction(space.overview)) load();
}

function followFragment() {
    if (!wanted.token) askForToken();
    else if (approvalLink()) openConsole();
}

guardClicks();
document.body.dataset.mode = AppState.modeOf(document.querySelector('meta[name="tavro-mode"]')?.content);
byId("brand").prepend(mark());
byId("token").value = wanted.token;
byId("sign-in").addEventListener("submit", submitToken);
byId("workspace").addEventListener("change", switchWorkspace);
window.addEventListener("hashchange", followFragment);
window.addEventListener("focus", refresh);
window.addEventListener("beforeunload", (event) => holdsDrafts(byId("tabs")) && event.preventDefault());
onReturn(goBack);
if (wanted.token) {
    openConsole();
} else {
    askForToken();
    byId("token").focus();
}
