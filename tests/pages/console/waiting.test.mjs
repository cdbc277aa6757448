// What waits for a person: on the Overview, in the menu, and how they come to decide on it.

import assert from "node:assert/strict";

import { eventuallyPasses } from "../../support/js/eventually.mjs";
import { consoleTest, expectText, press, refusal, requestIn, rowsOf } from "./driver.mjs";
import {
    approve, createCustomers, createSalesTeam, CRM_CONTACTS, fillOutbox, requestPolicy, requestTransform, requestWriteback,
} from "./workspace.mjs";

// How much waits, by the titles of the tabs, as the menu's marks say it.
function expectMarks(page, expected) {
    return eventuallyPasses(async () => {
        const marks = await page.getByRole("navigation").getByRole("button").evaluateAll((buttons) =>
            buttons.filter((button) => button.title).map((button) => [button.textContent, button.title]));
        assert.deepEqual(Object.fromEntries(marks), expected);
    });
}

consoleTest("what waits for a person is on the Overview and in the menu until they decide", async (setting) => {
    const { ui, page, server, provider } = setting;
    await createSalesTeam(server);
    await requestPolicy(server, { name: "sales reads" });
    await requestTransform(server, "initials");
    await requestWriteback(server, provider);
    await server.tool("connector_schedule_request_enable", CRM_CONTACTS);
    await ui.open();
    const card = ui.card("Waiting for you");
    assert.deepEqual((await rowsOf(card)).map(([what, decision]) => [what, decision]), [
        ["sales reads v1", "Activate this access policy"],
        ["initials", "Enable this script, which masks columns"],
        ["crm.contacts", "Enable the schedule of this stream"],
        ["crm.contacts", "Enable write-back, which sends changes to the provider"],
    ]);
    const policies = { "Access policies": "2 waiting for you" };
    const writeback = { "Write-back": "1 waiting for you" };
    await expectMarks(page, { ...policies, ...writeback, "Connectors": "1 waiting for you" });

    await press(card.getByRole("row").filter({ hasText: "schedule" }), "crm.contacts");
    await press(ui.card("crm"), "Enable schedule");
    await expectMarks(page, { ...policies, ...writeback });
    await press(ui.card("crm"), "Pause");
    await ui.tab("Overview");
    await press(card, "crm.contacts");
    await press(ui.card("crm.contacts"), "Enable write-back");
    await ui.toast("Write-back enabled");
    await expectMarks(page, policies);

    await fillOutbox(server, provider);
    await ui.typeToken("");
    await ui.tab("Overview");
    await press(card, "2 changes");
    const stuck = ui.card("Waiting for your decision");
    page.once("dialog", (dialog) => dialog.accept());
    await press(stuck, "Cancel");
    await ui.toast("Cancelled: previous values restored");
    await expectMarks(page, { ...policies, ...writeback });
    await ui.tab("Overview");
    await expectText(card, /1 change(?!s)/);
});

consoleTest("a policy whose table is gone is broken wherever somebody looks, until the table is back", async (setting) => {
    const { ui, page, server } = setting;
    await createSalesTeam(server);
    await approve(server, await requestPolicy(server, { name: "sales" }));
    const link = await requestPolicy(server, { name: "sales", region: "south" });
    await server.admin("POST", "/backup");
    const problem = "customers: the table 'customers' no longer exists";
    const sentence = `the access policy 'sales' is broken (${problem})`;
    assert.deepEqual((await server.tool("table_drop", { table: "customers" })).now_failing, ["policy:sales"]);
    assert.ok((await server.tool("workspace_health", {})).problems.includes(sentence));
    await ui.open();
    await ui.card("Space default").getByText(`Needs attention: ${sentence}`, { exact: true }).waitFor();
    await expectMarks(page, { "Access policies": "2 waiting for you" });

    await press(ui.card("Waiting for you"), "sales v1");
    const review = page.locator("#review");
    await expectText(review, /^sales · version 1 · team "Sales" · brokenBroken until the tables fit again or a new/);
    assert.ok((await review.textContent()).includes(problem));
    assert.doesNotMatch(await review.textContent(), /active|Leak probes/);
    await expectText(ui.card("Policies"), /broken/);
    await expectText(ui.card("Review tasks (the schema changed)"), /until the tables fit again or a new version/);

    await page.goto(link);
    await expectText(review, /^sales · version 2 · team "Sales" · broken/);
    assert.ok(await review.getByRole("button", { name: "Approve" }).isDisabled());

    await createCustomers(server);
    await ui.typeToken("");
    await press(review, "Approve");
    await expectText(review, /· active.*Leak probes passed/s);
    await expectMarks(page, {});
    await ui.tab("Overview");
    await expectText(ui.card("Space default"), /Healthy/);
});

