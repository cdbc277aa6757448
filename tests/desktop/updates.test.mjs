// The application updates itself: the driver in an installation of its own, and archives signed by minisign.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { after, test } from "node:test";

import { Driver, startSession } from "../support/js/desktop.mjs";
import { eventually } from "../support/js/eventually.mjs";
import { APP_VERSION, install, makeSigner, writeProgram } from "../support/js/installation.mjs";
import { tempFolder } from "../support/js/paths.mjs";
import { gate, startPeer } from "../support/js/peer.mjs";
import { Program } from "../support/js/program.mjs";

const DRIVER = "tavro-desktop-driver";
const PROGRAM = `Tavro/bin/${DRIVER}`;
const SERVER = "Tavro/Resources/tavro-core";
const NEW_VERSION = "1.100.0";
const FAILED = "Update failed — try again";

const session = await startSession();
after(() => session.stop());
const signer = makeSigner();

// The new version's program only tells how it was started. `change` is shell code that runs before the packing.
function archive({ change = "", tarOptions = [] } = {}) {
    const cwd = tempFolder();
    writeProgram(path.join(cwd, PROGRAM), '#!/bin/sh\necho "new version: $*"\n');
    writeProgram(path.join(cwd, SERVER), "new server");
    execFileSync("sh", ["-ec", change], { cwd });
    return execFileSync("tar", ["-czP", ...tarOptions, "Tavro"], { cwd });
}

function offer(peer, { version = NEW_VERSION, bytes = archive(), url = peer.url("/new.tar.gz"), ...rest } = {}) {
    peer.on("/latest.json", rest.feed ?? { json: { version, url } });
    peer.on("/new.tar.gz", rest.download ?? { body: bytes });
    peer.on("/new.tar.gz.minisig", rest.signature ?? { body: signer.sign(bytes, `version:${version}`) });
}

async function startInstalled(t, feed, key = signer.publicKey) {
    const { folder, program } = install(DRIVER);
    const args = ["--update-feed", feed, "--update-key", key];
    const driver = await Driver.start(session.env, { file: program, args });
    t.after(() => driver.stop());
    const listing = ["-mindepth", "1", "-printf", "%P %i\n"];
    const files = () => execFileSync("find", [path.dirname(folder), ...listing], { encoding: "utf8" });
    return { driver, folder, args, files };
}

async function startWithPeer(t) {
    const peer = await startPeer();
    t.after(() => peer.stop());
    return { peer, ...(await startInstalled(t, peer.url("/latest.json"))) };
}

function entryReads(driver, text) {
    return eventually(async () => (await driver.trayEntry("update")).text === text, `"${text}"\n${driver.output}`);
}

// Chooses the entry and gives the reason of the failure that follows.
async function failedCheck(driver) {
    const start = driver.output.length;
    await driver.choose("update");
    const [, reason] = await driver.waitFor(() => driver.output.slice(start).match(/\[tavro\] update failed: (.*)\n/));
    await entryReads(driver, FAILED);
    return reason;
}

test("an update from the stand-in waits, and takes the old version's place at the restart, with the same arguments", async (t) => {
    const state = tempFolder();
    const standIn = new Program("tavro-stand-in", { args: ["--port", "0", "--state", state] });
    t.after(() => standIn.stop());
    const [address] = await standIn.waitFor(() => standIn.output.match(/^http.*(?=\n)/));
    const bytes = archive();
    const feed = { version: NEW_VERSION, url: `${address}/tavro-data/new.tar.gz` };
    writeProgram(path.join(state, "updates/latest.json"), JSON.stringify(feed));
    writeProgram(path.join(state, "updates/new.tar.gz"), bytes);
    writeProgram(path.join(state, "updates/new.tar.gz.minisig"), signer.sign(bytes, `version:${NEW_VERSION}`));
    writeProgram(path.join(state, "secret"), "a share");
    assert.equal((await fetch(`${address}/tavro-data/..%2Fsecret`)).status, 404);

    const { driver, folder, args } = await startInstalled(t, `${address}/tavro-data/latest.json`);
    const { engine } = await driver.waitForState((now) => now.engine.running);
    assert.deepEqual(await driver.trayEntry("update"), { id: "update", text: "Check for an update", enabled: true });
    await driver.choose("update");
    await entryReads(driver, `Restart to move to version ${NEW_VERSION}`);
    assert.equal((await driver.invoke("get_state")).update_ready, NEW_VERSION);

    // Until then a restarted server is of the application's own version.
    await driver.invoke("lock_now");
    await driver.invoke("restart_engine");
    await driver.waitForState((now) => now.engine.running);

    await driver.choose("update");
    assert.equal(await driver.ended, 0);
    assert.ok(driver.output.endsWith(`new version: ${args.join(" ")}\n`), driver.output);
    assert.equal(fs.readFileSync(path.join(folder, "..", SERVER), "utf8"), "new server");
    assert.deepEqual(fs.readdirSync(path.dirname(folder)), ["Tavro"]);
    // Other users of the machine may run the installation.
    for (const entry of [path.dirname(SERVER), SERVER])
        assert.equal(fs.statSync(path.join(folder, "..", entry)).mode & 0o777, 0o755, entry);
    await assert.rejects(fetch(`http://127.0.0.1:${engine.port}/health`));
});

