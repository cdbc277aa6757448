// Teams, and People and rights.

import assert from "node:assert/strict";

import { eventually } from "../../support/js/eventually.mjs";
import { serverAnswer } from "../../support/js/server.mjs";
import { consoleTest, expectText, press, refusal, whenAsked } from "./driver.mjs";
import { approve, createCustomers, createTables, requestPolicy } from "./workspace.mjs";

// Of all but the person of the tools.
async function rightsByPerson(server) {
    const { people } = await server.admin("GET", "/people");
    return Object.fromEntries(people.filter(({ email }) => email !== "owner@example.com")
        .map(({ email, rights, hidden }) => [email, [...rights, ...hidden].join(" ")]));
}

consoleTest("saving a team replaces its members and nothing else", async ({ ui, page, server }) => {
    await server.admin("PUT", "/teams/Sales%20EU", { members: ["old@example.com"], description: "Europe" });
    await ui.open();
    const section = await ui.tab("Teams");
    const [name, members] = [section.getByLabel("Team name"), section.getByLabel("Members")];
    await press(section, "Save team");
    await ui.toast("Give the team a name", { bad: true });

    await members.fill(" ana@example.com,, ben@example.com ");
    await name.fill("Sales/EU");
    await name.press("Enter");
    await ui.toast(/^a team name is letters/, { bad: true });
    await name.fill("Sales EU");
    await whenAsked(page, "Remove old@example.com from Sales EU?", "yes", () => name.press("Enter"));
    await expectText(ui.card("Teams"), /Sales EUana@example.com, ben@example.comno policy/);
    assert.deepEqual([await name.inputValue(), await members.inputValue()], ["", ""]);
    assert.equal((await server.admin("GET", "/teams")).teams[0].description, "Europe");
    assert.deepEqual(ui.tracked().slice(-2), ["console_save_team error", "console_save_team"]);
}, { expectedErrors: [refusal(400)] });

consoleTest("a team's name brings up its members, and nobody is removed unasked", async ({ ui, page, server }) => {
    const members = ["ana", "ben", "cy"].map((name) => `${name}@example.com`);
    await server.admin("PUT", "/teams/Legal", { members });
    await ui.open();
    const section = await ui.tab("Teams");
    const field = section.getByLabel("Members");
    await section.getByLabel("Team name").pressSequentially("Legal");
    assert.equal(await field.inputValue(), members.join(", "));
    await section.getByLabel("Team name").press("!");
    assert.equal(await field.inputValue(), "");
    await section.getByLabel("Team name").press("Backspace");
    await field.press("End");
    await field.pressSequentially(", di@example.com");
    await press(section, "Save team");
    await expectText(ui.card("Teams"), /Legalana@example.com, ben@example.com, cy@example.com, di@example.com/);

    await section.getByLabel("Team name").fill("Legal");
    await field.fill("eve@example.com");
    await whenAsked(page, "Remove 4 people from Legal?", "no", () => press(section, "Save team"));
    assert.equal((await server.admin("GET", "/teams")).teams[0].members.length, 4);
});

consoleTest("a person is added, given rights and removed", async ({ ui, page, server }) => {
    await createTables(server, "salaries", "people");
    await ui.open();
    const section = await ui.tab("People and rights");
    await section.getByLabel("E-mail").fill(" Ana+#1@Example.com ");
    await press(section, "Add with read right");
    const card = ui.card("ana+#1@example.com");
    await card.getByLabel("push").check();
    await card.getByLabel("write").check();
    await card.getByLabel("Hidden:").fill("salaries, , people.email");
    await press(card, "Save");
    await ui.toast("Saved ana+#1@example.com");
    assert.deepEqual(await rightsByPerson(server), { "ana+#1@example.com": "read write push salaries people.email" });

    page.once("dialog", (dialog) => dialog.dismiss());
    await press(card, "Remove");
    assert.deepEqual(ui.sent(/^DELETE/), []);
    await press(section, "Add with read right");
    await ui.toast("Give the person's e-mail address", { bad: true });
    page.once("dialog", (dialog) => (dialog.message() === "Remove ana+#1@example.com?" ? dialog.accept() : null));
    await press(card, "Remove");
    await card.waitFor({ state: "detached" });
    assert.ok(await page.locator("#toast").isHidden(), "an old failure stands beside the next success");
    assert.deepEqual(await rightsByPerson(server), {});
});

