import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openWorkingFolder } from "./workingFolder.ts";

test.each<[string, (temp: string) => unknown, string]>([
  ["the user's own", () => {}, "temp/Velmora"],
  ["the user's own, with an open folder of ours", (temp) => mkdirSync(join(temp, "Velmora")), "temp/Velmora"],
  ["shared by all users", (temp) => chmodSync(temp, 0o1777), "userData/temp"],
  ["holding a planted link", (temp) => symlinkSync(join(temp, ".."), join(temp, "Velmora")), "userData/temp"],
  [
    "no folder",
    (temp) => {
      rmSync(temp, { recursive: true });
      writeFileSync(temp, "");
    },
    "userData/temp",
  ],
])("with a temporary folder that is %s", async (_, prepare, expected) => {
  const home = mkdtempSync(join(tmpdir(), "velmora-working-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, "temp"), 0o700);
  prepare(join(home, "temp"));
  const folder = await openWorkingFolder({ folder: (name) => join(home, name) });
  expect(folder).toBe(join(home, expected));
  expect(statSync(folder).mode & 0o777).toBe(0o700);
});
