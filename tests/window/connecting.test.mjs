// Connecting company servers and connectors when answers come late or fail.

import assert from "node:assert/strict";
import { test } from "node:test";

import { gate } from "../support/js/peer.mjs";
import { CONNECTORS, FINANCE, NORTHWIND, SERVER_CONNECTOR, SERVERS } from "./support/sample.mjs";
import { answered, failing, pass, scriptedWindow } from "./support/scripted-host.mjs";
import { button, focusedName, fromSwitcher, goTo, press, reads, sees, typeServerAddress } from "./support/steps.mjs";

const withWindow = await scriptedWindow();

const SIGN_IN = { mcp_probe: { kind: "oauth_auto" }, mcp_oauth_start: { authorization_url: "https://id.example/go" } };

function onConnectors(replies, body) {
    return withWindow({ replies }, async (page, host) => {
        await goTo(page, "connectors");
        await body(page, host);
    });
}

test("every failure ends in the banner, with its reason", () => onConnectors({}, async (page, host) => {
    const cases = [
        [{ mcp_probe: failing("the core is not running") }, "Could not reach Notion (the core is not running)"],
        [{ mcp_probe: { kind: "needs_setup", why: "closed" } }, "Notion does not accept Tavro yet (closed)"],
        [{ ...SIGN_IN, mcp_oauth_start: { needs_setup: true, error: "x" } }, "Notion does not accept Tavro yet (x)"],
        [{ ...SIGN_IN, mcp_oauth_start: { authorization_url: "file:///x" } }, "Could not reach Notion (bad address)"],
        [{ mcp_probe: { kind: "none" }, mcp_server: failing("HTTP 500") }, "Could not reach Notion (HTTP 500)"],
        [{ mcp_probe: { kind: "token", signed_in: true }, mcp_server: failing("x") }, "Could not reach Notion (x)"],
    ];
    for (const [replies, text] of cases) {
        Object.assign(host.replies, replies);
        await press(page, "Connect Notion");
        await reads(page, "#srv-panel-state", text);
        await press(page, "Close");
    }
    assert.deepEqual(host.calls("open_url"), []);
    const outcomes = host.events.filter((event) => event.startsWith("mcp_connect "));
    assert.deepEqual(outcomes, Array(4).fill("mcp_connect error"));
}));

test("a refused sign-in shows the server's own reason", () => onConnectors(SIGN_IN, async (page, host) => {
    await press(page, "Connect Notion");
    await reads(page, "#srv-panel-state", "Waiting for you to sign in at Notion…");
    host.replies.mcp_probe = { last: "refused", why: "no such scope" };
    await pass(page, 2000);
    await reads(page, "#srv-panel-state", "Notion refused the sign-in (no such scope)");

    // This one went through, but gives too few rights.
    const connections = [{ ...SERVERS[0], state: "needs_sign_in" }];
    const probe = { kind: "oauth_auto", signed_in: true };
    Object.assign(host.replies, { mcp_probe: probe, mcp_server: failing("HTTP 403"), mcp_connections: { connections } });
    await press(page, "Connect Notion");
    await reads(page, "#srv-panel-state", "Notion refused the sign-in (HTTP 403)");
    await press(page, "Sign in again");
}));

test("a late answer of a replaced or cancelled attempt changes no banner and opens no browser", () => {
    const [probe, start] = [gate(), gate()];
    const replies = {
        mcp_probe: ({ url }) => (url.includes("notion") ? probe.released : SIGN_IN.mcp_probe),
        mcp_oauth_start: () => start.released,
    };
    return onConnectors(replies, async (page, host) => {
        await press(page, "Connect Notion");
        await press(page, "Connect Stripe");
        await reads(page, "#srv-panel-state", "Opening the sign-in…");
        probe.release({ kind: "unreachable" });
        await answered(page, "mcp_probe");
        assert.equal(await page.textContent("#srv-panel-state"), "Opening the sign-in…");
        await page.keyboard.press("Escape");
        start.release(SIGN_IN.mcp_oauth_start);
        await answered(page, "mcp_oauth_start");
        assert.deepEqual([host.calls("open_url"), await page.isVisible("#srv-panel")], [[], false]);
        assert.equal(await focusedName(page), "Connect Stripe");
    });
});