consoleTest("adding somebody who is there leaves their rights alone", async ({ ui, server }) => {
    const grant = { rights: ["govern"], hidden: ["salaries"] };
    await server.admin("PUT", "/people/shown@example.com", grant);
    await ui.open();
    const section = await ui.tab("People and rights");
    await server.admin("PUT", "/people/since@example.com", grant);
    for (const email of ["shown@example.com", "since@example.com"]) {
        await section.getByLabel("E-mail").fill(email.toUpperCase());
        await press(section, "Add with read right");
        await ui.toast(`${email} is already there`, { bad: true });
    }
    assert.deepEqual(ui.sent(/^PUT/), []);
});

consoleTest("what would hide nothing is asked about before it is saved", async ({ ui, page, server }) => {
    await createTables(server, "salaries", "people");
    await server.admin("PUT", "/people/ana@example.com", { rights: [], hidden: ["old_name"] });
    await ui.open();
    await ui.tab("People and rights");
    const card = ui.card("ana@example.com");
    const save = async (hidden, answers) => {
        const questions = [];
        const answer = async (dialog) => {
            questions.push(dialog.message().replace(/^Nothing in this workspace is called /, ""));
            await (answers.shift() ? dialog.accept() : dialog.dismiss());
        };
        page.on("dialog", answer);
        await card.getByLabel("Hidden:").fill(hidden);
        await press(card, "Save");
        await eventually(() => answers.length === 0);
        page.off("dialog", answer);
        return questions;
    };
    assert.deepEqual(await save("old_name, salaris, people.emial, main.people", [true, true, true]), [
        '"salaris". Hide "salaries" instead?',
        '"people.emial". Hide "people.email" instead?',
        '"main.people". Hide "people" instead?',
    ]);
    const all = "old_name salaries people.email people";
    await eventually(async () => (await rightsByPerson(server))["ana@example.com"] === all);
    await expectText(card, /^(?!.*Not saved yet).*4 hidden/);

    assert.deepEqual(await save("old_name, bonuses", [false]),
        ['"bonuses". Save it all the same? It hides nothing until there is something of that name.']);
    await expectText(card, /Not saved yet/);
    assert.equal((await rightsByPerson(server))["ana@example.com"], all);
    await save("old_name, bonuses", [true]);
    await eventually(async () => (await rightsByPerson(server))["ana@example.com"] === "old_name bonuses");
});

consoleTest("people who are typed one after the other, or in one go, are all added", async ({ ui, page, server }) => {
    await ui.open();
    const section = await ui.tab("People and rights");
    await section.getByLabel("E-mail").focus();
    for (const email of ["ana@example.com", "ben@example.com", "Cy@example.com; di@example.com"]) {
        await page.keyboard.type(email);
        await page.keyboard.press("Enter");
    }
    await ui.toast("Added cy@example.com, di@example.com");
    const names = ["ana", "ben", "cy", "di"].map((name) => `${name}@example.com`);
    assert.deepEqual(Object.keys(await rightsByPerson(server)), names);
    assert.equal(await section.getByLabel("E-mail").inputValue(), "");

    await page.keyboard.type("ed@example.com fay@exa?mple.com");
    await page.keyboard.press("Enter");
    await ui.toast("'fay@exa?mple.com' is not one person's e-mail address", { bad: true });
    assert.equal(await section.getByLabel("E-mail").inputValue(), "fay@exa?mple.com");
    await section.getByLabel("E-mail").fill("Fay Lee");
    await press(section, "Add with read right");
    await ui.toast('"fay" is no e-mail address', { bad: true });
}, { expectedErrors: [refusal(400)] });

