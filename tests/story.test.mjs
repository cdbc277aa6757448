// The whole product in one story: the real server, agents behind the official MCP client, and a person who clicks in
// the console. The test at the end tells the story, and each function above it is one of its sentences.

import assert from "node:assert/strict";
import { test } from "node:test";

import { browser, Console, expectText, press } from "./pages/console/driver.mjs";
import { connectAgent } from "./support/js/agent.mjs";
import { withPage } from "./support/js/browser.mjs";
import { eventually, eventuallyPasses } from "./support/js/eventually.mjs";
import { serveSmallModel } from "./support/js/model.mjs";
import { startPeer } from "./support/js/peer.mjs";
import { exportSpace, startServer } from "./support/js/server.mjs";

const OWNER = "olga@example.com";
const MEMBER = "max@example.com";
const API_TOKEN = "token-of-the-help-desk";
const TICKETS = [
    { id: "t1", email: "ada.byron@example.org", note: "the invoice is late" },
    { id: "t2", email: "bo.lind@example.org", note: "asks for a lower price" },
    { id: "t3", email: "cyrus.moor@example.org", note: "the parcel never came" },
];
const MASKED_EMAILS = ["ad@…", "bo@…", "cy@…"];
const STREAM = { connector: "desk", stream: "tickets" };

// The provider: a help desk that answers only to its token, lists its tickets and takes changes of them.
async function startHelpDesk() {
    const desk = await startPeer();
    const tickets = structuredClone(TICKETS);
    const withToken = (script) => (request) =>
        request.headers.authorization === `Bearer ${API_TOKEN}` ? { json: script(request) } : { status: 401 };
    desk.on("/tickets", withToken(() => tickets));
    for (const ticket of tickets)
        desk.on(`/tickets/${ticket.id}`, withToken((request) => Object.assign(ticket, request.json())));
    return desk;
}

function changesReceivedBy(desk) {
    const writes = desk.requests().filter(({ method }) => method !== "GET");
    return writes.map(({ method, path, body }) => `${method} ${path} ${body}`);
}

const emitting = (call) => `function run(ctx) {
  const answer = ctx.http.${call};
  if (answer.status !== 200) throw new Error("HTTP " + answer.status);
  ctx.emit(answer.json);
}`;

const rowsFor = async (agent, sql) => (await agent.call("sql_query", { sql })).rows;

async function search(agent, text) {
    return (await agent.call("extension_meaning_passage_search", { table: "tickets", text })).passages;
}

async function indexColumn(agent, column) {
    await agent.call("extension_meaning_define", { table: "tickets", text_column: column });
    await eventuallyPasses(async () => {
        const { passages, pending } = await agent.call("extension_meaning_status");
        assert.deepEqual({ passages, pending }, { passages: TICKETS.length, pending: 0 });
    });
}

async function changeNote(agent, id, note) {
    const answer = await agent.call("table_upsert", { table: "tickets", key_columns: ["id"], rows: [{ id, note }] });
    assert.equal(answer.pending, true);
    await eventuallyPasses(async () => {
        const rows = await rowsFor(agent, `SELECT note, _sync_state FROM tickets WHERE id = '${id}'`);
        assert.deepEqual(rows, [[note, "synced"]]);
    });
}

async function anAgentDefinesAConnector({ agent, desk }) {
    const tickets = {
        name: "tickets",
        code: emitting('get("/tickets")'),
        target_table: "tickets",
        key_columns: ["id"],
        connection_in_key: false,
        raw: true,
        mapping: { id: "id", email: "email", note: "note" },
        write: {
            update: emitting('patch("/tickets/" + ctx.write.id, ctx.write.changes)'),
            idempotency: { header: "Idempotency-Key" },
        },
    };
    const secrets = [{ name: "token", label: "API token" }];
    const spec = { base_url: desk.url(), secrets, auth: { kind: "bearer", secret: "token" }, streams: [tickets] };
    await agent.call("connector_define", { name: "desk", spec });

    await assert.rejects(agent.call("connector_run", STREAM), /secret/);
    assert.deepEqual(desk.requests(), []);
}

async function aPersonTypesItsSecret({ ui }) {
    await ui.open();
    await ui.tab("Connectors");
    const card = ui.card("desk");
    await card.getByLabel("API token").fill(API_TOKEN);
    await press(card, "Save secrets");
    await expectText(card, /API token set/);
}

async function theStreamRuns({ agent }) {
    assert.equal((await agent.call("connector_run", STREAM)).status, "ok");
    assert.deepEqual(await rowsFor(agent, "SELECT * FROM tickets"), [], "a dry run writes nothing");
    assert.equal((await agent.call("connector_run", { ...STREAM, dry_run: false })).status, "ok");
    const rows = await rowsFor(agent, "SELECT id, email, note FROM tickets ORDER BY id");
    assert.deepEqual(rows, TICKETS.map(Object.values));
}

