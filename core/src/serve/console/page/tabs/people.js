import { listChanges, savedText } from "@tavro/ui/conflict.js";
import { Failure } from "@tavro/ui/server.js";
import { namesIn, someOf } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";
import { agreed } from "@tavro/ui/visible.js";

import { path } from "../api.js";
import { ask, button, checkboxes, field, fieldRow, form, input, storedForm, submitButton } from "../controls.js";
import { absent, badge, card, foldedCard, inline, muted, strong } from "../elements.js";
import { toastFailure } from "../failure.js";
import { policyLink } from "./policy_review.js";

const RIGHTS = {
    read: "query the data",
    write: "change rows",
    schema: "define tables, views and connectors",
    destructive: "delete and drop",
    govern: "propose access policies",
    push: "send changes back to the tools",
};

const MOST_OPEN = 3;

// What the server calls whoever works at its own machine without an account.
const LOCAL_OWNER = "owner@local.tavro";

// What names no table or column hides nothing. Gives the entry as the person wants it saved, or null for none of it.
function askWhatIsMeant(entry, meant) {
    const problem = `Nothing in this workspace is called "${entry}".`;
    if (meant && agreed(`${problem} Hide "${meant}" instead?`)) return meant;
    return agreed(`${problem} Save it all the same? It hides nothing until there is something of that name.`)
        ? entry : null;
}

async function hiddenAsMeant(space, before, chosen) {
    const added = chosen.filter((entry) => !before.includes(entry));
    const { unknown } = added.length > 0 ? await space.api.ask("/people/hidden", { hidden: added }) : { unknown: {} };
    const entries = [];
    for (const entry of chosen) {
        const meant = Object.hasOwn(unknown, entry) ? askWhatIsMeant(entry, unknown[entry]) : entry;
        if (!meant) return null;
        entries.push(meant);
    }
    return entries;
}

// `before` and `typed` are { rights, hidden }.
async function savePerson(space, email, before, typed) {
    const hidden = await hiddenAsMeant(space, before.hidden, typed.hidden);
    if (!hidden) return;
    const chosen = { ...typed, hidden };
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

// Whoever was named in the form last stands first in the list, where their rights can be set at once.
const namedLast = (space) => space.memory.get("people") ?? [];

// Takes from `emails` who is done. Saving replaces a person's rights, so whoever is there already is left alone.
async function addPeople(space, emails) {
    const { people } = await space.api.get("/people");
    const [added, known] = [[], []];
    while (emails.length > 0) {
        const [email] = emails;
        const isKnown = people.some((person) => person.email === email);
        if (!isKnown) await space.api.put(path`/people/${email}`, { rights: ["read"], hidden: [] });
        (isKnown ? known : added).push(email);
        space.memory.set("people", [email, ...namedLast(space).filter((other) => other !== email)]);
        emails.shift();
    }
    await space.reload();
    if (known.length > 0) throw new Failure(`${known.join(", ")} ${known.length > 1 ? "are" : "is"} already there`);
    toast(`Added ${added.join(", ")}`);
}

// The policies in force for the teams that the person is in.
function policiesOf(email, teams, policies) {
    const names = teams.filter(({ members }) => members.includes(email)).map(({ policy }) => policy);
    return policies.filter(({ name, active_version: active }) => active && names.includes(name));
}

function sightLine(space, { email, rights }, policies) {
    if (!rights.includes("read")) return muted("They see nothing: they lack the right “read”.");
    if (policies.length === 0) return muted("No policy binds them: only “Hidden” keeps data from them.");
    const links = policies.map((policy) => policyLink(space, policy));
    return inline(muted("They see only what these policies show:"), links,
        ask(space, "Ask Claude what they see",
            `tell me in plain words which tables, columns and rows ${email} sees (policy_explain), and how many rows ` +
            "that are in each table."));
}

function personCard(space, person, policies, open) {
    const { email, rights, hidden } = person;
    const held = checkboxes("Rights", Object.keys(RIGHTS), rights);
    const hiddenField = input({ placeholder: "table, table.column", value: hidden.join(", "), class: "wide" });
    const save = () => savePerson(space, email,
        { rights: held.stored(), hidden: namesIn(hiddenField.defaultValue) },
        { rights: held.chosen(), hidden: namesIn(hiddenField.value) });
    const subtitle = email === LOCAL_OWNER && "The person at this machine";
    const [first] = policies;
    const facts = [
        absent(rights.join(", ") || "no right"),
        hidden.length > 0 && badge(`${hidden.length} hidden`),
        policies.length > 0 && badge(policies.length === 1 ? `policy ${first.name}` : `${policies.length} policies`),
    ];
    return foldedCard({ title: email, subtitle, facts, open },
        storedForm([held.element, field("Hidden:", hiddenField)], "Save", save),
        sightLine(space, person, policies),
        inline(button("Remove", () => removePerson(space, email), { look: "small quiet danger" })));
}

// The policies of agents bind whoever uses them, beside what the people's cards say.
function agentsLine(policies) {
    const inForce = policies.filter(({ kind, active_version: active }) => kind === "client" && active);
    const agents = inForce.map(({ principal }) => principal);
    return agents.length > 0 && muted(`Whoever comes through ${someOf(agents)} may see less than their card says, ` +
        "because a policy binds that agent.");
}

// The field is free for the next person at once, and they are added one after the other.
let adding = Promise.resolve();
let underWay = 0;

const addField = () => document.querySelector("#tab-people input[name=new-person]");

async function addInTurn(space, emails) {
    try {
        await addPeople(space, emails);
    } catch (error) {
        toastFailure(error);
        // The page was drawn anew meanwhile, and somebody else may be typed there by now.
        const field = addField();
        if (field && !field.value) field.value = emails.join(", ");
    }
    --underWay;
}

function addTyped(space) {
    const field = addField();
    const emails = namesIn(field.value.toLowerCase());
    // The second click of a double click finds the field empty.
    if (emails.length === 0 && underWay > 0) return;
    if (emails.length === 0) throw new Failure("Give the person's e-mail address");
    const wrong = emails.find((email) => !email.includes("@"));
    if (wrong) throw new Failure(`"${wrong}" is no e-mail address`);
    field.value = "";
    field.focus();
    ++underWay;
    adding = adding.then(() => addInTurn(space, emails));
}

function addCard(space) {
    const email = input({ name: "new-person", placeholder: "ana@example.com", inputmode: "email" });
    return card("Add a person",
        form(fieldRow(field("E-mail", email), submitButton("Add with read right", () => addTyped(space)))),
        muted("Whoever is added reads all data until a policy binds them. A policy binds the members of its team."));
}

function listed(space) {
    const { people } = space.overview.people;
    const first = namedLast(space).map((email) => people.find((person) => person.email === email)).filter(Boolean);
    return [...first, ...people.filter((person) => !first.includes(person))];
}

export const peopleTab = {
    key: "people",
    title: "People and rights",
    icon: "person",
    intro: "Rights are granted here, by a person, never by an agent. A person seen for the first time gets the " +
        "default rights of the server. “Hidden” lists tables or table.column the person cannot read.",
    async draw(space) {
        const [{ teams }, { policies }] = await Promise.all([space.api.get("/teams"), space.api.get("/policies")]);
        return [
            muted(Object.entries(RIGHTS).map(([right, meaning]) => [strong(right), `: ${meaning}. `])),
            agentsLine(policies),
            addCard(space),
            listed(space).map((person, _, { length }) =>
                personCard(space, person, policiesOf(person.email, teams, policies),
                    length <= MOST_OPEN || namedLast(space).includes(person.email))),
        ];
    },
};