consoleTest("a team tells before it is saved whose data it opens and closes", async ({ ui, page, server }) => {
    await createCustomers(server);
    await createTables(server, "salaries", "fees");
    await server.admin("PUT", "/teams/Vertrieb%20S%C3%BCd", { members: ["bob@example.org", "eve@example.org"] });
    await approve(server, await requestPolicy(server, { name: "vertrieb", principal: "Vertrieb Süd" }));
    await server.admin("PUT", "/teams/Sales", { members: [] });
    await server.tool("policy_propose", { name: "sales", kind: "team", principal: "Sales",
        text: "Sales sees the fees and nothing else.", spec: { tables: { fees: { columns: { id: "allow" } } } } });
    await ui.open();
    const section = await ui.tab("Teams");
    await expectText(ui.card("Teams"), /Salessales draft.*Vertrieb Süd.*vertrieb active v1/);
    await section.getByLabel("Team name").fill("Vertrieb Süd");
    await section.getByLabel("Members").fill("bob@example.org; eve@example.org; cy@example.org");
    const joins = "Save Vertrieb Süd?\n\ncy@example.org will see only customers.\n" +
        "• customers: only chosen rows (1 in place of 2); without region; email only masked";
    await whenAsked(page, joins, "yes", () => press(section, "Save team"));
    await ui.toast("Saved Vertrieb Süd");
    await eventually(async () => (await section.getByLabel("Team name").inputValue()) === "", "the empty form");

    await section.getByLabel("Team name").fill("Vertrieb Süd");
    await section.getByLabel("Members").fill("bob@example.org eve@example.org");
    const leaves = "Remove cy@example.org from Vertrieb Süd?\n\n" +
        "No policy will bind cy@example.org: they will see all data that their rights allow. " +
        "To take it away, remove them on “People and rights”.";
    await whenAsked(page, leaves, "no", () => press(section, "Save team"));
    assert.equal((await server.admin("GET", "/teams")).teams[1].members.length, 3);
});

consoleTest("who gains rows is asked about, and their card names the policies", async ({ ui, page, server }) => {
    await createCustomers(server);
    await createTables(server, "bank");
    const everything = { customers: { columns: { id: "allow", name: "allow", email: "allow" } },
        bank: { columns: { id: "allow" } } };
    await server.admin("PUT", "/people/cy@example.org", { rights: ["read"], hidden: [] });
    await server.admin("PUT", "/teams/Fjord", { members: ["cy@example.org"] });
    await server.admin("PUT", "/teams/Finance", { members: [] });
    await approve(server, await requestPolicy(server, { name: "fjord", principal: "Fjord" }));
    await approve(server, await requestPolicy(server, { name: "finance", principal: "Finance", tables: everything }));
    const again = { customers: { rows: "region='north'", columns: { id: "allow" } } };
    await server.admin("PUT", "/teams/Norden", { members: [] });
    await approve(server, await requestPolicy(server, { name: "norden", principal: "Norden", tables: again }));
    await ui.open();
    const people = await ui.tab("People and rights");
    await expectText(people, /Whoever is added reads all data until a policy binds them\./);
    await expectText(ui.card("cy@example.org"), /policy fjord.*They see only what these policies show:fjord/s);
    await expectText(ui.card("owner@example.com"), /No policy binds them/);

    const section = await ui.tab("Teams");
    await section.getByLabel("Team name").fill("Norden");
    await section.getByLabel("Members").fill("cy@example.org");
    const sameRows = "Save Norden?\n\nFor cy@example.org this changes:\n" +
        "• customers: a wider choice of rows (1 in place of 1); name in full in some rows";
    await whenAsked(page, sameRows, "no", () => press(section, "Save team"));
    await section.getByLabel("Team name").fill("Finance");
    await section.getByLabel("Members").fill("cy@example.org");
    const gains = "Save Finance?\n\ncy@example.org will also see bank.\n" +
        "• customers: all rows (2 in place of 1); email in full";
    await whenAsked(page, gains, "yes", () => press(section, "Save team"));
    await ui.tab("People and rights");
    await expectText(ui.card("cy@example.org"), /2 policies.*what these policies show:financefjord/s);
    await press(ui.card("cy@example.org"), "fjord");
    await expectText(page.locator("#review"), /^fjord · version 1 .*· active/);
});

