import { afterAll, vi } from "vitest";

/**
 * Unit tests share their processes. What a file has put in place of the real thing is gone before the next one, which
 * gets modules of its own: theirs may keep state.
 */
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.resetModules();
});
