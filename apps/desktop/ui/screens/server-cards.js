// The cards of company servers, for the Connectors page and the onboarding screen.

import { act, askWorkspace, dotted, el, listOf, track } from "../frame.js";
import { displayName, MENU_LABEL } from "../mcp-state.js";
import { agreed } from "../visible.js";
import { button } from "../widgets/buttons.js";
import { card, logoTile, mutedLine, optionsButton, roundButton, stateLine, waitingButton } from "../widgets/cards.js";
import { draw } from "../widgets/draw.js";
import { connectServer, isConnecting } from "./connect-banner.js";
import { isInUse, knownServers, reloadServers, serverRows } from "./servers.js";

// These logos have one dark colour, so the dark theme draws them white.
const MONOCHROME = ["logos/notion.svg", "logos/granola.svg"];

function disconnect(event, server) {
    const question = `Disconnect ${displayName(server)}? Nothing more comes in until somebody signs in again.`;
    if (!agreed(question)) return;
    async function send() {
        await askWorkspace("mcp_disconnect", { url: server.url }).finally(reloadServers);
        return "Disconnected. The data already brought in stays.";
    }
    act(send, "mcp_disconnect")(event);
}

async function reviewTools({ url }) {
    const answer = await askWorkspace("mcp_review", { url }).finally(reloadServers);
    const parts = ["new", "removed", "changed"].map((kind) => {
        const names = listOf(answer?.difference?.[kind]);
        return names.length > 0 && `${kind}: ${names.join(", ")}`;
    });
    const changes = dotted(...parts);
    return changes ? `What changed: ${changes}. Reads resume.` : "Nothing changed. Reads resume.";
}

export function signInAgain(server) {
    track("mcp_sign_in_again");
    connectServer(server, { again: true });
}

function troubleLines({ server, row, connecting }) {
    if (!isInUse(row) || row.state === "connected") return null;
    const small = { style: "small", disabled: connecting };
    const review = act(() => reviewTools(server), "mcp_review_tools");
    return [
        stateLine(row.detail || row.text, "warn"),
        row.menu.includes("signin") && button(MENU_LABEL.signin, () => signInAgain(server), small),
        row.menu.includes("connect") && button(MENU_LABEL.connect, () => connectServer(server), small),
        row.menu.includes("review") && button(MENU_LABEL.review, review, small),
    ];
}

function actionButton({ server, row, connecting }) {
    const name = displayName(server);
    if (connecting) return waitingButton("Connecting…", `Connecting ${name}`);
    const click = () => connectServer(server);
    if (!isInUse(row)) return roundButton({ glyph: "plus", label: `Connect ${name}`, click });
    const choose = (event) => disconnect(event, server);
    return optionsButton(name, { glyph: "close", text: MENU_LABEL.disconnect, choose });
}

function serverCard(item) {
    const { server } = item;
    const publisher = server.publisher && el("span", { class: "fine-print", text: `by ${server.publisher}` });
    return card({
        "data-url": server.url,
        tile: logoTile(displayName(server), server.logo, MONOCHROME.includes(server.logo) ? "logo monochrome" : "logo"),
        title: displayName(server),
        tag: publisher,
        lines: [mutedLine(server.description), troubleLines(item)],
        action: actionButton(item),
    });
}

export function drawServerCards(grid) {
    const describe = (server) =>
        ({ key: server.url, server, row: serverRows().get(server.url), connecting: isConnecting(server.url) });
    const items = knownServers().map(describe);
    draw(grid, items.sort((one, other) => isInUse(other.row) - isInUse(one.row)), serverCard);
}
