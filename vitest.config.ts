import { defineConfig } from "vitest/config";
import { pageScript } from "./scripts/pageScript.ts";

/** On a busy machine everything can take seconds. */
const expectation = { poll: { timeout: 15_000 } };

/** "unit" tests stand beside their file; "app" tests drive the built application through its real window. */
export default defineConfig({
  test: {
    projects: [
      {
        plugins: [pageScript()],
        test: {
          name: "unit",
          // Style sheets that are read as text keep it.
          css: { include: /\.css\?raw$/ },
          include: ["src/**/*.test.{ts,tsx}", "simulators/**/*.test.ts"],
          expect: expectation,
          testTimeout: 20_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: "app",
          include: ["tests/**/*.test.ts"],
          expect: expectation,
          testTimeout: 120_000,
          hookTimeout: 60_000,
          maxWorkers: 5,
        },
      },
    ],
  },
});
