// The other tests of the commands script the server. Here each command meets the real one, so that a route, a method
// or a member on which the two programs disagree shows.

import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { startMcpServer } from "../support/js/mcp_server.mjs";
import { sourceFile } from "../support/js/paths.mjs";
import { startPeer } from "../support/js/peer.mjs";
import { agentIn, defineCrm, settleIn, startRealDesktop } from "../window/support/real-desktop.mjs";

// The names in the rows of the command table.
function commandNames() {
    const folder = sourceFile("apps/desktop/app");
    const sources = fs.readdirSync(folder).filter((name) => name.endsWith(".cpp"));
    const text = sources.map((name) => fs.readFileSync(`${folder}/${name}`, "utf8")).join("");
    return [...text.matchAll(/^ +\{"(\w+)", \{.*\}, \1\},$/gm)].map(([, name]) => name);
}

// Each case is a command, its arguments, and what the JSON of its reply or "refused: " and its text must match.
const cases = (workspace, url) => [
    ["get_state", {}, /"available":true.*"signed_in":true/],
    ["workspace_api", { method: "GET", path: "/workspaces", body: null }, /"name":"Northwind"/],
    ["local_space", { slug: "second" }, /"space":"w_second"/],
    ["overview", { workspace }, /"space":"w_northwind".*"name":"crm"/],
    ["overview", { workspace: "elsewhere" }, /^refused: there is no workspace 'elsewhere' on this machine$/],
    ["data_part", { workspace, part: "connectors" }, /"table":"deals"/],
    ["connector_secrets", { workspace, connector: "crm", values: { api_key: "k" } }, /"secrets_set":\["api_key"\]/],
    ["connectors_state", { workspace }, /"name":"crm".*"connected":true/],
    ["connection_action", { workspace, body: { action: "save", connector: "crm", label: "EU" } }, /"connection":"EU"/],
    ["extensions", { action: "list", id: null }, /"id":"semantic_search"/],
    ["extensions", { workspace, action: "remove", id: "semantic_search" }, /"state":"not_installed"/],
    ["backup_now", { workspace }, /^"Backup written: manual-.+\.db"$/],
    ["track_event", { action: "lock_now", outcome: "ok" }, /^null$/],

    ["mcp_catalog", { q: "crm", cursor: "" }, /"name":"example.acme\/crm"/],
    ["mcp_probe", { workspace, url }, /"kind":"none"/],
    ["mcp_oauth_start", { workspace, url }, /^refused: this server needs no sign-in$/],
    ["mcp_server", { workspace, action: "keep", url, token: null, tool: null }, /"connector":"mcp_/],
    ["mcp_server", { workspace, action: "cancel", url, token: null, tool: null }, /"cancelled":true/],
    ["mcp_connections", { workspace }, /"state":"connected"/],
    ["mcp_review", { workspace, url }, /"difference":/],
    ["mcp_disconnect", { workspace, url }, /"disconnected":true/],

    ["browsers", {}, /"id":"chromium"/],
    ["connect_browser", { id: "chromium" }, /^refused: The extension files are not in this build/],
    ["show_workspace", { workspace }, /"space":"w_northwind"/],
    ["favicon", { host: "" }, /^{"icon":null}$/],
    ["open_url", { url: "https://a.example" }, /^null$/],
    ["open_console", { workspace, tab: "connectors" }, /^null$/],
    ["open_path", { what: "data" }, /^null$/],
    ["open_contact", {}, /^null$/],
    ["open_bridge", {}, /^refused: The bridge file is not in this build/],

    ["protect_enable", {}, /^""$/],
    ["protect_confirm", {}, /^refused: nothing to confirm$/],
    ["protect_abort", {}, /^null$/],
    ["lock_now", {}, /^null$/],
    ["restart_engine", {}, /^null$/],
    ["save_settings", { settings: { rights: ["read"] } }, /^null$/],
    ["unlock_recovery", { text: "A".repeat(26) }, /^refused: The recovery file is missing/],
    ["unlock_touch_id", {}, /^"ok"$/],
    ["protect_disable", {}, /^null$/],
    ["account_logout", {}, /^null$/],
    ["account_login", {}, /^null$/],
];

// The bytes of a workspace's files by their names. They are read between two servers, since a running one has every
// workspace open, each with a journal.
async function filesOf({ driver, session }, space) {
    await driver.invoke("lock_now");
    const folder = path.join(session.appFolder, "data/ws", space);
    const bytesOf = (name) => fs.readFileSync(path.join(folder, name));
    const files = Object.fromEntries(fs.readdirSync(folder).map((name) => [name, bytesOf(name)]));
    await driver.invoke("restart_engine");
    await driver.waitForState((state) => state.engine.running);
    return files;
}

// What the default workspace has of a person's work. Its file changes, since it also keeps what all workspaces share,
// and the server makes its daily copies by itself.
async function defaultHolds({ driver, session }) {
    const parts = ["connectors", "tables"].map((part) => driver.invoke("data_part", { part }));
    const copies = path.join(session.appFolder, "data/backups/default");
    const names = fs.existsSync(copies) ? fs.readdirSync(copies) : [];
    return [await Promise.all(parts), names.filter((name) => name.startsWith("manual-"))];
}

test("every command gets its answer from the real server, and none changes another workspace", async (t) => {
    const [catalogue, remote] = await Promise.all([startPeer(), startMcpServer()]);
    const servers = [{ name: "example.acme/crm", url: "https://crm.acme.example/mcp" }];
    catalogue.on("/catalog/mcp", { json: { servers, copy_date: "2026-01-31T09:05:00Z" } });
    const desktop = await startRealDesktop({ TAVRO_CATALOG_URL: catalogue.url() });
    t.after(() => Promise.all([desktop.stop(), catalogue.stop(), remote.stop()]));
    const workspace = await settleIn(desktop);
    await defineCrm(agentIn(desktop, workspace), "http://127.0.0.1:1");
    await desktop.driver.invoke("local_space", { slug: "other" });
    await defineCrm(agentIn(desktop, "other"), "http://127.0.0.1:1");
    const before = [await filesOf(desktop, "w_other"), await defaultHolds(desktop)];

    const all = cases(workspace, remote.url);
    assert.deepEqual([...new Set(all.map(([name]) => name))].sort(), commandNames().sort());
    for (const [name, args, expected] of all) {
        const outcome = await desktop.driver.invoke(name, args)
            .then(JSON.stringify, (error) => `refused: ${error.message}`);
        assert.match(outcome, expected, `${name} gave ${outcome}`);
    }
    assert.deepEqual([await filesOf(desktop, "w_other"), await defaultHolds(desktop)], before);
});
