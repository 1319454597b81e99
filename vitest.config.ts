import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { pageScript } from "./scripts/pageScript.ts";
import { PATIENCE_MS } from "./src/core/common/testing/patience.ts";

const patience = {
  expect: { poll: { timeout: PATIENCE_MS } },
  testTimeout: 2 * PATIENCE_MS,
  hookTimeout: 2 * PATIENCE_MS,
};

/** Files that take a minute or more, by their folder or name. They begin first, so that the end waits for none alone. */
const LONG_FILES =
  /\/tests\/(capture|cloud|day|oneLook|editor\/(stage|editor)|page\/views)|(webcamRecorder|readChart|cameraEverywhere|randomEdits)\.test/;

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const isLong = ({ moduleId }: TestSpecification) => LONG_FILES.test(moduleId);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

/** Vitest's own option, as in `--sequence.shuffle.files`, has no say beside a sequencer. */
const asksForOrder = process.argv.some((argument) => argument.startsWith("--sequence"));

const FEW_PROCESSORS = "src/core/common/testing/fewProcessors.ts";

/** These try Chromium as the desktop, or installers for others. */
const WITHOUT_ELECTRON = ["tests/desktop/**"];
/** These record a window of an X display, or press with its own pointer. */
const ON_X_DISPLAY = ["tests/capture/{panels,realWindow}.test.ts"];

/** "unit" tests stand beside their file; "app" tests drive the built application through its real window. */
export default defineConfig({
  test: {
    globalSetup: "src/core/common/testing/temporaryFolder.ts",
    sequence: asksForOrder ? {} : { sequencer: LongFilesFirst },
    projects: [
      {
        plugins: [pageScript()],
        test: {
          name: "unit",
          // Style sheets that are read as text keep it.
          css: { include: /\.css\?raw$/ },
          include: ["src/**/*.test.{ts,tsx}", "simulators/**/*.test.ts"],
          // A process for each file takes more time than the tests.
          isolate: false,
          maxWorkers: availableParallelism(),
          setupFiles: ["src/core/common/testing/restoreGlobals.ts", FEW_PROCESSORS],
          env: { PROCESSORS_OF_WORKER: "2" },
          ...patience,
        },
      },
      {
        test: {
          name: "app",
          include: ["tests/**/*.test.ts"],
          exclude: [
            ...(process.env.VELMORA_ELECTRON ? WITHOUT_ELECTRON : []),
            ...(process.platform === "linux" ? [] : ON_X_DISPLAY),
          ],
          ...patience,
          testTimeout: 300_000,
          // Vitest would leave one processor to itself, but these wait for windows most of the time.
          maxWorkers: availableParallelism(),
          setupFiles: FEW_PROCESSORS,
          env: { PROCESSORS_OF_WORKER: "4" },
        },
      },
    ],
  },
});
