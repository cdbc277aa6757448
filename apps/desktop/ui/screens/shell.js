// The sidebar with its pages and the workspace switcher.

import { lockNow, signOut, switchWorkspace, workspaceName } from "../account.js";
import { byId, dotted, el, setShown, setText, track } from "../frame.js";
import { icon } from "../icons.js";
import { announce, current, listen, lock, openWorkspace } from "../model.js";
import { initialOf, view } from "../state.js";
import { whileBusy } from "../widgets/buttons.js";
import { logoTile } from "../widgets/cards.js";
import { draw } from "../widgets/draw.js";
import { attachMenu, menuEntry } from "../widgets/menu.js";
import { openNewWorkspace } from "./new-workspace.js";

const TITLES = {
    home: "Get started",
    data: "Data",
    connectors: "Connectors",
    extensions: "Extensions",
    settings: "Settings",
};

const pageButtons = document.querySelectorAll("nav [data-page]");
let wasShown = false;

export function showPage(page) {
    if (page !== current.page) byId("pages").scrollTop = 0;
    current.page = page;
    setText(byId("m-title"), TITLES[page]);
    for (const other of Object.keys(TITLES)) setShown(byId(`page-${other}`), other === page);
    for (const button of pageButtons) {
        if (button.dataset.page === page) button.setAttribute("aria-current", "page");
        else button.removeAttribute("aria-current");
    }
    announce("page");
    track("menu_open_window");
}

function openSettings() {
    track("settings_opened");
    showPage("settings");
}

const ACTIONS = {
    "New workspace": { glyph: "plus", choose: openNewWorkspace },
    "Lock now": { glyph: "lock", choose: () => whileBusy(byId("ws-switch"), lockNow) },
    "Sign out": { glyph: "sign-out", choose: () => whileBusy(byId("ws-switch"), signOut) },
    "Settings": { glyph: "settings", choose: openSettings },
};

function switcherEntry({ action, slug, name, checked }) {
    if (action) return menuEntry({ lead: icon(ACTIONS[action].glyph), text: action, choose: ACTIONS[action].choose });
    if (!slug) return el("hr");
    const choose = () => checked || switchWorkspace(slug);
    return menuEntry({ lead: logoTile(name, null, "small accent"), text: name, checked, choose });
}

function drawSwitcher() {
    const { list, workspace } = view(current.state);
    const name = workspaceName(openWorkspace());
    setText(byId("ws-initial"), initialOf(name));
    setText(byId("ws-name"), name);

    const described = (row) => dotted(workspaceName(row), row.elsewhere && "not on this Mac");
    const describe = (row) =>
        ({ key: `workspace ${row.slug}`, slug: row.slug, name: described(row), checked: row.slug === workspace });
    const action = (text) => ({ key: text, action: text });
    const actions = [
        { key: "below the workspaces" },
        action("New workspace"),
        lock()?.protected && action("Lock now"),
        action("Sign out"),
        { key: "above Settings" },
        action("Settings"),
    ];
    draw(byId("ws-choices"), list.map(describe), switcherEntry);
    draw(byId("ws-actions"), actions.filter(Boolean), switcherEntry);
}

for (const button of pageButtons) button.addEventListener("click", () => showPage(button.dataset.page));
attachMenu(byId("ws-switch"), byId("ws-menu"), () => track("workspace_menu_opened"));
listen("forget", () => {
    byId("ws-choices").replaceChildren();
    byId("ws-actions").replaceChildren();
    setText(byId("ws-initial"), "?");
    setText(byId("ws-name"), "");
});

export const shell = {
    enter() {
        if (wasShown) announce("page");
        else showPage(current.page);
        wasShown = true;
    },
    update: drawSwitcher,
};
