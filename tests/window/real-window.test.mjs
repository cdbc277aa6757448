// The page in the application's own web view, which draws and behaves otherwise than Chromium.

import assert from "node:assert/strict";
import { test } from "node:test";

import { eventuallyPasses } from "../support/js/eventually.mjs";
import { startRealWindow } from "./support/real-window.mjs";

const READ_CLIPBOARD = `
import gi
gi.require_versions({"Gdk": "3.0", "Gtk": "3.0"})
from gi.repository import Gdk, Gtk
print(Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).wait_for_text())`;

test("a new person gets from the sign-in to the copied address", async (t) => {
    const window = await startRealWindow();
    t.after(() => window.stop());
    window.launch({ GTK_THEME: "Adwaita:dark" });

    window.sees("Sign in with Google");
    await window.picture("webkit-sign-in");
    window.press("Sign in with Google");
    window.press("New workspace");
    window.sees("Where the data lives");
    await window.type("Northwind");
    window.sees("Northwind");
    window.press("Create");
    window.press("Not now");
    window.press("Skip");
    window.press("Copy address");
    const clipboard = () => window.screen.run("/usr/bin/python3", "-c", READ_CLIPBOARD);
    await eventuallyPasses(() => assert.match(clipboard(), /^https:.*\/mcp\n$/));
    await window.picture("webkit-home");
});
