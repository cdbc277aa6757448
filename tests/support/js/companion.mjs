// The companion extension in a person's browser, as a test scripts it:
//
//   const companion = await connectCompanion(server, "ana@example.com");
//   const { session } = await companion.receive("learn_start");
//   companion.tell({ t: "phase", session, phase: "done" });

import { once } from "node:events";

// Node 18 has no WebSocket of its own.
import bundled from "playwright-core/lib/utilsBundle";

import { eventually } from "./eventually.mjs";

export async function connectCompanion(server, person) {
    const headers = { "authorization": `Bearer ${server.serviceToken}`, "x-tavro-person": person };
    const socket = new bundled.ws(server.url("/hub").replace("http", "ws"), { headers });
    const unread = [];
    socket.on("message", (text) => unread.push(JSON.parse(text)));
    await once(socket, "open");

    const take = (kind) => {
        const index = unread.findIndex((message) => message.t === kind);
        return index >= 0 && unread.splice(index, 1)[0];
    };
    return {
        tell: (message) => socket.send(JSON.stringify(message)),
        // The server's next message of that kind.
        receive: (kind) => eventually(() => take(kind), `the message ${kind}`),
        close: () => socket.terminate(),
    };
}
