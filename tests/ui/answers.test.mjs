import assert from "node:assert/strict";
import { test } from "node:test";

import { Answers } from "../../packages/ui/answers.js";

// Asks for each named answer in that order, and lets them arrive in the order of `arrivals`. "drop" drops what is under
// way at that moment. Gives what was used.
async function usedOf(asked, arrivals) {
    const answers = new Answers();
    const used = [];
    const arrive = new Map();
    const asking = (name) => new Promise((resolve) => arrive.set(name, () => resolve(name)));
    const done = new Map(asked.map((name) => [name, answers.newest(asking(name), (answer) => used.push(answer))]));
    for (const name of arrivals) {
        if (name === "drop") {
            answers.drop();
            continue;
        }
        arrive.get(name)();
        await done.get(name);
    }
    return used.join(" ");
}

test("an answer is used unless a later one was, or it was dropped", async () => {
    const cases = [
        [["first", "second", "third"], "first second third"],
        [["second", "first", "third"], "second third"],
        [["first", "drop", "second", "third"], "first"],
    ];
    for (const [arrivals, used] of cases) assert.equal(await usedOf(["first", "second", "third"], arrivals), used);
});

test("a held answer settles in any order, and never once it was dropped", async () => {
    const answers = new Answers();
    const settled = [];
    const hold = (promise) => answers.hold(promise).then((text) => settled.push(text), () => settled.push("failure"));
    const kept = [hold(Promise.resolve("kept")), hold(Promise.reject(new Error("refused")))];
    await Promise.all(kept);
    hold(Promise.resolve("dropped"));
    answers.drop();
    await hold(Promise.resolve("later"));
    assert.deepEqual(settled, ["kept", "failure", "later"]);
});
