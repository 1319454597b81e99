import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

/** Tries a check until it throws nothing. */
export const eventually = <T>(check: () => T | Promise<T>, patienceMs = PATIENCE_MS): Promise<T> =>
  // biome-ignore lint/plugin: here it gets its patience
  vi.waitFor(check, patienceMs);
