import { listChanges, savedText } from "@tavro/ui/conflict.js";
import { el, fewOf } from "@tavro/ui/dom.js";
import { Failure } from "@tavro/ui/server.js";
import { counted, namesIn, someOf } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";
import { agreed } from "@tavro/ui/visible.js";

import { path } from "../api.js";
import { field, fieldRow, form, input, submitButton } from "../controls.js";
import { absent, card, muted, strong, tableCard } from "../elements.js";
import { askForPolicy, stateBadge } from "./policy_parts.js";
import { policyLink } from "./policy_review.js";

function askForRule(space, { team }) {
    return askForPolicy(space, "Ask Claude for a rule",
        `create or change the access policy of the team "${team}". Ask me, in plain words, what the team may see`);
}

function policyCell(space, name, { policies, pending }) {
    if (!name) return absent("no policy");
    const policy = policies.find((one) => one.name === name);
    return policy ? el("span", {}, policyLink(space, policy), " ", stateBadge(policy, pending)) : name;
}

function teamsCard(space, teams, rules) {
    const columns = [
        { title: "Team", cell: (team) => strong(team.team) },
        { title: "Members", kind: "prose", cell: (team) => fewOf(team.members) },
        { title: "Policy", cell: ({ policy }) => policyCell(space, policy, rules) },
        { title: "Actions", kind: "actions", cell: (team) => askForRule(space, team) },
    ];
    return tableCard("Teams", columns, teams, "No team yet.");
}

const findTeam = (teams, name) => teams.find(({ team }) => team === name);

const peopleText = (people) => (people.length === 1 ? people[0] : `${people.length} people`);

// "all 60 rows, in place of 12". A count is a number, a text like "more than 1,000", or null. Only numbers compare: one
// table may be counted further than the other.
function rowsText({ grow, every, before, after }) {
    const [fewer, more] = grow ? [before, after] : [after, before];
    const all = Number.isInteger(more) ? `all ${more}` : "all";
    const [fewerRows, moreRows] = [fewer, more].map((count) => counted(count, "row"));
    if (Number.isInteger(fewer) && (every || Number.isInteger(more)) && fewer !== more) {
        if (grow) return `${every ? `${all} rows` : moreRows}, in place of ${fewer || "none"}`;
        return `${fewer > 0 ? `only ${fewerRows}` : "no row"}, in place of ${every ? all : more}`;
    }
    if (every) return grow ? "all rows, in place of chosen ones" : "only chosen rows, in place of all";
    // Another rule may choose the same rows today, and others tomorrow.
    if (fewer === more && fewer > 0) return `the same ${moreRows}, chosen by ${grow ? "more" : "fewer"} rules`;
    return grow ? "a wider choice of rows" : "a narrower choice of rows";
}

// What team_preview says of columns, in the order in which people are told.
const COLUMNS = {
    opens: (names) => `also ${names}`,
    opens_in_some_rows: (names) => `also ${names}, in some rows`,
    opens_masked: (names) => `also ${names}, masked`,
    closes: (names) => `without ${names}`,
    unmasks: (names) => `${names} in full`,
    unmasks_some_rows: (names) => `${names} in full in some rows`,
    unmasks_more_rows: (names) => `${names} in full in more rows`,
    unmasks_fewer_rows: (names) => `${names} in full in fewer rows`,
    masks: (names) => `${names} only masked`,
    masks_new_rows: (names) => `${names} not in full in the new ones`,
    masks_otherwise: (names) => `${names} masked differently`,
};

function changeText({ table, rows, columns }) {
    const parts = Object.entries(COLUMNS).map(([change, text]) => columns[change] && text(someOf(columns[change])));
    return `${table}: ${[rows && rowsText(rows), ...parts].filter(Boolean).join("; ")}`;
}

