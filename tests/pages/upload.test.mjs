// The page behind the link with which a person sends one file.

import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { after, test } from "node:test";

import { assertAccessible, launchBrowser, screenshot, withPage } from "../support/js/browser.mjs";
import { assertReachedByTab } from "../support/js/keyboard.mjs";
import { tempFolder } from "../support/js/paths.mjs";
import { startServer } from "../support/js/server.mjs";

test("an impatient person's file is stored once and never called a failure", async (t) => {
    const [server, browser] = await Promise.all([startServer(), launchBrowser()]);
    after(() => Promise.all([server.stop(), browser.close()]));
    const { upload_url: link } = await server.tool("file_upload_request", {});
    const options = { viewport: { width: 720, height: 480 }, expectedErrors: [/status of 4[01]0/] };
    await withPage(browser, options, async (page) => {
        await page.goto(server.url(new URL(link, server.url()).pathname));
        await assertReachedByTab(page);
        const message = page.getByRole("status");
        await page.getByRole("button", { name: "Send" }).click();
        assert.equal(await message.textContent(), "Choose a file first.");

        const puts = [];
        const file = { name: "sales.csv", mimeType: "text/csv", buffer: Buffer.from("a,b\n") };
        await page.getByLabel("File").setInputFiles(file);
        const stray = { contentType: "text/html", body: "<title>Sign in to the proxy</title>" };
        const isPut = (url) => url.searchParams.has("name");
        await page.route(isPut, (call) => call.fulfill(stray), { times: 1 });
        await page.getByRole("button", { name: "Send" }).click();
        await message.getByText(/^Something between this page and Tavro answered in its place/).waitFor();

        const workbook = Buffer.from("PK\x03\x04\x14\0\0\0\x08\0xl/workbook.xml");
        await page.getByLabel("File").setInputFiles({ name: "bank.xlsx", mimeType: "", buffer: workbook });
        await page.getByRole("button", { name: "Send" }).click();
        await message.getByText(/^This file is in a program's own format, not CSV\. Save it as CSV/).waitFor();

        const growing = path.join(tempFolder(), "growing.csv");
        fs.writeFileSync(growing, "a,b\n1,2\n");
        // Chromium tells a change by the second in which it was made.
        fs.utimesSync(growing, 1, 1);
        await page.getByLabel("File").setInputFiles(growing);
        // The browser notes the file's size and time when the page first asks for one.
        assert.equal(await page.getByLabel("File").evaluate((input) => input.files[0].size), 8);
        fs.appendFileSync(growing, "3,4\n");
        await page.getByRole("button", { name: "Send" }).click();
        await message.getByText(/it has changed since you chose it\. Choose it again\.$/).waitFor();

        await page.getByRole("heading").evaluate((heading) => {
            const dataTransfer = new DataTransfer();
            dataTransfer.items.add(new File(["a,b\n"], "sales.csv", { type: "text/csv" }));
            const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
            if (heading.dispatchEvent(event)) throw new Error("the browser would leave the page to show the file");
        });
        page.on("request", (request) => request.method() === "PUT" && puts.push(request));
        await page.getByRole("button", { name: "Send" }).dblclick();
        await message.getByText(/^Done\. .*\(sales\.csv\)/).waitFor();
        assert.ok(await page.getByRole("button", { name: "Send" }).isDisabled());
        assert.equal(puts.length, 1);
        await assertAccessible(page);
        await screenshot(page, "upload");

        const again = await page.reload();
        assert.equal(again.status(), 410);
        await page.getByRole("heading", { name: "This link no longer works" }).waitFor();
        assert.equal(await page.getByRole("button").count(), 0);
        await assertAccessible(page);
        await screenshot(page, "upload-closed");
    });
});
