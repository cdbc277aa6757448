// What SQL defines, `sql_query` answers as PostgreSQL does on the same data: from tables and views, plain and
// persisted, with a policy and without. The statements are made up, and the same in each run, so that a new fault comes
// from what was changed. By hand, this plays 100000 others:
//
//   TAVRO_STATEMENTS=100000 TAVRO_SEED=7 node --test tests/server/two_engines.test.mjs

import assert from "node:assert/strict";
import { test } from "node:test";

import { Choices } from "./two_engines/choices.mjs";
import { Engines } from "./two_engines/engines.mjs";

const { TAVRO_STATEMENTS = 2400, TAVRO_SEED = 1 } = process.env;
const FIRST_SEED = Number(TAVRO_SEED);
const WITH_ONE_FILLING = 300, AT_ONCE = 20, MOST_FAULTS = 10;

// Gives the first fault that the seed leads to, or null.
async function firstFault(engines, seed) {
    const choices = Choices.random(seed);
    await engines.fill(choices);
    for (let count = 0; count < WITH_ONE_FILLING; count += AT_ONCE) {
        const statements = Array.from({ length: AT_ONCE }, () => {
            const start = choices.made.length;
            return { ...engines.statement(choices), decisions: choices.made.slice(start) };
        });
        const faults = await engines.faults(statements);
        const at = faults.findIndex(Boolean);
        if (at >= 0) return engines.describe(statements[at].decisions, faults[at].person);
    }
    return null;
}

test("our answers are those of another engine", async (context) => {
    const engines = await Engines.start(context);
    const faults = [];
    for (let seed = FIRST_SEED; (seed - FIRST_SEED) * WITH_ONE_FILLING < TAVRO_STATEMENTS; ++seed) {
        const fault = await firstFault(engines, seed);
        if (fault) faults.push(`-- TAVRO_STATEMENTS=1 TAVRO_SEED=${seed}\n${fault}`);
        if (faults.length === MOST_FAULTS) break;
    }
    assert.equal(faults.length, 0, faults.join("\n\n"));
});