test("only a higher version is an update, by its numbers", async (t) => {
    const { driver, peer } = await startWithPeer(t);
    for (const [index, version] of [APP_VERSION, "1.9.999", "0.999.0"].entries()) {
        offer(peer, { version });
        await driver.choose("update");
        await peer.waitForRequests(index + 1);
        await entryReads(driver, `✓ Up to date (${APP_VERSION}) — check again`);
    }
    assert.equal(peer.requests().length, 3);
});

test("whatever is wrong with an update, nothing changes and the next check works", async (t) => {
    const { driver, peer, files } = await startWithPeer(t);
    const before = files();
    const bytes = archive();
    const older = signer.sign(bytes, "version:1.0.0");
    const outside = path.join(tempFolder(), "planted");
    const withEntry = (name) => archive({ change: "touch x", tarOptions: [`--transform=s,^x$,${name},`, "x"] });
    const cases = [
        [{ feed: { status: 500 } }, "HTTP 500"],
        [{ feed: { body: "<html>" } }, "not JSON"],
        [{ feed: { json: { version: APP_VERSION, padding: "x".repeat(1 << 20) } } }, ""],
        [{ version: "2.0" }, "not three numbers"],
        [{ url: "file:///etc/passwd" }, "as an http address"],
        [{ download: { status: 404 } }, "HTTP 404"],
        [{ signature: { body: "" } }, "not a minisign signature"],
        [{ bytes, signature: { body: makeSigner().sign(bytes, `version:${NEW_VERSION}`) } }, "another key"],
        [{ download: { body: archive({ change: "touch Tavro/bin/extra" }) } }, "does not match the archive"],
        [{ bytes, signature: { body: older } }, "not signed as version"],
        [{ bytes, signature: { body: older.replace("1.0.0", NEW_VERSION) } }, "its trusted comment"],
        [{ bytes: bytes.subarray(0, 100) }, "cannot be read"],
        [{ bytes: withEntry(outside) }, "leads out of its folder"],
        [{ bytes: withEntry("Tavro/../../../planted") }, "leads out of its folder"],
        [{ bytes: archive({ change: "ln -s /tmp Tavro/bin/link" }) }, "neither a file nor a folder"],
        [{ bytes: archive({ change: `ln ${SERVER} Tavro/bin/link` }) }, "neither a file nor a folder"],
        [{ bytes: archive({ change: `rm ${SERVER}` }) }, SERVER],
        [{ bytes: archive({ change: `chmod -x ${PROGRAM}` }) }, PROGRAM],
    ];
    for (const [fault, expected] of cases) {
        offer(peer, fault);
        const reason = await failedCheck(driver);
        assert.ok(reason.includes(expected), `"${reason}" lacks "${expected}"`);
        assert.equal(files(), before, reason);
    }
    assert.ok(!fs.existsSync(outside));
    offer(peer);
    await driver.choose("update");
    await entryReads(driver, `Restart to move to version ${NEW_VERSION}`);
});

test("a folder that holds anything else is no installation", async (t) => {
    const { driver, peer, folder, files } = await startWithPeer(t);
    fs.writeFileSync(path.join(folder, "thesis.txt"), "");
    const before = files();
    offer(peer);
    assert.match(await failedCheck(driver), /does not lie in an installation/);
    assert.equal(files(), before);
});

test("a check shows itself, and a quit during its download leaves no remains", async (t) => {
    const { driver, peer, files } = await startWithPeer(t);
    const before = files();
    offer(peer, { download: () => gate().released });
    await driver.choose("update");
    await peer.waitForRequests(1, "/new.tar.gz");
    const checking = { id: "update", text: "Checking for an update…", enabled: false };
    assert.deepEqual(await driver.trayEntry("update"), checking);
    assert.equal(await driver.stop(), 0);
    assert.equal(files(), before);
});

test("a blank key turns updates off; a bad key or a feed in the clear fails the check", async (t) => {
    const { driver } = await startInstalled(t, "https://updates.example/", " \n");
    const { text, enabled } = await driver.trayEntry("update");
    assert.deepEqual([text, enabled], ["Updates: local version", false]);
    await driver.stop();
    const cases = [
        ["https://updates.example/", "AAAA", /not a minisign public key/],
        ["http://127.0.0.1.example/latest.json", signer.publicKey, /must be an https address/],
    ];
    for (const [feed, key, reason] of cases) {
        const { driver } = await startInstalled(t, feed, key);
        assert.match(await failedCheck(driver), reason);
        await driver.stop();
    }
});
