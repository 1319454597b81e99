/*
 * Drives the macOS backend against helpers played by the test itself: `open` records the launch
 * arguments, and the test dials the socket named there and writes protocol lines. Idle Node
 * processes supply real process ids where the end of a process matters. The backend, events,
 * sockets and launches are shared variables, so each test builds its backend with `macBackend`
 * first and the cleanup empties the rest.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { afterEach, expect, test } from "vitest";
import type { NativeEvent } from "#contract/helperProtocol.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { type MacBackendOptions, MacCaptureBackend } from "./macBackend.ts";
import { brokenLine } from "./testing/brokenLines.ts";

/**
 * What the backend passed on the command line of one launch; the index in `launches` tells a first
 * start from a restart.
 */
interface Launch {
  socketPath: string;
  logPath: string;
  token: string;
}

let backend: MacCaptureBackend;
let events: NativeEvent[];
const launches: Launch[] = [];
const sockets: Socket[] = [];
const processes: ChildProcess[] = [];
// The backend goes first, while the sockets are still open, so that its shutdown request can be
// heard. `splice(0)` empties each list as it is read, which leaves nothing for the next test.
afterEach(async () => {
  await backend.dispose();
  for (const socket of sockets.splice(0)) socket.destroy();
  for (const child of processes.splice(0)) child.kill("SIGKILL");
  launches.length = 0;
});

/** A process that lives until it is told to end. */
function idleProcess(): ChildProcess {
  // The interval keeps Node's event loop busy; without it the process would end at once and look
  // like a lost helper.
  const child = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "ignore" });
  processes.push(child);
  return child;
}

function macBackend(greet: (launch: Launch) => void, options: Partial<MacBackendOptions> = {}) {
  backend = new MacCaptureBackend({
    platform: "darwin",
    packaged: true,
    helperCandidates: ["/Applications/VelmoraMacHelper.app"],
    // The helper path need not exist, since this check accepts it and `open` never runs it.
    isUsable: () => true,
    open: (_, args) => {
      const value = (name: string) => args[args.indexOf(name) + 1]!;
      const launch = { socketPath: value("--socket"), logPath: value("--log-file"), token: value("--token") };
      launches.push(launch);
      // The helper dials before `open` has returned, so the backend must already be listening on
      // the socket by then.
      greet(launch);
      return idleProcess();
    },
    ...options,
  });
  events = [];
  backend.on("event", (event) => events.push(event));
  return backend;
}

function dial({ socketPath }: Launch): Socket {
  const socket = connect(socketPath);
  // Without a listener, a socket error such as a reset connection would be thrown and end the test
  // run.
  socket.on("error", () => {});
  // Plays the helper's part in an orderly stop by hanging up when asked to shut down.
  socket.on("data", (data) => data.includes('"shutdown"') && socket.end());
  sockets.push(socket);
  return socket;
}
const line = (message: object) => `${JSON.stringify(message)}\n`;
/**
 * `other` is spread last, so a test can add a field such as `processId` or replace a default one.
 */
const hello = (launch: Launch, other: object = {}) =>
  line({
    type: "event",
    event: "hello",
    result: { token: launch.token, protocolVersion: 2, version: "3.1", responsibleIsSelf: true, ...other },
  });
const flat = line({ type: "event", event: "position", result: { position: 0 } });

test("events that come before the hello count only once it has shown the token", async () => {
  // All three messages go out in one write, so they can arrive as a single chunk. The early
  // position is held back and delivered after the hello, which makes two events.
  macBackend((launch) => dial(launch).write(flat + hello(launch) + flat));
  expect(await backend.start()).toMatchObject({
    health: "ready",
    identity: { launchMode: "launch-services" },
  });
  await eventually(() => expect(events).toHaveLength(2));

  // The next call replaces `backend`, and the cleanup disposes only the latest one, so this one is
  // stopped here.
  await backend.stop();
  macBackend((launch) => dial(launch).write(flat + hello({ ...launch, token: "guess" }) + flat));
  expect(await backend.start()).toMatchObject({
    health: "error",
    message: "The native capture helper presented an unexpected handshake token.",
  });
  // A wrong token discards the early event as well as the later one.
  expect(events).toEqual([]);
});

test("a stranger cannot fill the memory before its hello", async () => {
  // Each line holds about 600,000 characters. Two make 1.2 million, far below the framer's limit
  // of 32 MiB for an unfinished line, so it is a separate limit before the handshake that refuses
  // them. The valid hello behind them comes too late.
  const megabyte = line({ type: "event", event: "x", result: { x: "x".repeat(600_000) } });
  macBackend((launch) => dial(launch).write(megabyte + megabyte + hello(launch)));
  expect(await backend.start()).toMatchObject({
    health: "error",
    message: "The native capture helper sent too much before its handshake.",
  });
});

test("only one connection is held, and an answer needs no more than a known id", async () => {
  macBackend((launch) => {
    const socket = dial(launch);
    socket.write(hello(launch));
    createInterface({ input: socket }).on("line", (text) => {
      const { id, command } = JSON.parse(text);
      // A bare id counts as success with an empty result, and `ok: false` without an error text
      // gives the general message. A shutdown gets no answer, as `dial` hangs up instead.
      if (command !== "shutdown") socket.write(line(command === "listSources" ? { id } : { id, ok: false }));
    });
  });
  await backend.start();
  // `resume` discards incoming data so that the stream can reach its end and emit "close". The
  // first connection must go on working afterwards.
  await once(dial(launches[0]!).resume(), "close");
  expect(await backend.request("listSources")).toEqual({});
  await expect(backend.request("markTrade")).rejects.toThrow("Native command markTrade failed.");
});

