// The connector builder's screen. It runs in a frame of the chat program that allows scripts and nothing else.

import { guardClicks } from "@tavro/ui/aim.js";

import { Host } from "./host.js";
import { patchChildren } from "./patch.js";
import { drawScreen } from "./screen.js";
import { Session } from "./session.js";

const screen = document.getElementById("screen");

// The heading gets the focus of a control that is gone: from there the keyboard reaches the new ones.
function redraw() {
    patchChildren(screen, drawScreen(session), document.getElementById("status"));
}

function followTheme(context) {
    if (context?.theme === "light" || context?.theme === "dark") document.documentElement.dataset.theme = context.theme;
}

// A browser tells no ResizeObserver of a frame that is out of sight or has no height yet, so changes report too.
function reportHeights() {
    let reported = 0;
    const report = () => {
        const height = Math.ceil(screen.getBoundingClientRect().height);
        if (height !== reported) host.notify("ui/notifications/size-changed", { height });
        reported = height;
    };
    new ResizeObserver(report).observe(screen);
    new MutationObserver(report).observe(screen, { subtree: true, childList: true, characterData: true });
    report();
}

const host = new Host({
    "ping": () => {},
    "ui/resource-teardown": () => session.stop(),
    "ui/notifications/tool-result": (result) => session.open(result),
    "ui/notifications/tool-cancelled": () => session.fail("Opening the connector builder was cancelled."),
    "ui/notifications/host-context-changed": followTheme,
});
const session = new Session(host, redraw);

guardClicks();
redraw();
host.initialize({ name: "Tavro connector builder", version: "1.0.0" })
    .then(followTheme)
    .then(reportHeights)
    .catch((error) => session.fail(error.message));