consoleTest("whoever enables write-back reads what it does without reading JSON", async ({ ui, server, provider }) => {
    await requestWriteback(server, provider);
    await ui.open();
    const card = (await ui.tab("Write-back")).getByRole("group", { name: "crm.contacts" });
    const blocks = card.locator(".titles").filter({ hasText: /^This / });
    assert.deepEqual(await blocks.evaluateAll((parts) => parts.map((part) => part.innerText.split(/\n+/))), [
        [`This creates a record: POST ${provider.url("/create")}`, "name: sample name", "city: sample city"],
        [`This changes a record: PATCH ${provider.url("/update")}`, "id: dry-run-id", "name: sample name",
            "tags: nothing"],
    ]);
    await expectText(card, /"method": "POST".*"path": "\/create"/s);
});

consoleTest("a policy whose approval no agent has asked for leads to its link", async ({ ui, page, server }) => {
    await createSalesTeam(server);
    const text = "Sales sees the numbers of customers.";
    const spec = { tables: { customers: { columns: { id: "allow" } } } };
    await server.tool("policy_propose", { name: "sales", kind: "team", principal: "Sales", text, spec });
    await server.tool("policy_test", { name: "sales" });
    await ui.open();
    await ui.tab("Access policies");
    await press(ui.card("Policies"), "sales");
    const review = page.locator("#review");
    await expectText(review, /No request for your approval of this draft is waiting\./);
    const tools = (await requestIn(review, "Ask Claude for the link")).match(/policy_\w+/g);
    let answer;
    for (const tool of tools) answer = await server.tool(tool, { name: "sales" });
    await page.goto(answer.approval_link);
    await press(review, "Approve");
    await ui.toast("Approved: sales");
});

consoleTest("what an agent asked for meanwhile shows when the person comes back", async ({ ui, page, server }) => {
    await createSalesTeam(server);
    await ui.open();
    await (await ui.tab("Teams")).getByLabel("Team name").fill("Sal");
    await requestPolicy(server, { name: "sales reads" });
    // A browser without a screen never takes the focus from a page.
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await expectMarks(page, { "Access policies": "1 waiting for you" });
    await expectText(ui.card("Teams"), /waits for approval/);
    assert.equal(await page.getByLabel("Team name").inputValue(), "Sal");
});

consoleTest("whoever has lost the link of a review gets a new one from the agent", async ({ ui, page, server }) => {
    await createSalesTeam(server);
    await requestPolicy(server, { name: "sales reads" });
    await ui.open();
    await press(ui.card("Waiting for you"), "sales reads v1");
    const review = page.locator("#review");
    await expectText(review, /open the single-use link/);
    assert.equal(await review.getByRole("button", { name: "Approve" }).count(), 0);

    const request = await requestIn(review, "Ask Claude for the link");
    const tools = request.match(/policy_\w+/g);
    assert.deepEqual(tools, ["policy_test", "policy_request_activation"]);
    async function askAgain() {
        let answer;
        for (const tool of tools) answer = await server.tool(tool, { name: "sales reads" });
        return answer.approval_link;
    }
    const overtaken = await askAgain();
    const link = await askAgain();
    await page.goto(overtaken);
    await press(review, "Approve");
    await ui.toast("the request that waits for this policy has another link: ask the agent for it", { bad: true });
    assert.equal(await requestIn(review, "Ask Claude for the link"), request);
    await page.goto(link);
    await review.getByRole("link", { name: "Ask Claude for the link" }).waitFor({ state: "detached" });
    await press(review, "Approve");
    await ui.toast("Approved: sales reads");
    await expectText(review, /Approved: this version is active\.$/);
    await expectMarks(page, {});

    await server.tool("policy_retire", { name: "sales reads" });
    await ui.typeToken("");
    await ui.tab("Overview");
    await press(ui.card("Waiting for you"), "sales reads v1");
    assert.match(await requestIn(review, "Ask Claude for the link"), /retire .*"sales reads".*\(policy_retire\)/);
}, { expectedErrors: [refusal(400)] });
