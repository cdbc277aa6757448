// Gives the page in an ordinary browser what the window gives it: the commands, with a refusal as a bare text.
window.tavro = {
    async invoke(name, args = {}) {
        let response;
        try {
            response = await fetch(`/invoke/${encodeURIComponent(name)}`, { method: "POST", body: JSON.stringify(args) });
        } catch (error) {
            throw error.message;
        }
        const reply = await response.json().catch(() => ({ error: `the driver answered HTTP ${response.status}` }));
        if (!response.ok) throw reply.error;
        return reply;
    },
};
