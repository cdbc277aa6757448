// Shows the builder's page as a chat program does. The page comes from the real server's `resources/read`.

import { execFileSync } from "node:child_process";
import { after } from "node:test";

import { launchBrowser, withPage } from "../../support/js/browser.mjs";
import { sourceFile } from "../../support/js/paths.mjs";
import { startPeer } from "../../support/js/peer.mjs";
import { startServer } from "../../support/js/server.mjs";

export const PERSON = "owner@example.com";

// Chromium paints no part of a sandboxed frame that lies outside the viewport.
export const VIEWPORT = { width: 720, height: 1100 };

const POLICY = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:";
const CHAT_PAGE = `<!doctype html><meta charset="utf-8"><link rel="icon" href="data:,">
<style>body { margin: 0 } iframe { display: block; width: 100%; border: 0 }</style><script src="/chat.js"></script>`;

async function serveChat(screenPage) {
    const chat = await startPeer();
    const html = { "content-type": "text/html" };
    const bundling = [sourceFile("tests/pages/builder/chat.js"), "--bundle", "--log-level=warning"];
    chat.on("/", { headers: html, body: CHAT_PAGE });
    chat.on("/chat.js", { body: execFileSync("esbuild", bundling, { maxBuffer: Infinity }) });
    chat.on("/screen", { headers: { ...html, "content-security-policy": POLICY }, body: screenPage });
    return chat;
}

// Starts a server and a browser for the test file, and stops them after it.
export async function startStage(environment = {}) {
    const server = await startServer({ TAVRO_REQUIRE_WHY: "1", ...environment });
    const rpc = async (method, params) => {
        const request = { token: server.serviceToken, headers: { "x-tavro-person": PERSON } };
        return (await server.send("POST", "/mcp", { ...request, body: { id: 1, method, params } })).result;
    };
    const { contents } = await rpc("resources/read", { uri: "ui://tavro/connector-builder" });
    const [chat, browser] = await Promise.all([serveChat(contents[0].text), launchBrowser()]);
    after(() => Promise.all([browser.close(), server.stop(), chat.stop()]));

    // Runs `body({ page, screen, calls, asked })`. `result` is that of the opening tool; without one the call was
    // cancelled. `calls` lists the page's tool calls, which `callTool` answers, and `asked` its links and messages.
    const show = ({ result, callTool = (params) => rpc("tools/call", params), theme = "light" }, body) =>
        withPage(browser, { viewport: VIEWPORT }, async (page) => {
            const [calls, asked] = [[], []];
            await page.exposeFunction("callTool", (params) => calls.push(params) && callTool(params));
            await page.exposeFunction("askChat", (params) => asked.push(params) && {});
            await page.goto(chat.url("/"));
            await page.evaluate((options) => window.showScreen(options), { input: {}, result, theme });
            await body({ page, screen: page.frames()[1], calls, asked });
        });
    return { server, rpc, show, pageText: contents[0].text };
}

export const heading = (screen, name) => screen.getByRole("heading", { level: 1, name, exact: true }).waitFor();
export const button = (screen, name) => screen.getByRole("button", { name, exact: true });
export const shown = (screen, text) => screen.getByText(text).first().waitFor();
