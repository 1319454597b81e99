import { afterAll, vi } from "vitest";

/** Unit tests share their processes: what a file has put in place of the real thing is gone before the next one. */
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});
