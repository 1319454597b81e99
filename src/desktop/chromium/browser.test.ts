/*
 * Runs a real `Browser` on a shell script instead of Chromium and checks by process id that
 * `close` ends both the main start and the start that was to open a window.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { Browser } from "./browser.ts";

test.runIf(process.platform === "linux")(
  "a window that is still opening when Chromium ends leaves no other Chromium behind",
  async () => {
    const profile = mkdtempSync(join(tmpdir(), "velmora-browser-"));
    const program = join(profile, "chromium");
    // `$$` is the script's own process id, and `exec` keeps that id for `sleep`, so each recorded
    // number stays the one to look for.
    writeFileSync(program, `#!/bin/sh\necho $$ >> "$0.starts"\nexec sleep 30\n`, { mode: 0o700 });
    const firstWindow = { width: 1, height: 1 };
    const browser = new Browser({
      program,
      profile,
      headless: false,
      blankAddress: "",
      firstWindow,
      extraArguments: [],
    });
    onTestFinished(() => {
      browser.kill();
      rmSync(profile, { recursive: true });
    });
    browser.openWindow(firstWindow).catch(() => {});
    const starts = () => readFileSync(`${program}.starts`, "utf8").match(/\d+/g)!.map(Number);
    await eventually(() => expect(starts()).toHaveLength(2));
    await browser.close();
    await eventually(() => {
      // Signal 0 delivers nothing; it only fails with ESRCH once the process is gone.
      for (const id of starts()) expect(() => process.kill(id, 0)).toThrow("ESRCH");
    });
  },
);