async function thePersonFormsATeam({ ui }) {
    const people = await ui.tab("People and rights");
    await people.getByLabel("E-mail").fill(MEMBER);
    await press(people, "Add with read right");
    await ui.card(MEMBER).waitFor();

    const teams = await ui.tab("Teams");
    await teams.getByLabel("Team name").fill("Support");
    await teams.getByLabel("Members").fill(MEMBER);
    await press(teams, "Save team");
    await expectText(ui.card("Teams"), new RegExp(`Support${MEMBER}`));
}

// Gives the link for the approval.
async function theAgentProposesAPolicy({ agent }) {
    const columns = { _source_id: "allow", id: "allow", email: { mask: "email_prefix", args: [2] }, note: "allow" };
    const proposal = await agent.call("policy_propose", {
        name: "support",
        kind: "team",
        principal: "Support",
        text: "Support reads every ticket, with the address masked.",
        spec: { tables: { tickets: { columns } } },
    });
    assert.ok(proposal.valid, JSON.stringify(proposal));
    const report = await agent.call("policy_test", { name: "support" });
    assert.ok(report.passed, JSON.stringify(report));
    return (await agent.call("policy_request_activation", { name: "support" })).approval_link;
}

async function thePersonApprovesIt({ ui, server }, link) {
    const activeVersion = async () => (await server.admin("GET", "/policies")).policies[0].active_version;
    const tab = new Console(await ui.page.context().newPage(), server);
    await tab.open(link);
    const review = tab.page.locator("#review");
    await expectText(review, /with the address masked.*Masked: email.*Leak probes passed/s);
    assert.equal(await activeVersion(), null, "neither the request nor a look at the link approves");

    await press(review, "Approve");
    await expectText(tab.card("Policies"), /active v1/);
    await tab.page.close();
}

async function aMemberReadsTheMaskedRows({ agent, member }) {
    const { columns, rows } = await member.call("sql_query", { sql: "SELECT * FROM tickets ORDER BY id" });
    assert.deepEqual([...columns].sort(), ["_source_id", "email", "id", "note"]);
    assert.deepEqual(rows.map((row) => row[columns.indexOf("email")]), MASKED_EMAILS);

    assert.deepEqual(await rowsFor(member, "SELECT id FROM tickets WHERE email LIKE 'ada.%'"), []);
    for (const sql of ["SELECT email FROM main.tickets", "SELECT _raw FROM tickets", "SELECT * FROM _tavro_history"]) {
        assert.match(String(await rowsFor(agent, sql)), /ada\.byron/, sql);
        await assert.rejects(rowsFor(member, sql), /^Error: sql_query: /, sql);
    }
    assert.notDeepEqual((await member.call("table_history", { table: "tickets" })).changes, []);
}

// The console does not offer this: these are the requests of the desktop application's window.
async function theExtensionIsInstalled({ server, member }) {
    assert.equal((await member.call("extension_meaning_status")).installed, false);
    const token = server.serviceToken;
    await server.send("POST", "/local/extensions/semantic_search/install", { token });
    await eventuallyPasses(async () => {
        const [extension] = (await server.send("GET", "/local/extensions", { token })).extensions;
        assert.equal(extension.state, "installed", extension.error);
    });
}

async function theMemberFindsARowByItsNoteAndNoneByItsAddress({ agent, member }) {
    const { id, email, note } = TICKETS[1];
    await indexColumn(agent, "email");
    assert.equal((await search(agent, email))[0].text, email);
    assert.deepEqual(await search(member, email), []);

    await indexColumn(agent, "note");
    const [best] = await search(member, note);
    assert.deepEqual([best.row_key, best.text], [id, note]);
}

async function thePersonEnablesWriteBack({ agent, ui, desk }) {
    await agent.call("connector_write_request_enable", STREAM);
    await assert.rejects(changeNote(agent, "t1", "too early"), /write-back/);

    await ui.open();
    await ui.tab("Write-back");
    const card = ui.card("desk.tickets");
    await expectText(card, /Dry run, update.*PATCH/s);
    await press(card, "Enable write-back");
    await ui.toast("Write-back enabled");
    assert.deepEqual(changesReceivedBy(desk), []);
}

const FIRST_CHANGE = 'PATCH /tickets/t1 {"note":"the invoice was paid"}';

async function aChangeReachesTheProviderOnce({ agent, member, desk }) {
    await assert.rejects(changeNote(member, "t1", "not mine to change"), /right/);
    await changeNote(agent, "t1", "the invoice was paid");
    assert.deepEqual(changesReceivedBy(desk), [FIRST_CHANGE]);
}

