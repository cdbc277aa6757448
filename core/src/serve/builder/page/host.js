// JSON-RPC with the chat program whose frame shows this page (the MCP Apps protocol).

const PROTOCOL_VERSION = "2026-01-26";
const METHOD_NOT_FOUND = -32601;

const post = (message) => window.parent.postMessage({ jsonrpc: "2.0", ...message }, "*");

export class Host {
    #waiting = new Map();
    #lastId = 0;
    #handlers;

    // `handlers` has a function for each notification and request that the page knows. Requests are answered with {}.
    constructor(handlers) {
        this.#handlers = new Map(Object.entries(handlers));
        window.addEventListener("message", ({ source, data }) => {
            if (source === window.parent && data?.jsonrpc === "2.0") this.#receive(data);
        });
    }

    // Gives the host's context.
    async initialize(appInfo) {
        const params = { appInfo, appCapabilities: {}, protocolVersion: PROTOCOL_VERSION };
        const result = await this.request("ui/initialize", params);
        this.notify("ui/notifications/initialized", {});
        return result?.hostContext;
    }

    notify(method, params) {
        post({ method, params });
    }

    // Without `timeoutMs` it waits for ever, because the host may be asking the person.
    request(method, params, timeoutMs) {
        const id = ++this.#lastId;
        let timer;
        return new Promise((resolve, reject) => {
            this.#waiting.set(id, { resolve, reject });
            if (timeoutMs) timer = setTimeout(() => reject(new Error("Tavro did not answer in time.")), timeoutMs);
            post({ id, method, params });
        }).finally(() => {
            clearTimeout(timer);
            this.#waiting.delete(id);
        });
    }

    #receive(message) {
        if (typeof message.method !== "string") return this.#settle(message);
        const { id, method, params } = message;
        const handler = this.#handlers.get(method);
        handler?.(params ?? {});
        if (id === undefined) return;
        post(handler ? { id, result: {} } : { id, error: { code: METHOD_NOT_FOUND, message: "Method not found" } });
    }

    #settle({ id, result, error }) {
        const waiting = this.#waiting.get(id);
        if (error) waiting?.reject(new Error(error.message || "The request failed."));
        else waiting?.resolve(result);
    }
}

// The answer inside a tool's result. A refusal is thrown with its text.
export function toolAnswer(result) {
    const text = result?.content?.find((item) => item.type === "text")?.text;
    if (result?.isError) throw new Error(text || "Tavro refused the request.");
    try {
        return result.structuredContent ?? JSON.parse(text);
    } catch {
        throw new Error("Tavro's answer could not be read.");
    }
}
