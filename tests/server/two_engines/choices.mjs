// Random decisions that can be repeated, and made simpler one by one.

// Numbers from 0 up to 1 that the seed decides.
function randomNumbers(seed) {
    let state = seed >>> 0;
    return () => {
        state = (state + 0x6d2b79f5) >>> 0;
        let mixed = Math.imul(state ^ (state >>> 15), state | 1);
        mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
        return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
    };
}

// Whoever decides by these gives the simplest possibility the number 0.
export class Choices {
    made = [];

    constructor(decide) {
        this.decide = decide;
    }
    static random(seed) {
        const next = randomNumbers(seed);
        return new Choices((below) => Math.floor(next() * below));
    }
    // Decides as before, and simply where nothing was decided before.
    static repeated(made) {
        let at = 0;
        return new Choices((below) => Math.min(made[at++] ?? 0, below - 1));
    }

    pick(below) {
        this.made.push(this.decide(below));
        return this.made.at(-1);
    }
    chance(percent) {
        return this.pick(100) >= 100 - percent;
    }
    one(list) {
        return list[this.pick(list.length)];
    }
    shuffled(list) {
        const rest = [...list];
        return list.map(() => rest.splice(this.pick(rest.length), 1)[0]);
    }
}

const isSimpler = (one, other) => {
    if (one.length !== other.length) return one.length < other.length;
    const first = one.findIndex((choice, at) => choice !== other[at]);
    return first >= 0 && one[first] < other[first];
};

function* simplified(made) {
    const replaced = (at, length, ...by) => [...made.slice(0, at), ...by, ...made.slice(at + length)];
    for (const length of [64, 16, 4, 2, 1])
        for (let at = 0; at < made.length; at += length) yield* [replaced(at, length), replaced(at, length, 0)];
    for (const [at, choice] of made.entries())
        for (const lower of choice > 0 ? new Set([0, choice >> 1, choice - 1]) : []) yield replaced(at, 1, lower);
}

// Makes the decisions simpler while what they are for stays. `keeping` gets some lists of decisions, and resolves for
// each with those that were really made, or with null if that is lost.
export async function simplest(made, keeping) {
    const AT_ONCE = 16;
    for (let next = 0, since = 0; ; ) {
        const changes = [...simplified(made)];
        if (since >= changes.length) return made;
        const tried = Array.from({ length: AT_ONCE }, (_, i) => changes[(next + i) % changes.length]);
        const better = (await keeping(tried)).find((used) => used && isSimpler(used, made));
        if (better) [made, since] = [better, 0];
        else [next, since] = [next + AT_ONCE, since + AT_ONCE];
    }
}
