// Teams, and People and rights.

import assert from "node:assert/strict";

import { consoleTest, expectText, press, refusal, whenAsked } from "./driver.mjs";

async function rightsByPerson(server) {
    const { people } = await server.admin("GET", "/people");
    return Object.fromEntries(people.map(({ email, rights, hidden }) => [email, [...rights, ...hidden].join(" ")]));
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
    page.once("dialog", (dialog) => (dialog.message() === "Remove ana+#1@example.com?" ? dialog.accept() : null));
    await press(card, "Remove");
    await card.waitFor({ state: "detached" });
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

consoleTest("saving one card keeps what is not saved yet in the others", async ({ ui, server }) => {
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
