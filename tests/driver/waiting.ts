import { PATIENCE_MS } from "#core/common/testing/patience.ts";

const [LOOK_AGAIN_MS, LATER_MS] = [30, 250];

/** Asks until the answer is something other than undefined, null or false; says what it waited for when it gives up. */
export async function waitUntil<T>(
  what: string,
  ask: () => Promise<T | undefined | null | false> | T | undefined | null | false,
  patienceMs = PATIENCE_MS,
): Promise<T> {
  const began = Date.now();
  let lastError = "";
  for (;;) {
    try {
      const answer = await ask();
      if (answer) return answer;
      lastError = "";
    } catch (error) {
      lastError = ` (${error instanceof Error ? error.message : String(error)})`;
    }
    const waited = Date.now() - began;
    if (waited > patienceMs) throw new Error(`Waited ${patienceMs} ms in vain for ${what}${lastError}.`);
    // Each question takes time from what is waited for, so the longer that takes, the rarer they come.
    const pause = Math.min(LATER_MS, Math.max(LOOK_AGAIN_MS, waited / 20));
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}
