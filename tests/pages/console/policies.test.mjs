// Access policies with the approval link, masks, transforms and agents.

import assert from "node:assert/strict";

import { eventually } from "../../support/js/eventually.mjs";
import { serverAnswer } from "../../support/js/server.mjs";
import { consoleTest, expectText, press, pressImpatiently, refusal, rowsOf } from "./driver.mjs";
import { approve, createBranch, createSalesTeam, requestPolicy, requestTransform } from "./workspace.mjs";

const review = (page) => page.locator("#review");
const paste = (page, fragment) => page.evaluate((hash) => (location.hash = hash), fragment);
const fragmentOf = (link) => new URL(link).hash;

async function activeVersions(server, options) {
    const { policies } = await server.admin("GET", "/policies", undefined, options);
    return policies.map((policy) => policy.active_version);
}

consoleTest("a link waits for the token, and approves in its own workspace", async ({ ui, page, server }) => {
    const branch = await createBranch(server);
    await createSalesTeam(server);
    await createSalesTeam(server, branch);
    await requestPolicy(server, { name: "sales reads" });
    const link = await requestPolicy(server, { name: "sales reads", region: "south" }, branch);

    await page.goto(link);
    await ui.typeToken("wrong");
    await expectText(page.getByRole("alert"), /^The server refused this token\.$/);
    await ui.open(link);
    const card = page.locator("#review > :focus");
    await expectText(card, /^sales reads · version 1 · team "Sales" · pending.*in the south/s);
    await expectText(card, /team Sales, 2 people: ana@.*customers: only the rows where region = 'south'Open: id, name/);
    await expectText(card, /Masked: email, “maria.keller@example.com” reads “ma@…”Hidden: region.*Leak probes passed \(\d+ checks\).*ApproveRequest: activate/s);
    assert.equal(await ui.switcher.inputValue(), "branch");

    await press(review(page), "Approve");
    await ui.toast("Approved: sales reads");
    await expectText(ui.card("Policies"), /active v1/);
    assert.equal(fragmentOf(page.url()), "");
    assert.deepEqual([await activeVersions(server, branch), await activeVersions(server)], [[1], [null]]);

    await paste(page, fragmentOf(link));
    await expectText(review(page), /This link was used already, and nothing is waiting for a decision\./);
    assert.equal(await review(page).getByRole("button").count(), 0);
}, { expectedErrors: [refusal(401)] });

consoleTest("impatient clicks on Approve decide nothing else, and the card stays in its place", async (setting) => {
    const { ui, page, server } = setting;
    await createSalesTeam(server);
    await requestTransform(server, "initial");
    await page.clock.install();
    await ui.open(await requestPolicy(server, { name: "sales" }));
    const card = review(page).locator(".card");
    const place = async () => Math.round((await card.boundingBox()).y);
    await card.getByRole("button", { name: "Approve" }).scrollIntoViewIfNeeded();
    const before = await place();
    await pressImpatiently(page, card.getByRole("button", { name: "Approve" }));
    await expectText(card, /Approved: this version is active\./);
    assert.equal(await place(), before);
    assert.equal((await server.admin("GET", "/transforms")).transforms[0].state, "requested");

    await approve(server, await requestPolicy(server, { name: "sales", region: "south" }));
    await press(page, "Enable transform");
    await expectText(card, /· superseded/);
    assert.doesNotMatch(await card.textContent(), /this version is active/);
});

consoleTest("a pasted link is followed, and its token serves its version alone", async ({ ui, page, server }) => {
    await createSalesTeam(server);
    await approve(server, await requestPolicy(server, { name: "sales" }));
    await ui.open();
    await paste(page, fragmentOf(await requestPolicy(server, { name: "sales", region: "south" })));
    await expectText(review(page), /active version 1:customers: rows where region = 'north' → rows where region = 'south'/);

    await press(ui.card("Policies"), "sales");
    await expectText(review(page), /^sales · version 1 .* · active/);
    assert.doesNotMatch(await review(page).textContent(), /To approve/);
    assert.equal(await review(page).getByRole("button").count(), 0);

    await press(ui.card("Waiting for a person"), "sales v2");
    await press(review(page), "Reject");
    await ui.toast("Rejected");
    await expectText(ui.card("Waiting for a person"), /No policy waits for approval\./);
    assert.deepEqual(await activeVersions(server), [1]);

    await paste(page, fragmentOf((await server.tool("policy_retire", { name: "sales" })).approval_link));
    await expectText(review(page), /This request ends the policy\. No policy will bind ana@example\.com, ben@example\.com: they will see all data that their rights allow\..*ApproveRequest: retire/s);
    await press(review(page), "Approve");
    await expectText(ui.card("Policies"), /retired/);
});

consoleTest("a policy that shows nobody a row says so before anything else", async ({ ui, page, server }) => {
    await createSalesTeam(server);
    await ui.open(await requestPolicy(server, { name: "sales", region: "nroth" }));
    const [warning, test] = [review(page).locator(".note.warn"), review(page).getByText(/Leak probes passed/)];
    await expectText(warning, /^The policy shows nobody a row of customers/);
    await expectText(test, /^Leak probes passed \(\d+ checks\)$/);
    assert.equal(await review(page).locator(".note.ok").count(), 0);
});

consoleTest("a draft that the agent changes under review is called newer, and leads to its link", async (setting) => {
    const { ui, server } = setting;
    await createSalesTeam(server);
    await ui.open(await requestPolicy(server, { name: "sales" }));
    const card = review(ui.page);
    const text = "Sales sees the numbers of all customers.";
    const spec = { tables: { customers: { columns: { id: "allow" } } } };
    await server.tool("policy_propose", { name: "sales", kind: "team", principal: "Sales", text, spec });
    await press(card, "Approve");
    await ui.toast("no request is waiting for this policy", { bad: true });
    await expectText(card, /Sales sees the numbers.*have not run on this draft yet.*Above is the newer draft\..*Ask Claude for the link/s);
    assert.doesNotMatch(await card.textContent(), /NOT pass|used already/);
    await server.tool("policy_test", { name: "sales" });
    await ui.typeToken("");
    await expectText(card, /Leak probes passed.*Above is the newer draft\./s);
}, { expectedErrors: [refusal(400)] });