test("a cancelled sign-in is ended in the core too, since its page is still open in the browser", () =>
    onConnectors({ ...SIGN_IN, mcp_server: { cancelled: true } }, async (page, host) => {
        await press(page, "Connect Notion");
        await reads(page, "#srv-panel-state", "Waiting for you to sign in at Notion…");
        await press(page, "Cancel");
        const [{ action, url, workspace }] = await host.waitForCalls("mcp_server");
        assert.deepEqual([action, url, workspace], ["cancel", SERVERS[0].url, "northwind"]);
    }));

test("a sign-in is given up after ten minutes", () => onConnectors(SIGN_IN, async (page, host) => {
    await press(page, "Connect Notion");
    await reads(page, "#srv-panel-state", "Waiting for you to sign in at Notion…");
    await pass(page, 2000);
    await host.waitForCalls("mcp_probe", 2);
    await answered(page, "mcp_probe");
    await page.clock.fastForward(598_000);
    await reads(page, "#srv-panel-state", "You closed the sign-in");
    await pass(page, 6000);
    assert.equal(host.calls("mcp_probe").length, 2);
}));

test("a kept sign-in connects without the browser, unless the person asks to sign in again", () => {
    const replies = {
        ...SIGN_IN,
        mcp_probe: { kind: "oauth_auto", signed_in: true },
        mcp_server: (_, host) => (host.replies.mcp_connections = { connections: SERVERS }),
        mcp_review: { difference: { new: ["a", "b"], removed: [], changed: ["c"] } },
    };
    return onConnectors(replies, async (page, host) => {
        await press(page, "Connect Notion");
        await button(page, "Options for Notion").waitFor();
        assert.deepEqual(host.calls("open_url"), []);
        await press(page, "Review tools");
        await reads(page, "#toast", "What changed: new: a, b · changed: c. Reads resume.");
        await press(page, "Sign in again");
        assert.deepEqual(await host.waitForCalls("open_url"), [{ url: "https://id.example/go" }]);
    });
});

test("the person says whether a tool only reads", () => {
    const question = { connector: "chat", connection: "default", tool: "conversations_history", reads: null };
    const mcp_review = (_, host) => (host.replies.mcp_connections = { connections: [], questions: [] });
    return onConnectors({ mcp_review }, async (page, host) => {
        host.replies.mcp_connections = { connections: [], questions: [question] };
        await page.evaluate(() => dispatchEvent(new Event("focus")));  // back from the conversation with the agent
        await sees(page, "Do these tools only read?");
        await press(page, "It may change data");
        await page.getByText("conversations_history").waitFor({ state: "detached" });
        const [{ answer }] = host.calls("mcp_review");
        assert.deepEqual(answer, { ...question, reads: false });
    });
});

test("each workspace has its own servers, and leaving it ends the attempt to connect one", () => {
    const elsewhere = [{ ...SERVERS[0], state: "elsewhere" }];
    const mcp_connections = ({ workspace }) => ({ connections: workspace === "finance" ? elsewhere : [] });
    const setup = { workspaces: [NORTHWIND, FINANCE], replies: { ...SIGN_IN, mcp_connections } };
    return withWindow(setup, async (page, host) => {
        await press(page, "Open");
        await goTo(page, "connectors");
        await press(page, "Connect Stripe");
        await reads(page, "#srv-panel-state", "Waiting for you to sign in at Stripe…");
        await fromSwitcher(page, "Finance");
        await sees(page, "Notion was connected outside your workspaces");
        assert.equal(await page.isVisible("#srv-panel"), false);
        await press(page, "Connect here");
        await host.waitForCalls("mcp_oauth_start", 2);
        assert.deepEqual(host.calls("mcp_oauth_start").map(({ workspace }) => workspace), ["northwind", "finance"]);
        assert.deepEqual(host.calls("show_workspace").map(({ workspace }) => workspace), ["northwind", "finance"]);
    });
});

test("a typed address is https, or http on this machine", () => onConnectors({}, async (page, host) => {
    const accepted = ["https://a.example/mcp", "http://localhost:9/mcp", "http://127.0.0.1/mcp"];
    for (const address of [...accepted, "http://a.example/", "http://localhost.example/", "https://a b"]) {
        await typeServerAddress(page, address);
        if (accepted.includes(address)) continue;
        await reads(page, "#cx-side-msg", "Type the address, starting with https://");
        await page.keyboard.press("Escape");
    }
    assert.deepEqual(host.calls("mcp_probe").map(({ url }) => url), accepted);
}));

