// The MCP bundle as an agent program runs it: packed, unpacked, and spoken to on its standard streams.

import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { getMcpConfigForManifest } from "@anthropic-ai/mcpb";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";

import { startDesktop } from "../support/js/desktop.mjs";
import { eventually } from "../support/js/eventually.mjs";
import { sourceFile, tempFolder } from "../support/js/paths.mjs";
import { gate, startPeer } from "../support/js/peer.mjs";
import { freePort } from "../support/js/program.mjs";
import { ServerClient, SERVICE_TOKEN, startServer } from "../support/js/server.mjs";

const NOT_RUNNING = "Tavro is not running, or it is locked. Open the Tavro app, then try again.";

const unpacked = tempFolder();
const bundle = path.join(tempFolder(), "a folder", "Tavro.mcpb");
execFileSync(sourceFile("apps/desktop/bridge/pack.sh"), [bundle]);
execFileSync("cmake", ["-E", "tar", "xf", bundle], { cwd: unpacked });
const manifest = JSON.parse(fs.readFileSync(path.join(unpacked, "manifest.json"), "utf8"));

const ping = (id) => JSON.stringify({ jsonrpc: "2.0", id, method: "ping" });
const pong = (request) => ({ json: { jsonrpc: "2.0", id: request.json().id, result: {} } });
const publish = (folder, server) => fs.writeFileSync(path.join(folder, "core.json"), JSON.stringify(server));

// The script as a process, with the settings that its manifest gives it.
async function startBridge(t, userConfig = {}, folder = tempFolder()) {
    const config = await getMcpConfigForManifest({ manifest, extensionPath: unpacked, systemDirs: {}, userConfig });
    const child = spawn(process.execPath, config.args, { env: { ...config.env, TAVRO_DATA_APP_DIR: folder } });
    t.after(() => child.kill());
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => (output += text));
    const lines = () => output.split("\n").slice(0, -1);
    async function ask(line) {
        const count = lines().length;
        child.stdin.write(`${line}\n`);
        return eventually(() => lines()[count]);
    }
    return { child, folder, lines, ask };
}

async function startPeerFor(t, bridge) {
    const peer = await startPeer();
    t.after(() => peer.stop());
    peer.otherwise(pong);
    publish(bridge.folder, { port: peer.port, token: "first" });
    return peer;
}

test("the manifest is valid and has the application's version", () => {
    execFileSync(sourceFile("node_modules/.bin/mcpb"), ["validate", path.join(unpacked, "manifest.json")]);
    assert.equal(manifest.version, fs.readFileSync(sourceFile("apps/desktop/VERSION"), "utf8").trim());
});

test("the official client reaches the real server through the default application folder", async (t) => {
    const server = await startServer({ CORE_LOCAL: "1" });
    t.after(() => server.stop());
    const home = tempFolder();
    const folder = path.join(home, "Library/Application Support/Tavro");
    fs.mkdirSync(folder, { recursive: true });
    publish(folder, { port: Number(server.env.CORE_PORT), token: SERVICE_TOKEN });

    const client = new Client({ name: "test", version: "1" });
    const args = [path.join(unpacked, manifest.server.entry_point)];
    await client.connect(new StdioClientTransport({ command: process.execPath, args, env: { HOME: home } }));
    t.after(() => client.close());
    assert.ok((await client.listTools()).tools.some((tool) => tool.name === "sql_query"));
    const answer = await client.callTool({ name: "sql_query", arguments: { sql: "SELECT 6 * 7", why: "a test" } });
    assert.deepEqual(answer.structuredContent.rows, [[42]]);
});

test("messages and answers pass unchanged, to the server that core.json names at that moment", async (t) => {
    const bridge = await startBridge(t);
    const first = await startPeerFor(t, bridge);
    first.otherwise({ body: '{"id":1,\n"result":9007199254740993}\n' });
    const message = `{"id": 1,\r"method":"x","params":[9007199254740993,"${"é\u2028".repeat(100_000)}"]}`;
    assert.equal(await bridge.ask(message), '{"id":1,"result":9007199254740993}');
    const [{ path: target, headers, body }] = first.requests();
    assert.ok(body === message);
    assert.deepEqual(
        [target, headers.authorization, headers["x-tavro-client"]],
        ["/mcp", "Bearer first", "claude-desktop"],
    );

    const second = await startPeerFor(t, bridge);
    publish(bridge.folder, { port: second.port, token: "second" });
    await bridge.ask(ping(2));
    assert.equal(second.requests()[0].headers.authorization, "Bearer second");
});

