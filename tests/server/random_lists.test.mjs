// The real program brings tools of many random forms in, while their records change. No record that a tool still gives
// may count as deleted, and a run that calls itself complete leaves exactly what the tool gives.

import assert from "node:assert/strict";
import { test } from "node:test";

import { startPeer } from "../support/js/peer.mjs";
import { randomList } from "../support/js/random_list.mjs";
import { SERVICE_TOKEN, startServer } from "../support/js/server.mjs";

const FORMS = 40;

// A remote MCP server with the tool `list_7` for the seed 7.
async function startLists() {
    const lists = new Map();
    const peer = await startPeer();
    const results = {
        initialize: ({ protocolVersion }) => ({
            protocolVersion,
            capabilities: { tools: {} },
            serverInfo: { name: "lists", version: "1" },
        }),
        "tools/list": () => ({
            tools: [...lists].map(([name, { properties }]) => ({ name, inputSchema: { type: "object", properties } })),
        }),
        "tools/call": ({ name, arguments: given }) => lists.get(name).answer(given),
    };
    peer.on("/mcp", (request) => {
        const { id, method, params } = request.method === "POST" ? request.json() : {};
        if (id === undefined) return { status: request.method === "POST" ? 202 : 405 };
        return { json: { jsonrpc: "2.0", id, result: results[method](params) } };
    });
    return { lists, url: peer.url("/mcp"), stop: () => peer.stop() };
}

test("lists of random forms", async (context) => {
    const remote = await startLists();
    context.after(() => remote.stop());
    const server = await startServer({ CORE_LOCAL: "1", TAVRO_ALLOW_LOCAL: "1" });
    context.after(() => server.stop());

    const bringIn = (tool) =>
        server.send("POST", "/local/mcp/bring_in", { token: SERVICE_TOKEN, body: { url: remote.url, tool } });
    const settle = async (connector, name, isWhole) => {
        const { spec } = await server.tool("connector_get", { name: connector });
        const stream = spec.streams.find((each) => each.name === name);
        stream.code = stream.code.replace(/^const WHOLE = .*$/m, `const WHOLE = ${isWhole};`);
        await server.tool("connector_stream_set", { connector, stream });
        await server.tool("connector_run", { connector, stream: name, dry_run: true });
    };

    for (let seed = 1; seed <= FORMS; seed++) {
        const list = randomList(seed);
        const tool = `list_${seed}`;
        if (list.shown().length === 0) continue;
        remote.lists.set(tool, list);
        const { connector, table } = await bringIn(tool);
        const run = () => server.tool("connector_run", { connector, stream: tool, dry_run: false });
        const idsOf = async (condition) => {
            const sql = `SELECT group_concat(id) FROM (SELECT id FROM ${table} WHERE ${condition} ORDER BY id + 0)`;
            return (await server.tool("sql_query", { sql })).rows[0][0] ?? "";
        };

        let answers = 0;
        for (let change = 0; change < 4; change++) {
            if (change > 0) list.change();
            const told = `seed ${seed} after ${change} changes: ${list.form}`;
            // Of pages that are counted, two runs have to lack a record.
            await run();
            const { complete, status, more_records: reason = "" } = await run();
            assert.equal(status, "ok", told);
            const shown = list.shown().map(({ id }) => id);
            const deleted = (await idsOf("_deleted_at IS NOT NULL")).split(",");
            assert.deepEqual(deleted.filter((id) => shown.includes(Number(id))), [], told);
            if (complete) assert.equal(await idsOf("_deleted_at IS NULL"), `${shown.sort((a, b) => a - b)}`, told);
            if (reason.includes("Write true for WHOLE")) {
                answers++;
                await settle(connector, tool, list.isWhole);
            }
            if (reason.includes("bring the tool in again")) await bringIn(tool);
        }
        assert.ok(answers < 2, `seed ${seed} asks ${answers} times: ${list.form}`);
    }
});
