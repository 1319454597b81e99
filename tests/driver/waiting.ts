const LOOK_AGAIN_MS = 30;
export const PATIENCE_MS = 30_000;

/** Asks until the answer is something other than undefined, null or false; says what it waited for when it gives up. */
export async function waitUntil<T>(
  what: string,
  ask: () => Promise<T | undefined | null | false> | T | undefined | null | false,
  patienceMs = PATIENCE_MS,
): Promise<T> {
  const end = Date.now() + patienceMs;
  let lastError = "";
  for (;;) {
    try {
      const answer = await ask();
      if (answer) return answer;
      lastError = "";
    } catch (error) {
      lastError = ` (${error instanceof Error ? error.message : String(error)})`;
    }
    if (Date.now() > end) throw new Error(`Waited ${patienceMs} ms in vain for ${what}${lastError}.`);
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}