async function theServerIsKilledAndStartedAgain(story) {
    const { agent, member, desk, ui } = story;
    // The console may still be loading, and would report that its server is gone.
    await ui.page.goto("about:blank");
    const before = await contentsFor(agent);
    assert.equal(await story.server.program.stop("SIGKILL"), "SIGKILL");
    story.server = await startServer(story.server.env);
    assert.deepEqual(await contentsFor(agent), before);

    // The outbox sends its oldest entry first, so a repetition of the first change would arrive before this one.
    await changeNote(agent, "t3", "the parcel was found");
    assert.deepEqual(changesReceivedBy(desk), [FIRST_CHANGE, 'PATCH /tickets/t3 {"note":"the parcel was found"}']);
    const { entries } = await agent.call("outbox_list");
    assert.deepEqual(entries.map(({ status, attempts }) => [status, attempts]), [["done", 1], ["done", 1]]);

    await aMemberReadsTheMaskedRows(story);
    for (const note of ["the invoice was paid", "the parcel was found"])
        await eventually(async () => (await search(member, note))[0]?.text === note, `the index to hold "${note}"`);
}

async function contentsFor(agent) {
    const { columns, rows } = await agent.call("sql_query", { sql: "SELECT * FROM tickets ORDER BY id" });
    const { changes } = await agent.call("table_history", { table: "tickets" });
    return { columns, rows, changes };
}

async function theWorkspaceMovesToAnotherServer({ server, agent, ui }, other) {
    const { file, key } = await exportSpace(server);
    const there = new Console(ui.page, other);
    await there.open();
    const section = await there.tab("Move a space");
    await section.getByLabel("Export file").setInputFiles(file);
    await section.getByLabel("Transfer key").fill(key);
    await press(section, "Import");
    await there.toast(/^Imported: 1 table, 3 rows/);
    await there.tab("Connectors");
    await expectText(there.card("desk"), /API token missing/);

    const agentThere = await connectAgent(other, OWNER);
    const arrived = await contentsFor(agentThere);
    await agentThere.close();
    assert.deepEqual(arrived, await contentsFor(agent));
    const notes = arrived.changes.filter(({ column }) => column === "note");
    assert.deepEqual(notes.map((change) => [change.actor, change.old, change.new]), [
        [OWNER, "the parcel never came", "the parcel was found"],
        [OWNER, "the invoice is late", "the invoice was paid"],
    ]);
}

function nobodyHeardWhatIsNotTheirs({ agent, member }) {
    const containing = (texts, secret) => texts.filter((text) => text.includes(secret));
    assert.deepEqual(containing([...agent.heard, ...member.heard], API_TOKEN), []);
    for (const { email } of TICKETS) {
        const name = email.split("@")[0];
        assert.notDeepEqual(containing(agent.heard, name), []);
        assert.deepEqual(containing(member.heard, name), []);
    }
}

test("a help desk's tickets are connected, governed, searched, written back and moved", async (t) => {
    const [desk, modelHost] = [await startHelpDesk(), await startPeer()];
    t.after(() => [desk, modelHost].forEach((peer) => peer.stop()));
    const server = await startServer({ CORE_LOCAL: "1", TAVRO_WRITEBACK_TICK_MS: "20", ...serveSmallModel(modelHost) });
    const story = { desk, server };
    t.after(() => story.server.stop());
    const other = await startServer({ TAVRO_MASTER_KEY: "fe".repeat(32), TAVRO_ALLOW_LOCAL: "1" });
    t.after(() => other.stop());
    story.agent = await connectAgent(server, OWNER);
    story.member = await connectAgent(server, MEMBER);
    t.after(() => Promise.all([story.agent.close(), story.member.close()]));

    await withPage(browser, {}, async (page) => {
        story.ui = new Console(page, server);
        await anAgentDefinesAConnector(story);
        await aPersonTypesItsSecret(story);
        await theStreamRuns(story);
        await thePersonFormsATeam(story);
        const link = await theAgentProposesAPolicy(story);
        await thePersonApprovesIt(story, link);
        await aMemberReadsTheMaskedRows(story);
        await theExtensionIsInstalled(story);
        await theMemberFindsARowByItsNoteAndNoneByItsAddress(story);
        await thePersonEnablesWriteBack(story);
        await aChangeReachesTheProviderOnce(story);
        await theServerIsKilledAndStartedAgain(story);
        await theWorkspaceMovesToAnotherServer(story, other);
        nobodyHeardWhatIsNotTheirs(story);
    });
    // The sanitizers report a leak through the exit status.
    for (const each of [story.server, other]) assert.equal(await each.stop(), 0, each.program.output);
});
