// The screen on which a person with several workspaces, or none, picks or creates one.

import { workspaceLine, workspaceName } from "../account.js";
import { byId, el, onClick, setShown, track } from "../frame.js";
import { current, feed, listen } from "../model.js";
import { view } from "../state.js";
import { setEnabled } from "../widgets/buttons.js";
import { choice, logoTile } from "../widgets/cards.js";
import { draw } from "../widgets/draw.js";
import { openNewWorkspace } from "./new-workspace.js";

let picked = null;

function workspaceChoice({ key: slug, name, line, checked }) {
    function pick() {
        picked = slug;
        update();
    }
    const body = el("span", { class: "choice-body" }, el("b", { text: name }), el("span", { text: line }));
    return choice({ name: "workspace", checked, pick }, logoTile(name, null, "accent"), body);
}

function update() {
    const { list, preselect } = view(current.state);
    if (!list.some((row) => row.slug === picked)) picked = preselect;
    const describe = (row) =>
        ({ key: row.slug, name: workspaceName(row), line: workspaceLine(row), checked: row.slug === picked });
    draw(byId("choose-list"), list.map(describe), workspaceChoice);
    setShown(byId("choose-list"), list.length > 0);
    setShown(byId("choose-empty"), list.length === 0);
    setEnabled(byId("b-open-ws"), picked !== null);
    // Without a workspace, creating one is the only way on.
    byId("b-open-ws").classList.toggle("primary", list.length > 0);
    byId("choose-new").classList.toggle("primary", list.length === 0);
}

onClick("b-open-ws", () => {
    track("workspace_chosen");
    feed({ type: "choose", slug: picked });
});
onClick("choose-new", openNewWorkspace);
listen("forget", () => byId("choose-list").replaceChildren());

export const chooser = {
    enter() {
        picked = null;
    },
    update,
};
