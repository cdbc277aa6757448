// The real tavro-core, on a free port and in a folder of its own unless the environment names them:
//
//   const server = await startServer();
//   await server.tool("table_define", { name: "notes", ... });
//   const { teams } = await server.admin("GET", "/teams");
//   await server.stop();

import assert from "node:assert/strict";
import { join } from "node:path";

import { tempFolder } from "./paths.mjs";
import { fetchAnew, freePort, Program } from "./program.mjs";

const MASTER_KEY = "00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff";
export const SERVICE_TOKEN = "s".repeat(30);
export const ADMIN_TOKEN = "a".repeat(30);
const PROVISION_TOKEN = "p".repeat(30);

// An answer for Playwright's `fulfill` that the pages take for the server's own.
export const serverAnswer = (json) => ({ json, headers: { "x-tavro-answer": "1" } });

const workspaceHeader = (workspace) => (workspace ? { "x-tavro-workspace": workspace } : {});

// Calls to a server that listens at `base`, whoever started it.
export class ServerClient {
    constructor(base, { serviceToken = SERVICE_TOKEN, adminToken = ADMIN_TOKEN } = {}) {
        Object.assign(this, { base, serviceToken, adminToken });
    }

    url(path = "") {
        return this.base + path;
    }

    // Gives the answer's JSON, and fails on a status that is no success.
    async send(method, path, { token, body, headers } = {}) {
        const bearer = token && { authorization: `Bearer ${token}` };
        const response = await fetchAnew(this.url(path), {
            method,
            headers: { "content-type": "application/json", ...bearer, ...headers },
            body: JSON.stringify(body),
        });
        const text = await response.text();
        if (!response.ok) throw new Error(`${method} ${path}: HTTP ${response.status} ${text}`);
        return text ? JSON.parse(text) : null;
    }

    // `path` is what follows /admin.
    admin(method, path, body, { workspace } = {}) {
        const headers = workspaceHeader(workspace);
        return this.send(method, `/admin${path}`, { token: this.adminToken, body, headers });
    }

    // Calls a tool as an agent does and gives its answer; a tool's error is thrown.
    async tool(name, args = {}, { person = "owner@example.com", workspace, headers } = {}) {
        const params = { name, arguments: { why: "a test of the pages", ...args } };
        const { result, error } = await this.send("POST", "/mcp", {
            token: this.serviceToken,
            body: { jsonrpc: "2.0", id: 1, method: "tools/call", params },
            headers: { "x-tavro-person": person, ...workspaceHeader(workspace), ...headers },
        });
        if (error || result.isError) throw new Error(`${name}: ${error?.message ?? result.content[0].text}`);
        return JSON.parse(result.content[0].text);
    }
}

// Gives a ServerClient that also has `env`, `folder`, `program` and `stop()`. New people get every right. Another
// command may prepare something before it becomes the server.
export async function startServer(environment = {}, [file, ...args] = ["tavro-core"]) {
    const env = {
        TAVRO_DATA_DIR: tempFolder(),
        TAVRO_MASTER_KEY: MASTER_KEY,
        CORE_SERVICE_TOKEN: SERVICE_TOKEN,
        CORE_ADMIN_TOKEN: ADMIN_TOKEN,
        CORE_PROVISION_TOKEN: PROVISION_TOKEN,
        CORE_DEFAULT_RIGHTS: "read,write,schema,destructive,govern,push",
        CORE_BIND: "127.0.0.1",
        CORE_PORT: String(await freePort()),
        ...environment,
    };
    const program = new Program(file, { args, env });
    const client = new ServerClient(`http://127.0.0.1:${env.CORE_PORT}`);
    await program.waitForHttp(client.url("/health"));
    return Object.assign(client, { env, folder: env.TAVRO_DATA_DIR, program, stop: () => program.stop() });
}

// Runs the command `export-space` beside a server of `startServer`. Gives the file and its transfer key.
export async function exportSpace(server) {
    const file = join(tempFolder(), "space.export");
    const exporter = new Program("tavro-core", { args: ["export-space", file], env: server.env });
    assert.equal(await exporter.ended, 0, exporter.output);
    return { file, key: exporter.output.match(/[0-9a-f]{64}/)[0] };
}
