// The driver with a real server that may reach the tests' peers on loopback, and an agent that works in it.

import fs from "node:fs";
import path from "node:path";

import { startDesktop } from "../../support/js/desktop.mjs";
import { install, writeProgram } from "../../support/js/installation.mjs";
import { builtFile } from "../../support/js/paths.mjs";
import { ServerClient } from "../../support/js/server.mjs";

// The application passes the server only a few variables, so a script in the server's place sets the others.
export function startRealDesktop(serverEnv = {}) {
    const { folder, program } = install("tavro-desktop-driver");
    const variables = Object.entries({ TAVRO_ALLOW_LOCAL: "1", ...serverEnv });
    const exports = variables.map(([name, value]) => `export ${name}='${value}'\n`).join("");
    const script = `#!/bin/sh\n${exports}exec '${builtFile("tavro-core")}' "$@"\n`;
    writeProgram(path.join(folder, "Resources/tavro-core"), script);
    return startDesktop({}, { file: program });
}

// Gives a function that calls a tool in that workspace, as Claude Desktop does.
export function agentIn({ session }, slug) {
    return (name, args) => {
        const { port, token } = JSON.parse(fs.readFileSync(path.join(session.appFolder, "core.json")));
        const client = new ServerClient(`http://127.0.0.1:${port}`, { serviceToken: token });
        return client.tool(name, args, { person: "", headers: { "x-tavro-local-workspace": slug } });
    };
}

// Signs in and creates a workspace without the window. Gives its slug.
export async function settleIn({ driver }) {
    await driver.signIn();
    const body = { name: "Northwind", kind: "local" };
    const { slug } = await driver.invoke("workspace_api", { method: "POST", path: "/workspaces", body });
    await driver.invoke("local_space", { slug });
    return slug;
}

// Defines a connector that needs one secret.
export function defineCrm(agent, baseUrl) {
    const code = "function run(ctx) { ctx.emit(ctx.http.get('/deals').json); }";
    const spec = {
        base_url: baseUrl,
        secrets: [{ name: "api_key", label: "API key" }],
        auth: { kind: "bearer", secret: "api_key" },
        auth_check: { path: "/me" },
        streams: [{ name: "deals", code, target_table: "deals", key_columns: ["id"], mapping: { id: "id" } }],
    };
    return agent("connector_define", { name: "crm", spec });
}

export const skipOnboarding = (page) => page.addInitScript(() => localStorage.setItem("tavro.tools_step", "done"));
