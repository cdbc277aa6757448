// Another server on loopback, which a test scripts:
//
//   const provider = await startPeer();
//   provider.on("/items", { json: [{ id: 1 }] });
//   provider.on("/token", async (request) => ({ status: 400, json: { error: request.json().code } }));
//   assert.equal(provider.requests("/items").length, 1);
//
// A reply is { status = 200, headers, json or body }, or { drop: true } to close the connection without an answer. A
// script gives a reply and may wait before it does. A path without a reply gets that of `otherwise`, else a 404.

import http from "node:http";
import { buffer } from "node:stream/consumers";

import { eventually } from "./eventually.mjs";

async function keptRequest(incoming) {
    const { pathname, searchParams } = new URL(incoming.url, "http://peer");
    const bytes = await buffer(incoming);
    const body = bytes.toString();
    const { method, url, headers } = incoming;
    return { method, url, path: pathname, query: searchParams, headers, bytes, body, json: () => JSON.parse(body) };
}

function answer(outgoing, { status = 200, headers, json, body, drop }) {
    if (drop) return outgoing.destroy();
    outgoing.writeHead(status, { ...(json !== undefined && { "content-type": "application/json" }), ...headers });
    outgoing.end(json === undefined ? body : JSON.stringify(json));
}

class Peer {
    #replies = new Map();
    #fallback = { status: 404 };
    #requests = [];
    #server = http.createServer((incoming, outgoing) => this.#serve(incoming, outgoing));

    async #serve(incoming, outgoing) {
        // A caller that leaves in the middle of its request gets no answer.
        const request = await keptRequest(incoming).catch(() => null);
        if (!request) return;
        this.#requests.push(request);
        const reply = this.#replies.get(request.path) ?? this.#fallback;
        answer(outgoing, typeof reply === "function" ? await reply(request) : reply);
    }

    async listen() {
        await new Promise((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
        this.port = this.#server.address().port;
        return this;
    }

    url(path = "") {
        return `http://127.0.0.1:${this.port}${path}`;
    }

    on(path, replyOrScript) {
        this.#replies.set(path, replyOrScript);
    }

    otherwise(replyOrScript) {
        this.#fallback = replyOrScript;
    }

    // In the order of their arrival; all of them without a path.
    requests(path) {
        return this.#requests.filter((request) => path === undefined || request.path === path);
    }

    async waitForRequests(count, path) {
        await eventually(() => this.requests(path).length >= count, `${count} request(s) to ${path ?? "the peer"}`);
        return this.requests(path);
    }

    stop() {
        this.#server.close();
        this.#server.closeAllConnections();
    }
}

export const startPeer = () => new Peer().listen();

// Holds a script back: it awaits `released`, and the test calls `release()`.
export function gate() {
    let release;
    const released = new Promise((resolve) => (release = resolve));
    return { released, release };
}
