// Carries MCP between an agent program, which speaks one JSON-RPC message a line on standard input and output, and the
// server that the Tavro app runs on this machine. Nothing but answers may be written to standard output.
"use strict";

const fs = require("node:fs");
const http = require("node:http");
const path = require("node:path");

const PARSE_ERROR = -32700;
const SERVER_ERROR = -32000;
const NOT_RUNNING = "Tavro is not running, or it is locked. Open the Tavro app, then try again.";
const LINE_FEED = 0x0a;

function applicationFolder() {
    const home = process.env.HOME ?? ".";
    return process.env.TAVRO_DATA_APP_DIR ?? path.join(home, "Library", "Application Support", "Tavro");
}

// Gives undefined for a text that is not JSON.
function parseJson(text) {
    try {
        return JSON.parse(text);
    } catch {
        return undefined;
    }
}

// Port and token change at every start of the server, so they are read for every message.
function findServer() {
    let server;
    try {
        server = parseJson(fs.readFileSync(path.join(applicationFolder(), "core.json"), "utf8"));
    } catch {
        throw new Error(NOT_RUNNING);
    }
    const usable = Number.isInteger(server?.port) && server.port > 0 && typeof server.token === "string";
    if (!usable) throw new Error(NOT_RUNNING);
    return server;
}

// The workspace is sent even when the setting is empty: the server then takes the one that the window shows, and not
// its default one.
function requestHeaders(token, body) {
    return {
        authorization: `Bearer ${token}`,
        "content-type": "application/json",
        "content-length": body.length,
        "x-tavro-client": "claude-desktop",
        "x-tavro-window-workspace": encodeURIComponent((process.env.TAVRO_LOCAL_WORKSPACE ?? "").trim()),
    };
}

// Each message has a connection of its own: on a kept one that the server closed meanwhile, nobody could tell whether
// a write had arrived.
function post(body) {
    const { port, token } = findServer();
    const headers = requestHeaders(token, body);
    return new Promise((resolve, reject) => {
        const unreachable = () => reject(new Error(NOT_RUNNING));
        const request = http.request({ host: "127.0.0.1", port, method: "POST", path: "/mcp", headers, agent: false });
        request.on("error", unreachable);
        request.on("response", (response) => {
            const pieces = [];
            response.on("data", (piece) => pieces.push(piece));
            response.on("error", unreachable);
            response.on("end", () => resolve({ status: response.statusCode, text: Buffer.concat(pieces).toString() }));
        });
        request.end(body);
    });
}

// Gives the server's answer as one line. The text is not written anew, which would round large numbers.
async function forward(line) {
    const { status, text } = await post(line);
    if (status === 401) throw new Error(NOT_RUNNING);
    const answer = parseJson(text);
    if (status >= 300) throw new Error(answer?.error ?? `Tavro answered with HTTP status ${status}.`);
    if (answer === undefined) throw new Error(`Tavro gave no readable answer (HTTP status ${status}).`);
    return text.replace(/[\r\n]/g, "");
}

function errorLine(id, code, message) {
    return JSON.stringify({ jsonrpc: "2.0", id, error: { code, message } });
}

function isNotification(message) {
    return typeof message?.method === "string" && !("id" in message);
}

// Gives the line that answers this one, or undefined when none is due.
async function answerTo(line) {
    const text = line.toString();
    if (text.trim() === "") return undefined;
    const message = parseJson(text);
    if (message === undefined) return errorLine(null, PARSE_ERROR, "The line is not JSON.");
    const answer = await forward(line).catch((error) => errorLine(message?.id ?? null, SERVER_ERROR, error.message));
    return isNotification(message) ? undefined : answer;
}

// Only a line feed ends a line. Node's own reader of lines also ends one at characters that a JSON text may hold.
async function* linesOf(stream) {
    let pieces = [];
    for await (let chunk of stream) {
        for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED)) {
            yield Buffer.concat([...pieces, chunk.subarray(0, end)]);
            pieces = [];
            chunk = chunk.subarray(end + 1);
        }
        pieces.push(chunk);
    }
    yield Buffer.concat(pieces);
}

async function serveLine(line) {
    const answer = await answerTo(line);
    if (answer !== undefined) process.stdout.write(`${answer}\n`);
}

// Calls run side by side. After the input's end the open ones keep the process alive until they are answered.
async function main() {
    // Standard output fails when the agent program has gone, and then nobody waits for an answer.
    process.stdout.on("error", () => process.exit(0));
    for await (const line of linesOf(process.stdin)) serveLine(line);
}

main();
