// An agent that reaches a server through the official MCP client:
//
//   const agent = await connectAgent(server, "ana@example.com");
//   const { rows } = await agent.call("sql_query", { sql: "SELECT 1" });
//   await agent.close();

import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";

export async function connectAgent(server, person) {
    const headers = { "authorization": `Bearer ${server.serviceToken}`, "x-tavro-person": person };
    const client = new Client({ name: "tavro-tests", version: "1" });
    await client.connect(new StreamableHTTPClientTransport(new URL(server.url("/mcp")), { requestInit: { headers } }));
    // A client calls the tools that it was offered, and checks their answers against what the list declares.
    const offered = (await client.listTools()).tools.map((tool) => tool.name);

    const heard = [];
    return {
        // The text of every answer and refusal so far.
        heard,
        // Gives the tool's answer; a refusal is thrown.
        async call(name, args = {}) {
            if (!offered.includes(name)) throw new Error(`the server offers no tool ${name}`);
            const result = await client.callTool({ name, arguments: { why: "a test of the server", ...args } });
            heard.push(JSON.stringify(result));
            if (result.isError) throw new Error(`${name}: ${result.content[0].text}`);
            return result.structuredContent;
        },
        close: () => client.close(),
    };
}
