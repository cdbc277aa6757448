import assert from "node:assert/strict";
import { test } from "node:test";

import * as model from "../../packages/ui/state.js";

const [A, B] = [{ slug: "a", name: "Acme" }, { slug: "b", name: "Beta" }];
const signIn = { type: "account", signedIn: true };
const signOut = { type: "account", signedIn: false };
const listed = (...list) => ({ type: "workspaces", list });
const choose = (slug) => ({ type: "choose", slug });
const after = (events, last) => events.reduce(model.reduce, model.initial(last));

test("events lead to the right screen", () => {
    const cases = [
        // The last slug, the events, and then the screen, its workspace and the preselected slug.
        ["", [], "signed_out", null, null],
        ["", [listed(A), signIn], "loading", null, null],
        ["b", [signIn, listed(A)], "shell", "a", null],
        ["b", [signIn, listed(A, B)], "choose", null, "b"],
        ["gone", [signIn, listed(A, B)], "choose", null, "a"],
        ["b", [signIn, { type: "workspaces" }], "choose", null, null],
        ["", [signIn, listed(A, B), choose("b"), listed(B, A)], "shell", "b", null],
        ["", [signIn, listed(A, B), choose("b"), listed(A), listed(A, B)], "choose", null, "b"],
        ["", [signIn, listed(A, B), choose("b"), signOut, listed(A, B)], "signed_out", null, null],
        ["", [signIn, listed(A, B), choose("b"), signOut, signIn, listed(A, B)], "choose", null, "b"],
    ];
    for (const [last, events, ...expected] of cases) {
        const { screen, workspace, preselect, needsList } = model.view(after(events, last));
        assert.deepEqual([screen, workspace, preselect], expected, JSON.stringify(events));
        assert.equal(needsList, screen === "loading");
    }
});

test("an event that changes nothing gives the same state", () => {
    const state = after([signIn, listed(A, B), choose("a")]);
    for (const event of [signIn, choose("a"), choose("gone"), { type: "switch" }, { type: "other" }])
        assert.equal(model.reduce(state, event), state);
});

test("calls carry the open workspace", () => {
    const state = after([signIn, listed(A, B), choose("a")]);
    assert.deepEqual(model.scoped(state, { path: "/x", workspace: "b" }), { path: "/x", workspace: "a" });
    assert.deepEqual(model.scoped(model.reduce(state, { type: "switch", slug: "b" })), { workspace: "b" });
    assert.throws(() => model.scoped(after([signIn, listed(A, B)])), { message: "no workspace is open" });
});

test("before sign-in only the commands that read no workspace are sent", async () => {
    let state = model.initial();
    const sent = [];
    const invoke = model.guarded(async (...call) => sent.push(call), () => state);
    await assert.rejects(invoke("workspace_api", {}), { message: "sign in first" });
    await invoke("get_state", {});
    state = model.reduce(state, signIn);
    await invoke("workspace_api", { path: "/x" });
    assert.deepEqual(sent, [["get_state", {}], ["workspace_api", { path: "/x" }]]);
});

test("the initial of a name is one whole character", () => {
    const names = ["acme", "  zed", "😀 fun", "", " ", undefined];
    assert.deepEqual(names.map(model.initialOf), ["A", "Z", "😀", "?", "?", "?"]);
});

test("Home polls only while it is seen and waits for Claude", () => {
    const waiting = { screen: "shell", page: "home", hidden: false, ws: A };
    assert.equal(model.shouldPoll(waiting), true);
    const changes = [{ screen: "choose" }, { page: "data" }, { hidden: true }, { ws: { claude_connected_at: "x" } }];
    for (const change of changes) assert.equal(model.shouldPoll({ ...waiting, ...change }), false);
});

test("the desktop application is suggested only online, when Claude cannot reach the Mac", () => {
    const row = { claude_connected_at: "2026-01-01", mac_reachable: false };
    assert.deepEqual(model.webChecklist(row), { claude: "connected", mac: "install", invite: "locked" });
    for (const other of [undefined, { ...row, mac_reachable: null }, { ...row, claude_connected_at: null }])
        assert.equal(model.webChecklist(other).mac, "hidden");
    assert.equal(model.installNudge(row, "desktop"), false);
});

test("the web console's rail follows the person's level", () => {
    model.railFor({ kind: "cloud", level: "member" }).pop();
    assert.deepEqual(model.railFor({ kind: "cloud", level: "member" }), ["health", "teams", "servers"]);
    assert.deepEqual(model.railFor({ kind: "cloud", level: "admin" }), model.WEB_PAGES.admin);
    for (const row of [null, { kind: "local", level: "admin" }, { kind: "cloud", level: "admin", blocked: "domain" }])
        assert.deepEqual(model.railFor(row), []);
    assert.deepEqual(["session", "Session", null].map(model.modeOf), ["session", "operator", "operator"]);
    assert.deepEqual(["backup", "track"].map(model.operatorOnly), [true, false]);
});

test("the web console's screen follows the account", () => {
    const me = { workspaces: [A, B] };
    const cases = [
        [{ me, loading: true }, "loading", null, null],
        [{ me: null }, "signin", null, null],
        [{ me: { workspaces: [] } }, "none", null, null],
        [{ me: { workspaces: [B] }, chosen: "a" }, "shell", B, null],
        [{ me, chosen: "b" }, "shell", B, null],
        [{ me, chosen: "gone", last: "b" }, "choose", null, "b"],
        [{ me, last: "gone" }, "choose", null, "a"],
    ];
    for (const [given, ...expected] of cases) {
        const { screen, workspace, preselect } = model.webView(given);
        assert.deepEqual([screen, workspace, preselect], expected);
    }
});
