// Where the tests find the sources and what was built from them.

import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("../../..", import.meta.url));

export const sourceFile = (...names) => path.join(ROOT, ...names);

export const builtFile = (...names) => path.resolve(process.env.TAVRO_BUILD ?? sourceFile("build"), ...names);

const folders = [];
process.on("exit", () => folders.forEach((folder) => fs.rmSync(folder, { recursive: true, force: true })));

// A new empty folder that is removed when the test file ends.
export function tempFolder() {
    folders.push(fs.mkdtempSync(path.join(os.tmpdir(), "tavro-test-")));
    return folders.at(-1);
}
