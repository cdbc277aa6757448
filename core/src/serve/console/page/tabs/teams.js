import { path } from "../api.js";
import { commaList, field, fieldRow, form, input, submitButton } from "../controls.js";
import { absent, card, muted, strong, tableCard } from "../elements.js";
import { Failure } from "../failure.js";
import { askForPolicy } from "./policy_parts.js";

function askForRule(space, { team }) {
    return askForPolicy(space, "Ask Claude for a rule",
        `create or change the access policy of the team "${team}". Ask me, in plain words, what the team may see`);
}

function teamsCard(space, teams) {
    const columns = [
        { title: "Team", cell: (team) => strong(team.team) },
        { title: "Members", kind: "name", cell: (team) => team.members.join(", ") },
        { title: "Policy", cell: (team) => team.policy ?? absent("no policy") },
        { title: "Actions", kind: "actions", cell: (team) => askForRule(space, team) },
    ];
    return tableCard("Teams", columns, teams, "No team yet.");
}

async function saveTeam(space, teams, name, members) {
    if (!name) throw new Failure("Give the team a name");
    // The route replaces the description too, for which the form has no field.
    const description = teams.find((team) => team.team === name)?.description || undefined;
    try {
        await space.api.put(path`/teams/${name}`, { members, description });
    } catch (error) {
        space.api.track("console_save_team", "error");
        throw error;
    }
    space.api.track("console_save_team");
    await space.reload();
}

function saveCard(space, teams) {
    const name = input({ placeholder: "Team name" });
    const members = input({ placeholder: "ana@example.com, ben@example.com", class: "wide" });
    const save = () => saveTeam(space, teams, name.value.trim(), commaList(members.value));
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
