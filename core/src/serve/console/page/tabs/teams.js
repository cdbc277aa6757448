import { Failure } from "@tavro/ui/server.js";
import { agreed } from "@tavro/ui/visible.js";

import { path } from "../api.js";
import { commaList, field, fieldRow, form, input, submitButton } from "../controls.js";
import { absent, card, fewOf, muted, strong, tableCard } from "../elements.js";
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

function confirmRemoval(name, leaving) {
    const people = leaving.length === 1 ? leaving[0] : `${leaving.length} people`;
    return agreed(`Remove ${people} from ${name}?`);
}

async function saveTeam(space, name, members) {
    if (!name) throw new Failure("Give the team a name");
    // The team may have changed since the page was drawn, and the route replaces all of it.
    const stored = findTeam((await space.api.get("/teams")).teams, name);
    const staying = new Set(members.map((member) => member.toLowerCase()));
    const leaving = stored?.members.filter((member) => !staying.has(member)) ?? [];
    if (leaving.length > 0 && !confirmRemoval(name, leaving)) return;
    const description = stored?.description || undefined;
    try {
        await space.api.put(path`/teams/${name}`, { members, description });
    } catch (error) {
        space.api.track("console_save_team", "error");
        throw error;
    }
    space.api.track("console_save_team");
    return space.reload;
}

// The name of a team brings up its members, as long as nobody has typed any.
function bringUpMembers(teams, name, members) {
    let broughtUp = "";
    name.addEventListener("input", () => {
        if (members.value !== broughtUp) return;
        broughtUp = findTeam(teams, name.value.trim())?.members.join(", ") ?? "";
        members.value = broughtUp;
    });
}

function saveCard(space, teams) {
    const name = input({ placeholder: "Team name" });
    const members = input({ placeholder: "ana@example.com, ben@example.com", class: "wide" });
    const save = () => saveTeam(space, name.value.trim(), commaList(members.value));
    bringUpMembers(teams, name, members);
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
