// The window's page from the sources, served by a peer under /app/ as the online service does.

import fs from "node:fs";
import path from "node:path";

import { sourceFile } from "../../support/js/paths.mjs";
import { startPeer } from "../../support/js/peer.mjs";

const FOLDERS = ["apps/desktop/ui", "packages/ui"];
const POLICY = "default-src 'self'; img-src 'self' data:";
const TYPES = {
    ".html": "text/html",
    ".js": "text/javascript",
    ".css": "text/css",
    ".svg": "image/svg+xml",
    ".png": "image/png",
    ".webmanifest": "application/manifest+json",
};

function pageFile(request) {
    const name = request.path.match(/^\/app\/(.*)$/)?.[1];
    if (name === undefined) return { status: 404 };
    const file = FOLDERS.map((folder) => sourceFile(folder, name || "index.html")).find(fs.existsSync);
    if (!file) return { status: 404 };
    const headers = { "content-type": TYPES[path.extname(file)], "content-security-policy": POLICY };
    return { headers, body: fs.readFileSync(file) };
}

export async function servePage() {
    const peer = await startPeer();
    peer.otherwise(pageFile);
    return peer;
}
