import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { keepLog } from "./logFile.ts";

test("the log holds what the core says, without the parameters that open a stored file, and never grows without end", () => {
  for (const level of ["log", "info", "warn", "error"] as const) {
    const say = vi.spyOn(console, level).mockImplementation(() => {});
    onTestFinished(() => say.mockRestore());
  }
  const folder = join(temporaryFolder(onTestFinished), "logs");
  const file = keepLog(folder, 2000);
  console.warn("[upload]", { url: "https://storage.example.com/clip.mp4?signature=secret" });
  expect(readFileSync(file, "utf8")).toMatch(
    /Z warn \[upload\] \{ url: 'https:\/\/storage\.example\.com\/clip\.mp4\?…' \}\n$/,
  );
  for (let line = 0; line < 500; line++) console.log("[clips] line", line);
  expect(readdirSync(folder).sort()).toEqual(["velmora.log", "velmora.log.old"]);
  expect(readFileSync(file, "utf8").length).toBeLessThan(2100);
  expect(readFileSync(file, "utf8")).toContain("[clips] line 499");
});
