// Runs before the page's own scripts and gives them the application's commands.
window.tavro = Object.freeze({
    async invoke(name, args) {
        const call = [String(name), JSON.stringify(args ?? {})];
        try {
            return JSON.parse(await window.webkit.messageHandlers.tavro.postMessage(call));
        } catch (error) {
            // WebKit wraps a refusal in an Error, and the page expects the bare sentence.
            throw error.message;
        }
    },
});
