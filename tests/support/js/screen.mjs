// A person's session with a screen, for the desktop application's real window and tray:
//
//   const screen = await startScreen();
//   const app = new Program("tavro-data-app", { env: screen.env });
//   const window = await screen.waitForWindow();
//   await screen.choose("Quit Tavro");
//   await screen.stop();

import { execFileSync, spawnSync } from "node:child_process";
import fs from "node:fs";

import { startSession } from "./desktop.mjs";
import { eventually } from "./eventually.mjs";
import { sourceFile } from "./paths.mjs";
import { Program } from "./program.mjs";

const INDICATOR = "/org/ayatana/NotificationItem/tavro";

// The id and the name (its first 15 characters) of each living child of a process.
export function childrenOf(pid) {
    const stats = fs.readdirSync("/proc").filter(Number).map(readStat);
    return stats.filter((stat) => stat?.parent === pid && stat.state !== "Z");
}

function readStat(pid) {
    try {
        const [, name, state, parent] = fs.readFileSync(`/proc/${pid}/stat`, "utf8").match(/\((.*)\) (.) (\d+)/);
        return { pid: Number(pid), name, state, parent: Number(parent) };
    } catch {
        return null;
    }
}

class Screen {
    constructor(session, server, display) {
        Object.assign(this, { session, server, env: { ...session.env, DISPLAY: display, LANG: "C.UTF-8" } });
    }

    // Runs a tool on this screen and gives its output.
    run(tool, ...args) {
        return execFileSync(tool, args, { env: this.env, encoding: "utf8", stdio: "pipe" });
    }

    // The ids of the application's visible windows.
    windows() {
        const found = spawnSync("xdotool", ["search", "--onlyvisible", "--name", "^Tavro$"], { env: this.env });
        return String(found.stdout).split("\n").filter(Boolean);
    }

    waitForWindow() {
        return eventually(() => this.windows()[0], "the window");
    }

    async closeWindow() {
        this.run(sourceFile("tests/support/desktop/close-window"), await this.waitForWindow());
        await eventually(() => this.windows().length === 0, "the window to close");
    }

    #call(object, method, ...args) {
        const target = ["--session", "--dest", "app.tavro.data", "--object-path", object];
        return this.run("gdbus", "call", ...target, "--method", method, "--", ...args);
    }

    // The tray's menu as a panel reads it. A separator has the text "-".
    menu() {
        const layout = this.#call(`${INDICATOR}/Menu`, "com.canonical.dbusmenu.GetLayout", "0", "1", "[]");
        return [...layout.matchAll(/<\((\d+), \{(.*?)\}, /g)].map(([, id, properties]) => ({
            id,
            text: properties.includes("'separator'") ? "-" : properties.match(/'label': <'(.*?)'>/)?.[1],
            enabled: !properties.includes("'enabled': <false>"),
        }));
    }

    menuEntry(text) {
        return eventually(() => this.menu().find((entry) => entry.text === text), `the menu's entry "${text}"`);
    }

    // Does not wait for an answer, since the application may quit before it gives one.
    async choose(text) {
        const { id } = await this.menuEntry(text);
        const click = [`int32:${id}`, "string:clicked", "variant:int32:0", "uint32:0"];
        const target = ["--session", "--type=method_call", "--dest=app.tavro.data", `${INDICATOR}/Menu`];
        this.run("dbus-send", ...target, "com.canonical.dbusmenu.Event", ...click);
    }

    // A text property of the tray's icon, such as "Title".
    indicator(name) {
        const answer = this.#call(INDICATOR, "org.freedesktop.DBus.Properties.Get", "org.kde.StatusNotifierItem", name);
        return answer.match(/<'(.*)'>/)[1];
    }

    stop() {
        return Promise.all([this.server.stop(), this.session.stop()]);
    }
}

export async function startScreen() {
    const args = ["-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp", "-noreset"];
    const server = new Program("/usr/bin/Xvfb", { args });
    const [number] = await server.waitFor(() => server.output.match(/^\d+(?=\n)/m));
    return new Screen(await startSession(), server, `:${number}`);
}
