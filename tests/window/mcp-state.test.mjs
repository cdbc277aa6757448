import assert from "node:assert/strict";
import { test } from "node:test";

import * as mcp from "../../packages/ui/mcp-state.js";

const open = { type: "open", server: { title: "Notion" } };
const probed = (kind) => [open, { type: "probed", kind }];
const waiting = [...probed("oauth_auto"), { type: "signin" }, { type: "started", url: "https://a", now: 1000 }];
const after = (events) => events.reduce(mcp.reduce, mcp.idle());

test("the steps of connecting a server", () => {
    const cases = [
        [probed("oauth_preregistered_known"), "ready", "Sign in with Notion"],
        [probed("token"), "ready", "API token"],
        [[...probed("none"), { type: "connected" }], "connected", "No sign-in"],
        [probed("needs_setup"), "failed", "Notion does not accept Tavro yet"],
        [probed("unreachable"), "failed", "Could not reach Notion"],
        [probed("constructor"), "failed", "Could not reach Notion"],
        [[...waiting, { type: "poll", last: "ok" }], "connected", "Sign in with Notion"],
        [[...waiting, { type: "poll", last: "cancelled" }], "failed", "You closed the sign-in"],
        [[...waiting, { type: "poll", last: "refused" }], "failed", "Notion refused the sign-in"],
        [[...waiting, { type: "poll", last: "unreachable" }], "failed", "Could not reach Notion"],
        [[...waiting, { type: "timeout" }], "failed", "You closed the sign-in"],
        [[...waiting, open], "probing", undefined],
        [[...waiting, { type: "cancel" }], "idle", undefined],
    ];
    for (const [events, step, text] of cases) {
        const state = after(events);
        assert.deepEqual([state.step, state.message ?? state.tag?.text], [step, text]);
    }
});

test("a stray event gives the very same state", () => {
    const cases = [
        [[], { type: "signin" }], [[open], { type: "poll", last: "ok" }], [[open], { type: "connected" }],
        [probed("token"), { type: "signin" }], [waiting, { type: "poll" }], [waiting, { type: "probed", kind: "none" }],
        [waiting, { type: "constructor" }],
    ];
    for (const [events, stray] of cases) {
        const state = after(events);
        assert.equal(mcp.reduce(state, stray), state);
    }
});

test("a sign-in is polled for ten minutes, while the window shows", () => {
    const cases = [
        [waiting, false, 600_999, true], [waiting, false, 601_000, false], [waiting, true, 5000, false],
        [[open], false, 0, false],
    ];
    for (const [events, hidden, now, polls] of cases) {
        assert.equal(mcp.shouldPoll(after(events), { hidden, now }), polls);
    }
});

test("only an https address of sane length is opened", () => {
    assert.ok(mcp.openable("https://a.example/x"));
    for (const address of ["http://a", "javascript:alert(1)", "file:///", "", null, 7, "https://".padEnd(4000, "a")]) {
        assert.equal(mcp.openable(address), false);
    }
});

test("what the catalogue lists", () => {
    const [plain, checked] = [{ url: mcp.FEATURED[5].url }, { url: "https://c", checked_on: "2026-11-04" }];
    const copy = { stale: true, copy_date: "2026-11-03T10:00:00Z" };
    const stale = "The list is not up to date. Showing the last copy from 2026-11-03.";
    const fallback = "The full list could not be loaded. Showing suggested servers.";
    // The columns: state, number of servers, whether the banner shows, stale line.
    const cases = [
        [{}, ["loading", 0, false, null]],
        [{ error: true, query: "x" }, ["error", 0, false, null]],
        [{ error: true, query: " " }, ["results", 6, true, fallback]],
        [{ answer: { servers: [] }, query: "zzz" }, ["empty", 0, false, null]],
        [{ answer: { servers: [plain, { url: "https://b" }], ...copy } }, ["results", 7, true, stale]],
        [{ answer: { servers: [plain, checked], ...copy, stale: false } }, ["results", 1, false, null]],
        [{ answer: { servers: [plain, checked] }, all: true }, ["results", 2, false, null]],
    ];
    for (const [input, expected] of cases) {
        const view = mcp.catalogView(input);
        assert.deepEqual([view.state, view.servers.length, Boolean(view.banner), view.stale], expected);
    }
});

test("names, labels and rows", () => {
    const time = "2026-11-04 09:30";
    const cases = [
        [mcp.displayName({ title: " ", name: "com.acme/crm" }), "crm"],
        [mcp.displayName({ name: "com.acme/" }), "com.acme/"],
        [mcp.displayName({ title: "x".repeat(90) }), "x".repeat(80)],
        [mcp.checkedLabel({ checked_on: "2026-11-04" }), "Checked by Tavro 2026-11-04"],
        [mcp.checkedLabel(mcp.FEATURED[0]), "Suggested, not checked by Tavro yet"],
        [mcp.connectionRow({ last_read_at: time }).lastLine, "Last read 2026-11-04 09:30"],
        [mcp.connectionRow({ state: "unreachable", last_ok_at: time }).detail, "Last success 2026-11-04 09:30"],
        [mcp.connectionRow({ state: "weird" }).state, "connected"],
        [mcp.connectionRow(null).lastLine, "Not read yet"],
    ];
    for (const [text, expected] of cases) assert.equal(text, expected);
});
