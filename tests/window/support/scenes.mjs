// Every screen and sheet of the window: filled, empty and failed. A scene is the setup of a scripted host, the steps
// that lead there, and a text that `shows` once it is reached. An `online` one is also looked at as on a phone.
// Each new screen gets its scenes here.

import {
    appState, CONNECTORS, extension, HARD_PIECES, LOCKED, LONG_NAME, MANY_WORKSPACES, NO_PIECES, NORTHWIND, OPEN,
    PROTECTED, RECOVERY_KEY, SERVER_CONNECTOR, SERVERS, SIGNED_OUT, UNBROKEN,
} from "./sample.mjs";
import { failing, never } from "./scripted-host.mjs";
import { dataCard, fromSwitcher, goTo, press, typeServerAddress } from "./steps.mjs";

const DOWN = "the core is not running";
const ONLINE = { platform: "web", lock: { availability: "web" } };

const pressing = (name) => (page) => press(page, name);
const clicking = (selector) => (page) => page.click(selector);
const visiting = (name) => (page) => goTo(page, name);
const switcher = (entry) => (page) => fromSwitcher(page, entry);
const opening = (kind, name) => (page) => dataCard(page, kind, name).click({ position: { x: 30, y: 30 } });

const GATES = {
    "sign-in": { state: { account: SIGNED_OUT }, shows: "No password", online: true },
    "sign-in-waiting": { state: { account: { ...SIGNED_OUT, pending: true } }, shows: "Signing in…" },
    "sign-in-without-browser": {
        state: { account: { ...SIGNED_OUT, pending: true, open_in_browser: "https://a.example/sign-in" } },
        shows: "Copy address",
    },
    "sign-in-failed": {
        state: { account: null, engine: { available: true, detail: "the core stopped: cannot read the keychain" } },
        shows: "Start again",
    },
    "sign-in-open-data": { state: { account: SIGNED_OUT, lock: PROTECTED }, shows: "Lock now" },
    "loading": { replies: { workspace_api: never }, shows: "Signed in with Google" },
    "loading-failed": { replies: { workspace_api: failing("the Tavro service is not reachable") }, shows: "Retrying…" },
    "loading-stopped": {
        state: { engine: { available: true, detail: "the core stopped:\nno space left on device" } },
        replies: { workspace_api: failing("the core stopped:\nno space left on device") },
        shows: "Start again",
    },
    "chooser": {
        state: { account: { ...appState().account, name: LONG_NAME, domain: UNBROKEN } },
        workspaces: MANY_WORKSPACES,
        shows: "Finance",
        online: true,
    },
    "chooser-empty": { workspaces: [], shows: "You have no workspace yet." },
    "new-workspace": { workspaces: [], steps: [pressing("New workspace")], shows: "In the cloud", online: true },
    "new-workspace-locked": {
        workspaces: [],
        steps: [pressing("New workspace"), clicking("text=In the cloud"), (page) => page.press("#new-name", "Enter")],
        shows: "Give the workspace a name",
        online: true,
    },
    "new-workspace-other-key": {
        state: { lock: PROTECTED, identity: { email: `${UNBROKEN}@northwind.example` } },
        workspaces: [],
        steps: [pressing("New workspace")],
        shows: "not with yours",
    },
    "onboarding": { storage: {}, shows: "PostHog" },
    "onboarding-token": {
        storage: {},
        replies: { mcp_probe: { kind: "token" } },
        steps: [pressing("Connect Stripe"), clicking("#b-srv-token")],
        shows: "Paste the token.",
    },
    "unlock": { state: { lock: LOCKED }, shows: "Unlock with Google" },
    "unlock-waiting": {
        state: { lock: LOCKED },
        replies: { unlock_touch_id: never },
        steps: [pressing("Unlock with Google")],
        shows: "If your keychain asks for its password",
    },
    "unlock-without-browser": {
        state: { lock: { ...LOCKED, open_in_browser: "https://a.example/unlock" } },
        replies: { unlock_touch_id: never },
        steps: [pressing("Unlock with Google")],
        shows: "Copy address",
    },
    "unlock-recovery": {
        state: { lock: { ...LOCKED, has_recovery: true, recovery_primary: true, retry_in: 30 } },
        shows: "Too many tries",
    },
    "protect": { steps: [pressing("Turn on")], shows: "There is no recovery key" },
    "protect-failed": {
        replies: { protect_enable: failing("Could not turn protection on (the keychain refused). Nothing changed.") },
        steps: [pressing("Turn on"), clicking("#b-protect")],
        shows: "Nothing changed.",
    },
    "recovery-key": {
        replies: { protect_enable: RECOVERY_KEY },
        steps: [pressing("Turn on"), clicking("#b-protect")],
        shows: RECOVERY_KEY,
    },
};

