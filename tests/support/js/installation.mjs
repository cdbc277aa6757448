// Installations of the desktop application, and signed updates for them.

import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";

import { builtFile, sourceFile, tempFolder } from "./paths.mjs";

export const APP_VERSION = fs.readFileSync(sourceFile("apps/desktop/VERSION"), "utf8").trim();

// Writes a file that can be run, with its folders.
export function writeProgram(file, content) {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, content, { mode: 0o755 });
    return file;
}

// A program finds its resources from its own file, so it needs a copy and no link.
export const copyProgram = (name, file) => writeProgram(file, fs.readFileSync(builtFile(name)));

// A folder "Tavro", alone in its parent, with a built program and a script that becomes the built server.
export function install(name, folder = path.join(tempFolder(), "Tavro")) {
    const program = copyProgram(name, path.join(folder, "bin", name));
    writeProgram(path.join(folder, "Resources/tavro-core"), `#!/bin/sh\nexec '${builtFile("tavro-core")}' "$@"\n`);
    return { folder, program };
}

// `publicKey` is the text that a build carries; `sign` gives the text of the ".minisig" file.
export function makeSigner() {
    const cwd = tempFolder();
    execFileSync("minisign", ["-G", "-W", "-p", "public", "-s", "secret"], { cwd });
    return {
        publicKey: fs.readFileSync(path.join(cwd, "public"), "base64"),
        sign(bytes, comment) {
            fs.writeFileSync(path.join(cwd, "file"), bytes);
            execFileSync("minisign", ["-S", "-s", "secret", "-m", "file", "-t", comment], { cwd });
            return fs.readFileSync(path.join(cwd, "file.minisig"), "utf8");
        },
    };
}
