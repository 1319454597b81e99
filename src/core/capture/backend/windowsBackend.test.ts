/*
 * Runs the Windows backend against real child processes: each test writes a small Node script that
 * plays the helper and speaks lines of JSON over its standard streams. helperThat puts the shared
 * prelude and the test's own behaviour into one file, creates the backend around it and records
 * each status it reports. The tests then follow the handshake, requests, silence, loss and
 * restart, stopping at awkward moments, and the separate short run that brings a window forward.
 * Folder, backend and statuses are shared variables, renewed for each test.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { NativeEngineStatus } from "#contract/capture.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { type WindowsBackendOptions, WindowsCaptureBackend } from "./windowsBackend.ts";

/** What every helper of these tests can do; each test adds what its helper does. */
const HELPER_PRELUDE = `
const args = process.argv.slice(2);
const token = args[args.indexOf("--token") + 1];
const say = (line) => process.stdout.write(JSON.stringify(line) + "\\n");
const hello = (other) => say({ type: "event", event: "hello",
  result: { token, protocolVersion: 2, processId: process.pid, version: "9", screenPermission: true, ...other } });
const answer = (reply) => require("node:readline").createInterface({ input: process.stdin })
  .on("line", (line) => { const request = JSON.parse(line);
    if (request.command === "shutdown") process.exit(0);
    const result = reply(request);
    if (result) say({ type: "response", id: request.id, ok: true, ...result }); })
  .on("close", () => process.exit(0));
`;

let folder: string;
/**
 * Set by helperThat and disposed after each test, so each test has to call helperThat.
 */
let backend: WindowsCaptureBackend;
let statuses: NativeEngineStatus[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmora-windows-"));
});
afterEach(async () => {
  // The backend goes first, because its helper runs from a script in this folder.
  await backend.dispose();
  await removeFolder(folder);
});

/**
 * The behaviour is appended to the prelude as source text and can use its say, hello, answer, args
 * and token. options are spread last, so a test can replace any default, even the way the process
 * is started.
 */
function helperThat(does: string, options: Partial<WindowsBackendOptions> = {}): WindowsCaptureBackend {
  const program = join(folder, "helper.cjs");
  writeFileSync(program, HELPER_PRELUDE + does);
  backend = new WindowsCaptureBackend({
    platform: "win32",
    packaged: false,
    helperCandidates: [program],
    logFolder: join(folder, "logs"),
    // A fixed result, so no ffmpeg is needed; its path turns up again in the startCapture payload.
    resolveFfmpeg: () => ({ name: "ffmpeg", path: "C:\\bin\\ffmpeg.exe", source: "packaged", tried: [] }),
    // The program to start is ignored and this Node runs the script instead, as a .cjs file cannot
    // be started by itself everywhere.
    spawnProcess: (_, args, how) => spawn(process.execPath, [program, ...args], how),
    ...options,
  });
  statuses = [];
  backend.on("status", (status) => statuses.push(status));
  return backend;
}

test("a greeted helper is ready and answers; what it cannot do fails with its own sentence", async () => {
  // The table maps a command to its reply. A command that is not in it gives undefined, and the
  // prelude then sends no answer at all.
  helperThat(`hello(); answer(({ command, payload }) => ({
    startCapture: { result: payload }, markTrade: { ok: false, error: "No capture is running." },
    endTrade: { ok: false }, releaseTrade: {} })[command]);`);
  expect(await backend.start()).toMatchObject({ health: "ready", version: "9", protocolVersion: 2 });
  expect(backend.getIdentity()).toMatchObject({ launchMode: "stdio", screenPermission: true });
  // The helper echoes the payload, which shows that the backend has added ffmpegPath to what the
  // caller gave.
  expect(await backend.request("startCapture", { fps: 30 })).toEqual({
    fps: 30,
    ffmpegPath: "C:\\bin\\ffmpeg.exe",
  });
  expect(await backend.request("releaseTrade")).toEqual({});
  await expect(backend.request("markTrade")).rejects.toThrow("No capture is running.");
  // This reply has no error text, so the general sentence with the command's name stands in.
  await expect(backend.request("endTrade")).rejects.toThrow("Native command endTrade failed.");
  // permissions is missing from the helper's table, so only the time limit of 50 ms can end this
  // request.
  await expect(backend.request("permissions", {}, 50)).rejects.toThrow(
    "Native command permissions timed out after 50ms.",
  );
  await backend.stop();
  expect(backend.getStatus()).toMatchObject({
    health: "unavailable",
    message: "The Windows capture helper is stopped.",
  });
  await expect(backend.request("permissions")).rejects.toThrow("The Windows capture helper is stopped.");
});

