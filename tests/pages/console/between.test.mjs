// What stands between the page and the server: a proxy that answers in its place, a connection that loses answers or
// delays them, and another tab.

import assert from "node:assert/strict";
import { setTimeout as sleep } from "node:timers/promises";

import { eventually } from "../../support/js/eventually.mjs";
import { gate } from "../../support/js/peer.mjs";
import { consoleTest, expectText, press, refusal } from "./driver.mjs";
import { createSalesTeam, createTables, defineBooks, defineCrm, requestPolicy, requestTransform } from "./workspace.mjs";

const FOREIGN = /^Something between this page and Tavro answered in its place.*Nothing is known to have changed\./;

consoleTest("an approval counts only when Tavro answers, and a lost answer shows the true state", async (setting) => {
    const { ui, page, server } = setting;
    await createSalesTeam(server);
    await ui.open(await requestPolicy(server, { name: "sales" }));
    const review = page.locator("#review");
    const isActive = async () => (await server.admin("GET", "/policies")).policies[0].active_version === 1;

    const signIn = { contentType: "text/html", body: "<title>Sign in to the proxy</title>" };
    for (const answer of [signIn, { json: { login: "required" } }, { json: { error: "session expired" } }]) {
        await page.route("**/approve", (call) => call.fulfill(answer), { times: 1 });
        await press(review, "Approve");
        await ui.toast(FOREIGN, { bad: true });
        await expectText(review, /Request: activate/);
        await page.locator("#toast").evaluate((toast) => toast.replaceChildren());
    }
    assert.equal(await isActive(), false);

    let isRejectable = true;
    await page.route("**/approve", async (call) => {
        isRejectable = await review.getByRole("button", { name: "Reject" }).isEnabled();
        await call.fetch();
        await call.abort();
    }, { times: 1 });
    await press(review, "Approve");
    await expectText(review, /sales · version 1 .* active.*This link was used already, and nothing is waiting/s);
    await ui.toast(/^The server does not answer\. Make sure that Tavro is running/, { bad: true });
    assert.deepEqual([await isActive(), isRejectable], [true, false]);
}, { expectedErrors: [/ERR_FAILED/] });

// Keeps the page from being drawn anew. Gives the function that ends this.
async function holdOverview(page) {
    const held = gate();
    await page.route("**/admin/overview", async (call) => {
        await held.released;
        await call.continue();
    });
    return async () => {
        held.release();
        await page.unrouteAll({ behavior: "wait" });
    };
}

// Every answer of the server comes so much later. Gives the function that ends this, once no answer is under way:
// Playwright would let those requests through by itself, and their handlers would then fail.
async function slowDown(page, milliseconds = 500) {
    let underWay = 0;
    await page.route("**/admin/**", async (call) => {
        ++underWay;
        const answer = await call.fetch();
        await sleep(milliseconds);
        await call.fulfill({ response: answer });
        --underWay;
    });
    return async () => {
        await eventually(() => underWay === 0);
        await page.unrouteAll({ behavior: "wait" });
    };
}

consoleTest("what is typed while another card is saved stays, with the focus", async ({ ui, page, server, provider }) => {
    await defineCrm(server, provider);
    await defineBooks(server, provider);
    await ui.open();
    await ui.tab("Connectors");
    const speedUp = await slowDown(page);
    const [crm, books] = [ui.card("crm"), ui.card("books")];
    await crm.getByLabel("API token").fill("the-token");
    await press(crm, "Save secrets");
    const field = books.getByLabel("Client secret");
    const element = await field.elementHandle();
    const secret = "0123456789".repeat(4);
    await field.pressSequentially(secret, { delay: 60 });
    await expectText(crm, /API token set/);
    assert.ok(await element.evaluate((input) => input === document.activeElement), "the field itself was touched");
    assert.equal(await field.inputValue(), secret);
    assert.match(await books.textContent(), /^books Not saved yet/);

    await books.getByLabel("Client id").fill("the-id");
    await press(books, "Save secrets");
    await expectText(books, /Client id set.*Client secret set/);
    assert.deepEqual(ui.sent(/books\/secrets/)[0].postDataJSON().values, { client_id: "the-id", client_secret: secret });
    await speedUp();
});

consoleTest("a secret typed while the same card is saved is the next draft", async ({ ui, page, server, provider }) => {
    await defineBooks(server, provider);
    await ui.open();
    await ui.tab("Connectors");
    const speedUp = await slowDown(page);
    const card = ui.card("books");
    await card.getByRole("combobox").selectOption("Another account…");
    await card.getByLabel("Its code, which agents read").fill("sales_eu");
    await card.getByLabel("Client id").fill("the-id");
    await card.getByLabel("Client id").press("Enter");
    await card.getByLabel("Client secret").pressSequentially("typed while it is saved", { delay: 80 });
    await expectText(card, /^books Not saved yet.*Client id set.*Client secret optional/);
    assert.equal(await card.getByLabel("Client id").inputValue(), "");
    await press(card, "Save secrets");
    await expectText(card, /Client secret set/);
    assert.deepEqual(ui.sent(/secrets/).map((request) => request.postDataJSON()), [
        { values: { client_id: "the-id" }, connection: "sales_eu" },
        { values: { client_secret: "typed while it is saved" }, connection: "sales_eu" },
    ]);
    await speedUp();
});

