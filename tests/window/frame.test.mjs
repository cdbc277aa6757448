// The screens around the shell, where the real commands cannot be made to answer late, fail once or give a key.

import assert from "node:assert/strict";
import { test } from "node:test";

import { gate } from "../support/js/peer.mjs";
import {
    appState, CONNECTORS, FINANCE, LOCKED, MANY_WORKSPACES, NORTHWIND, OPEN, PROTECTED, RECOVERY_KEY, SIGNED_OUT,
    workspace,
} from "./support/sample.mjs";
import { answered, failing, pass, scriptedWindow } from "./support/scripted-host.mjs";
import { button, focusedName, fromSwitcher, goTo, press, reads, sees } from "./support/steps.mjs";

const withWindow = await scriptedWindow();

test("until the engine has told who is signed in, the window says what it waits for and asks for no list", () => {
    const work = "Waiting for your keyring…";
    const starting = { account: null, engine: { available: true, running: false, detail: "", work } };
    return withWindow({ state: starting }, async (page, host) => {
        await host.waitForCalls("get_state");
        await pass(page, 2000);
        assert.ok(await page.isVisible("#screen-loading"));
        await reads(page, "#loading-text", work);
        host.state.engine = { available: false };
        await pass(page, 2000);
        await reads(page, "#signin-state", "The engine is missing from this build.");
        assert.deepEqual(host.calls("workspace_api"), []);
    });
});

test("a failed list is asked again after four seconds, and a refused sign-in signs out", () => {
    const account_logout = (_, host) => (host.state.account = SIGNED_OUT);
    const replies = { workspace_api: failing("offline"), account_logout };
    return withWindow({ replies }, async (page, host) => {
        await reads(page, "#loading-text", "Could not load your workspaces: offline. Retrying…");
        host.replies.workspace_api = { sign_in_refused: true, error: "the core answered HTTP 401" };
        await pass(page, 3900);
        assert.equal(host.calls("workspace_api").length, 1);
        await pass(page, 100);
        await sees(page, "Sign in with Google");
    });
});

test("while the service is away, the last list opens the workspace, and Settings tells why it may be old", () => {
    const replies = { workspace_api: { workspaces: [NORTHWIND], error: "the Tavro service is not reachable" } };
    return withWindow({ replies }, async (page) => {
        await goTo(page, "data");
        await sees(page, "Open Pipeline");
        assert.ok(await page.isHidden("#trouble"));
        await fromSwitcher(page, "Settings");
        await reads(page, "#trouble-text", /the Tavro service is not reachable$/);
        await reads(page, "#eng-state", /, space 'Northwind', /);
    });
});

test("an engine that has stopped can be started again before anybody is signed in", () => {
    const state = { account: null, engine: { available: true, running: false, detail: "the core stopped: disk full" } };
    const restart_engine = (_, host) => Object.assign(host.state, { account: SIGNED_OUT, engine: appState().engine });
    return withWindow({ state, replies: { restart_engine } }, async (page) => {
        await reads(page, "#signin-state", "the core stopped: disk full");
        await press(page, "Start again");
        await pass(page, 2000);
        await reads(page, "#signin-state", "");
        assert.equal(await page.getByText("Start again").locator("visible=true").count(), 0);
    });
});

test("a restart of protected data says that it has locked them", () => {
    const restart_engine = (_, host) => Object.assign(host.state, { lock: LOCKED, engine: { available: true } });
    return withWindow({ state: { lock: PROTECTED }, replies: { restart_engine } }, async (page) => {
        await fromSwitcher(page, "Settings");
        await press(page, "Restart");
        await button(page, "Unlock with Google").waitFor();
        await reads(page, "#toast", "Locked. Unlock to start the engine again.");
    });
});

test("the chooser starts on the last workspace and works by keyboard", () => {
    const storage = { "tavro.tools_step": "done", "tavro.last_workspace": "finance" };
    return withWindow({ workspaces: MANY_WORKSPACES, storage }, async (page, host) => {
        await page.getByRole("radio", { name: /Finance/, checked: true }).waitFor();
        for (const key of ["Tab", "ArrowUp"]) await page.keyboard.press(key);
        await pass(page, 2000);
        for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
        await reads(page, "#ws-name", "Northwind");
        assert.equal(await page.evaluate(() => localStorage.getItem("tavro.last_workspace")), "northwind");
        assert.ok(host.events.includes("workspace_chosen ok"));
    });
});

test("a storage that throws counts as empty, and the onboarding as done", () => {
    const forbid = () => Object.defineProperty(window, "localStorage", { get: () => { throw new Error("denied"); } });
    return withWindow({ storage: {}, before: (page) => page.addInitScript(forbid), realClock: true }, async (page) => {
        await page.click("[data-page=data]");
        await sees(page, "Open Pipeline");
    });
});