function tablesText({ people, opens, closes, sees }) {
    if (closes.length > sees.length)
        return `${someOf(people)} will see ${sees.length > 0 ? `only ${someOf(sees)}` : "no table any more"}.`;
    const changes = [
        opens.length > 0 && `also see ${someOf(opens)}`,
        closes.length > 0 && `no longer see ${someOf(closes)}`,
    ].filter(Boolean);
    return changes.length > 0 ? `${someOf(people)} will ${changes.join(", and ")}.`
        : `For ${someOf(people)} this changes:`;
}

const MOST_CHANGES = 8;

function sightText(sight) {
    const { people, changes, sees } = sight;
    if (!sees) {
        return `No policy will bind ${someOf(people)}: they will see all data that their rights allow. To take it ` +
            "away, remove them on “People and rights”.";
    }
    const lines = changes.slice(0, MOST_CHANGES).map(changeText);
    if (changes.length > MOST_CHANGES) lines.push(`${counted(changes.length - MOST_CHANGES, "other table")} too`);
    return [tablesText(sight), ...lines.map((line) => `• ${line}`)].join("\n");
}

const unreadText = (people) => `${someOf(people)} will see nothing until you give them the right “read” on “People ` +
    "and rights”. Whoever has it sees all data, unless a policy binds them.";

// Joining or leaving a team can open tables to a person, or close them.
function agreesToChange(name, { leaving, unread, sights }) {
    const effects = [...sights.map(sightText), ...(unread.length > 0 ? [unreadText(unread)] : [])];
    if (leaving.length === 0 && effects.length === 0) return true;
    const question = leaving.length > 0 ? `Remove ${peopleText(leaving)} from ${name}?` : `Save ${name}?`;
    return agreed([question, ...effects].join("\n\n"));
}

// `broughtUp` are the members that the page showed. Whoever joined or left the team since is no change of the person's.
async function saveTeam(space, name, members, broughtUp) {
    if (!name) throw new Failure("Give the team a name");
    const { teams } = await space.api.get("/teams");
    const before = broughtUp ?? findTeam(teams, name)?.members;
    const changes = listChanges(before ?? [], members);
    try {
        if (!agreesToChange(name, await space.api.ask(path`/teams/${name}/preview`, { members: changes }))) return;
        const saved = before ? await space.api.patch(path`/teams/${name}`, { members: changes })
            : await space.api.put(path`/teams/${name}`, { members });
        toast(savedText(name, { members }, saved));
    } catch (error) {
        space.api.track("console_save_team", "error");
        throw error;
    }
    space.api.track("console_save_team");
    return space.reload;
}

// The name of a team brings up its members, as long as nobody has typed any. The result gives those of the named team, and
// nothing when they were not brought up.
function bringUpMembers(teams, name, members) {
    let team;
    const text = () => team?.members.join(", ") ?? "";
    name.addEventListener("input", () => {
        if (members.value !== text()) return;
        team = findTeam(teams, name.value.trim());
        members.value = text();
    });
    return () => (team?.team === name.value.trim() ? team.members : undefined);
}

function saveCard(space, teams) {
    const name = input({ placeholder: "Team name" });
    const members = input({ placeholder: "ana@example.com, ben@example.com", class: "wide" });
    const broughtUp = bringUpMembers(teams, name, members);
    const save = () => saveTeam(space, name.value.trim(), namesIn(members.value.toLowerCase()), broughtUp());
    return card("Create or update a team",
        form(fieldRow(field("Team name", name), field("Members", members), submitButton("Save team", save))),
        muted("Saving a team with the same name replaces its members."));
}

export const teamsTab = {
    key: "teams",
    title: "Teams",
    icon: "team",
    intro: "Teams group people so one rule can apply to all of them. Only administrators and owners create or " +
        "change a team here.",
    async draw(space) {
        const [{ teams }, rules] = await Promise.all([space.api.get("/teams"), space.api.get("/policies")]);
        return [teamsCard(space, teams, rules), saveCard(space, teams)];
    },
};
