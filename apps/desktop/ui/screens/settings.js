// The Settings page: account, workspaces, protection and the engine.

import {
    engineLine, loadWorkspaces, person, pollState, signOut, switchWorkspace, workspaceLine, workspaceName,
} from "../account.js";
import { Answers } from "../answers.js";
import {
    act, ask, busy, byId, dotted, el, errorText, invoke, onClick, openConsole, setShown, setText, toast, track,
} from "../frame.js";
import { COPY, otherHolder, settingsLine, withHolder } from "../lock.js";
import { current, isShown, listen, lock } from "../model.js";
import { view } from "../state.js";
import { button, confirmBySecondClick } from "../widgets/buttons.js";
import { card, logoTile, mutedLine } from "../widgets/cards.js";
import { draw, drawOne } from "../widgets/draw.js";
import { signInLine } from "./left-to-person.js";
import { openNewWorkspace } from "./new-workspace.js";
import { showProtect } from "./protect.js";
import { answerOrWarning } from "./trouble.js";

const LIST_LIFE_MS = 15000;
const CONFIRM_MS = 6000;

let listAskedAt = -Infinity;
const turnOffs = new Answers();

async function loadList() {
    listAskedAt = performance.now();
    await answerOrWarning("workspaces", loadWorkspaces());
    update();
}

function domainButton({ slug, domain, require_sso: required }) {
    async function save() {
        const body = domain ? { require_sso: !required } : { domain: person().email.split("@")[1] ?? "" };
        await ask("workspace_api", { method: "PUT", path: `/workspaces/${encodeURIComponent(slug)}/sso`, body });
        await loadList();
    }
    const text = domain ? "Require Google domain" : "Claim my Google domain";
    const pressed = domain ? Boolean(required) : null;
    return button(text, act(save, "workspace_sso", "Saved."), { style: "small", "aria-pressed": pressed });
}

function workspaceCard({ row, isCurrent }) {
    const name = workspaceName(row);
    const domain = row.domain && `domain ${row.domain}${row.require_sso ? " (required)" : ""}`;
    const ownsTeam = row.role === "owner" && row.plan === "team";
    const currentTag = el("span", { class: "badge accent", text: "Current" });
    return card({
        style: "centred",
        tile: logoTile(name, null, "accent"),
        title: name,
        lines: [mutedLine(dotted(workspaceLine(row), domain)), ownsTeam && domainButton(row)],
        action: isCurrent ? currentTag : button("Open", () => switchWorkspace(row.slug)),
    });
}

function drawWorkspaces() {
    const { list, workspace } = view(current.state);
    const box = byId("ws-list");
    if (!list.length) {
        return drawOne(box, {}, () => el("p", { class: "card muted", text: "No workspace yet: create one." }));
    }
    const describe = (row) => ({ key: `workspace ${row.slug}`, row, isCurrent: row.slug === workspace });
    draw(box, list.map(describe), workspaceCard);
}

function updatesLine({ update_ready: version, updater }) {
    if (version) return `Version ${version} is ready: restart from the menu bar.`;
    return updater ? "Checked every few hours; installed without interrupting anything." : "Updates: local build.";
}

function update() {
    if (!isShown("settings")) return;
    const { who, email, how } = person();
    const { state, reason, canEnable, canDisable } = settingsLine(lock(), otherHolder(current.reply));
    setText(byId("acc-state"), dotted(who, email, how));
    drawWorkspaces();
    setText(byId("prot-state"), state);
    setText(byId("prot-reason"), signInLine(reason));
    setShown(byId("b-prot-enable"), canEnable);
    setShown(byId("b-prot-disable"), canDisable);
    setText(byId("eng-state"), engineLine());
    setText(byId("upd-state"), updatesLine(current.reply));
}

// Asks the person to sign in. A page that was closed tells nobody, so another click leaves that sign-in and begins
// anew.
async function disableProtection() {
    const { identity } = current.reply;
    turnOffs.drop();
    toast(withHolder(COPY.browserLine, identity));
    try {
        await turnOffs.hold(invoke("protect_disable"));
    } catch (error) {
        track("protect_disabled", "error");
        return toast(withHolder(errorText(error), identity), true);
    }
    track("protect_disabled");
    toast("Protection is off: your data opens without your Google account.");
    await pollState();
}

// The key of protected data is not kept, so a restart locks them.
async function restart() {
    const isLocking = lock()?.protected;
    await invoke("restart_engine");
    if (!isLocking) return null;
    await pollState();
    return "Locked. Unlock to start the engine again.";
}

onClick("b-login", busy(signOut));
onClick("b-new-ws", openNewWorkspace);
onClick("b-console", busy(() => openConsole("teams")));
onClick("b-prot-enable", showProtect);
confirmBySecondClick(byId("b-prot-disable"), "Confirm: turn off", CONFIRM_MS, () => void disableProtection());
onClick("b-restart", act(restart, "restart_engine", "Restarting the engine…"));
onClick("b-log", act(() => ask("open_path", { what: "log" })));
onClick("b-bridge", act(() => ask("open_bridge"), "install_bridge"));

listen("page", () => {
    update();
    if (isShown("settings")) loadList();
});
listen("routed", update);
listen("polled", () => isShown("settings") && performance.now() - listAskedAt >= LIST_LIFE_MS && loadList());
listen("retry", () => isShown("settings") && loadList());
listen("forget", () => {
    byId("ws-list").replaceChildren();
    setText(byId("acc-state"), "");
});
