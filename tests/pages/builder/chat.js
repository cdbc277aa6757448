// The chat program's side, in the browser: the protocol's own bridge around a frame that allows scripts only.

import { AppBridge, PostMessageTransport } from "@modelcontextprotocol/ext-apps/app-bridge";

window.showScreen = async ({ input, result, theme }) => {
    const frame = Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts" });
    document.body.append(frame);
    const capabilities = { openLinks: {}, serverTools: {}, message: { text: {} } };
    const bridge = new AppBridge(null, { name: "chat", version: "1" }, capabilities, { hostContext: { theme } });
    bridge.oncalltool = (params) => window.callTool(params);
    bridge.onopenlink = (params) => window.askChat(params);
    bridge.onmessage = (params) => window.askChat(params);
    bridge.onsizechange = ({ height }) => (frame.style.height = `${height}px`);
    const initialized = new Promise((resolve) => (bridge.oninitialized = resolve));
    await bridge.connect(new PostMessageTransport(frame.contentWindow, frame.contentWindow));
    frame.src = "/screen";
    await initialized;
    await bridge.sendToolInput({ arguments: input });
    await (result ? bridge.sendToolResult(result) : bridge.sendToolCancelled({}));
    window.bridge = bridge;
};
