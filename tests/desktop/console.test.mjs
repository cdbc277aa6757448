// From an agent's request on the desktop to a person's decision in the console, with nothing set up by hand.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { withPage } from "../support/js/browser.mjs";
import { Driver, startDesktop } from "../support/js/desktop.mjs";
import { browser, Console, expectText, press } from "../pages/console/driver.mjs";
import { createCustomers, requestPolicy } from "../pages/console/workspace.mjs";
import { agentIn, settleIn } from "../window/support/real-desktop.mjs";

test("an agent's approval link opens a console that the person gets into", async (t) => {
    const desktop = await startDesktop();
    t.after(() => desktop.stop());
    const agent = { tool: agentIn(desktop, await settleIn(desktop)) };
    await createCustomers(agent);
    const link = await requestPolicy(agent, { name: "chat", kind: "client", principal: "chatgpt" });
    const token = fs.readFileSync(path.join(desktop.session.appFolder, "admin.token"), "utf8");
    // A person may follow the link, and have noted the token, on another day.
    await desktop.driver.stop();
    desktop.driver = await Driver.start(desktop.env);
    await desktop.driver.waitForState((state) => state.engine.running);

    await withPage(browser, {}, async (page) => {
        const ui = new Console(page);
        await page.goto(link);
        await ui.typeToken(token);
        await press(page.locator("#review"), "Approve");
        await expectText(ui.card("Policies"), /active v1/);

        // The command works in a terminal of the person's own, which knows nothing of the application.
        const command = await (await ui.tab("Move a space")).locator("pre").innerText();
        assert.match(execFileSync("bash", ["-c", command], { env: desktop.session.env, encoding: "utf8" }), /^exported/);
    });
    const { policies } = await agent.tool("policy_list");
    assert.equal(policies[0].active_version, 1);
});
