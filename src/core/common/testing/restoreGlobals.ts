import { afterAll, vi } from "vitest";

/**
 * Unit tests share their processes. So what a test file has mocked is put back after it, and the next file loads all
 * modules anew, as they may keep state.
 */
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.resetModules();
});
