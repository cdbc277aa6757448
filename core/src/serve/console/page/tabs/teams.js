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

function rowsText({ grow, every, before, after }) {
    const choice = every ? (grow ? "all rows" : "only chosen rows") : `a ${grow ? "wider" : "narrower"} choice of rows`;
    // Counts that ended before the last row do not compare: one may have come further than the other.
    return [before, after].every(Number.isInteger) ? `${choice} (${after} in place of ${before})` : choice;
}

const SHOWN = { full: "in full", some: "in full in some rows", masked: "only masked" };

function columnsText({ names, before, after }) {
    const columns = someOf(names);
    if (!after) return `without ${columns}`;
    if (!before) return `also ${columns} ${SHOWN[after]}`;
    return `${columns} ${SHOWN[after]}${before === after ? ", by other rules" : ""}`;
}

const changeText = ({ table, rows, columns }) =>
    `${table}: ${[...(rows ? [rowsText(rows)] : []), ...columns.map(columnsText)].join("; ")}`;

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
