import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { InstallAttempt } from "./installAttempt.ts";

test("an update counts as refused as long as the version that it was to replace still runs", () => {
  const path = join(temporaryFolder(onTestFinished), "update.json");
  const start = (version: string) => new InstallAttempt(path, version);
  expect(start("1.0").refused).toBeUndefined();
  start("1.0").note("2.0");
  expect(start("1.0").refused).toBe("2.0");
  expect(start("2.0").refused).toBeUndefined();
});
