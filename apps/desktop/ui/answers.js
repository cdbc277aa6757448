// Keeps answers that come late, or with members missing, from doing harm. Nothing here draws or sends.

// A stretch of time to which answers belong: a sign-in, the visit of a workspace, one attempt to connect.
export class Era {
    #number = 0;

    // Begins the next era. What was held in this one is dropped.
    end() {
        this.#number += 1;
    }

    // Settles as the promise does, but never once the era has ended: the code that awaits it just does not go on.
    // Whoever ends an era therefore also resets what that code would have, such as a busy button.
    hold(promise) {
        const asked = this.#number;
        return new Promise((resolve, reject) => {
            const whileCurrent = (settle) => (result) => asked === this.#number && settle(result);
            promise.then(whileCurrent(resolve), whileCurrent(reject));
        });
    }
}

// Gives a function (promise, use) for a question that is asked again and again. It passes an answer to `use` unless
// the answer to a later asking was used already.
export function newestOnly() {
    let asked = 0;
    let used = 0;
    return async (promise, use) => {
        const turn = ++asked;
        const answer = await promise;
        if (turn < used) return;
        used = turn;
        use(answer);
    };
}

export function sleep(milliseconds) {
    return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

// The members of what should be a list, without the null ones.
export function listOf(value) {
    return Array.isArray(value) ? value.filter((member) => member !== null && member !== undefined) : [];
}
