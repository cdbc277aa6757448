import assert from "node:assert/strict";
import { test } from "node:test";

import { choose, cleanName, createPlan } from "../../apps/desktop/ui/modes.js";

test("a name has 1 to 60 characters, whatever their bytes", () => {
    const cases = [
        ["", null], ["   ", null], [undefined, null], [" a ", "a"],
        ["x".repeat(60), "x".repeat(60)], ["x".repeat(61), null], ["𝒳".repeat(60), "𝒳".repeat(60)],
    ];
    for (const [name, cleaned] of cases) assert.equal(cleanName(name), cleaned);
});

test("only this machine can be chosen; the other places open the panel and plan no call", () => {
    assert.deepEqual(choose("local"), { select: "local", panel: null });
    assert.deepEqual(choose("moon"), { select: null, panel: null });
    for (const id of ["cloud", "self_hosted"]) assert.deepEqual(choose(id), { select: null, panel: id });
    for (const [name, id] of [["a", "cloud"], ["a", "self_hosted"], ["a", "moon"], [" ", "local"]]) {
        assert.equal(createPlan(name, id), null);
    }
});

test("a workspace is registered first and gets its space second", () => {
    const body = { name: "Acme Finance", kind: "local" };
    assert.deepEqual(createPlan("  Acme Finance  ", "local"), [
        { command: "workspace_api", args: { method: "POST", path: "/workspaces", body } },
        { command: "local_space", args: { slug: "$slug" } },
    ]);
});
