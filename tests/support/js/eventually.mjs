import { setTimeout as sleep } from "node:timers/promises";

// It only ends what hangs: among others on two busy cores, a test takes ten times as long as alone.
export const PATIENCE_MS = 180_000;

// Repeats `check` until it neither throws nor gives false, null or undefined, and gives its value.
export async function eventually(check, what = String(check)) {
    const deadline = Date.now() + PATIENCE_MS;
    for (;;) {
        try {
            const value = await check();
            if (value !== false && value !== null && value !== undefined) return value;
            throw new Error(`the test waited in vain for ${what}`);
        } catch (error) {
            if (Date.now() > deadline) throw error;
        }
        await sleep(20);
    }
}

// Repeats the assertions until they hold; else fails with the last failure.
export function eventuallyPasses(assertions) {
    return eventually(async () => {
        await assertions();
        return true;
    });
}
