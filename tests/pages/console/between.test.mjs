// What stands between the page and the server: a proxy that answers in its place, a connection that loses answers or
// delays them, and another tab.

import assert from "node:assert/strict";
import { setTimeout as sleep } from "node:timers/promises";

import { consoleTest, expectText, press } from "./driver.mjs";
import { createSalesTeam, defineBooks, defineCrm, requestPolicy } from "./workspace.mjs";

const FOREIGN = /^Something between this page and Tavro answered in its place.*Nothing is known to have changed\./;

consoleTest("an approval counts only when Tavro answers, and a lost answer shows the true state", async (setting) => {
    const { ui, page, server } = setting;
    await createSalesTeam(server);
    await ui.open(await requestPolicy(server, { name: "sales" }));
    const review = page.locator("#review");
    const isActive = async () => (await server.admin("GET", "/policies")).policies[0].active_version === 1;

    const signIn = { contentType: "text/html", body: "<title>Sign in to the proxy</title>" };
    await page.route("**/approve", (call) => call.fulfill(signIn), { times: 1 });
    await press(review, "Approve");
    await ui.toast(FOREIGN, { bad: true });
    assert.equal(await isActive(), false);

    await page.route("**/approve", async (call) => {
        await call.fetch();
        await call.abort();
    }, { times: 1 });
    await press(review, "Approve");
    await expectText(review, /sales · version 1 .* active.*This link was used already, and nothing is waiting/s);
    await ui.toast(/^The server does not answer: /, { bad: true });
    assert.equal(await isActive(), true);
}, { expectedErrors: [/ERR_FAILED/] });

// Every answer of the server comes so much later.
async function slowDown(page, milliseconds = 500) {
    await page.route("**/admin/**", async (call) => {
        const answer = await call.fetch();
        await sleep(milliseconds);
        await call.fulfill({ response: answer });
    });
}

consoleTest("what is typed while another card is saved stays, with the focus", async ({ ui, page, server, provider }) => {
    await defineCrm(server, provider);
    await defineBooks(server, provider);
    await ui.open();
    await ui.tab("Connectors");
    await slowDown(page);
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
    await page.unrouteAll({ behavior: "wait" });
});

consoleTest("a secret typed while the same card is saved is the next draft", async ({ ui, page, server, provider }) => {
    await defineBooks(server, provider);
    await ui.open();
    await ui.tab("Connectors");
    await slowDown(page);
    const card = ui.card("books");
    await card.getByLabel("Or a new connection code").fill("sales_eu");
    await card.getByLabel("Client id").fill("the-id");
    await card.getByLabel("Client id").press("Enter");
    await card.getByLabel("Client secret").pressSequentially("typed while it is saved", { delay: 80 });
    await expectText(card, /^books Not saved yet.*Client id set.*Client secret missing/);
    assert.equal(await card.getByLabel("Client id").inputValue(), "");
    await press(card, "Save secrets");
    await expectText(card, /Client secret set/);
    assert.deepEqual(ui.sent(/secrets/).map((request) => request.postDataJSON()), [
        { values: { client_id: "the-id" }, connection: "sales_eu" },
        { values: { client_secret: "typed while it is saved" }, connection: "sales_eu" },
    ]);
    await page.unrouteAll({ behavior: "wait" });
});
