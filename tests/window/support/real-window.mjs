// The real application on a virtual screen, read and pressed as a screen reader does.

import fs from "node:fs";

import { startStandIn } from "../../support/js/desktop.mjs";
import { eventually } from "../../support/js/eventually.mjs";
import { builtFile, sourceFile } from "../../support/js/paths.mjs";
import { Program } from "../../support/js/program.mjs";
import { startScreen } from "../../support/js/screen.mjs";

// The session's own bus serves as the accessibility bus too. The usual launcher of that would leave a process behind.
async function startAccessibility(screen) {
    screen.env.AT_SPI_BUS_ADDRESS = screen.env.DBUS_SESSION_BUS_ADDRESS;
    const registry = new Program("/usr/libexec/at-spi2-registryd", { env: screen.env });
    const waitForName = () => screen.run("gdbus", "wait", "--session", "--timeout", "1", "org.a11y.atspi.Registry");
    await registry.waitFor(waitForName);
    return registry;
}

// Starts the reader. `insist("see", name)` waits until the window shows something with that name, and
// `insist("press", name)` until a button with it has been pressed.
function startReader(screen) {
    const reader = new Program(sourceFile("tests/support/desktop/accessible"), { env: screen.env });
    const answers = () => reader.output.match(/^(yes|no)$/gm) ?? [];
    const ask = async (verb, name) => {
        const asked = answers().length;
        reader.child.stdin.write(`${verb} ${name}\n`);
        return (await reader.waitFor(() => answers()[asked])) === "yes";
    };
    return { reader, insist: (verb, name) => eventually(() => ask(verb, name), `the window to ${verb} "${name}"`) };
}

// Gives a screen on which `launch(env)` starts the application against the vendor's stand-in.
export async function startRealWindow() {
    const screen = await startScreen();
    const programs = [await startAccessibility(screen), await startStandIn()];
    const { reader, insist } = startReader(screen);
    programs.push(reader);
    return {
        screen,
        launch(env) {
            const account = { TAVRO_GATEWAY_AUTH: programs[1].url };
            programs.push(new Program("tavro-data-app", { env: { ...screen.env, ...account, ...env } }));
            return programs.at(-1);
        },
        sees: (name) => insist("see", name),
        press: (name) => insist("press", name),
        async type(text) {
            screen.run("xdotool", "windowfocus", "--sync", await screen.waitForWindow(), "type", text);
        },
        async picture(name) {
            fs.mkdirSync(builtFile("screenshots/window"), { recursive: true });
            const file = builtFile(`screenshots/window/${name}.png`);
            const id = await screen.waitForWindow();
            // A screen reader knows a page before it is painted, and until then the window has next to no colours.
            await eventually(() => {
                screen.run("import", "-window", id, file);
                return screen.run("identify", "-format", "%k", file) > 256;
            });
        },
        async stop() {
            for (const program of programs.reverse()) await program.stop();
            await screen.stop();
        },
    };
}