test("a failed save keeps what was typed, and a connection is deleted only by a second click in time", () => {
    const replies = { connectors_state: { connectors: CONNECTORS }, connection_action: failing("that name is taken") };
    return onConnectors(replies, async (page, host) => {
        await press(page, "Change the connection of Sales Crm");
        await press(page, "Add a connection");
        // What is pasted at once is what the service gave.
        await page.keyboard.type("k\n");
        await reads(page, "#cxc-msg", "Give this connection a name.");
        assert.equal(await page.getByLabel("API key").inputValue(), "k");
        await page.getByLabel("Name of this account").fill("Asia");
        await page.keyboard.press("Enter");
        await reads(page, "#cxc-msg", "that name is taken");
        await page.getByLabel("API key").press("End");
        await page.keyboard.type("ey");
        assert.equal(await page.getByLabel("API key").inputValue(), "key");
        await press(page, "Back");

        host.replies.connection_action = () => (host.replies.connectors_state = { connectors: [] });
        const row = page.locator("[data-connection=US_team]");
        await sees(row, "Needs a new sign-in · HTTP 401");
        await press(row, "Delete");
        await pass(page, 4000);
        await pass(page, 500);
        await press(row, "Delete");
        assert.equal(host.calls("connection_action").length, 1);
        await pass(page, 500);
        await press(row, "Click again to delete");
        await page.locator("#cx-conn").waitFor({ state: "hidden" });
        const body = { action: "delete", connection: "US_team", connector: "sales_crm" };
        assert.deepEqual(host.calls("connection_action")[1], { body, workspace: "northwind" });
    });
});

test("a double click deletes no connection, a click after a look does, and the focus stays in the sheet", () => {
    const withoutLast = CONNECTORS.map((one) => ({ ...one, connections: one.connections?.slice(0, 1) }));
    const connection_action = (_, host) => (host.replies.connectors_state = { connectors: withoutLast });
    return onConnectors({ connectors_state: { connectors: CONNECTORS }, connection_action }, async (page, host) => {
        await press(page, "Change the connection of Sales Crm");
        await button(page.locator("[data-connection=US_team]"), "Delete").dblclick();
        await pass(page, 500);
        assert.deepEqual(host.calls("connection_action"), []);
        await page.mouse.down();
        await page.mouse.up();
        await sees(page, "US team was deleted.");
        await page.locator("#b-cxc-add:focus").waitFor();
    });
});

test("a refused connection asks for a new key, and the sheet follows the run that tries it", () => {
    const [crm] = CONNECTORS;
    const [europe, refused] = crm.connections;
    const crmWith = (state, run) => ({ connectors: [{
        ...crm,
        connections: [europe, { ...refused, state, check: null }],
        stream_list: [{ ...crm.stream_list[0], runs: [{ connection: refused.connection, ...run }] }],
    }] });
    const connection_action = (_, host) => (host.replies.connectors_state = crmWith("untried", { running: true }));
    return onConnectors({ connectors_state: { connectors: [crm] }, connection_action }, async (page, host) => {
        await button(page, "Change the connection of Sales Crm").press("Enter");
        const row = page.locator("[data-connection=US_team]");
        await button(row, "New key").press("Enter");
        await page.keyboard.type("the-new-key\n");
        await sees(row, "Not tried yet");

        host.replies.connectors_state = crmWith("works", { status: "ok" });
        await pass(page, 5000);
        await sees(row, "Connected");
        await page.keyboard.press("Escape");
        assert.equal(await focusedName(page), "Sales Crm is connected. Change the connection");
    });
});

test("a save that fails after the person has turned to another form is still told, and leaves that form alone", () => {
    const late = gate();
    const connection_action = () => late.released.then(failing("the disk is full"));
    return onConnectors({ connectors_state: { connectors: CONNECTORS }, connection_action }, async (page) => {
        await press(page, "Change the connection of Sales Crm");
        await press(page.locator("[data-connection=Europe]"), "Edit");
        await press(page, "Save");
        assert.equal(await page.locator("#cxc-label").isEditable(), false, "what is typed now would be lost");
        await press(page, "Back");
        await press(page, "Add a connection");
        assert.ok(await page.locator("#cxc-label").isEditable());
        late.release();
        await reads(page, "#toast", "the disk is full");
        assert.deepEqual([await page.textContent("#cxc-msg"), await page.isEnabled("#b-cxc-save")], ["", true]);
    });
});

