// Move a space.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";

import { screenshot } from "../../support/js/browser.mjs";
import { eventually } from "../../support/js/eventually.mjs";
import { copyProgram } from "../../support/js/installation.mjs";
import { tempFolder } from "../../support/js/paths.mjs";
import { startServer } from "../../support/js/server.mjs";
import { consoleTest, expectText, press, refusal, rowsOf } from "./driver.mjs";
import { createBranch, createCustomers } from "./workspace.mjs";

test("after an update the command for the export still names the program", async (t) => {
    const file = copyProgram("tavro-core", join(tempFolder(), "tavro-core"));
    const server = await startServer({}, [file]);
    t.after(() => server.stop());
    rmSync(file);
    copyProgram("tavro-core", file);
    const { export_command: command } = await server.admin("GET", "/overview");
    assert.ok(command.includes(` '${file}' export-space `), command);
});

consoleTest("an export arrives in the workspace that is shown", async ({ ui, page, server }) => {
    await createCustomers(server);
    await server.admin("PUT", "/people/ana@example.com", { rights: ["read"], hidden: ["customers.email"] });
    await ui.open();
    await (await ui.tab("Move a space")).getByTitle("Copy the command").click();
    const command = await page.evaluate(() => navigator.clipboard.readText());
    const home = tempFolder();
    const told = execFileSync("bash", ["-c", command], { env: { ...process.env, ...server.env, HOME: home }, encoding: "utf8" });
    const [file, key] = [join(home, "tavro-space.export"), told.match(/[0-9a-f]{64}/)[0]];
    await server.tool("sql_execute", { sql: "UPDATE customers SET name='Since the export' WHERE id=1" });
    const branch = await createBranch(server);
    await createCustomers(server, branch);
    await server.tool("sql_execute", { sql: "UPDATE customers SET name='Before the import' WHERE id=1" }, branch);

    await ui.open();
    await ui.switcher.selectOption("branch");
    await expectText(await ui.tab("Overview"), /Space branch/);
    await server.admin("PUT", "/people/ana@example.com", { rights: ["read"], hidden: [] }, branch);
    const section = await ui.tab("Move a space");
    await expectText(section, /Access policies, teams and people’s hidden entries do not travel\./);
    await press(section, "Import");
    await ui.toast("Choose the export file", { bad: true });

    await section.getByLabel("Export file").setInputFiles(file);
    await section.getByLabel("Transfer key").fill(key.slice(1));
    await press(section, "Import");
    await ui.toast(/^This is no whole transfer key\./, { bad: true });
    await section.getByLabel("Transfer key").fill(` ${key} `);
    await press(section, "Import");
    await ui.toast(/^these tables already exist in the target space: customers/, { bad: true });
    await section.getByLabel("overwrite tables that already exist").check();
    await press(section, "Import");
    await ui.toast(/^Imported: 1 table, 2 rows, \d views\. connector secrets are not transferred/);
    const opened = ui.card("What the import opened");
    assert.deepEqual(await rowsOf(opened), [["customers", "ana@example.com, owner@example.com", "nobody"]]);
    await eventually(() => opened.evaluate((card) => card === document.activeElement));
    await screenshot(page, "console/move-opened", { fullPage: false });
    await expectText(await ui.tab("Overview"), /last backup: \d/);

    const firstName = async (options) =>
        (await server.tool("sql_query", { sql: "SELECT name FROM customers WHERE id=1" }, options)).rows[0][0];
    assert.deepEqual([await firstName(branch), await firstName()], ["Ada Byron", "Since the export"]);
}, { expectedErrors: [refusal(400)], permissions: ["clipboard-read", "clipboard-write"] });
