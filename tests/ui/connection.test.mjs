import assert from "node:assert/strict";
import { test } from "node:test";

import { connectorWords } from "../../packages/ui/connection.js";

const ok = { connection: "a", status: "ok", why: null };
const failed = { connection: "a", status: "failed", why: "HTTP 500" };
const connector = (states, runs = [], more) =>
    ({ needs: "secrets", connections: states.map((state) => ({ state })), stream_list: [{ runs }], ...more });

test("a connector is green only when its service has answered and every stream got its records", () => {
    const cases = [
        ["ok", connector(["works"], [ok])],
        ["ok", connector(["missing", "works"], [])],
        ["bad", connector(["works"], [ok, failed])],
        ["ok", connector(["works"], [{ ...failed, cause: "interrupted" }])],
        ["bad", connector(["works", "refused"], [ok])],
        ["warn", connector(["missing"])],
        ["info", connector(["untried"])],
        ["info", connector(["works"], [failed], { detached: true })],
        ["info", connector(["untried"], [], { needs: "none" })],
        ["ok", connector(["untried"], [ok], { needs: "none" })],
    ];
    for (const [tone, given] of cases) assert.equal(connectorWords(given).tone, tone, JSON.stringify(given));
});