test("the workspace is set by the name that the window shows; left empty, it is the one last open there", async (t) => {
    const { driver, session, stop } = await startDesktop();
    t.after(stop);
    await driver.signIn();
    // Gives the tables of the workspace that this setting means, or the refusal.
    async function tablesOf(workspace) {
        const bridge = await startBridge(t, { workspace }, session.appFolder);
        const params = { name: "sql_query", arguments: { sql: "SELECT name FROM _tavro_tables", why: "a test" } };
        const { result } = JSON.parse(await bridge.ask(JSON.stringify({ id: 1, method: "tools/call", params })));
        return result.isError ? result.content[0].text : result.structuredContent.rows.join();
    }
    async function define(name, headers) {
        const { port, token } = JSON.parse(fs.readFileSync(path.join(session.appFolder, "core.json")));
        const client = new ServerClient(`http://127.0.0.1:${port}`, { serviceToken: token });
        await client.tool("table_define", { name, columns: [{ name: "a", type: "text" }] }, { person: "", headers });
    }

    await define("of_nobody", {});
    assert.equal(await tablesOf(""), "of_nobody");
    const names = ["Größe & Söhne", "山田商店", "100 % Öko, \"Bio\""];
    const slugs = [];
    for (const name of names) {
        const body = { name, kind: "local" };
        const { slug } = await driver.invoke("workspace_api", { method: "POST", path: "/workspaces", body });
        await driver.invoke("local_space", { slug });
        slugs.push(slug);
        await define(`table_${slugs.length}`, { "x-tavro-local-workspace": slug });
    }
    await driver.invoke("workspace_api", { method: "GET", path: "/workspaces", body: null });

    for (const setting of [names, slugs])
        assert.deepEqual(await Promise.all(setting.map(tablesOf)), ["table_1", "table_2", "table_3"]);
    assert.equal(await tablesOf("default"), "of_nobody");
    assert.match(await tablesOf("Größe"), /^there is no workspace 'Größe' on this machine/);
    for (const [index, workspace] of slugs.entries()) {
        await driver.invoke("show_workspace", { workspace });
        assert.equal(await tablesOf(""), `table_${index + 1}`);
    }
    await driver.invoke("account_logout");
    assert.deepEqual([await tablesOf(names[0]), await tablesOf("")], ["table_1", "table_3"]);
});

test("every failure is one error line, and the script lives on", async (t) => {
    const bridge = await startBridge(t);
    const errorOf = async (line) => JSON.parse(await bridge.ask(line));
    const notRunning = { jsonrpc: "2.0", id: "a", error: { code: -32000, message: NOT_RUNNING } };
    assert.deepEqual(await errorOf(ping("a")), notRunning);
    for (const server of [null, { token: "t" }, { port: await freePort(), token: "t" }]) {
        publish(bridge.folder, server);
        assert.deepEqual(await errorOf(ping("a")), notRunning);
    }

    const peer = await startPeerFor(t, bridge);
    const replies = [
        [{ status: 401 }, NOT_RUNNING],
        [{ drop: true }, NOT_RUNNING],
        [{ status: 503, json: {} }, "503"],
        [{ body: "<html>" }, "no readable answer"],
    ];
    for (const [reply, text] of replies) {
        peer.otherwise(reply);
        const { id, error } = await errorOf(ping(0));
        assert.deepEqual([id, error.code, error.message.includes(text)], [0, -32000, true], error.message);
    }
    const { id, error } = await errorOf("{oops");
    assert.deepEqual([id, error.code, peer.requests().length], [null, -32700, replies.length]);
});

test("calls run side by side, notifications get no line, and open calls outlive the input", async (t) => {
    const bridge = await startBridge(t);
    const peer = await startPeerFor(t, bridge);
    const slow = gate();
    peer.otherwise(async (request) => {
        if (request.json().id === "slow") await slow.released;
        return request.json().method === "fails" ? { status: 500 } : pong(request);
    });
    bridge.child.stdin.write(`${ping("slow")}\n\n{"method":"works"}\n{"method":"fails"}\n`);
    bridge.child.stdin.end(ping("quick"));
    await peer.waitForRequests(4);
    await eventually(() => bridge.lines().length > 0);
    slow.release();
    assert.deepEqual(await once(bridge.child, "close"), [0, null]);
    assert.deepEqual(bridge.lines().map((line) => JSON.parse(line).id), ["quick", "slow"]);
});
