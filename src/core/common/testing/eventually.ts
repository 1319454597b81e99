import { expect } from "vitest";

/** Tries a check until it throws nothing, for as long as the configuration lets `expect.poll` wait. */
export async function eventually(check: () => unknown): Promise<void> {
  await expect.poll(async () => void (await check())).toBeUndefined();
}
