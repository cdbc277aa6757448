// Which screen a page shows and what it may send. Pure: no document and no host, so it runs under any script runtime.
// A state is {signedIn, workspaces, last, chosen} and is never changed; `reduce` gives the next one.

// The only commands that may be sent while nobody is signed in. None of them reads a workspace.
export const PRE_SIGNIN = [
    "get_state", "account_login", "track_event", "unlock_touch_id", "unlock_recovery", "account_logout",
    "restart_engine", "lock_now",
];

// How often Home asks whether Claude has connected.
export const POLL_MS = 5000;

// The pages of the web console's rail, by the person's level.
export const WEB_PAGES = {
    view: ["health", "teams", "servers"],
    admin: [
        "health", "teams", "policies", "agents", "connectors", "servers", "writeback", "people", "feedback", "audit",
    ],
};

const OPERATOR_ACTIONS = ["backup", "move", "people_write", "provision", "demo", "oauth_start"];

const rowOf = (list, slug) => list?.find((row) => row.slug === slug);

// The row that opens without asking: the only one, else the chosen one.
const openRow = (list, chosen) => (list.length === 1 ? list[0] : rowOf(list, chosen));

const preselected = (list, last) => (rowOf(list, last) ?? list[0])?.slug ?? null;

export function initial(last) {
    return { signedIn: false, workspaces: null, last: last || null, chosen: null };
}

function withAccount(state, signedIn) {
    return signedIn === state.signedIn ? state : { ...state, signedIn, workspaces: null, chosen: null };
}

function withWorkspaces(state, list) {
    // A list that arrives after the sign-out is dropped.
    if (!state.signedIn) return state;
    return { ...state, workspaces: list, chosen: rowOf(list, state.chosen) ? state.chosen : null };
}

function withChoice(state, slug) {
    if (!state.signedIn || !rowOf(state.workspaces, slug)) return state;
    return state.chosen === slug && state.last === slug ? state : { ...state, chosen: slug, last: slug };
}

// Gives the very same object when the event changes nothing, so that a page can skip drawing.
export function reduce(state, event) {
    switch (event?.type) {
        case "account":
            return withAccount(state, Boolean(event.signedIn));
        case "workspaces":
            return withWorkspaces(state, event.list ?? []);
        case "choose":
        case "switch":
            return withChoice(state, event.slug);
        default:
            return state;
    }
}

export function view(state) {
    const nothing = { screen: "signed_out", workspace: null, list: [], preselect: null, needsList: false };
    if (!state.signedIn) return nothing;
    const list = state.workspaces;
    if (!list) return { ...nothing, screen: "loading", needsList: true };
    const open = openRow(list, state.chosen);
    if (open) return { ...nothing, screen: "shell", workspace: open.slug, list };
    return { ...nothing, screen: "choose", list, preselect: preselected(list, state.last) };
}

// The arguments of a call, with the open workspace added.
export function scoped(state, args) {
    const { screen, workspace } = view(state);
    if (screen !== "shell") throw new Error("no workspace is open");
    return { ...args, workspace };
}

export function allowed(state, command) {
    return PRE_SIGNIN.includes(command) || Boolean(state.signedIn);
}

// Wraps the host's invoke function, so that a command that is not allowed never reaches it.
export function guarded(invoke, currentState) {
    return (command, args) =>
        allowed(currentState(), command) ? invoke(command, args) : Promise.reject(new Error("sign in first"));
}

export function initialOf(name) {
    const [first = "?"] = (name ?? "").trim();
    return first.toUpperCase();
}

export function checklist(row) {
    return { claude: row?.claude_connected_at ? "connected" : "waiting" };
}

export function shouldPoll({ screen, page, hidden, ws }) {
    return screen === "shell" && page === "home" && !hidden && checklist(ws).claude === "waiting";
}

// Whether to suggest the desktop application. A `mac_reachable` of null means that the workspace needs no Mac.
export function installNudge(row, surface) {
    return surface === "web" && checklist(row).claude === "connected" && row.mac_reachable === false;
}

// `content` is that of the page's meta element "tavro-mode".
export function modeOf(content) {
    return content === "session" ? "session" : "operator";
}

export function railFor(row) {
    if (row?.kind !== "cloud" || row.blocked) return [];
    return [...(row.level === "admin" ? WEB_PAGES.admin : WEB_PAGES.view)];
}

// Unlike in `view`, the `workspace` of the answer is the whole row.
export function webView({ me, loading, last, chosen }) {
    const nothing = { screen: "loading", workspace: null, list: [], preselect: null };
    if (loading) return nothing;
    if (!me) return { ...nothing, screen: "signin" };
    const list = me.workspaces ?? [];
    if (list.length === 0) return { ...nothing, screen: "none" };
    const open = openRow(list, chosen);
    if (open) return { ...nothing, screen: "shell", workspace: open, list };
    return { ...nothing, screen: "choose", list, preselect: preselected(list, last) };
}

export function webChecklist(row) {
    return { ...checklist(row), mac: installNudge(row, "web") ? "install" : "hidden", invite: "locked" };
}

export function operatorOnly(action) {
    return OPERATOR_ACTIONS.includes(action);
}
