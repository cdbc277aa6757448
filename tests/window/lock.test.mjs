import assert from "node:assert/strict";
import { test } from "node:test";

import * as lock from "../../apps/desktop/ui/lock.js";
import { LOCKED, OPEN, PROTECTED } from "./support/sample.mjs";

test("what each state of the lock offers", () => {
    const withKey = { ...LOCKED, has_recovery: true };
    // The columns: screen, main button, the account's button, protection offered, can turn on, can turn off.
    const cases = [
        [null, [null, "touch", false, false, false, false]],
        [OPEN, [null, "touch", true, true, true, false]],
        [{ ...OPEN, availability: "needs_signed_build" }, [null, "touch", true, false, false, false]],
        [PROTECTED, [null, "touch", true, false, false, true]],
        [withKey, ["unlock", "touch", true, false, false, true]],
        [{ ...LOCKED, recovery_primary: true }, ["unlock", "touch", true, false, false, true]],
        [{ ...withKey, recovery_primary: true }, ["unlock", "recovery", true, false, false, true]],
        [{ ...withKey, availability: "no_biometrics" }, ["unlock", "recovery", false, false, false, true]],
    ];
    for (const [record, expected] of cases) {
        const { state, canEnable, canDisable } = lock.settingsLine(record);
        const offers = [lock.lockScreen, lock.unlockPrimary, lock.touchOffered, lock.protectOffered];
        assert.deepEqual([...offers.map((offer) => offer(record)), canEnable, canDisable], expected);
        assert.equal(state, record?.protected ? "Protected by your Google account" : "Not protected");
    }
});

test("an account is named where another one, or nobody, is signed in", () => {
    const identity = { email: "ana@x.example" };
    const signedIn = (email) => ({ lock: PROTECTED, identity, account: { email } });
    const cases = [
        [signedIn("ana@x.example"), ""],
        [signedIn("bo@x.example"), "ana@x.example"],
        [{ ...signedIn("bo@x.example"), identity: null }, ""],
        [{ ...signedIn("bo@x.example"), lock: OPEN }, ""],
    ];
    for (const [reply, holder] of cases) assert.equal(lock.otherHolder(reply), holder, JSON.stringify(reply));
    assert.match(lock.settingsLine(PROTECTED, "ana@x.example").reason, /ana@x\.example/);

    const engine = { running: true };
    assert.match(lock.openDataLine({ engine, lock: PROTECTED, identity }), /still open.*ana@x\.example/);
    for (const reply of [{ engine, lock: OPEN }, { engine, lock: LOCKED }, { engine: {}, lock: PROTECTED }])
        assert.equal(lock.openDataLine(reply), "");
});

test("Settings says why protection cannot be had", () => {
    assert.equal(lock.settingsLine({ availability: "unsupported", reason: "No." }).reason, "No.");
    assert.equal(lock.settingsLine({ availability: "web", reason: "" }).reason, "Protection is not available.");
});

test("a recovery key counts as saved once it was copied or its beginning typed", () => {
    const key = "KQZM-7HXA";
    const cases = [
        [{ key, typed: "" }, false], [{ key, copied: true }, true], [{ key, typed: "kqzm" }, true],
        [{ key, typed: "KQ-ZM" }, true], [{ key, typed: "KQZA" }, false], [{ key, typed: "KQZ" }, false],
        [{ key: "", typed: "KQZM" }, false],
    ];
    for (const [input, saved] of cases) assert.equal(lock.canConfirmSaved(input), saved, JSON.stringify(input));
});

test("the texts of the unlock screen", () => {
    const choose = ". Choose that Google account in the browser.";
    const cases = [
        [lock.waitText(0), ""],
        [lock.waitText(30), "Too many tries. Wait 30 seconds."],
        [lock.unlockOutcome("fallback"), "fallback"],
        [lock.unlockOutcome("weird"), "error"],
        [lock.unlockWho("acme", null), "Workspace “acme”. Use the Google account you protected it with."],
        [lock.unlockWho("", { email: "a@b.c", service: "" }), `This workspace · protected with a@b.c${choose}`],
        [
            lock.unlockWho("acme", { email: "a@b.c", service: "https://id.example/" }),
            `Workspace “acme” · protected with a@b.c · on id.example${choose}`,
        ],
    ];
    for (const [text, expected] of cases) assert.equal(text, expected);
});
