// A remote MCP server made with the official SDK, on 127.0.0.1:
//
//   const remote = await startMcpServer({ sessions: true, token: "token-of-the-server" });
//   ... remote.url ...
//   await remote.stop();
//
// By hand: node mcp_server.mjs [--sessions] [--token TEXT] [--port N]. It prints its address.
//
// With sessions it answers in event streams, without them in JSON. Its tools are `list_records` (25 records in pages
// of 10, as structured content), `search_people` (3 people, as a text of JSON) and `delete_record`, which is no read.

import { randomUUID } from "node:crypto";
import http from "node:http";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";

import { Program } from "./program.mjs";

const THIS_FILE = fileURLToPath(import.meta.url);
const PAGE_SIZE = 10;

export const RECORDS = Array.from({ length: 25 }, (_, index) => ({
    id: `r${index + 1}`,
    name: `Record ${index + 1}`,
    updated_at: "2026-01-31T09:05:00Z",
}));

export const PEOPLE = [
    { "Full Name": "Ana", team_id: 1, email: "ana@example.com" },
    { "Full Name": "Bo", team_id: 1, email: "bo@example.com" },
    { "Full Name": "Ana", team_id: 2, email: "ana.k@example.com" },
];

const asText = (value) => ({ content: [{ type: "text", text: JSON.stringify(value) }] });

function recordsPage({ cursor = "0" }) {
    const end = Number(cursor) + PAGE_SIZE;
    const page = { records: RECORDS.slice(Number(cursor), end) };
    if (end < RECORDS.length) page.next_cursor = String(end);
    return { ...asText(page), structuredContent: page };
}

const TOOLS = [
    {
        name: "list_records",
        description: "Lists the records, page by page.",
        inputSchema: { type: "object", properties: { cursor: { type: "string" } } },
        annotations: { readOnlyHint: true },
        answer: recordsPage,
    },
    {
        name: "search_people",
        description: "Finds people.",
        inputSchema: { type: "object" },
        answer: () => asText(PEOPLE),
    },
    {
        name: "delete_record",
        description: "Deletes a record.",
        inputSchema: { type: "object", properties: { id: { type: "string" } } },
        annotations: { destructiveHint: true },
        answer: () => ({ ...asText("nothing is deleted here"), isError: true }),
    },
];

// Only the server's own process loads the SDK.
async function loadSdk() {
    // The SDK uses the global `crypto`, which Node 18 does not have.
    globalThis.crypto ??= (await import("node:crypto")).webcrypto;
    const files = ["server/index.js", "server/streamableHttp.js", "types.js"];
    return Object.assign({}, ...(await Promise.all(files.map((file) => import(`@modelcontextprotocol/sdk/${file}`)))));
}

async function connectedTransport(sdk, options) {
    const server = new sdk.Server({ name: "records", version: "1.0.0" }, { capabilities: { tools: {} } });
    server.setRequestHandler(sdk.ListToolsRequestSchema, () => ({ tools: TOOLS.map(({ answer, ...tool }) => tool) }));
    server.setRequestHandler(sdk.CallToolRequestSchema, ({ params }) =>
        TOOLS.find(({ name }) => name === params.name).answer(params.arguments ?? {}),
    );
    const transport = new sdk.StreamableHTTPServerTransport(options);
    await server.connect(transport);
    return transport;
}

// Gives the function that finds or makes the transport of a request.
function transportsWithSessions(sdk) {
    const open = new Map();
    return async (request) => {
        const known = open.get(request.headers["mcp-session-id"]);
        if (known) return known;
        const transport = await connectedTransport(sdk, {
            sessionIdGenerator: randomUUID,
            onsessioninitialized: (id) => {
                open.set(id, transport);
                console.log("session opened");
            },
            onsessionclosed: (id) => {
                open.delete(id);
                console.log("session closed");
            },
        });
        return transport;
    };
}

async function serve({ sessions, token, port = "0" }) {
    const sdk = await loadSdk();
    const transportOf = sessions
        ? transportsWithSessions(sdk)
        : () => connectedTransport(sdk, { enableJsonResponse: true });
    const listener = http.createServer(async (request, response) => {
        if (request.url !== "/mcp") return response.writeHead(404).end();
        if (token && request.headers.authorization !== `Bearer ${token}`) return response.writeHead(401).end();
        await (await transportOf(request)).handleRequest(request, response);
    });
    listener.listen(Number(port), "127.0.0.1", () => console.log(`http://127.0.0.1:${listener.address().port}/mcp`));
}

// Gives `url`, `stop()` and `sessions()`, which counts those that were opened and closed so far.
export async function startMcpServer({ sessions = false, token } = {}) {
    const args = [THIS_FILE, ...(sessions ? ["--sessions"] : []), ...(token ? ["--token", token] : [])];
    const program = new Program(process.execPath, { args });
    const url = await program.waitFor(() => program.output.match(/^(http:\S+)\n/m)?.[1]);
    const count = (line) => program.output.split(line).length - 1;
    return {
        url,
        sessions: () => ({ opened: count("session opened"), closed: count("session closed") }),
        stop: () => program.stop(),
    };
}

if (process.argv[1] === THIS_FILE) {
    const options = { sessions: { type: "boolean" }, token: { type: "string" }, port: { type: "string" } };
    await serve(parseArgs({ options }).values);
}
