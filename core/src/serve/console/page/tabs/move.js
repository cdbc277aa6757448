import { el } from "@tavro/ui/dom.js";
import { Failure } from "@tavro/ui/server.js";
import { counted } from "@tavro/ui/text.js";
import { lastingToast, toast } from "@tavro/ui/toast.js";

import { checkbox, field, form, input, submitButton } from "../controls.js";
import { card, codeBlock, inline, muted, part } from "../elements.js";

async function importSpace(space, file, key, overwrite) {
    if (!file) throw new Failure("Choose the export file");
    lastingToast("Uploading…");
    const route = overwrite ? "/space/import?overwrite=1" : "/space/import";
    const { tables, rows, views, note } = await space.api.upload(route, file, { "x-transfer-key": key });
    toast(`Imported: ${counted(tables, "table")}, ${counted(rows, "row")}, ${counted(views, "view")}. ${note}`);
    return space.reload;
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
    ? [codeBlock(command), muted("This one exports the space of this server. The console of another server shows its own.")]
    : muted("The administrator of that server finds the command at this place."));

const step = (text, content) => part(null, el("p", { text }), content);

export const moveTab = {
    key: "move",
    title: "Move a space",
    icon: "upload",
    draw: (space) => [
        card("Move a space to this server",
            step("1. On the machine that has the space, run the exporter: it writes the space re-encrypted with a " +
                "one-time transfer key and prints the key.",
                exporter(space.overview.export_command)),
            step("2. Pick the file and enter the transfer key. Existing tables of the same name are never merged " +
                "silently.",
                importForm(space))),
        muted("Connector secrets do not travel: set them in “Connectors”. A backup of this space is " +
            "taken before the import."),
    ],
};
