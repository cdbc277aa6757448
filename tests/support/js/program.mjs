// A program as a process of the test.

import { spawn } from "node:child_process";
import { once } from "node:events";
import net from "node:net";

import { eventually } from "./eventually.mjs";
import { builtFile } from "./paths.mjs";

const running = new Set();
process.on("exit", () => running.forEach((child) => child.kill("SIGKILL")));

// A port for a server that is about to start, found as in libs/net/unused_port.cpp: a connection that the listener's
// side closed first keeps the system from handing the port to another test meanwhile.
export async function freePort() {
    const listener = net.createServer((connection) => connection.end());
    await new Promise((resolve) => listener.listen(0, "127.0.0.1", resolve));
    const { port } = listener.address();
    await once(net.connect(port, "127.0.0.1").resume(), "close");
    await new Promise((resolve) => listener.close(resolve));
    return port;
}

// As `fetch`, on a connection of its own. Node.js keeps a connection for later requests, and a test that was held up for
// half a minute, as by a program that it waited for, would send its next one where the server has closed it.
export function fetchAnew(url, { headers, ...options } = {}) {
    return fetch(url, { ...options, headers: { ...headers, connection: "close" } });
}

export class Program {
    // What it wrote on standard output and standard error so far.
    output = "";

    // `file` is a name in the build folder or an absolute path. The program gets `env` and a PATH, nothing else.
    constructor(file, { args = [], env = {}, cwd } = {}) {
        this.child = spawn(builtFile(file), args, { cwd, env: { PATH: "/usr/bin:/bin", ...env } });
        running.add(this.child);
        for (const stream of [this.child.stdout, this.child.stderr])
            stream.setEncoding("utf8").on("data", (text) => (this.output += text));
        this.child.on("error", (error) => (this.output += error.message));
        // Resolves with the exit status, or with the name of the signal that ended the program.
        this.ended = new Promise((resolve) => {
            this.child.on("close", (status, signal) => {
                running.delete(this.child);
                resolve(status ?? signal);
            });
        });
    }

    get isRunning() {
        return running.has(this.child);
    }

    // As `eventually`, but fails at once, with the program's output, when the program ends first.
    async waitFor(check) {
        const value = await eventually(() => !this.isRunning || check(), String(check));
        if (!this.isRunning) throw new Error(`${this.child.spawnfile} ended early:\n${this.output}`);
        return value;
    }

    // Waits until the address gives any HTTP answer.
    async waitForHttp(url) {
        await this.waitFor(async () => (await fetchAnew(url)).arrayBuffer());
    }

    stop(signal = "SIGTERM") {
        this.child.kill(signal);
        return this.ended;
    }
}
