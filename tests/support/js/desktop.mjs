// The desktop application without its window, in a person's session of its own:
//
//   const desktop = await startDesktop();
//   await desktop.driver.signIn();
//   await page.goto(desktop.driver.url);
//   await desktop.stop();

import fs from "node:fs";
import path from "node:path";

import { sourceFile, tempFolder } from "./paths.mjs";
import { fetchAnew, freePort, Program } from "./program.mjs";

const ADDRESS = /^http:\/\/127\.0\.0\.1:\d+(?=\n)/m;

const printed = (program, pattern) => program.waitFor(() => program.output.match(pattern)?.[0]);

// A home folder, a private bus with a real keyring, and the tools of support/desktop/bin in front of PATH.
export async function startSession() {
    const home = tempFolder();
    const keyring = new Program(sourceFile("tests/support/desktop/keyring"), { args: [home] });
    const opened = path.join(home, "opened");
    const held = path.join(home, "browser-held");
    return {
        home,
        appFolder: path.join(home, "Library/Application Support/Tavro"),
        env: {
            HOME: home,
            PATH: `${sourceFile("tests/support/desktop/bin")}:/usr/bin:/bin`,
            XDG_RUNTIME_DIR: home,
            DBUS_SESSION_BUS_ADDRESS: await printed(keyring, /^unix:.*(?=\n)/m),
        },
        // What `xdg-open` was given so far.
        opened: () => (fs.existsSync(opened) ? fs.readFileSync(opened, "utf8").split("\n").slice(0, -1) : []),
        // While it is held, the browser does not follow the addresses that it is given.
        holdBrowser: (hold) => (hold ? fs.writeFileSync(held, "") : fs.rmSync(held, { force: true })),
        stop() {
            keyring.child.stdin.end();
            return keyring.ended;
        },
    };
}

export class Driver extends Program {
    static async start(env, { file = "tavro-desktop-driver", args } = {}) {
        const driver = new Driver(file, { env, args });
        driver.url = await printed(driver, ADDRESS);
        return driver;
    }

    // Gives the command's reply and throws its refusal as an Error.
    async invoke(name, args = {}) {
        const response = await fetchAnew(`${this.url}/invoke/${name}`, { method: "POST", body: JSON.stringify(args) });
        const reply = await response.json();
        if (!response.ok) throw new Error(reply.error);
        return reply;
    }

    async trayEntry(id) {
        const { items } = await (await fetchAnew(`${this.url}/tray`)).json();
        return items.find((item) => item.id === id);
    }

    async choose(id) {
        await fetchAnew(`${this.url}/tray/${id}`, { method: "POST" });
    }

    // Asks for the state until the condition holds and gives that state.
    waitForState(condition) {
        return this.waitFor(async () => {
            const state = await this.invoke("get_state");
            return condition(state) && state;
        });
    }

    // Signs in at the account service and waits until the relay is connected.
    async signIn() {
        await this.invoke("account_login");
        await this.waitForState((state) => state.account?.relay === "connected");
    }
}

export const OWNER = "owner@stand-in.example";

// The stand-in for the vendor's services, with its `url`. Every browser is signed in there as `account`.
export async function startStandIn({ account = OWNER, port, state = tempFolder() } = {}) {
    port ??= String(await freePort());
    const args = ["--port", port, "--state", state, "--account", account];
    const standIn = new Program("tavro-stand-in", { args });
    standIn.url = await printed(standIn, ADDRESS);
    // Gives the same service, after the browsers have changed their account.
    standIn.changeAccount = async (account) => {
        await standIn.stop();
        return startStandIn({ account, port, state });
    };
    return standIn;
}

// A session, the stand-in and the driver, whose server is running. `options` are those of `Driver.start`.
export async function startDesktop(moreEnv = {}, options = {}) {
    const session = await startSession();
    const standIn = await startStandIn();
    const env = { ...session.env, TAVRO_GATEWAY_AUTH: standIn.url, ...moreEnv };
    const desktop = { session, standIn, env, driver: await Driver.start(env, options) };
    await desktop.driver.waitForState((state) => state.engine.running);
    desktop.stop = async () => {
        await desktop.driver.stop();
        await Promise.all([desktop.standIn.stop(), session.stop()]);
    };
    return desktop;
}
