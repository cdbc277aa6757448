// One builder session as the page knows it: the last state, what the person has chosen so far, and the requests.

import { Answers } from "@tavro/ui/answers.js";

import { toolAnswer } from "./host.js";

const POLL_MS = 1000;
const CALL_TIMEOUT_MS = 60_000;
const AGENT_IDLE_LIMIT_S = 120;
// Every op answers with the session's state, but for these two. The chat program may answer in Tavro's place, so an
// answer counts only with the member that names it.
const ANSWERS = new Map([["open_browser", "opened"], ["install_extension", "folder"]]);
const WHY = "The person follows the connector builder on its screen.";

export class Session {
    state = null;
    // What the person has chosen in the current phase and not sent yet.
    draft = {};
    // The answer of "install_extension".
    extension = null;
    pollProblem = "";
    actionProblem = "";
    // Why the chat program did not open a link or send a message.
    hostProblem = "";
    acting = false;
    resuming = false;

    #host;
    #changed;
    #id = null;
    #stopped = false;
    #polls = new Answers();
    // The phase that an action led to while the agent was paused; null once the agent is back.
    #unattendedPhase = null;

    constructor(host, changed) {
        this.#host = host;
        this.#changed = changed;
    }

    // Follows the session that the result of `connector_builder_open` names.
    open(result) {
        if (this.#id) return;
        try {
            this.#id = toolAnswer(result)?.session ?? toolAnswer({ content: result.content })?.session;
            if (!this.#id) throw new Error("Tavro's answer names no session.");
            this.pollProblem = "";
            this.#poll();
        } catch (error) {
            this.fail(error.message);
        }
    }

    fail(problem) {
        this.#update({ pollProblem: problem });
    }

    stop() {
        this.#stopped = true;
    }

    get agentHasStopped() {
        const { paused, claude_idle_s: idle } = this.state;
        return paused === true || this.#unattendedPhase !== null || idle > AGENT_IDLE_LIMIT_S;
    }

    choose(choice) {
        Object.assign(this.draft, choice);
        this.#changed();
    }

    // Sends one op of the person, and tells whether it was accepted.
    async act(op, args = {}) {
        if (this.acting) return false;
        const wasPaused = this.state.paused === true;
        this.#update({ acting: true, actionProblem: "", hostProblem: "" });
        try {
            const answer = await this.#call(op, args);
            if (op === "install_extension") this.extension = answer;
            if (answer.phase === undefined) return true;
            if (wasPaused) this.#unattendedPhase = answer.phase;
            this.#take(answer);
            return true;
        } catch (error) {
            this.actionProblem = error.message;
            return false;
        } finally {
            this.#polls.drop();
            this.#update({ acting: false });
        }
    }

    async resume() {
        const message = { role: "user", content: [{ type: "text", text: this.state.resume_text }] };
        this.#update({ resuming: true });
        await this.#askHost("ui/message", message, "The message was not sent: write it in the chat yourself.");
        this.#update({ resuming: false });
    }

    openLink(url) {
        return this.#askHost("ui/open-link", { url }, `The address was not opened: ${url}`);
    }

    // However the host declines, `refusal` is shown, because it tells the person how to go on by hand.
    async #askHost(method, params, refusal) {
        this.#update({ hostProblem: "" });
        const declined = await this.#host.request(method, params).then((result) => result?.isError, () => true);
        if (declined) this.#update({ hostProblem: refusal });
    }

    #update(members) {
        Object.assign(this, members);
        this.#changed();
    }

    async #call(op, args) {
        const params = { name: "connector_builder_app", arguments: { session: this.#id, op, ...args, why: WHY } };
        const answer = toolAnswer(await this.#host.request("tools/call", params, CALL_TIMEOUT_MS));
        if (answer?.[ANSWERS.get(op) ?? "phase"] === undefined) throw new Error("Tavro's answer could not be read.");
        return answer;
    }

    async #poll() {
        if (this.#stopped || this.state?.phase === "done") return;
        const started = performance.now();
        try {
            // When a poll overlaps an action, nothing tells which answer is the newer one, so the action's is kept.
            await this.#polls.newest(this.#call("state"), (state) => this.acting || this.#take(state));
            this.pollProblem = "";
        } catch (error) {
            this.pollProblem = error.message;
        }
        setTimeout(() => this.#poll(), POLL_MS - (performance.now() - started));
        this.#changed();
    }

    #take(state) {
        const agentCalled = state.claude_idle_s === null || state.claude_idle_s < this.state?.claude_idle_s;
        if (agentCalled || state.phase !== this.#unattendedPhase) this.#unattendedPhase = null;
        if (state.phase !== this.state?.phase) this.draft = {};
        this.state = state;
    }
}
