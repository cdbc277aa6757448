// Whole sessions: the test plays the agent and the person, and the page's calls go to the real server.

import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { connectCompanion } from "../../support/js/companion.mjs";
import { eventually } from "../../support/js/eventually.mjs";
import { tempFolder } from "../../support/js/paths.mjs";
import { startPeer } from "../../support/js/peer.mjs";
import { button, heading, PERSON, shown, startStage } from "./stage.mjs";

const [extensionSource, extensionHome] = [tempFolder(), tempFolder()];
fs.writeFileSync(path.join(extensionSource, "manifest.json"), "{}");

const stage = await startStage({
    TAVRO_ALLOW_LOCAL: "1",
    TAVRO_BUILDER_WAIT_MS: "50",
    TAVRO_COMPANION_SRC: extensionSource,
    TAVRO_COMPANION_DIR: extensionHome,
});

// The body also gets the agent's `act(op, arguments)` and `report(kind, result)`.
async function withSession(opening, body) {
    const call = { name: "connector_builder_open", arguments: { ...opening, why: "the person asked for a connector" } };
    const result = await stage.rpc("tools/call", call);
    assert.ok(!result.isError, result.content[0].text);
    const { session } = result.structuredContent;
    const step = (args) => stage.server.tool("connector_builder_step", { session, ...args });
    const act = async (op, args) => (await step({ do: { op, ...args } })).result.result;
    const report = (kind, outcome) => step({ report: { kind, result: outcome } });
    await stage.show({ result }, (view) => body({ ...view, act, report }));
}

const stream = (connector, name) => ({
    name,
    target_table: `${connector}_${name}`,
    key_columns: ["id"],
    mapping: { id: "id", name: "name" },
    batching: { strategy: "list_page" },
    code: `function run(ctx) { ctx.emit(ctx.http.get('/${name}').json); }`,
});

const method = (kind, label) =>
    ({ kind, label, how_to_get_url: `https://docs.acme.localhost/${kind}`, how_to_get_summary: `Make a ${label}.` });

async function chooseSignIn({ screen, asked, report }) {
    await heading(screen, "Looking for the documentation of Acme");
    await report("docs", { docs_url: "https://docs.acme.localhost/api" });
    await report("auth_methods", { methods: [method("api_key", "key"), method("token", "token")] });
    assert.ok(await screen.getByRole("radio", { name: "key", exact: true }).isChecked());
    await screen.getByRole("radio", { name: "token", exact: true }).check();
    await screen.getByRole("link", { name: "How to get it" }).last().click();
    await button(screen, "Continue").click();
    await shown(screen, "Chosen: token");
    assert.deepEqual(asked, [{ url: "https://docs.acme.localhost/token" }]);
}

async function buildEntities({ screen, act, report }, provider) {
    const entities = ["Contacts", "Deals", "Notes"].map((name) => ({ name, label: name, description: `All ${name}.` }));
    await report("entities", { entities });
    await screen.getByRole("checkbox", { name: "Deals" }).check();
    await button(screen, "Bring these in").click();
    await shown(screen, "Chosen: contacts, deals");
    await shown(screen, "Being built");
    const spec = {
        base_url: provider.url(),
        secrets: [{ name: "token", label: "Access token" }],
        auth: { kind: "bearer", secret: "token" },
        auth_check: { path: "/me" },
        streams: [stream("acme", "contacts")],
    };
    await act("define", { spec });
    const unmapped = [{ property: "photo", reason: "an image" }];
    await report("entity", { entity: "contacts", status: "done", stream: "contacts", unmapped });
    await shown(screen, "acme_contacts · 2 columns");
    await shown(screen, "photo (an image)");
    await report("entity", { entity: "deals", status: "failed", note: "Not in this plan." });
}