consoleTest("whoever joins a team without the right to read is told of before it is saved", async (setting) => {
    const { ui, page, server } = setting;
    await createCustomers(server);
    await server.admin("PUT", "/people/cy@example.org", { rights: ["write"], hidden: [] });
    await server.admin("PUT", "/teams/Sales", { members: [] });
    await approve(server, await requestPolicy(server, { name: "sales" }));
    await ui.open();
    const section = await ui.tab("Teams");
    await section.getByLabel("Team name").fill("Sales");
    await section.getByLabel("Members").fill("cy@example.org");
    const question = "Save Sales?\n\ncy@example.org will see nothing until you give them the right “read” on " +
        "“People and rights”. Whoever has it sees all data, unless a policy binds them.";
    await whenAsked(page, question, "yes", () => press(section, "Save team"));
    await ui.toast("Saved Sales");
    await ui.tab("People and rights");
    await expectText(ui.card("cy@example.org"), /They see nothing: they lack the right “read”\./);
});

consoleTest("who gains the values of a column in some rows is asked about too", async ({ ui, page, server }) => {
    await createCustomers(server);
    const teams = {
        Staff: { columns: { id: "allow" } },
        North: { rows: "region='north'", columns: { id: "allow", email: "allow", name: { mask: "initial" } } },
        South: { rows: "region='south'", columns: { id: "allow", email: "allow", name: "allow" } },
    };
    for (const [principal, customers] of Object.entries(teams)) {
        await server.admin("PUT", `/teams/${principal}`, { members: principal === "South" ? [] : ["cy@example.org"] });
        await approve(server, await requestPolicy(server, { name: principal, principal, tables: { customers } }));
    }
    const ofAgent = { name: "chats", kind: "client", principal: "chat", tables: { customers: "hide" } };
    await approve(server, await requestPolicy(server, ofAgent));
    await ui.open();
    await expectText(await ui.tab("People and rights"), /Whoever comes through chat may see less than their card says/);
    const section = await ui.tab("Teams");
    await section.getByLabel("Team name").fill("South");
    await section.getByLabel("Members").fill("cy@example.org");
    const gains = "Save South?\n\nFor cy@example.org this changes:\n" +
        "• customers: name in full in some rows; email in full in some rows, by other rules";
    await whenAsked(page, gains, "no", () => press(section, "Save team"));

    // A long count ends before the last row.
    const asked = async (rows) => {
        const change = { table: "customers", rows: { every: false, ...rows }, columns: [] };
        const sight = { people: ["cy@example.org"], opens: [], closes: [], changes: [change], sees: ["customers"] };
        const preview = serverAnswer({ leaving: [], unread: [], sights: [sight] });
        await page.route("**/preview", (call) => call.fulfill(preview));
        return (text) => whenAsked(page, `Save South?\n\nFor cy@example.org this changes:\n• customers: ${text}`, "no",
            () => press(section, "Save team"));
    };
    const [some, many] = [1050000, "more than 100,000"];
    await (await asked({ grow: true, before: some, after: many }))("a wider choice of rows");
    await (await asked({ grow: true, every: true, before: some, after: many }))("all rows");
    await (await asked({ grow: false, every: true, before: many, after: 0 }))("only chosen rows");
});

consoleTest("saving one card keeps what is not saved yet in the others", async ({ ui, server }) => {
    await createTables(server, "salaries");
    for (const email of ["ana@example.com", "ben@example.com"])
        await server.admin("PUT", `/people/${email}`, { rights: ["read"], hidden: [] });
    await ui.open();
    await (await ui.tab("Teams")).getByLabel("Team name").fill("Sales");
    await ui.tab("People and rights");
    const [ana, ben] = [ui.card("ana@example.com"), ui.card("ben@example.com")];
    await ben.getByLabel("read").uncheck();
    await ben.getByLabel("Hidden:").fill("salaries");
    await server.admin("PUT", "/people/ben@example.com", { rights: ["read", "push"], hidden: [] });
    await press(ana, "Save");
    await ben.getByRole("checkbox", { name: "push", checked: true }).waitFor();
    const isEdited = async (card) => (await card.getByText("Not saved yet").count()) === 1;
    assert.deepEqual([await isEdited(ana), await isEdited(ben)], [false, true]);

    await press(ben, "Save");
    await ui.toast("Saved ben@example.com");
    assert.equal((await rightsByPerson(server))["ben@example.com"], "push salaries");
    assert.equal(await (await ui.tab("Teams")).getByLabel("Team name").inputValue(), "Sales");
});
