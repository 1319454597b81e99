import { defineConfig } from "vitest/config";
import { pageScript } from "./scripts/pageScript.ts";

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
          testTimeout: 20_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: "app",
          include: ["tests/**/*.test.ts"],
          testTimeout: 120_000,
          hookTimeout: 60_000,
          maxWorkers: 5,
        },
      },
    ],
  },
});
