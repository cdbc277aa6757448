// The panel that creates a workspace.

import { loadWorkspaces } from "../account.js";
import {
    ask, busy, byId, el, errorText, onClick, onEnter, setShown, setText, toast, toastError, track,
} from "../frame.js";
import { otherHolder, othersKeyLine, protectOffered } from "../lock.js";
import { current, feed, listen, lock } from "../model.js";
import { choose, cleanName, createPlan, LOCKED_PANEL, MODES } from "../modes.js";
import { setEnabled, whileBusy } from "../widgets/buttons.js";
import { choice, iconTile } from "../widgets/cards.js";
import { draw } from "../widgets/draw.js";
import { Sheet } from "../widgets/sheet.js";
import { showProtect } from "./protect.js";

const PLACE_ICONS = { local: "laptop", cloud: "cloud", self_hosted: "server" };

const nameField = byId("new-name");
const panel = new Sheet(byId("panel-new"), { modal: true, onClose: empty });

let place = "local";

// The workspace that the service has made but that has no space on this machine yet: { name, slug }. Creating it
// again under the same name makes only the space.
let halfMade = null;

function empty() {
    nameField.value = "";
    setText(byId("new-error"), "");
}

function placeChoice({ key: id, title, text, tag, available, checked }) {
    const badge = tag && el("span", { class: "badge", text: tag });
    const head = el("span", { class: "item-title" }, el("b", { text: title }), badge);
    const body = el("span", { class: "choice-body" }, head, el("span", { text }));
    const options = { name: "place", checked, style: available ? "" : "locked", pick: () => pick(id) };
    return choice(options, iconTile(PLACE_ICONS[id], available ? "accent" : ""), body);
}

function pick(id) {
    const { select, panel: lockedPlace } = choose(id);
    place = id;
    draw(byId("mode-list"), MODES.map((mode) => ({ key: mode.id, ...mode, checked: mode.id === id })), placeChoice);
    setEnabled(byId("b-new-create"), select !== null);
    setShown(byId("panel-locked"), lockedPlace !== null);
    if (lockedPlace) track(`mode_panel_opened_${lockedPlace}`);
}

export function openNewWorkspace() {
    const holder = otherHolder(current.reply);
    setText(byId("new-holder-line"), holder && othersKeyLine(holder));
    setShown(byId("new-holder"), holder !== "");
    pick("local");
    panel.open(nameField);
    track("create_panel_opened");
}

async function runPlan([register, makeSpace]) {
    const { name } = register.args.body;
    if (halfMade?.name !== name) halfMade = { name, slug: (await ask(register.command, register.args))?.slug };
    const { slug } = halfMade;
    await ask(makeSpace.command, { ...makeSpace.args, slug });
    halfMade = null;
    return slug;
}

async function openCreated(slug) {
    await loadWorkspaces();
    feed({ type: "choose", slug });
    toast("Workspace created. Add the connector in Claude and choose it at the end of the sign-in.");
    if (protectOffered(lock())) showProtect();
}

function refusal() {
    if (cleanName(nameField.value)) return "Choose “On this Mac” to create a workspace now.";
    return "Give the workspace a name (1 to 60 characters).";
}

async function create() {
    const plan = createPlan(nameField.value, place);
    setText(byId("new-error"), plan ? "" : refusal());
    if (!plan) return;
    try {
        const slug = await runPlan(plan);
        track("workspace_created");
        panel.close();
        await openCreated(slug);
    } catch (error) {
        track("workspace_created", "error");
        if (panel.isOpen) setText(byId("new-error"), errorText(error));
        else toastError(error);
    }
}

setText(byId("locked-title"), LOCKED_PANEL.title);
setText(byId("locked-text"), LOCKED_PANEL.text);
setText(byId("b-contact"), LOCKED_PANEL.contact);
setText(byId("b-keep-local"), LOCKED_PANEL.back);

onClick("b-new-create", busy(create));
onEnter(nameField, () => whileBusy(byId("b-new-create"), create));
onClick("b-new-cancel", () => panel.close());
onClick("b-contact", busy(() => {
    track("contact_us_clicked");
    return ask("open_contact").catch(toastError);
}));
onClick("b-keep-local", () => {
    pick("local");
    nameField.focus();
});
listen("forget", () => (halfMade = null));
