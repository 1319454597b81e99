import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

/** Tries a check until it throws nothing. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, PATIENCE_MS);