consoleTest("a workspace of any name is shown, and approved in by link", async ({ ui, server }) => {
    await createSalesTeam(server);
    await ui.open(await requestPolicy(server, { name: "sales" }));
    await press(review(ui.page), "Approve");
    await expectText(ui.card("Policies"), /active v1/);
    assert.equal(await ui.switcher.inputValue(), server.env.CORE_WORKSPACE);
}, { environment: { CORE_WORKSPACE: "Müller & Söhne" } });

consoleTest("a link that is malformed or leads nowhere leaves the console usable", async ({ ui, page, server }) => {
    await ui.open(server.url("/console#policy=elsewhere/sales/1/ab"));
    await ui.toast("workspace 'elsewhere' is not provisioned on this server", { bad: true });
    await ui.card("Space default").waitFor();
    for (const fragment of ["default/%E0%A4/1/ab", "default/sales/one/ab", "default/sales/1/AB", "default/sales/1"])
        await paste(page, `#policy=${fragment}`);
    await paste(page, "#policy=default/a%2Fb%3F/1/ab");
    await ui.toast(/^policy 'a\/b\?' unknown/, { bad: true });
    assert.equal(ui.sent(/\/admin\/policies\//).length, 1);
}, { expectedErrors: [refusal(400)] });

consoleTest("review tasks of one kind are one line, and what is open to too many comes first", async ({ ui, page }) => {
    const task = (name, open, rest) => ({
        table: name, reason: `the table '${name}' ${rest}`, appeared: "table", name, open, for_all: `each table ${rest}`,
    });
    const names = ["a", "b", "c", "d", "e", "f", "g"];
    const tasks = names.flatMap((name) => [task(name, false, "is hidden by p"), task(name, true, "is open in q")]);
    await page.route("**/admin/policies", (call) => call.fulfill(serverAnswer({ policies: [], pending: [], tasks })));
    await ui.open();
    await ui.tab("Access policies");
    const lines = await page.locator(".tasks > li").evaluateAll((items) => items.map((item) => item.textContent));
    assert.deepEqual(lines, [
        "7 tables: each table is open in qa, b, c, d, e2 moref, g",
        "7 tables: each table is hidden by pa, b, c, d, e2 moref, g",
    ]);
});

consoleTest("a transform is enabled only as it was read", async ({ ui, server }) => {
    await requestTransform(server, "initial");
    await ui.open();
    await ui.tab("Access policies");
    const card = ui.card("Transforms");
    await expectText(card, /Requested by owner@example.com.*value\[0\].*“Byron” → “B”/s);

    await requestTransform(server, "initial", "function transform(value) { return value[1]; }");
    await press(card, "Enable transform");
    await ui.toast("the code of 'initial' changed since it was shown: read it again", { bad: true });
    await ui.typeToken("");
    await expectText(card, /value\[1\]/);
    assert.doesNotMatch(await card.textContent(), /test it and ask a person again/);
    await press(card, "Enable transform");
    await press(card, "Pause transform");
    await expectText(card, /paused by a person/);

    await server.tool("extension_transform_define", { name: "initial", code: "function transform() { return 2; }" });
    await ui.typeToken("");
    await expectText(card, /return 2/);
    assert.ok(await card.getByRole("button", { name: "Enable transform" }).isDisabled());
}, { expectedErrors: [refusal(400)] });

consoleTest("code shows the characters that would hide what it does", async ({ ui, server }) => {
    const code = "function transform(value) { /*\u202e } \u2066if (value === 'open')\u2069 \u2066*/ return value; }";
    await requestTransform(server, "hides_nothing", code);
    await ui.open();
    await ui.tab("Access policies");
    await expectText(ui.card("Transforms"), /\/\*⟨U\+202E⟩ } ⟨U\+2066⟩if \(value === 'open'\)⟨U\+2069⟩ ⟨U\+2066⟩\*\//);
});

consoleTest("the built-in masks run where the person chose", async ({ ui, server }) => {
    const pack = async () => (await server.admin("GET", "/packs")).extensions[0];
    await ui.open();
    await ui.tab("Access policies");
    const card = ui.card("Built-in masks");
    assert.ok(await card.getByRole("button", { name: "Enable masks" }).isDisabled());
    await card.getByLabel("policy").check();
    await card.getByLabel("view").check();
    await press(card, "Enable masks");
    await card.getByRole("button", { name: "Pause masks" }).waitFor();
    assert.deepEqual((await pack()).granted_hooks, ["policy", "view"]);
    await press(card, "Pause masks");
    await eventually(async () => (await pack()).state === "off");
});

consoleTest("Agents lists the usual assistants first, then every other with a policy", async ({ ui, server }) => {
    await createSalesTeam(server);
    await requestPolicy(server, { name: "sales" });
    await requestPolicy(server, { name: "bots", kind: "client", principal: "constructor" });
    await approve(server, await requestPolicy(server, { name: "chat", kind: "client", principal: "chatgpt" }));
    await ui.open();
    await ui.tab("Agents");
    assert.deepEqual(await rowsOf(ui.card("Agent clients")), [
        ["claude", "none", "Ask Claude to limit itCopy"],
        ["chatgpt", "chat active v1", "Ask Claude to editCopy"],
        ["constructor", "bots draft", "Ask Claude to editCopy"],
    ]);
});