test("a connector without a form tells why its tables are old, and where its sign-in is", () => {
    const run = { connection: "default", status: "failed", why: "no such field", since: "2026-03-04 10:00" };
    const streams = [{ name: "rates", table: "rates", every_minutes: 30, enabled: true, runs: [run] }];
    const rates = { name: "rates", version: 1, needs: "none", connected: true, connections: [], stream_list: streams };
    const books = { name: "books", version: 1, needs: "oauth", connected: false, connections: [], stream_list: [] };
    return onConnectors({ connectors_state: { connectors: [rates, books] } }, async (page, host) => {
        await press(page, "Change the connection of Rates");
        await sees(page.locator("#cx-conn"), "no such field · since 2026-03-04");
        await press(page, "Ask Claude to mend it");
        const [{ url }] = await host.waitForCalls("open_url");
        assert.match(new URL(url).searchParams.get("q"), /stream "rates" of the connector "rates" fails: no such field/);
        await press(page.locator("#cx-conn"), "Close");

        await press(page, "Connect Books");
        await page.locator("#cx-conn").getByRole("link", { name: "Sign in from the console instead" }).click();
        assert.deepEqual(await host.waitForCalls("open_console"), [{ workspace: "northwind", tab: "connectors" }]);
    });
});

test("what failed is told for each account, and an agent is asked only where no sign-in mends it", () =>
    onConnectors({ connectors_state: { connectors: CONNECTORS } }, async (page) => {
        await press(page, "Change the connection of Sales Crm");
        const sheet = page.locator("#cx-conn");
        await sees(sheet, "Europe · HTTP 400: no such field · since 2026-11-03");
        await sees(sheet, "US team · HTTP 401 · since 2026-11-02");
        assert.equal(await button(sheet, "Ask Claude to mend it").count(), 1);
    }));

test("the sheet of a company server says how its sign-in stands, and offers a new one", () => {
    const [connection] = SERVER_CONNECTOR.connections;
    const works = { ...SERVER_CONNECTOR, name: "works", connections: [{ ...connection, state: "works" }] };
    works.stream_list = [{ name: "pages", table: "pages", runs: [] }];
    const [connectors, connections] = [[SERVER_CONNECTOR, works], SERVERS];
    const replies = { ...SIGN_IN, connectors_state: { connectors }, mcp_connections: { connections } };
    return onConnectors(replies, async (page, host) => {
        const sheet = page.locator("#cx-conn");
        await press(page, "Works is connected. Change the connection");
        await sees(sheet, "Flow Pages · on demand · signed in");
        await press(sheet, "Close");
        await press(page, "Change the connection of Mcp Mcp Notion Com");
        await sees(sheet, "HTTP 401: the sign-in was refused");
        await sees(sheet, "The service could not answer");
        assert.equal(await button(sheet, "Ask Claude to mend it").count(), 0, "no agent can sign in");
        await press(sheet, "Sign in again");
        await host.waitForCalls("open_url");
        assert.equal(await sheet.isVisible(), false);
    });
});

test("a connector that is being built is followed, and each host is asked once for its icon", () => {
    const icon = "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg'/%3E";
    const helpdesk = { ...CONNECTORS[3], docs_host: "docs.example" };
    const building = (phase) => ({ connectors: [{ ...helpdesk, building: { phase } }] });
    return onConnectors({ favicon: ({ host }) => host !== "docs.example" && { icon } }, async (page, host) => {
        await host.waitForCalls("connectors_state");
        await answered(page, "connectors_state");
        host.replies.connectors_state = building("docs");
        await pass(page, 5000);
        await page.locator("[data-name=helpdesk] img").waitFor({ state: "attached" });
        host.replies.connectors_state = building("constructor");
        await pass(page, 5000);
        await sees(page, "Being built · Being built");
        assert.deepEqual(host.calls("favicon"), [{ host: "docs.example" }, { host: "api.helpdesk.example" }]);
    });
});
