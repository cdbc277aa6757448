import { listChanges, savedText } from "@tavro/ui/conflict.js";
import { fewOf } from "@tavro/ui/dom.js";
import { Failure } from "@tavro/ui/server.js";
import { toast } from "@tavro/ui/toast.js";
import { agreed } from "@tavro/ui/visible.js";

import { path } from "../api.js";
import { commaList, field, fieldRow, form, input, submitButton } from "../controls.js";
import { absent, card, muted, strong, tableCard } from "../elements.js";
import { askForPolicy } from "./policy_parts.js";

function askForRule(space, { team }) {
    return askForPolicy(space, "Ask Claude for a rule",
        `create or change the access policy of the team "${team}". Ask me, in plain words, what the team may see`);
}

function teamsCard(space, teams) {
    const columns = [
        { title: "Team", cell: (team) => strong(team.team) },
        { title: "Members", kind: "name", cell: (team) => fewOf(team.members) },
        { title: "Policy", cell: (team) => team.policy ?? absent("no policy") },
        { title: "Actions", kind: "actions", cell: (team) => askForRule(space, team) },
    ];
    return tableCard("Teams", columns, teams, "No team yet.");
}

const findTeam = (teams, name) => teams.find(({ team }) => team === name);

const peopleText = (people) => (people.length === 1 ? people[0] : `${people.length} people`);

// Whoever leaves the last team that a policy binds sees more from then on.
function confirmRemoval(teams, name, leaving) {
    const binding = teams.filter((team) => team.policy_binds);
    const isFreed = (member) => !binding.some(({ team, members }) => team !== name && members.includes(member));
    const freed = findTeam(binding, name) ? leaving.filter(isFreed) : [];
    const warning = freed.length > 0 && ` From then on no policy binds ${peopleText(freed)}, and they see all data ` +
        "that their rights allow.";
    return agreed(`Remove ${peopleText(leaving)} from ${name}?${warning || ""}`);
}

// `broughtUp` are the members that the page showed. Whoever joined or left the team since is no change of the person's.
async function saveTeam(space, name, members, broughtUp) {
    if (!name) throw new Failure("Give the team a name");
    const { teams } = await space.api.get("/teams");
    const stored = findTeam(teams, name);
    const before = broughtUp ?? stored?.members;
    const chosen = members.map((member) => member.toLowerCase());
    const changes = listChanges(before ?? [], chosen);
    const leaving = Object.keys(changes).filter((member) => !changes[member] && stored?.members.includes(member));
    if (leaving.length > 0 && !confirmRemoval(teams, name, leaving)) return;
    try {
        const saved = before ? await space.api.patch(path`/teams/${name}`, { members: changes })
            : await space.api.put(path`/teams/${name}`, { members });
        toast(savedText(name, { members: chosen }, saved));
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
    const save = () => saveTeam(space, name.value.trim(), commaList(members.value), broughtUp());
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
        const { teams } = await space.api.get("/teams");
        return [teamsCard(space, teams), saveCard(space, teams)];
    },
};