test("a workspace whose space failed is not registered twice", () => {
    function workspaces({ method, body }, host) {
        if (method === "POST") host.workspaces = [...host.workspaces, workspace("new", body.name)];
        return { slug: "new", workspaces: host.workspaces };
    }
    const replies = { workspace_api: workspaces, local_space: failing("the disk is full") };
    return withWindow({ replies }, async (page, host) => {
        await fromSwitcher(page, "New workspace");
        await page.keyboard.type("Acme\n");
        await reads(page, "#new-error", "the disk is full");
        host.replies.local_space = {};
        await press(page, "Create");
        await press(page, "Not now");
        await reads(page, "#ws-name", "Acme");
        assert.equal(host.calls("workspace_api").filter(({ method }) => method === "POST").length, 1);
        assert.deepEqual(host.calls("local_space"), [{ slug: "new" }, { slug: "new" }]);
    });
});

test("the panel keeps the focus inside, creates nothing in a locked place, and gives the focus back", () =>
    withWindow({}, async (page, host) => {
        await fromSwitcher(page, "New workspace");
        await page.keyboard.type("Acme");
        for (const key of ["Shift+Tab", "Tab", "Tab", "ArrowDown"]) await page.keyboard.press(key);
        await sees(page, "Cloud or Team plan");
        await page.press("#new-name", "Enter");
        await reads(page, "#new-error", "Choose “On this Mac” to create a workspace now.");
        await page.keyboard.press("Escape");
        assert.equal(await focusedName(page), "ws-switch");
        assert.ok(host.calls("workspace_api").every(({ method }) => method === "GET"));
        assert.ok(host.events.includes("mode_panel_opened_cloud ok"));
    }));

test("a new recovery key is confirmed only once it was typed, and then leaves the page", () =>
    withWindow({ replies: { protect_enable: RECOVERY_KEY } }, async (page, host) => {
        await press(page, "Turn on");
        await press(page, "Protect with Google");
        await page.fill("#recovery-typed", "kqz");
        assert.ok(await page.isDisabled("#b-key-saved"));

        host.state.lock = LOCKED;
        await pass(page, 2000);
        assert.deepEqual([await page.isVisible("#b-touch"), await page.isVisible("#recovery-key")], [true, false]);
        host.state.lock = PROTECTED;
        await pass(page, 2000);

        await page.fill("#recovery-typed", "kqzm");
        await press(page, "I saved it");
        await sees(page, "Your data is protected");
        assert.equal(host.calls("protect_confirm").length, 1);
        assert.ok(!(await page.content()).includes(RECOVERY_KEY));
    }));

test("an unlock with the recovery key shows the key that replaces it, and confirms nothing", () => {
    const state = { lock: { ...LOCKED, has_recovery: true } };
    const replies = { unlock_touch_id: "fallback", unlock_recovery: failing("That is not a recovery key.") };
    return withWindow({ state, replies }, async (page, host) => {
        await reads(page, "#unlock-title", "Tavro");
        await press(page, "Unlock with Google");
        await reads(page, "#unlock-error", /^Could not open this workspace/);
        await press(page, "Use my recovery key");
        await page.keyboard.type("abc\n");
        await reads(page, "#unlock-error", "That is not a recovery key.");

        host.replies.unlock_recovery = () => (host.state.lock = PROTECTED) && { new_recovery: RECOVERY_KEY };
        await press(page, "Use my recovery key");
        await press(page, "Copy");
        await press(page, "I saved it");
        await sees(page, "Connect Claude");
        assert.equal(await page.evaluate(() => navigator.clipboard.readText()), RECOVERY_KEY);
        assert.equal(await page.inputValue("#recovery-input"), "");
        assert.deepEqual(host.calls("protect_confirm"), []);
    });
});

test("the unlock screen stays, with its button busy, until the engine has started", () => {
    const start = gate();
    const state = { lock: LOCKED, engine: { available: true, running: false } };
    return withWindow({ state, replies: { unlock_touch_id: () => start.released } }, async (page, host) => {
        await press(page, "Unlock with Google");
        host.state.lock = PROTECTED;
        await pass(page, 2000);
        assert.deepEqual([await page.isVisible("#b-touch"), await page.isDisabled("#b-touch")], [true, true]);
        host.state.engine = appState().engine;
        start.release("ok");
        await sees(page, "Connect Claude");
    });
});

test("Settings leads to the console, where teams and policies are", () =>
    withWindow({}, async (page, host) => {
        await fromSwitcher(page, "Settings");
        await press(page, "Open the console");
        assert.deepEqual(await host.waitForCalls("open_console"), [{ workspace: "northwind", tab: "teams" }]);
    }));

