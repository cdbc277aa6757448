// The real program as the client of a server that is made with the official SDK.

import assert from "node:assert/strict";
import { test } from "node:test";

import { eventually } from "../support/js/eventually.mjs";
import { PEOPLE, RECORDS, startMcpServer } from "../support/js/mcp_server.mjs";
import { SERVICE_TOKEN, startServer } from "../support/js/server.mjs";

const TOKEN = "token-of-the-server";

async function rowsOf(server, sql) {
    return (await server.tool("sql_query", { sql })).rows;
}

async function runTemplate(server, remote) {
    const { connector_spec: spec } = await server.tool("connector_scaffold", { template: "mcp" });
    await server.tool("connector_define", { name: "records", spec: { ...spec, mcp_url: remote.url } });
    await server.admin("PUT", "/connectors/records/secrets", { values: { token: TOKEN } });
    assert.equal((await server.tool("connection_check", { connector: "records" })).detail, "accepted (HTTP 200)");

    const { tools } = await server.tool("connector_mcp_tools", { connector: "records" });
    assert.deepEqual(
        tools.map((tool) => `${tool.name} ${tool.read_only}`),
        ["list_records true", "search_people true", "delete_record false"],
    );
    for (const dry_run of [true, false]) {
        const run = await server.tool("connector_run", { connector: "records", stream: "records", dry_run });
        assert.equal(run.status, "ok", run.error);
    }
    assert.deepEqual(await rowsOf(server, "SELECT count(*) FROM mcp_records"), [[RECORDS.length]]);
}

async function bringToolsIn(server, remote) {
    const local = (action, body) =>
        server.send("POST", `/local/mcp/${action}`, { token: SERVICE_TOKEN, body: { url: remote.url, ...body } });
    assert.equal((await local("probe")).kind, "token");
    await assert.rejects(local("tools"), /refused the credentials \(HTTP 401\)/);
    assert.equal((await local("tools", { token: TOKEN })).count, 3);

    assert.deepEqual(await local("bring_in", { token: TOKEN, tool: "list_records" }), {
        connector: "mcp_s127_0_0_1",
        table: "mcp_s127_0_0_1_list_records",
        status: "ok",
        fetched: RECORDS.length,
        rows_written: RECORDS.length,
        complete: true,
        error: null,
        columns: ["id", "name", "updated_at"],
        key: "id",
    });
    const { table, key } = await local("bring_in", { token: TOKEN, tool: "search_people" });
    assert.equal(key, "email");
    assert.deepEqual(await rowsOf(server, `SELECT count(full_name) FROM ${table}`), [[PEOPLE.length]]);
    await assert.rejects(local("bring_in", { token: TOKEN, tool: "delete_record" }), /is not read-only/);
}

for (const sessions of [true, false]) {
    test(sessions ? "a server with sessions and event streams" : "a server with JSON answers", async (context) => {
        const remote = await startMcpServer({ sessions, token: TOKEN });
        context.after(() => remote.stop());
        const server = await startServer({ CORE_LOCAL: "1", TAVRO_ALLOW_LOCAL: "1" });
        context.after(() => server.stop());

        await runTemplate(server, remote);
        await bringToolsIn(server, remote);
        await eventually(() => remote.sessions().opened === remote.sessions().closed, "every session is closed");
        assert.equal(remote.sessions().opened > 0, sessions);
    });
}