const HOME_AND_SETTINGS = {
    "home": { shows: "Set up" },
    "home-online": { state: ONLINE, shows: "Set up", online: true },
    "home-done": {
        state: { lock: PROTECTED },
        workspaces: [{ ...NORTHWIND, claude_connected_at: "2026-11-04" }],
        replies: { connect_browser: { browser: "Chromium", copied: true, opened: true } },
        steps: [pressing("Set up"), clicking("text=The folder path"), pressing("Chromium")],
        shows: "Brave",
    },
    "home-unavailable": {
        state: { lock: { ...OPEN, availability: "unsupported", reason: "Protection works on a Mac." } },
        replies: { browsers: [] },
        shows: "No Chromium browser found.",
    },
    "switcher": {
        state: { lock: PROTECTED },
        workspaces: MANY_WORKSPACES,
        steps: [clicking(`text=${LONG_NAME}`), pressing("Open"), clicking("#ws-switch")],
        shows: "Lock now",
        online: true,
    },
    "settings": { steps: [switcher("Settings")], shows: "Current" },
    "settings-many": {
        state: { lock: PROTECTED, update_ready: "1.38.80" },
        workspaces: MANY_WORKSPACES,
        steps: [pressing("Open"), switcher("Settings"), pressing("Turn off")],
        shows: "Confirm: turn off",
        online: true,
    },
    "settings-offline": {
        replies: { workspace_api: { workspaces: MANY_WORKSPACES, error: "the Tavro service is not reachable" } },
        steps: [pressing("Open"), switcher("Settings")],
        shows: "the Tavro service is not reachable",
    },
    "settings-failed": {
        steps: [clicking("#shell"), (_, host) => (host.replies.workspace_api = failing(DOWN)), switcher("Settings")],
        shows: DOWN,
    },
};

const data = (...steps) => [visiting("data"), ...steps];

const DATA = {
    "data": { steps: data(), shows: "Invoice Totals", online: true },
    "data-empty": { pieces: NO_PIECES, steps: data(), shows: "No backup yet" },
    "data-waiting": { replies: { data_part: never }, steps: data(), shows: "Loading…" },
    "data-failed": { replies: { data_part: failing(DOWN) }, steps: data(), shows: DOWN },
    "data-stopped": {
        steps: data((_, host) => (host.state.engine = { available: true, detail: "the core stopped:\n[error] a line" })),
        shows: "The engine has stopped",
        online: true,
    },
    "data-table": { steps: data(opening("table", "crm_deals")), shows: "closed_at", online: true },
    "data-connector": { steps: data(opening("connector", "sales_crm")), shows: "Webhooks" },
    "data-question": { steps: data(opening("question", "revenue")), shows: "EUR" },
    "data-check": { steps: data(opening("check", "deal_owners")), shows: "Severity" },
    "data-hard-names": { pieces: HARD_PIECES, steps: data(), shows: "Bare", online: true },
    "data-hard-sheet": { pieces: HARD_PIECES, steps: data(opening("table", UNBROKEN)), shows: "000+", online: true },
};

