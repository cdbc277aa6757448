// What stands between the page and the server: a proxy that answers in its place, a connection that loses answers or
// delays them, and another tab.

import assert from "node:assert/strict";

import { consoleTest, expectText, press } from "./driver.mjs";
import { createSalesTeam, requestPolicy } from "./workspace.mjs";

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
