// The page behind the link with which a person sends one file.

import assert from "node:assert/strict";
import { after, test } from "node:test";

import { assertAccessible, launchBrowser, screenshot, withPage } from "../support/js/browser.mjs";
import { startServer } from "../support/js/server.mjs";

test("an impatient person's file is stored once and never called a failure", async (t) => {
    const [server, browser] = await Promise.all([startServer(), launchBrowser()]);
    after(() => Promise.all([server.stop(), browser.close()]));
    const { upload_url: link } = await server.tool("file_upload_request", { purpose: "sales" });
    await withPage(browser, { viewport: { width: 720, height: 480 } }, async (page) => {
        await page.goto(server.url(new URL(link, server.url()).pathname));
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

        page.on("request", (request) => request.method() === "PUT" && puts.push(request));
        await page.getByRole("button", { name: "Send" }).dblclick();
        await message.getByText(/^Done\. .*\(sales\.csv\)/).waitFor();
        assert.ok(await page.getByRole("button", { name: "Send" }).isDisabled());
        assert.equal(puts.length, 1);
        await assertAccessible(page);
        await screenshot(page, "upload");
    });
});