const connectors = (...steps) => [visiting("connectors"), ...steps];
const QUESTIONS = ["conversations_history", UNBROKEN].map((tool) => (
    { connector: "chat", connection: "emea", server: `https://${UNBROKEN}.example/mcp`, tool, reads: null }));
const LIVED_IN = {
    connectors_state: { connectors: CONNECTORS },
    mcp_connections: { connections: SERVERS, questions: QUESTIONS },
};
const HARD_CONNECTOR = { ...CONNECTORS[1], name: UNBROKEN, host: UNBROKEN, docs_host: UNBROKEN };

const CONNECTOR_SCENES = {
    "connectors-empty": { steps: connectors(pressing("Add connector")), shows: "From a website" },
    "connectors-online": { state: ONLINE, steps: connectors(), shows: "Nothing here yet", online: true },
    "connectors": {
        replies: LIVED_IN,
        steps: connectors(pressing("Options for Notion")),
        shows: "Disconnect",
        online: true,
    },
    "add-server": { steps: connectors((page) => typeServerAddress(page, "ftp://x")), shows: "Type the address" },
    "server-waiting": {
        replies: { mcp_probe: { kind: "oauth_auto" }, mcp_oauth_start: { authorization_url: "https://a.example/" } },
        steps: connectors(pressing("Connect Notion")),
        shows: "Waiting for you to sign in",
    },
    "server-connected": {
        replies: { mcp_probe: { kind: "none" } },
        steps: connectors(pressing("Connect Notion")),
        shows: "Connected to Notion",
    },
    "server-failed": {
        replies: { mcp_probe: { kind: "unreachable", why: `no such host: ${UNBROKEN}` } },
        steps: connectors((page) => typeServerAddress(page, `https://${UNBROKEN}.example/mcp`)),
        shows: "no such host",
        online: true,
    },
    "connections": {
        replies: LIVED_IN,
        steps: connectors(pressing("Change the connection of Sales Crm")),
        shows: "Used by",
        online: true,
    },
    "connection-form": {
        replies: LIVED_IN,
        steps: connectors(pressing("Connect Billing"), (page) => page.fill("#cxc-label", "Head office"),
            clicking("#b-cxc-save")),
        shows: "Fill in: Login, Password.",
        online: true,
    },
    "connection-hard-names": {
        replies: { connectors_state: { connectors: [HARD_CONNECTOR] } },
        steps: connectors(clicking("#cx-mine button")),
        shows: "Where do I find it?",
    },
    "connection-server": {
        replies: { ...LIVED_IN, connectors_state: { connectors: [SERVER_CONNECTOR] } },
        steps: connectors(clicking("#cx-mine button")),
        shows: "Sign in again",
    },
    "connection-session": {
        replies: LIVED_IN,
        steps: connectors(pressing("Connect Supplier Portal")),
        shows: "Use my session",
    },
    "connection-oauth": {
        replies: { connectors_state: { connectors: [{ name: "books", version: 1, needs: "oauth" }] } },
        steps: connectors(pressing("Connect Books")),
        shows: "Sign in from the console instead",
    },
};

function extensionScene(reply, shows) {
    return { replies: { extensions: reply }, steps: [visiting("extensions")], shows };
}

const EXTENSIONS = {
    "extensions": extensionScene({ extensions: [extension()] }, "Finds rows"),
    "extensions-states": extensionScene({
        extensions: [
            extension({ state: "downloading", progress: { done: 48e6, total: 135e6 } }),
            extension({ id: "a", name: "Failed one", state: "failed", error: "the file's hash does not match" }),
            extension({ id: "b", name: "Installed one", state: "installed" }),
            extension({ id: "c", name: UNBROKEN, available: false }),
        ],
    }, "Downloading 48 MB of 135 MB"),
    "extensions-failed": extensionScene(failing(DOWN), DOWN),
};

export const SCENES = { ...GATES, ...HOME_AND_SETTINGS, ...DATA, ...CONNECTOR_SCENES, ...EXTENSIONS };