test("a recording helper is given up once it says nothing, not while it only tells of its chart", async () => {
  // Only intervals are faked. Timeouts stay real, so the time limits of requests to the child
  // process keep working.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  helperThat(`hello(); answer(({ command }) => {
    if (command === "releaseTrade") say({ type: "event", event: "chart-watcher-status", result: {} });
    return { result: {} }; });`);
  await backend.start();
  await backend.request("startCapture");
  // Thirty rounds of 5 seconds make 150, far beyond the 25 seconds of patience; in each, the
  // helper sends an event and an answer.
  for (let scans = 0; scans < 30; scans++) {
    vi.advanceTimersByTime(5000);
    await backend.request("releaseTrade");
  }
  expect(backend.getStatus().health).toBe("ready");
  // Now no word comes for 100 seconds. The reason is checked without waiting, so it has to be set
  // within the timer's own tick.
  vi.advanceTimersByTime(100_000);
  expect(backend.getStatus().lastExitReason).toBe("The capture helper stopped responding.");
});

// Each row holds the name, the helper's script, the expected message and, where needed, a shorter
// handshake limit. The last row waits only 300 ms, while the message still says 20s because its
// wording is fixed.
test.each<[string, string, string, number?]>([
  ["speaks before its hello", `console.log("Helper 1.0")`, "The first helper message must be hello."],
  [
    "sends an event first",
    `say({ type: "event", event: "position" })`,
    "The first helper message must be hello.",
  ],
  ["does not know the token", `hello({ token: "guess" })`, "Unexpected helper handshake token."],
  [
    "speaks another version",
    "hello({ protocolVersion: 3 })",
    "Protocol mismatch: Velmora speaks v2 but the Windows helper reports v3.",
  ],
  [
    "names no version",
    "hello({ protocolVersion: undefined })",
    "Protocol mismatch: Velmora speaks v2 but the Windows helper reports vunknown.",
  ],
  [
    "is not the process that was started",
    "hello({ processId: 1 })",
    "The Windows helper returned an invalid process identity.",
  ],
  ["ends at once", "process.exit(4)", "The Windows capture helper exited (code 4)."],
  ["never says hello", "setInterval(() => {}, 1000)", "did not send its handshake within 20s.", 300],
])("a helper that %s is refused, and started again later", async (_, does, message, handshakeTimeoutMs) => {
  helperThat(does, { handshakeTimeoutMs });
  const status = await backend.start();
  // start resolves even though the launch failed, and the failure is already counted.
  expect(status).toMatchObject({ health: "error", restartCount: 1 });
  // A string given to toMatch needs to be only a part of the message, so a row may leave out its
  // beginning.
  expect(status.message).toMatch(message);
  // There is no second "starting" yet: the next attempt comes after start has resolved.
  expect(statuses.map(({ health }) => health)).toEqual(["starting", "error"]);
});

describe("a ready helper", () => {
  test.each([
    [
      "exits",
      `process.stderr.write("disk full"); process.exit(3)`,
      "The Windows capture helper exited (code 3).",
    ],
    ["breaks the protocol", "say([1])", "Windows helper protocol fault: Invalid protocol envelope."],
    [
      "greets twice",
      "hello()",
      "Windows helper protocol fault: The Windows helper sent a duplicate handshake.",
    ],
    [
      "rejects our input",
      `say({ type: "event", event: "protocol-error", result: { why: "x" } })`,
      'Windows helper protocol fault: Helper rejected protocol input: {"why":"x"}',
    ],
  ])("that %s fails what was under way and is started again", async (_, does, reason) => {
    // Each restart is a new process that remembers nothing, so a file tells the first run from the
    // second. JSON.stringify turns the path into a quoted literal for the script and escapes its
    // backslashes.
    const mark = JSON.stringify(join(folder, "once"));
    // The first request leaves the mark and then misbehaves; after the restart the mark exists and
    // the same request is answered.
    helperThat(`hello(); answer(() => {
      if (require("node:fs").existsSync(${mark})) return { result: { second: true } };
      require("node:fs").writeFileSync(${mark}, ""); ${does} });`);
    await backend.start();
    // Listens before the request that provokes the fault, so the restart cannot slip by unseen.
    const restarted = new Promise((resolve) => backend.on("restarted", resolve));
    await expect(backend.request("listSources")).rejects.toThrow(reason);
    expect(backend.getStatus()).toMatchObject({ health: "error", lastExitReason: reason, restartCount: 1 });
    // The version came from the hello of the lost helper and must not outlive it.
    expect(backend.getStatus()).not.toHaveProperty("version");
    expect(await restarted).toMatchObject({ health: "ready" });
    expect(await backend.request("listSources")).toEqual({ second: true });
    // The text was written without a line feed just before the exit and still has to reach the
    // log.
    if (does.includes("disk full")) expect(backend.getStatus().recentLog.at(-1)).toBe("disk full");
  });

  test("that the user restarts is a new one for everybody who works with it", async () => {
    helperThat("hello(); answer(() => undefined);");
    const { identity } = await backend.start();
    const restarted = vi.fn();
    // Attached after the first start, so the single call expected below can come only from
    // restart, with the very status that restart returned.
    backend.on("restarted", restarted);
    const status = await backend.restart();
    expect(status.identity?.processId).not.toBe(identity?.processId);
    expect(restarted.mock.calls).toEqual([[status]]);
  });

  test("that cannot come back is tried again and again, until it is stopped", async () => {
    const mark = join(folder, "once");
    // Each run appends one x. The first greets and exits after 50 ms, later ones exit at once, so
    // the file's length is the number of runs.
    helperThat(`const fs = require("node:fs"); fs.appendFileSync(${JSON.stringify(mark)}, "x");
      if (fs.readFileSync(${JSON.stringify(mark)}, "utf8").length === 1) { hello(); setTimeout(() => process.exit(1), 50); }
      else process.exit(2);`);
    await backend.start();
    await eventually(() => expect(readFileSync(mark, "utf8")).toBe("xxx"));
    // One loss after the hello and two failed launches make three, in step with the three runs in
    // the file.
    const givenUp = { health: "error", restartCount: 3 };
    await eventually(() => expect(backend.getStatus()).toMatchObject(givenUp));
    await backend.stop();
    expect(backend.getStatus().health).toBe("unavailable");
  });
});

test("a helper that can no longer be written to is not running", async () => {
  let helper: ChildProcess | undefined;
  // Stands in for the default only to keep hold of the child, whose input the test ends from
  // outside.
  const spawnProcess: WindowsBackendOptions["spawnProcess"] = (_, args, how) => {
    helper = spawn(process.execPath, [join(folder, "helper.cjs"), ...args], how);
    return helper;
  };
  // This helper does not react to a shutdown request, so the short limit keeps the cleanup after
  // the test quick.
  await helperThat("hello(); setInterval(() => {}, 1000);", { spawnProcess, shutdownTimeoutMs: 100 }).start();
  helper?.stdin?.end();
  await expect(backend.request("permissions")).rejects.toThrow("The Windows capture helper is not running.");
});

test("a stop during the launch ends it quietly", async () => {
  // Says no hello, which leaves start waiting, but does obey a shutdown request.
  helperThat("answer(() => undefined);");
  const starting = backend.start();
  // Waits for "starting", so that the stop falls into the launch and not before it.
  await expect.poll(() => statuses).toHaveLength(1);
  await backend.stop();
  // The interrupted start must resolve and not hang, and must not look like a failure.
  expect((await starting).health).not.toBe("error");
  expect(statuses.map(({ health }) => health)).toEqual(["starting", "unavailable"]);
  // The cleanup after the test disposes the same backend again, so a second dispose must work too.
  await backend.dispose();
  await expect(backend.start()).rejects.toThrow("The Windows capture backend has been disposed.");
});

test("a hello that comes only after the stop is not taken", async () => {
  // "up" shows that the script is running. Its hello is sent only when its input ends, which the
  // stop brings about; resume lets that end be noticed, and the 300 ms keep the process alive
  // while the line gets out.
  helperThat(
    `console.error("up"); process.stdin.on("end", () => { hello(); setTimeout(() => {}, 300); }).resume();`,
  );
  // Not awaited, because no hello arrives before the stop.
  void backend.start();
  await expect.poll(() => backend.getStatus().recentLog).toEqual(["up"]);
  await backend.stop();
  // A "ready" between or after these two would mean that the late hello had been taken.
  expect(statuses.map(({ health }) => health)).toEqual(["starting", "unavailable"]);
});

describe("bringing a window forward", () => {
  // The first three ids are refused for their form: zero is no window, and nothing may follow the
  // number. The others reach the short run, which prints nothing, fails with a complaint or
  // answers with an object that lacks the expected field. "JSON" matches the parser's own message
  // for empty output.
  test.each([
    ["screen:1", "", "Only a valid selected window can be activated."],
    ["window:0", "", "Only a valid selected window can be activated."],
    ["window:7; calc", "", "Only a valid selected window can be activated."],
    ["window:7", "process.exit(0)", "JSON"],
    ["window:7", `console.error("no such window"); process.exit(1)`, "no such window"],
    [
      "window:7",
      `console.log("{}"); process.exit(0)`,
      "Invalid activation response. Rebuild the Windows helper.",
    ],
  ])("%s by a run that does %j fails", async (sourceId, does, message) => {
    // The same script plays both parts: started with --activate-window it does the row's deed,
    // otherwise it greets as the lasting helper.
    helperThat(`if (args[0] === "--activate-window") { ${does} } hello(); answer(() => ({}));`);
    await backend.start();
    await expect(backend.request("activateSource", { sourceId })).rejects.toThrow(message);
  });

  test("answers what the short run reported", async () => {
    // Exits right after printing, so the answer comes from the output of this run and not from the
    // helper's protocol stream.
    helperThat(`if (args[0] === "--activate-window") { console.log('{"raised":true}'); process.exit(0); }
      hello(); answer(() => ({}));`);
    await backend.start();
    expect(await backend.request("activateSource", { sourceId: "window:7" })).toEqual({ raised: true });
  });
});
