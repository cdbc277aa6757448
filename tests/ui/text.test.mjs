import assert from "node:assert/strict";
import { test } from "node:test";

import { assistantUrl } from "../../packages/ui/assistant.js";
import { backupTime, errorText, localTime, pretty, problemText } from "../../packages/ui/text.js";
import { visible } from "../../packages/ui/visible.js";

test("names read as words", () => {
    const names = ["snake_case", "__a--b_", "état_civil", "crm_ID", "o'neil"];
    assert.deepEqual(names.map(pretty), ["Snake Case", "A B", "État Civil", "Crm ID", "O'neil"]);
});

test("stored times are told by the person's own clock", () => {
    process.env.TZ = "Asia/Tokyo";
    const times = ["2026-03-04 17:05:06", "2026-03-04T17:05:06.123Z", "soon", null].map(localTime);
    assert.deepEqual(times, ["2026-03-05 02:05", "2026-03-05 02:05", "soon", ""]);
    assert.equal(backupTime("daily-20260304T170506123.db"), "2026-03-05 02:05");
});

test("a problem of the workspace names no member of the report", () => {
    const problems = [
        { kind: "stale_sealed_tables", text: "stale_sealed_tables", names: ["a", "b"] },
        { kind: "", text: "checks failing", names: ["c"] }, { kind: "", text: "no sign-in: d, e", names: [] },
    ].map(problemText);
    assert.deepEqual(problems, [
        "tables that their connector has not filled for too long: a, b", "checks failing: c", "no sign-in: d, e",
    ]);
});

test("unseen characters are marked, unless a word or an emoji needs them", () => {
    const harmless = ["👩🏽\u200d💻 ❤\ufe0f 1\ufe0f\u20e3", "می\u200cخواهم", "a\r\n\tb"];
    assert.deepEqual(harmless.map(visible), harmless);
    const marked = ["a\u200db", "\u3164", "// a\rb()", "a\u2028b", "e\u0301\u200d", "\u{e0041}", "客户\u200d"].map(visible);
    assert.deepEqual(marked, [
        "a⟨U+200D⟩b", "⟨U+3164⟩", "// a⟨U+000D⟩b()", "a⟨U+2028⟩b", "e\u0301⟨U+200D⟩", "⟨U+E0041⟩",
        "客户⟨U+200D⟩",
    ]);
});

test("a failure is shown as its sentence alone", () => {
    assert.deepEqual(["no", new Error("no"), {}].map(errorText), ["no", "no", "Something went wrong."]);
});

test("a request that was cut inside a character still gives an address", () => {
    assert.equal(new URL(assistantUrl("a&b 😀😀".slice(0, -1))).searchParams.get("q"), "a&b 😀\uFFFD");
});
