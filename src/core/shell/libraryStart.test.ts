import { readFileSync, writeFileSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { defaultLayoutPath, defaultStatePath } from "#core/library/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import type { Shell } from "#desktop/shell.ts";
import { openLayouts, openLibrary } from "./libraryStart.ts";

test("a start without its library or layouts tells the user where they are", async () => {
  for (const level of ["error", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const folder = temporaryFolder(onTestFinished);
  const shell = { folder: () => folder } as unknown as Shell;
  expect((await openLibrary(shell)).notice).toBeUndefined();

  for (const [path, open] of [
    [defaultStatePath(folder), openLibrary],
    [defaultLayoutPath(folder), openLayouts],
  ] as const) {
    writeFileSync(path, "damaged");
    const { notice } = await open(shell);
    expect(notice?.level).toBe("error");
    const [, preserved] = /The file was preserved at (.*);/.exec(notice!.message)!;
    expect(readFileSync(preserved!, "utf8")).toBe("damaged");
  }
});
