// The page reaches its host through `window.tavro.invoke` alone. The desktop application brings that function. In a
// browser this script installs it, and answers the commands from the online service on the page's own origin.
import { askServer } from "./server.js";

(function installBridge() {
    if (window.tavro?.invoke) return;

    // These three follow the addresses in libs/base/vendor.h.
    const HOSTED_MCP = "https://mcp.tavro.example/mcp";
    const CONTACT_PAGE = "https://www.tavro.example/contact";
    const COMPANION_DOWNLOAD = "https://updates.tavro.example/tavro-data/download/Tavro-Companion.zip";
    const NOT_ONLINE = "This is not available online yet.";

    // The service does not mark its answers as Tavro's own server does. These tell them from those of a proxy: each has
    // the member that the page reads first.
    const PARTS = { extras: "questions", status: "health" };  // the other parts are named as their member
    const CHANGES = { save: "check", check: "ok" };

    let me = null;  // the signed-in person
    let slug = "";  // the workspace of the last call that named one

    // Without a `member`, every JSON object is an answer.
    async function request(method, path, { body, member } = {}) {
        const headers = { "Content-Type": "application/json" };
        if (me?.csrf && method !== "GET") headers["X-Tavro-CSRF"] = me.csrf;
        if (slug) headers["X-Tavro-Workspace-Slug"] = slug;
        const options = { method, headers, credentials: "same-origin", body: JSON.stringify(body) };
        return askServer(`/console/api${path}`, options, { isGenuine: (answer) => !member || member in answer });
    }

    function inWorkspace({ workspace }, method, path, more) {
        if (workspace) slug = workspace;
        return request(method, path, more);
    }

    async function readMe() {
        try {
            me = await request("GET", "/me", { member: "email" });
        } catch (error) {
            if (error.status !== 401) throw error;
            me = null;
        }
    }

    function account() {
        if (!me) return { signed_in: false, pending: false };
        return {
            signed_in: true,
            email: me.email,
            name: me.name || "",
            picture: me.picture || "",
            provider: me.provider || "Google",
            domain: me.domain || "",
            relay: "connected",
            pending: false,
        };
    }

    async function getState() {
        await readMe();
        return {
            platform: "web",
            engine: { available: true, running: true, version: "online", workspace: slug, encrypted: true, detail: "" },
            lock: {
                protected: false,
                locked: false,
                availability: "web",
                reason: "",
                recovery_primary: false,
                has_recovery: false,
            },
            settings: {},
            identity: null,
            update_ready: null,
            updater: false,
            paths: { data: "", root: "" },
            connector_url: HOSTED_MCP,
            account: account(),
        };
    }

    function login() {
        try {
            localStorage.setItem("tavro-return-app", "1");
        } catch {
            // Without the mark the sign-in ends in the console instead of on this page.
        }
        location.assign("/console/login");
    }

    async function logout() {
        const headers = { "X-Tavro-CSRF": me?.csrf ?? "", "Content-Type": "application/json" };
        const options = { method: "POST", headers, credentials: "same-origin", body: "{}" };
        // The reloaded page shows whether the session is gone.
        await fetch("/console/logout", options).catch(() => {});
        me = null;
        location.reload();
    }

    function workspaceRow({ slug, name, kind, plan, role, claude_connected_at }) {
        const unknownOnline = { domain: null, require_sso: false, mac_reachable: null };
        return { id: slug, slug, name, kind, plan, role, claude_connected_at, ...unknownOnline };
    }

    async function listWorkspaces({ method, path }) {
        if (method !== "GET" || path !== "/workspaces") throw new Error(NOT_ONLINE);
        await readMe();
        if (!me) throw new Error("not signed in");
        const inCloud = (me.workspaces ?? []).filter((row) => row.kind === "cloud");
        return { paid: true, workspaces: inCloud.map(workspaceRow) };
    }

    function dataPart(args) {
        const table = args.table ? `&table=${encodeURIComponent(args.table)}` : "";
        const member = PARTS[args.part] ?? args.part;
        return inWorkspace(args, "GET", `/ui/data?part=${encodeURIComponent(args.part)}${table}`, { member });
    }

    function storeSecrets(args) {
        const path = `/connectors/${encodeURIComponent(args.connector)}/secrets`;
        return inWorkspace(args, "PUT", path, { body: { connection: "default", values: args.values } });
    }

    function changeConnection(args) {
        return inWorkspace(args, "POST", "/connections", { body: args.body, member: CHANGES[args.body.action] });
    }

    async function trackEvent({ action, outcome }) {
        // A lost usage event is no error.
        if (slug) await request("POST", "/track", { body: { action, outcome } }).catch(() => {});
        return null;
    }

    function openTab(url) {
        window.open(url, "_blank", "noopener");
        return null;
    }

    function connectBrowser() {
        const untouched = { connected: false, browser: "your browser", copied: false, opened: false };
        return { web: true, ...untouched, url: COMPANION_DOWNLOAD };
    }

    const COMMANDS = new Map(Object.entries({
        get_state: getState,
        account_login: login,
        account_logout: logout,
        workspace_api: listWorkspaces,
        data_part: dataPart,
        connectors_state: (args) => inWorkspace(args, "GET", "/ui/connectors", { member: "connectors" }),
        connector_secrets: storeSecrets,
        connection_action: changeConnection,
        favicon: ({ host }) => request("GET", `/ui/favicon?host=${encodeURIComponent(host)}`),
        track_event: trackEvent,
        open_url: ({ url }) => openTab(url),
        open_contact: () => openTab(CONTACT_PAGE),
        open_console: () => openTab("/console"),
        browsers: () => [{ id: "chrome", name: "Chrome or a Chromium browser", icon: null }],
        connect_browser: connectBrowser,
        get_extension_link: () => ({ url: COMPANION_DOWNLOAD }),
    }));

    async function invoke(name, args) {
        const command = COMMANDS.get(name);
        if (!command) throw new Error(NOT_ONLINE);
        return command(args ?? {});
    }

    if (navigator.serviceWorker && ["http:", "https:"].includes(location.protocol)) {
        // The page works without the worker, though not offline.
        navigator.serviceWorker.register("sw.js", { scope: "./" }).catch(() => {});
    }
    window.tavro = { invoke };
})();