async function typeToken(screen, token) {
    const input = screen.getByLabel("Access token");
    assert.equal(await input.getAttribute("type"), "password");
    await input.fill(token);
    await input.press("Enter");
    await eventually(async () => (await input.inputValue()) === "");
    await shown(screen, /^Saved$/);
}

test("an API is connected, and a wrong secret can be typed again", async (t) => {
    const provider = await startPeer();
    t.after(() => provider.stop());
    const contacts = Array.from({ length: 50 }, (_, id) => ({ id, name: `Person ${id}` }));
    const signedIn = ({ headers }) => headers.authorization === "Bearer right-4711";
    provider.otherwise((request) => (signedIn(request) ? { json: contacts } : { status: 401 }));

    await withSession({ name: "Acme", domain: "acme.localhost", wanted: ["contact"] }, async (session) => {
        const { screen, calls, act, report } = session;
        await chooseSignIn(session);
        await buildEntities(session, provider);
        await typeToken(screen, "wrong-4711");
        await heading(screen, "Checking the connection");
        const refused = await report("verify", { status: "failed", note: "The service answers 401." });
        assert.equal(refused.waiting_for, "the person to type the secrets in the screen");
        await heading(screen, "The access was refused");
        await shown(screen, "The service answers 401.");
        assert.equal(await screen.getByText("The agent is at work").count(), 0);
        await typeToken(screen, "right-4711");
        await heading(screen, "Checking the connection");
        assert.equal((await act("run", { stream: "contacts" })).fetched, 50);
        await report("verify", { status: "ok", note: "50 contacts read." });
        await heading(screen, "Done");
        for (const text of ["acme_contacts", "Not in this plan.", "50 contacts read.", "in the console"])
            await shown(screen, text);

        const withSecret = calls.filter((call) => JSON.stringify(call).includes("-4711"));
        assert.deepEqual(withSecret.map((call) => call.arguments.op), ["secrets", "secrets"]);
        assert.doesNotMatch((await screen.content()) + stage.server.program.output, /-4711/);
    });
});

async function openSite({ screen }, t) {
    await button(screen, "Install the extension").click();
    await shown(screen, path.join(extensionHome, "extension"));
    assert.ok(await button(screen, "Open shop.localhost").isDisabled());
    const companion = await connectCompanion(stage.server, PERSON);
    t.after(companion.close);
    await button(screen, "Open shop.localhost").click();
    await shown(screen, "Sign in if needed, do the thing once, then press Done in the Tavro bar on that page.");
    return companion;
}

test("a site is shown, on the second try, and built", (t) =>
    withSession({ name: "Shop", domain: "shop.localhost", source: "site" }, async (view) => {
        const { screen, act, report } = view;
        const companion = await openSite(view, t);
        companion.tell({ t: "phase", session: (await companion.receive("learn_start")).session, phase: "cancelled" });
        await button(screen, "Try again").click();

        const { session } = await companion.receive("learn_start");
        const calls = [1, 2].map((t0) => ({ t0, kind: "fetch", method: "GET", url: "https://shop.localhost/orders" }));
        companion.tell({ t: "phase", session, phase: "recording" });
        companion.tell({ t: "rec", session, calls, events: [{ t0: 1, event: { type: "click", label: "Orders" } }] });
        const actions = [{ name: "orders", title: "List the orders", description: "All orders" }];
        await eventually(() => act("site_note", { actions }));
        for (const text of ["1 gesture", "2 exchanges", "List the orders"]) await shown(screen, text);

        companion.tell({ t: "phase", session, phase: "done" });
        await eventually(() => report("learn", {}));
        await heading(screen, "Building the connector from what you showed");
        const spec = { base_url: "https://shop.localhost", auth: { kind: "session" }, auth_check: { path: "/me" } };
        await act("define", { spec: { ...spec, streams: [stream("shop", "orders")] } });
        await report("site_build", { streams: ["orders"], note: "Orders are read." });
        await heading(screen, "Done");
        await shown(screen, "shop_orders");
    }));