test("a helper that hangs up before its hello is started again", async () => {
  macBackend((launch) => {
    const socket = dial(launch);
    // Only the first launch hangs up, so the restart that follows after 500 ms succeeds.
    if (launches.length === 1) socket.end();
    else socket.write(hello(launch));
  });
  // Listening begins before the start, so the event cannot be missed. `start` itself resolves with
  // an error status instead of rejecting.
  const restarted = new Promise((resolve) => backend.on("restarted", resolve));
  expect(await backend.start()).toMatchObject({ health: "error" });
  expect(await restarted).toMatchObject({ health: "ready", restartCount: 1 });
});

test("a lost helper is explained by its log and started again in a folder of its own", async () => {
  macBackend((launch) => dial(launch).write(hello(launch)));
  await backend.start();
  const restarted = new Promise((resolve) => backend.on("restarted", resolve));
  // Only the last six lines with text are expected in the message: 1 and 2 are left out, and the
  // final line feed adds no empty entry.
  writeFileSync(launches[0]!.logPath, "1\n2\n\n3\n4\n5\n6\n7\n8\n");
  sockets[0]!.end();
  // This state lasts only until the first restart, 500 ms later. The count is already 1 because it
  // rises when the restart is scheduled, and the identity of the lost helper stays until a new one
  // is accepted.
  await eventually(() => expect(backend.getStatus().health).toBe("error"));
  const reason = "The native capture helper closed its control connection.";
  expect(backend.getStatus()).toMatchObject({
    message: `${reason} Last native log: 3 | 4 | 5 | 6 | 7 | 8`,
    lastExitReason: reason,
    restartCount: 1,
    identity: { version: "3.1" },
  });
  expect(await restarted).toMatchObject({ health: "ready" });
  expect(launches[1]!.token).not.toBe(launches[0]!.token);
  await backend.dispose();
  // The folders of both launches must be gone, that of the lost helper included.
  expect(launches.filter(({ socketPath }) => existsSync(dirname(socketPath)))).toEqual([]);
});

test("a helper whose process ends is noticed though its connection stays", async () => {
  const helper = idleProcess();
  // The hello names a process other than the one `open` returned, so the loss is noticed through
  // the announced id while the socket stays open.
  macBackend((launch) => dial(launch).write(hello(launch, { processId: helper.pid })));
  await backend.start();
  helper.kill("SIGKILL");
  await eventually(() =>
    expect(backend.getStatus().lastExitReason).toBe(`The native capture helper (pid ${helper.pid}) exited.`),
  );
});

test("a stop ends the helper's process, and a scheduled restart never comes", async () => {
  const helper = idleProcess();
  macBackend((launch) => dial(launch).write(hello(launch, { processId: helper.pid })));
  await backend.start();
  // Waits from before the stop, as the process may have ended by the time that `stop` resolves.
  const ended = once(helper, "exit");
  await backend.stop();
  expect(await ended).toEqual([null, "SIGTERM"]);

  await backend.start();
  sockets[1]!.end();
  await eventually(() => expect(backend.getStatus().health).toBe("error"));
  await backend.stop();
  // The first restart would come after 500 ms, so a timer that survived the stop would have fired
  // within these 700.
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(backend.getStatus()).toMatchObject({
    health: "unavailable",
    message: "The native capture helper is stopped.",
  });
  // One launch for each of the two explicit starts, and none from the timer.
  expect(launches).toHaveLength(2);
});

// A missing `requiresRestart` is read as false, but `screen` must be a boolean. In the last row no
// result is written, and the helper's error output explains why.
test.each([
  [`{"screen":true}`, { screen: true, requiresRestart: false }],
  [`{"screen":"yes"}`, "The Screen Recording helper returned an invalid result."],
  ["yes", "The Screen Recording helper returned invalid JSON."],
  [undefined, "The Screen Recording helper did not return a result: no display"],
])("the screen permission's answer %j", async (text, expected) => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-screen-"));
  macBackend(() => {}, {
    open: (_, args) => {
      const write =
        text === undefined
          ? ""
          : `require("node:fs").writeFileSync(process.argv[1], ${JSON.stringify(text)});`;
      // The last argument is the path at which the backend expects the result. With `-e`, Node
      // places it at `process.argv[1]`.
      return spawn(process.execPath, ["-e", `${write} console.error("no display")`, args.at(-1)!], {
        stdio: ["ignore", "ignore", "pipe"],
      });
    },
  });
  const answer = backend.requestScreenPermission();
  if (typeof expected === "string") await expect(answer).rejects.toThrow(expected);
  else expect(await answer).toEqual(expected);
  rmSync(folder, { recursive: true });
});

test("100,000 broken lines among good ones change nothing but the log", async () => {
  macBackend((launch) => dial(launch).write(hello(launch)));
  await backend.start();
  let sent = 0;
  const text = Array.from({ length: 100_000 }, (_, index) => {
    const broken = brokenLine(index);
    // Every hundredth broken line is followed by a good one, so 1,000 events are expected, with
    // the indexes 0, 100, 200 and so on.
    if (index % 100 !== 0) return broken;
    sent += 1;
    return `${broken}\n${JSON.stringify({ type: "event", event: "position", result: { index } })}`;
  }).join("\n");
  sockets[0]!.write(`${text}\n`);
  await eventually(() => expect(events).toHaveLength(sent));
  // Compares order as well as number: the event at place 3 must carry the index 300.
  expect(events.map(({ result }) => result?.index)).toEqual(events.map((_, index) => index * 100));
  expect(backend.getStatus()).toMatchObject({ health: "ready", restartCount: 0 });
  expect(backend.getStatus().recentLog.every((entry) => entry.startsWith("Malformed protocol line: "))).toBe(
    true,
  );
  // The status shows the last 40 log lines, however many were broken.
  expect(backend.getStatus().recentLog).toHaveLength(40);
});
