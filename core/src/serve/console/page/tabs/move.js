import { el, fewOf } from "@tavro/ui/dom.js";
import { Failure } from "@tavro/ui/server.js";
import { counted } from "@tavro/ui/text.js";
import { lastingToast, toast } from "@tavro/ui/toast.js";

import { checkbox, copyButton, field, form, input, submitButton } from "../controls.js";
import { absent, card, codeBlock, inline, muted, note, part, table } from "../elements.js";

// The key under which a space's memory holds the answer of the last import, which names people whom it concerns.
const LAST_IMPORT = "import";

const OPENED = "What the import opened";

const TRANSFER_KEY = /^[0-9a-f]{64}$/i;

async function importSpace(space, file, key, overwrite) {
    if (!file) throw new Failure("Choose the export file");
    if (!TRANSFER_KEY.test(key))
        throw new Failure("This is no whole transfer key. Copy all 64 characters that the exporter printed.");
    lastingToast("Uploading…");
    const route = overwrite ? "/space/import?overwrite=1" : "/space/import";
    const answer = await space.api.upload(route, file, { "x-transfer-key": key });
    const { tables, rows, views } = answer;
    toast(`Imported: ${counted(tables, "table")}, ${counted(rows, "row")}, ${counted(views, "view")}. ${answer.note}`);
    space.memory.set(LAST_IMPORT, answer);
    return async () => {
        await space.reload();
        if (answer.left_behind.length > 0) await space.openCard("move", OPENED);
    };
}

const peopleCell = (people) => (people.length > 0 ? fewOf(people) : absent("nobody"));

const READERS = [
    { title: "Tables", kind: "name", cell: ({ tables }) => fewOf(tables) },
    { title: "Read in full by", cell: ({ readers }) => peopleCell(readers) },
    { title: "Read in part by", cell: ({ in_part: people }) => peopleCell(people) },
];

// The answer is that of the moment when the import ended.
function openedCard({ left_behind: opened, newcomers_read: newcomers }) {
    return card(OPENED,
        note("Where these tables came from, somebody could not read them, or not all of them. Those rules did not " +
            "travel. This is who could read them here when the import ended.", "warn"),
        table(OPENED, READERS, opened),
        newcomers && el("p", { text: "Whoever uses this space for the first time can read them too." }),
        muted("Hide a table from a person in “People and rights”, or have your agent propose an access policy for " +
            "a team."));
}

function lastImport(space) {
    const answer = space.memory.get(LAST_IMPORT);
    return answer?.left_behind.length > 0 && openedCard(answer);
}

function importForm(space) {
    const picker = el("input", { type: "file" });
    const key = input({ placeholder: "transfer key (64 hex characters)", class: "mono" });
    const overwrite = el("input", { type: "checkbox" });
    const send = () => importSpace(space, picker.files[0], key.value.trim(), overwrite.checked);
    return form(
        field("Export file", picker),
        field("Transfer key", key),
        inline(checkbox(" overwrite tables that already exist", overwrite)),
        inline(submitButton("Import", send)));
}

const exporter = (command) => (command
    ? [
        codeBlock(command),
        inline(copyButton(command, { look: "small", title: "Copy the command" })),
        muted("This command exports the space that you see here. For a space on another machine, open this page " +
            "there and copy its command."),
    ]
    : muted("The administrator of that server finds the command at this place."));

const step = (text, ...content) => part(null, el("p", { text }), content);

export const moveTab = {
    key: "move",
    title: "Move a space",
    icon: "upload",
    draw: (space) => [
        lastImport(space),
        card("Move a space to this server",
            step("1. On the machine that has the space, run the exporter: it writes the space re-encrypted with a " +
                "one-time transfer key and prints the key.",
                exporter(space.overview.export_command)),
            step("2. Pick the file and enter the transfer key. Existing tables of the same name are never merged " +
                "silently.",
                note("Access policies, teams and people’s hidden entries do not travel. Unless a policy of this " +
                    "space says otherwise, everybody with the right to read here reads all that arrives.", "warn"),
                importForm(space))),
        muted("Connector secrets do not travel either: set them in “Connectors”. A backup of this space is " +
            "taken before the import."),
    ],
};
