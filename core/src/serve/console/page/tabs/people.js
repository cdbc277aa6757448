import { listChanges, savedText } from "@tavro/ui/conflict.js";
import { Failure } from "@tavro/ui/server.js";
import { toast } from "@tavro/ui/toast.js";
import { agreed } from "@tavro/ui/visible.js";

import { path } from "../api.js";
import { hasGoneOn } from "../carry_over.js";
import { button, checkboxes, commaList, field, fieldRow, form, input, storedForm, submitButton } from "../controls.js";
import { absent, badge, card, foldedCard, inline, muted, strong } from "../elements.js";

const RIGHTS = {
    read: "query the data",
    write: "change rows",
    schema: "define tables, views and connectors",
    destructive: "delete and drop",
    govern: "propose access policies",
    push: "send changes back to the tools",
};

const MOST_OPEN = 3;
const ADD_TITLE = "Add a person";

// What the server calls whoever works at its own machine without an account.
const LOCAL_OWNER = "owner@local.tavro";

// `before` and `chosen` are { rights, hidden }.
async function savePerson(space, email, before, chosen) {
    const changes = (list) => listChanges(before[list], chosen[list]);
    const saved = await space.api.patch(path`/people/${email}`, { rights: changes("rights"), hidden: changes("hidden") });
    toast(savedText(email, chosen, saved, { hidden: "nothing" }));
    return space.reload;
}

async function removePerson(space, email) {
    if (!agreed(`Remove ${email}?`)) return;
    await space.api.delete(path`/people/${email}`);
    await space.reload();
}

// Saving replaces a person's rights, and somebody may have been seen for the first time since the page was drawn.
async function isKnown(space, email) {
    const isIn = ({ people }) => people.some((person) => person.email === email);
    return isIn(space.overview.people) || isIn(await space.api.get("/people"));
}

function showPerson(email) {
    if (hasGoneOn(ADD_TITLE)) return;
    const shown = document.querySelector(`#tab-people [data-name="${CSS.escape(email)}"]`);
    // The page may not have been drawn anew, or shows another workspace by now.
    if (!shown) return;
    shown.open = true;
    shown.scrollIntoView({ block: "center" });
    shown.focus({ preventScroll: true });
}

async function addPerson(space, email) {
    if (!email) throw new Failure("Give the person's e-mail address");
    const wasKnown = await isKnown(space, email);
    if (!wasKnown) await space.api.put(path`/people/${email}`, { rights: ["read"], hidden: [] });
    return async () => {
        await space.reload();
        showPerson(email);
        if (wasKnown) throw new Failure(`${email} is already there`);
    };
}

function personCard(space, { email, rights, hidden }, open) {
    const held = checkboxes("Rights", Object.keys(RIGHTS), rights);
    const hiddenField = input({ placeholder: "table, table.column", value: hidden.join(", "), class: "wide" });
    const save = () => savePerson(space, email,
        { rights: held.stored(), hidden: commaList(hiddenField.defaultValue) },
        { rights: held.chosen(), hidden: commaList(hiddenField.value) });
    const subtitle = email === LOCAL_OWNER && "The person at this machine";
    const facts = [absent(rights.join(", ") || "no right"), hidden.length > 0 && badge(`${hidden.length} hidden`)];
    return foldedCard({ title: email, subtitle, facts, open },
        storedForm([held.element, field("Hidden:", hiddenField)], "Save", save),
        inline(button("Remove", () => removePerson(space, email), { look: "small quiet danger" })));
}

function addCard(space) {
    const email = input({ placeholder: "ana@example.com", inputmode: "email" });
    const add = () => addPerson(space, email.value.trim().toLowerCase());
    return card(ADD_TITLE, form(fieldRow(field("E-mail", email), submitButton("Add with read right", add))));
}

export const peopleTab = {
    key: "people",
    title: "People and rights",
    icon: "person",
    intro: "Rights are granted here, by a person, never by an agent. A person seen for the first time gets the " +
        "default rights of the server. “Hidden” lists tables or table.column the person cannot read.",
    draw: (space) => [
        muted(Object.entries(RIGHTS).map(([right, meaning]) => [strong(right), `: ${meaning}. `])),
        addCard(space),
        space.overview.people.people.map((person, _, { length }) => personCard(space, person, length <= MOST_OPEN)),
    ],
};
