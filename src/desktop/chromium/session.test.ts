/*
 * Runs a session against a shell script that stands in for Chromium and never answers. The helper
 * starts it under a fake clock and waits until the script has noted its process id; each test then
 * moves the clock and checks how the pending `hold` fails.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { ChromiumSession } from "./session.ts";

/** A session whose Chromium never answers, and the process of each of its starts. */
async function startSilentChromium() {
  // Comes before `hold`, so that the session's deadline and silence timer follow the fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const profile = mkdtempSync(join(tmpdir(), "velmora-session-"));
  const program = join(profile, "chromium");
  // `exec` keeps the process id, so the number written is that of the sleeping process.
  writeFileSync(program, `#!/bin/sh\necho $$ >> "$0.starts"\nexec sleep 30\n`, { mode: 0o700 });
  const firstWindow = { width: 1, height: 1 };
  const options = { program, profile, headless: true, blankAddress: "", firstWindow, extraArguments: [] };
  const session = new ChromiumSession(
    async () => options,
    async () => {},
  );
  onTestFinished(() => {
    session.kill();
    vi.useRealTimers();
    rmSync(profile, { recursive: true });
  });
  const failure = session.hold().catch((error: Error) => error.message);
  const starts = () => readFileSync(`${program}.starts`, "utf8").match(/\d+/g)!.map(Number);
  await eventually(starts);
  return { session, failure, starts };
}

test.runIf(process.platform === "linux")("a Chromium that never answers is ended and reported", async () => {
  const { failure, starts } = await startSilentChromium();
  // Fires the silence timer and also passes the 5-second profile deadline, so `launch` reports the
  // failure instead of trying again.
  vi.advanceTimersByTime(60_000);
  expect(await failure).toBe("Chromium, which shows Velmora's windows, did not start. (It did not answer.)");
  // Signal 0 only asks whether the process exists.
  expect(() => process.kill(starts()[0]!, 0)).toThrow("ESRCH");
});

test.runIf(process.platform === "linux")(
  "a Chromium whose last page closes while it starts is not started again",
  async () => {
    const { session, failure, starts } = await startSilentChromium();
    // Takes the page count from 1 to 0, which stops the session and ends the retry loop.
    session.release();
    vi.advanceTimersByTime(3000);
    expect(await failure).toBe("Chromium was stopped while it started.");
    expect(starts()).toHaveLength(1);
  },
);
