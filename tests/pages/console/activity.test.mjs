import assert from "node:assert/strict";

import { eventuallyPasses } from "../../support/js/eventually.mjs";
import { consoleTest, expectText, requestIn, rowsOf } from "./driver.mjs";
import { createCustomers } from "./workspace.mjs";

consoleTest("an entry leads to the rows that it changed, with their old values", async ({ ui, server }) => {
    await createCustomers(server);
    await server.tool("sql_execute", { sql: "UPDATE customers SET region='west' WHERE id=1" });
    await ui.open();
    const card = (await ui.tab("Activity")).getByRole("row");
    const requestOf = (tool) => requestIn(card.filter({ hasText: tool }), "What changed?");
    assert.match(await requestOf("table_upsert"), /rows owner@example\.com changed with table_upsert.* says of it: .*customers$/);
    // An agent finds the rows by what the sentence says.
    const request = await requestOf("sql_execute");
    assert.match(request, / says of it: UPDATE customers SET region/);
    const [, actor, time] = /rows (\S+) changed with sql_execute, which ended at (.{19}) UTC/.exec(request);
    const sql = "SELECT table_name, row_key, old, new FROM _tavro_history WHERE actor=? AND at<=? " +
        "ORDER BY id DESC LIMIT 1";
    const { rows } = await server.tool("sql_query", { sql, params: [actor, time] });
    assert.deepEqual(rows, [["customers", "[1]", "north", "west"]]);
    assert.equal(await card.filter({ hasText: "table_define" }).getByRole("link").count(), 0);
});

consoleTest("a figure's name leads to why it has changed", async ({ ui, server }) => {
    await createCustomers(server);
    const question = { name: "reach", base: "SELECT id FROM customers", measures: { all: "count(*)" } };
    await server.tool("question_define", question);
    const { file } = await server.tool("file_put", { name: "new.csv", text: "id,name\n3,Cy\n" });
    const load = { file, table: "customers", key_columns: ["id"] };
    for (const dry_run of [true, false]) await server.tool("import_run", { ...load, dry_run });
    await ui.open();
    const tab = await ui.tab("Activity");
    await expectText(tab, /new\.csv → customersWhat changed\?.*new\.csv → customers \(dry run: nothing written\)/);

    await tab.getByRole("searchbox").fill("reach");
    await eventuallyPasses(async () => assert.equal((await rowsOf(tab)).length, 1));
    const request = await requestIn(tab, "Why did it change?");
    assert.match(request, /the question "reach" .*\(question_history\).*\(table_history\)/);
});

consoleTest("a day finds what was done on it, by the person's own clock", async ({ ui, page, server }) => {
    await createCustomers(server);
    // In New York it is still the day before.
    await page.clock.setFixedTime("2026-03-04T04:59:00Z");
    await ui.open();
    const tab = await ui.tab("Activity");
    const [[when]] = await rowsOf(tab);
    const search = tab.getByRole("searchbox");
    await search.fill("Friday");
    await expectText(tab, /Nothing found\. A day is written like 2026-03-03\./);
    await search.fill(when.slice(0, 10));
    await expectText(tab, /table_upsert/);
    await search.fill("2020-12-25");
    await expectText(tab, /Nothing found\./);
    const [request] = ui.sent(/from=2020/);
    const asked = new URL(request.url()).searchParams;
    assert.deepEqual([asked.get("from"), asked.get("until")], ["2020-12-25 05:00:00", "2020-12-26 05:00:00"]);
}, { timezoneId: "America/New_York" });
