// The real program on a screen: its tray, its window, its one instance, its end, its release and `make desktop`.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";

import { eventually, eventuallyPasses } from "../support/js/eventually.mjs";
import { APP_VERSION, copyProgram } from "../support/js/installation.mjs";
import { builtFile, sourceFile, tempFolder } from "../support/js/paths.mjs";
import { Program } from "../support/js/program.mjs";
import { childrenOf, startScreen } from "../support/js/screen.mjs";

const APP = "tavro-data-app";
const NOT_SIGNED_IN = "○ Not signed in: open the window";

// Gives the screen and a function that starts programs on it, which end before it does.
async function useScreen(t) {
    const screen = await startScreen();
    const programs = [];
    t.after(async () => {
        await Promise.all(programs.map((program) => program.stop()));
        await screen.stop();
    });
    function start(file, env) {
        programs.push(new Program(file, { env: { ...screen.env, ...env } }));
        return programs.at(-1);
    }
    return { screen, start };
}

const childNamed = (pid, start) => childrenOf(pid).find((child) => child.name.startsWith(start));
const isGone = ({ pid }) => !fs.existsSync(`/proc/${pid}`);

test("the application lives in the tray, with one window at most and as one instance", async (t) => {
    const { screen, start } = await useScreen(t);
    const app = start(APP);
    const window = await screen.waitForWindow();
    assert.match(screen.run("xdotool", "getwindowgeometry", window), /1152x720/);
    await screen.menuEntry(NOT_SIGNED_IN);
    assert.deepEqual(
        screen.menu().map(({ text, enabled }) => (enabled ? text : `(${text})`)),
        [
            ...["Open Tavro", `(Tavro ${APP_VERSION})`, `(${NOT_SIGNED_IN})`, "-"],
            ...["Open the log", "Sign out of Tavro", "(Updates: local version)", "-", "Quit Tavro"],
        ],
    );
    assert.equal(screen.indicator("Title"), NOT_SIGNED_IN);
    assert.ok(fs.existsSync(path.join(screen.indicator("IconThemePath"), `${screen.indicator("IconName")}.png`)));

    await screen.choose("Open Tavro");
    await screen.choose("Open the log");
    await eventually(() => screen.session.opened().includes(path.join(screen.session.appFolder, "core.log")));
    assert.deepEqual(screen.windows(), [window]);

    await eventually(() => childNamed(app.child.pid, "WebKitWeb"));
    await screen.closeWindow();
    await eventuallyPasses(() => assert.equal(childNamed(app.child.pid, "WebKitWeb"), undefined));

    const otherHome = tempFolder();
    assert.equal(await start(APP, { HOME: otherHome, XDG_RUNTIME_DIR: otherHome }).ended, 0);
    await screen.waitForWindow();
    assert.deepEqual(fs.readdirSync(otherHome), []);

    const server = childNamed(app.child.pid, "tavro-core");
    await screen.choose("Quit Tavro");
    assert.equal(await app.ended, 0);
    assert.ok(isGone(server));
});

test("a later run stays in the tray, warns of a stopped server, and ends well on a signal", async (t) => {
    const { screen, start } = await useScreen(t);
    fs.mkdirSync(screen.session.appFolder, { recursive: true });
    fs.writeFileSync(path.join(screen.session.appFolder, "settings.json"), "{}");
    for (const signal of ["SIGTERM", "SIGINT"]) {
        const app = start(APP);
        await screen.menuEntry(NOT_SIGNED_IN);
        assert.deepEqual(screen.windows(), []);
        const server = childNamed(app.child.pid, "tavro-core");
        app.child.kill(signal);
        assert.equal(await app.ended, 0);
        assert.ok(isGone(server));
    }

    start(copyProgram(APP, path.join(tempFolder(), APP)));
    await screen.menuEntry("⚠ The engine is missing from this build");
    assert.equal(screen.indicator("XAyatanaLabel"), "⚠");
});

test("the release runs wherever it is unpacked, and cannot search for a packing script", async (t) => {
    const folder = tempFolder();
    execFileSync(sourceFile("tools/pack-desktop"), [builtFile(), path.join(folder, "release.tar.gz")]);
    const names = execFileSync("tar", ["-xvzf", "release.tar.gz"], { cwd: folder, encoding: "utf8" }).split("\n");
    const files = ["Tavro/Resources/mcpb/Tavro.mcpb", "Tavro/Resources/tavro-core", `Tavro/bin/${APP}`];
    assert.deepEqual(names.filter((name) => name && !name.endsWith("/")).sort(), files);
    const program = path.join(folder, files[2]);
    assert.ok(fs.readFileSync(builtFile(APP)).includes("bridge/pack.sh"));
    assert.ok(!fs.readFileSync(program).includes("bridge/pack.sh"));

    const { screen, start } = await useScreen(t);
    start(program);
    await screen.menuEntry(NOT_SIGNED_IN);
});

test("the start script shows the window on every run, keeps the stand-in's address and ends all", async (t) => {
    const { screen, start } = await useScreen(t);
    const script = (env) => start(sourceFile("tools/desktop"), { TAVRO_BUILD: builtFile(), ...env });
    const blind = script({ DISPLAY: "" });
    assert.equal(await blind.ended, 1);
    assert.match(blind.output, /^[^.]*needs a display[^.]*\.\n$/);

    const addresses = new Set();
    for (const end of [() => screen.choose("Quit Tavro"), (run) => run.child.kill("SIGINT")]) {
        const run = script();
        await screen.waitForWindow();
        await screen.menuEntry(NOT_SIGNED_IN);
        assert.equal(await script().ended, 0);
        const [standIn, app] = ["tavro-stand-in", APP].map((name) => childNamed(run.child.pid, name));
        const server = childNamed(app.pid, "tavro-core");
        addresses.add(fs.readFileSync(`/proc/${app.pid}/environ`, "utf8").match(/TAVRO_GATEWAY_AUTH=([^\0]+)/)[1]);
        await end(run);
        assert.equal(await run.ended, 0);
        assert.ok([standIn, app, server].every(isGone));
    }
    assert.equal(addresses.size, 1);
});
