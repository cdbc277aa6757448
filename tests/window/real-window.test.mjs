// The page in the application's own web view, which draws and behaves otherwise than Chromium.

import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { eventually, eventuallyPasses } from "../support/js/eventually.mjs";
import { childrenOf } from "../support/js/screen.mjs";
import { agentIn } from "./support/real-desktop.mjs";
import { startRealWindow } from "./support/real-window.mjs";

const READ_CLIPBOARD = `
import gi
gi.require_versions({"Gdk": "3.0", "Gtk": "3.0"})
from gi.repository import Gdk, Gtk
print(Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).wait_for_text())`;

// Whether any file in the folder holds the word, in UTF-8 or UTF-16.
function isOnDisk(folder, word) {
    return fs.readdirSync(folder, { withFileTypes: true }).some((entry) => {
        const file = path.join(folder, entry.name);
        if (entry.isDirectory()) return isOnDisk(file, word);
        return fs.readFileSync(file, "latin1").replaceAll("\0", "").includes(word);
    });
}

test("a new person gets from the sign-in to the copied address, and protects the data", async (t) => {
    const window = await startRealWindow();
    t.after(() => window.stop());
    window.launch({ GTK_THEME: "Adwaita:dark" });

    await window.sees("Sign in with Google");
    await window.picture("webkit-sign-in");
    await window.press("Sign in with Google");
    await window.press("New workspace");
    await window.sees("Where the data lives");
    await window.type("Northwind");
    await window.sees("Northwind");
    await window.press("Create");
    await window.press("Not now");
    await window.press("Skip");
    await window.press("Copy address");
    const clipboard = () => window.screen.run("/usr/bin/python3", "-c", READ_CLIPBOARD);
    await eventuallyPasses(() => assert.match(clipboard(), /^https:.*\/mcp\n$/));
    await window.picture("webkit-home");

    const storage = path.join(window.screen.session.appFolder, "window");
    const columns = [{ name: "firm", type: "text" }];
    await agentIn(window.screen, "northwind")("table_define", { name: "mergers", columns });
    await window.press("Data");
    await eventually(() => isOnDisk(storage, "mergers"));
    await window.press("Home");
    await window.press("Turn on");
    await window.press("Protect with Google");
    await window.sees("Your data is protected");
    await eventually(() => isOnDisk(storage, "tavro.tools_step") && isOnDisk(storage, "tavro.last_workspace"));
    assert.equal(isOnDisk(storage, "mergers"), false);
});

test("a page whose process ended comes back", async (t) => {
    const window = await startRealWindow();
    t.after(() => window.stop());
    const app = window.launch();
    await window.sees("Sign in with Google");
    const page = childrenOf(app.child.pid).find(({ name }) => name === "WebKitWebProces");
    process.kill(page.pid, "SIGKILL");
    await eventually(() => childrenOf(app.child.pid).some(({ pid, name }) => name === page.name && pid !== page.pid));
    await window.sees("Sign in with Google");
});
