// What a script in the real window can and cannot do.

import assert from "node:assert/strict";
import { after, test } from "node:test";

import { eventually, eventuallyPasses } from "../support/js/eventually.mjs";
import { startPeer } from "../support/js/peer.mjs";
import { Program } from "../support/js/program.mjs";
import { startScreen } from "../support/js/screen.mjs";

const screen = await startScreen();
const probe = new Program("tavro-page-probe", { env: screen.env });
after(async () => {
    await probe.stop();
    await screen.stop();
});

// Runs the body of an asynchronous function in the page and gives its result.
async function inPage(body) {
    const results = () => probe.output.match(/^= .*(?=\n)/gm) ?? [];
    const count = results().length;
    probe.child.stdin.write(`${body.replaceAll("\n", " ")}\n`);
    return JSON.parse((await probe.waitFor(() => results()[count])).slice(2));
}

const pageLoaded = () => eventually(() => inPage("return !!window.tavro && document.readyState === 'complete'"));

test("the page calls commands and gets a refusal as a bare text", async () => {
    await pageLoaded();
    assert.deepEqual(await inPage("return [location.href, isSecureContext]"), ["tavro://app/", true]);
    assert.equal(await inPage("return (await tavro.invoke('get_state')).engine.available"), true);
    assert.deepEqual(await inPage("return [await tavro.invoke('open_url', {url: 'https://é.example/😀'})]"), [null]);
    await eventuallyPasses(() => assert.deepEqual(screen.session.opened(), ["https://é.example/😀"]));
    assert.equal(await inPage("return tavro.invoke('open_path', {what: 'x'}).catch((e) => e)"), "unknown folder");
    assert.match(await inPage("return webkit.messageHandlers.tavro.postMessage(null).catch(String)"), /a call is/);
});

test("the page loads its own modules, and neither runs inline code nor reaches anything else", async (t) => {
    const stranger = await startPeer();
    t.after(() => stranger.stop());
    // Programs of other tests may still call whoever had this port before, so the page has a path of its own.
    const address = stranger.url("/from-the-page");
    const url = JSON.stringify(address);
    assert.equal(await inPage("return typeof (await import('/modes.js'))"), "object");
    assert.equal(await inPage(`return fetch(${url}, {mode: 'no-cors'}).catch(() => 'refused')`), "refused");
    await inPage(`
        const add = (tag, members) => document.body.appendChild(Object.assign(document.createElement(tag), members));
        add('script', {textContent: 'window.injected = true'});
        add('img', {src: ${url}});
        add('iframe', {src: ${url}});
        add('a', {href: ${url}, target: '_blank'}).click();
        window.open(${url});
        window.marker = true;`);
    for (const place of [address, "tavro://app.example/", "file:///etc/hostname", "about:blank"])
        await inPage(`location.href = '${place}'; await new Promise((resolve) => setTimeout(resolve, 200));`);
    assert.deepEqual(await inPage("return [location.href, marker, !!window.injected]"), ["tavro://app/", true, false]);
    assert.deepEqual(stranger.requests("/from-the-page"), []);
});

test("the page can write to the clipboard", async () => {
    await inPage("await navigator.clipboard.writeText('copied by the page')");
    const paste = `import gi; gi.require_version("Gtk", "3.0"); from gi.repository import Gtk, Gdk
print(Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).wait_for_text())`;
    await eventually(() => screen.run("/usr/bin/python3", "-c", paste) === "copied by the page\n");
});

test("local storage outlives the window, and an answer for a closed window does no harm", async () => {
    await inPage("localStorage.setItem('kept', 'yes')");
    await inPage("for (let i = 0; i < 10; i++) tavro.invoke('get_state')");
    await screen.closeWindow();
    await screen.choose("Open Tavro");
    await pageLoaded();
    assert.deepEqual(await inPage("return [localStorage.getItem('kept'), !!window.marker]"), ["yes", false]);
});
