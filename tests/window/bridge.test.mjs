import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";
import vm from "node:vm";

import { sourceFile, tempFolder } from "../support/js/paths.mjs";

// The page's files are served from one folder.
function joined() {
    const folder = tempFolder();
    for (const file of ["apps/desktop/ui/bridge.js", "packages/ui/server.js"])
        fs.copyFileSync(sourceFile(file), path.join(folder, path.basename(file)));
    return execFileSync("esbuild", ["--bundle", path.join(folder, "bridge.js")], { encoding: "utf8" });
}

const SOURCE = joined();
const ME = {
    email: "maria@northwind.example",
    csrf: "c5rf",
    workspaces: [{ slug: "sky", kind: "cloud", plan: "team", role: "owner" }, { slug: "mac", kind: "local" }],
};

const PIECES = { rows: 3, connectors: [], ok: true };

// Runs the bridge in a browser whose service answers with `page.reply(url)`: [status, body].
function browser(window = {}) {
    const page = { requests: [], workers: [], window, reply: (url) => [200, url.endsWith("/me") ? ME : PIECES] };
    async function fetch(url, { method, headers, body }) {
        page.requests.push([method, url, headers["X-Tavro-Workspace-Slug"], headers["X-Tavro-CSRF"], body]);
        const [status, answer] = page.reply(url);
        return new Response(typeof answer === "string" ? answer : JSON.stringify(answer), { status });
    }
    const navigator = { serviceWorker: { register: async (file) => page.workers.push(file) } };
    vm.runInNewContext(SOURCE, { window, fetch, navigator, location: { protocol: "https:", reload() {} } });
    page.invoke = async (name, args) => structuredClone(await window.tavro.invoke(name, args));
    return page;
}

test("the bridge leaves the desktop's window alone", () => {
    const tavro = { invoke() {} };
    const page = browser({ tavro });
    assert.equal(page.window.tavro, tavro);
    assert.deepEqual([page.workers, browser().workers], [[], ["sw.js"]]);
});

test("each command makes its one request, and changes carry the session's CSRF value", async () => {
    const api = "/console/api";
    const cases = [
        ["track_event", { action: "a", outcome: "ok" }, undefined],
        ["data_part", { part: "rows", table: "&", workspace: "sky" }, ["GET", `${api}/ui/data?part=rows&table=%26`]],
        ["connectors_state", {}, ["GET", `${api}/ui/connectors`]],
        ["favicon", { host: "a.example" }, ["GET", `${api}/ui/favicon?host=a.example`]],
        ["track_event", { action: "a", outcome: "ok" }, ["POST", `${api}/track`, '{"action":"a","outcome":"ok"}']],
        ["connection_action", { body: { action: "check" } }, ["POST", `${api}/connections`, '{"action":"check"}']],
        [
            "connector_secrets",
            { connector: "../x", values: { key: "s" } },
            ["PUT", `${api}/connectors/..%2Fx/secrets`, '{"connection":"default","values":{"key":"s"}}'],
        ],
    ];
    const page = browser();
    await page.invoke("get_state");
    for (const [name, args, request] of cases) {
        page.requests.length = 0;
        await page.invoke(name, args);
        const [method, url, body] = request ?? [];
        assert.deepEqual(page.requests, request ? [[method, url, "sky", body && "c5rf", body]] : [], name);
    }
    await page.invoke("account_logout");
    assert.deepEqual(page.requests.at(-1), ["POST", "/console/logout", undefined, "c5rf", "{}"]);
});

test("only a 401 signs out; a failing service fails the call and keeps the session", async () => {
    const page = browser();
    assert.equal((await page.invoke("get_state")).account.email, ME.email);
    page.reply = () => [502, "<html>"];
    await assert.rejects(page.invoke("get_state"), { message: "HTTP 502", status: 502 });
    page.reply = () => [200, "<title>Sign in to the proxy</title>"];
    const foreign = /Something between this page and Tavro answered.*Nothing is known to have changed/;
    await assert.rejects(page.invoke("connection_action", { body: {} }), foreign);
    page.reply = () => [200, { login: "required" }];
    await assert.rejects(page.invoke("get_state"), foreign);
    await assert.rejects(page.invoke("connection_action", { body: { action: "save" } }), foreign);
    page.reply = () => [400, { error: "no such connector" }];
    await assert.rejects(page.invoke("connection_action", { body: {} }), { message: "no such connector" });
    assert.equal(page.requests.at(-1)[3], "c5rf");
    page.reply = () => [401, {}];
    assert.deepEqual((await page.invoke("get_state")).account, { signed_in: false, pending: false });
    await assert.rejects(page.invoke("workspace_api", { method: "GET", path: "/workspaces" }), /not signed in/);
});

test("online there are only cloud workspaces, and nothing that needs the machine", async () => {
    const page = browser();
    const { paid, workspaces } = await page.invoke("workspace_api", { method: "GET", path: "/workspaces" });
    assert.equal(paid, true);
    assert.deepEqual(workspaces.map(({ id, plan, role }) => [id, plan, role]), [["sky", "team", "owner"]]);
    for (const name of ["workspace_api", "protect_enable", "lock_now", "backup_now", "constructor"]) {
        const refusal = { message: "This is not available online yet." };
        await assert.rejects(page.invoke(name, { method: "POST", path: "/workspaces" }), refusal);
    }
});

test("the online page sends people to the same addresses as the programs do", async () => {
    const header = fs.readFileSync(sourceFile("libs/base/vendor.h"), "utf8");
    const vendor = (name) => header.match(`${name} =\\s+"(.+)";`)[1];
    const opened = [];
    const page = browser({ open: (url) => opened.push(url) });
    await page.invoke("open_contact");
    assert.deepEqual(opened, [`${vendor("kWebSite")}/contact`]);
    assert.equal((await page.invoke("get_state")).connector_url, vendor("kHostedMcp"));
    const download = `${vendor("kUpdateService")}/tavro-data/download/Tavro-Companion.zip`;
    assert.equal((await page.invoke("connect_browser")).url, download);
});