test("protection is turned off only by a second click within six seconds", () => {
    const replies = { protect_disable: (_, host) => (host.state.lock = OPEN) };
    return withWindow({ state: { lock: PROTECTED }, replies }, async (page, host) => {
        await fromSwitcher(page, "Settings");
        await press(page, "Turn off");
        await pass(page, 6000);
        await pass(page, 500);
        await press(page, "Turn off");
        await pass(page, 5900);
        assert.deepEqual(host.calls("protect_disable"), []);
        await press(page, "Confirm: turn off");
        await reads(page, "#prot-state", "Not protected");
    });
});

test("Home asks every five seconds until Claude has connected, and no hidden window asks anything", () =>
    withWindow({}, async (page, host) => {
        const setHidden = (value) =>
            page.evaluate((value) => Object.defineProperty(document, "hidden", { value, configurable: true }), value);
        await sees(page, "Waiting for Claude…");
        await setHidden(true);
        await pass(page, 10000);
        assert.deepEqual([host.calls("get_state").length, host.calls("workspace_api").length], [1, 1]);
        await setHidden(false);
        host.workspaces = [{ ...NORTHWIND, claude_connected_at: "2026-11-04" }];
        await pass(page, 5000);
        await sees(page, "Claude is connected");
        await pass(page, 10000);
        assert.equal(host.calls("workspace_api").length, 2);
    }));

test("the polls touch nothing that did not change", () => {
    const places = {
        chooser: (page) => page.getByRole("radio").first().waitFor(),
        home: (page) => press(page, "Open").then(() => press(page, "Chromium")),
        switcher: (page) => page.click("#ws-switch"),
        settings: (page) => page.click("#ws-menu >> text=Settings").then(() => sees(page, "Current")),
        extensions: (page) => page.click("[data-page=extensions]").then(() => sees(page, "Finds rows")),
    };
    function watch() {
        window.changes = [];
        const note = (records) => window.changes.push(...records.map(({ target }) => target.id || target.className));
        const everything = { subtree: true, childList: true, attributes: true, characterData: true };
        for (const child of document.body.children) new MutationObserver(note).observe(child, everything);
    }
    return withWindow({ workspaces: [NORTHWIND, FINANCE] }, async (page) => {
        for (const [place, reach] of Object.entries(places)) {
            await reach(page);
            await page.evaluate(watch);
            await pass(page, 16000);
            for (const name of ["workspace_api", "extensions"]) await answered(page, name);
            assert.deepEqual(await page.evaluate(() => window.changes), [], place);
        }
    });
});

test("the switcher's menu takes the arrow keys and keeps the focus when its list changes", () =>
    withWindow({ workspaces: [NORTHWIND, FINANCE] }, async (page, host) => {
        await press(page, "Open");
        await page.press("#ws-switch", "Enter");
        await page.keyboard.press("ArrowDown");
        const name = "Treasury and Controlling (treasury-2)";
        host.workspaces = [NORTHWIND, { ...FINANCE, name }];
        await pass(page, 5000);
        await sees(page, name);
        await pass(page, 500);
        await page.keyboard.press("Space");
        await reads(page, "#ws-name", name);
        const isWhole = await page.locator("#ws-name").evaluate((shown) => shown.scrollWidth <= shown.clientWidth);
        assert.ok(isWhole, "the end of the name is cut off");
        assert.equal(await page.getAttribute("#ws-switch", "aria-expanded"), "false");
        assert.equal(await focusedName(page), "ws-switch");
    }));

test("a sheet takes the keyboard, keeps it, and gives it back on Escape", () => {
    const roads = [
        ["data", "Table Companies", []],
        ["connectors", "Connect Billing", []],
        ["connectors", "Add connector", ["End", "Enter"]],
    ];
    const replies = { connectors_state: { connectors: CONNECTORS } };
    return withWindow({ replies, realClock: true }, async (page) => {
        const isIn = (scope) => scope.evaluate((element) => element.contains(document.activeElement));
        for (const [place, name, keys] of roads) {
            await goTo(page, place);
            const opener = page.getByRole("button", { name }).first();
            await opener.press("Enter");
            for (const key of keys) await page.keyboard.press(key);
            const sheet = page.getByRole("dialog");
            await sheet.waitFor();
            for (const key of [...Array(12).fill("Tab"), ...Array(24).fill("Shift+Tab")]) {
                await page.keyboard.press(key);
                assert.ok(await isIn(sheet), `${key} leaves the sheet of ${name}`);
            }
            await page.keyboard.press("Escape");
            await sheet.waitFor({ state: "hidden" });
            assert.ok(await isIn(opener), name);
        }
    });
});