consoleTest("a click counts although the page is drawn anew while it is made", async (setting) => {
    const { ui, page, server, provider } = setting;
    await defineCrm(server, provider);
    await page.clock.install();
    await ui.open();
    await ui.tab("Connectors");
    const button = ui.card("crm").getByRole("button", { name: "Enable schedule" });
    const aim = () => button.hover(), { mouse } = page;
    for (const [before, after] of [[[aim], [() => mouse.down()]], [[aim, () => mouse.down()], []]]) {
        const release = await holdOverview(page);
        await ui.typeToken("");
        await mouse.move(0, 0);
        await page.clock.pauseAt(await page.evaluate(() => Date.now() + 60_000));
        for (const step of before) await step();
        const answer = page.waitForResponse(/ui\/connectors/);
        await release();
        await (await answer).finished();
        // The page has dealt with it once a later answer has come.
        await page.evaluate(async () => (await fetch("/health")).text());
        for (const step of after) await step();
        await mouse.up();
        await page.clock.resume();
        await ui.toast(/^This stream must be tried before its schedule starts\./, { bad: true });
        await page.locator("#toast").evaluate((toast) => toast.replaceChildren());
    }
}, { expectedErrors: [refusal(400)] });

consoleTest("an old tab gives back nothing that another one has taken away", async ({ ui, page, server }) => {
    const people = async () => {
        const { people } = await server.admin("GET", "/people");
        return Object.fromEntries(people.map(({ email, rights, hidden }) => [email, [...rights, ...hidden].join(" ")]));
    };
    const [ana, ben] = ["ana@example.com", "ben@example.com"];
    await createTables(server, "fees", "salaries");
    await server.admin("DELETE", "/people/owner@example.com");
    for (const email of [ana, ben]) await server.admin("PUT", `/people/${email}`, { rights: ["read", "govern"] });
    await server.admin("PUT", "/teams/Legal", { members: [ana, ben] });
    await ui.open();
    const teams = await ui.tab("Teams");
    await server.admin("PUT", `/people/${ana}`, { rights: ["read"], hidden: ["fees"] });
    await server.admin("DELETE", `/people/${ben}`);
    await server.admin("PUT", "/teams/Legal", { members: [ana, "cy@example.com"] });

    await teams.getByLabel("Team name").fill("Legal");
    await teams.getByLabel("Members").press("End");
    await teams.getByLabel("Members").pressSequentially(", di@example.com");
    // Only this request is answered, so that the other tabs stay old.
    const release = await holdOverview(page);
    await press(teams, "Save team");
    await ui.toast(`Saved Legal. Somebody else had changed them too. Now: members ${ana}, cy@example.com, di@example.com.`);
    assert.deepEqual((await server.admin("GET", "/teams")).teams[0].members, [ana, "cy@example.com", "di@example.com"]);

    await ui.tab("People and rights");
    for (const email of [ana, ben]) {
        await ui.card(email).getByLabel("Hidden:").fill("salaries");
        await press(ui.card(email), "Save");
        if (email === ben) await release();
        if (email === ana) await ui.toast(`Saved ${ana}. Somebody else had changed them too. Now: rights read; ` +
            "hidden fees, salaries.");
    }
    await ui.toast(`${ben} was removed from this workspace meanwhile: nothing was saved`, { bad: true });
    assert.deepEqual(await people(), { [ana]: "read fees salaries" });
    assert.equal(await ui.card(ben).count(), 0, "a refusal shows the true state");
}, { expectedErrors: [refusal(400)] });

consoleTest("a refused change shows what there is now, and what was typed stays", async ({ ui, page, server }) => {
    await requestTransform(server, "initials");
    await ui.open();
    const tab = await ui.tab("Access policies");
    await expectText(tab, /value\[0\]/);
    await page.getByLabel("E-mail").evaluate((field) => { field.value = "typed@example.com"; });
    const code = "function transform(value) { return value.slice(1); }";
    await server.tool("extension_transform_define", { name: "initials", title: "x", purpose: "y", code });
    await server.tool("extension_transform_request_enable", { name: "initials", samples: ["Byron"] });
    await press(tab, "Enable transform");
    await expectText(tab, /value\.slice\(1\)/);
    assert.doesNotMatch(await tab.textContent(), /value\[0\]/);
    assert.equal(await page.getByLabel("E-mail").inputValue(), "typed@example.com");
}, { expectedErrors: [refusal(400)] });

consoleTest("a tick that is undone while it is saved shows as not saved yet", async ({ ui, page, server }) => {
    const ana = "ana@example.com";
    const rights = async () => (await server.admin("GET", "/people")).people.find(({ email }) => email === ana).rights;
    await createTables(server, "salaries");
    await server.admin("PUT", `/people/${ana}`, { rights: ["read"] });
    await ui.open();
    await ui.tab("People and rights");
    const speedUp = await slowDown(page);
    const card = ui.card(ana);
    await card.getByLabel("govern").check();
    await card.getByLabel("Hidden:").fill("salaries");
    await press(card, "Save");
    await card.getByLabel("govern").uncheck();
    await card.getByLabel("Hidden:").fill("");
    await ui.toast(`Saved ${ana}`);
    await expectText(card, /read, govern.*1 hidden/);
    await expectText(card, /Not saved yet/);
    assert.deepEqual(await rights(), ["read", "govern"]);
    assert.equal(await card.getByLabel("govern").isChecked(), false);
    await press(card, "Save");
    await eventually(async () => (await rights()).length === 1);
    await expectText(card, /^(?!.*(Not saved yet|hidden)).*read/);
    await speedUp();
});
