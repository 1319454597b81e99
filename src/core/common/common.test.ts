/*
 * Exercises the shared file, queue, sleep, log and time helpers, the file ones on real files in a
 * folder made anew for each test. The file system module is wrapped in spies, so calls reach the
 * disk until a test queues a refusal. A test that fakes a refusal or the platform registers the
 * undoing itself, since the tests share one process.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import {
  consoleLogger,
  exists,
  parseTime,
  quarantineFile,
  removeFile,
  SerialQueue,
  systemSleep,
  writeFileAtomic,
} from "./index.ts";

vi.mock("node:fs/promises", { spy: true });

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "velmora-common-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

describe("writeFileAtomic", () => {
  test("creates the folder and replaces what stood there", async () => {
    const path = join(folder, "new", "state.json");
    await writeFileAtomic(path, "one");
    await writeFileAtomic(path, "two");
    expect(await readFile(path, "utf8")).toBe("two");
    expect(await readdir(join(folder, "new"))).toEqual(["state.json"]);
  });

  // The temporary file is created with mode 0600 and then renamed over the target, so the old 0644
  // goes with the old file.
  test("writes what only its owner may read, whoever could read the file before", async () => {
    const path = join(folder, "state.json");
    await writeFile(path, "open", { mode: 0o644 });
    await writeFileAtomic(path, "private");
    expect((await stat(path)).mode & 0o777).toBe(0o600);
  });

  // A file cannot be renamed onto a folder, which makes the last step fail after the temporary
  // file was written.
  test("a failed rename leaves the target as it was and no temporary file", async () => {
    const path = join(folder, "state.json");
    await mkdir(path);
    await writeFile(join(path, "inside"), "kept");
    await expect(writeFileAtomic(path, "new")).rejects.toThrow();
    expect(await readdir(folder)).toEqual(["state.json"]);
    expect(await readFile(join(path, "inside"), "utf8")).toBe("kept");
  });
});

function runOn(platform: string): void {
  // Spreading the real descriptor changes the value alone and keeps the property configurable, so
  // that it can be put back.
  const real = Object.getOwnPropertyDescriptor(process, "platform")!;
  onTestFinished(() => void Object.defineProperty(process, "platform", real));
  Object.defineProperty(process, "platform", { ...real, value: platform });
}

test.each([
  ["win32", "EPERM", "new"],
  ["win32", "EBUSY", "new"],
  ["win32", "ENOSPC", "old"],
  ["darwin", "EPERM", "old"],
])(
  "on %s a file that cannot be replaced at first because of %s ends up as the %s one",
  async (platform, code, kept) => {
    const path = join(folder, "state.json");
    await writeFileAtomic(path, "old");
    runOn(platform);
    const refusal = Object.assign(new Error(code), { code });
    // On win32, EPERM and EBUSY are retried: two refusals cost pauses of 10 and 20 ms, and the
    // third rename is real. The other rows give up at the first refusal.
    vi.mocked(rename).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
    // Where the write gave up at once, the second refusal is still queued and would hit a later
    // rename.
    onTestFinished(() => void vi.mocked(rename).mockReset());
    await writeFileAtomic(path, "new").catch(() => {});
    expect(await readFile(path, "utf8")).toBe(kept);
    expect(await readdir(folder)).toEqual(["state.json"]);
  },
);

test("a file that a virus scanner has open on Windows is deleted all the same", async () => {
  const path = join(folder, "credentials.bin");
  await writeFile(path, "secret");
  runOn("win32");
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error("EBUSY"), { code: "EBUSY" }));
  onTestFinished(() => void vi.mocked(rm).mockReset());
  await removeFile(path);
  expect(await exists(path)).toBe(false);
});

test("an unreadable file is put aside under a name that tells the time; a missing one gives null", async () => {
  const path = join(folder, "account-state.json");
  // Months count from 0, so 8 is September. The stamp turns colons and the dot into hyphens, and
  // three random bytes give the six hexadecimal digits.
  const clock = { now: () => Date.UTC(2026, 8, 4, 10, 15, 30, 123) };
  expect(await quarantineFile(path, clock)).toBeNull();
  await writeFile(path, "{");
  expect(await quarantineFile(path, clock)).toMatch(
    /account-state\.json\.corrupt-2026-09-04T10-15-30-123Z-[0-9a-f]{6}$/,
  );
  expect(await readdir(folder)).toHaveLength(1);
});

test("a lane runs one job at a time and goes on after a failure", async () => {
  const lane = new SerialQueue();
  const steps: string[] = [];
  const first = lane.run(async () => {
    steps.push("first starts");
    await systemSleep(5);
    steps.push("first ends");
    throw new Error("first failed");
  });
  const second = lane.run(async () => steps.push("second"));
  // Even on an idle lane a job starts in a promise callback, never inside `run` itself.
  expect(steps).toEqual([]);
  await expect(first).rejects.toThrow("first failed");
  // `push` returns the new length, so 3 shows that both steps of the first job came before.
  expect(await second).toBe(3);
  expect(steps).toEqual(["first starts", "first ends", "second"]);
});

test("a sleep ends early only by its signal", async () => {
  const abort = new AbortController();
  const sleeping = systemSleep(60_000, abort.signal);
  abort.abort();
  await expect(sleeping).rejects.toThrow(/^aborted$/);
  // A signal that has already triggered ends the sleep at once, too.
  await expect(systemSleep(60_000, abort.signal)).rejects.toThrow(/^aborted$/);
});

// A key whose value is undefined still counts as a field, but JSON leaves it out: hence the `{}`
// in the third row and none in the second.
test.each([
  [{ status: 503, retried: undefined }, '[account] api_call_failed {"status":503}'],
  [{}, "[account] api_call_failed"],
  [{ retried: undefined }, "[account] api_call_failed {}"],
  [undefined, "[account] api_call_failed"],
])("a log line with the fields %j", (fields, line) => {
  const written = vi.spyOn(console, "warn").mockImplementation(() => {});
  consoleLogger("account").warn("api_call_failed", fields);
  expect(written.mock.calls).toEqual([[line]]);
  written.mockRestore();
});

test.each([
  [null, null],
  ["", null],
  ["soon", null],
  ["2026-09-04T10:15:30.123Z", 1788516930123],
])("the time of %j", (text, time) => expect(parseTime(text)).toBe(time));
