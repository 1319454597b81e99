/*
 * Starts the macOS capture helper through the system's open command and talks to it over a local
 * socket in a temporary folder. launch listens there, then opens the bundle with the socket path
 * and a token; the helper connects back, hold adopts the first connection, and incoming lines end
 * up in receive. Until a hello has shown the right token, other messages are parked; greet checks
 * token and version, reports the helper's identity and replays what was parked. As the helper is
 * no child process, its end shows in the closing socket or in a regular probe of its process id. A
 * permission request uses a separate, short run that answers through a file.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { accessSync, constants, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CAPTURE_PROTOCOL_VERSION, type JsonObject } from "#contract/helperProtocol.ts";
import { isNodeError, withTimeLimit } from "#core/common/index.ts";
import { MAC_BACKEND_DESCRIPTOR, unsupportedBackendDescriptor } from "./descriptors.ts";
import { HelperBackend } from "./helperBackend.ts";
import { isProcessId, readLeniently, textOrNone, versionMismatch } from "./messages.ts";
import { requestLine } from "./pendingRequests.ts";

/**
 * The noHandshake sentence in the constructor spells this out as 20s, so the two have to change
 * together.
 */
const HANDSHAKE_TIMEOUT_MS = 20_000;
/**
 * endHelper can wait this long twice, once after the shutdown request and once after SIGTERM, so a
 * helper that ignores both is killed after about four seconds.
 */
const STOP_TIMEOUT_MS = 2_000;
const PROCESS_WATCH_MS = 2_000;
/**
 * The launcher is started with -W here, so these five minutes cover the whole life of the
 * permission helper and not just its start.
 */
const SCREEN_REQUEST_TIMEOUT_MS = 300_000;
const LOG_TAIL_LINES = 40;
const LINES_IN_LOSS_MESSAGE = 6;
const MALFORMED_LINE_SHOWN = 400;
/** What an unverified helper may say before its hello. */
const MAX_EARLY_CHARACTERS = 1024 * 1024;
const HELPER_PROGRAM = "Contents/MacOS/VelmoraMacHelper";

export interface MacBackendOptions {
  platform?: string;
  /**
   * Changes only the wording of the errors about a missing helper: reinstall when true, build it
   * first when false.
   */
  packaged: boolean;
  /** Application bundles to look for, the first usable one wins. */
  helperCandidates: string[];
  isUsable?: (bundle: string) => boolean;
  /** Starts the bundle with these arguments; with `wait` the returned process lives as long as the helper. */
  open?: (bundle: string, args: string[], wait: boolean) => ChildProcess;
}

/** macOS ties the permission to record the screen to the helper itself only when its own launcher has started it. */
const openWithLauncher: NonNullable<MacBackendOptions["open"]> = (bundle, args, wait) =>
  spawn("/usr/bin/open", [...(wait ? ["-W"] : []), "-n", bundle, "--args", ...args], {
    stdio: ["ignore", "ignore", "pipe"],
  });

/**
 * accessSync throws instead of answering, so any failure becomes false and the search goes on to
 * the next candidate. The folder must be readable and the program inside it executable for this
 * user.
 */
function isUsableBundle(bundle: string): boolean {
  try {
    accessSync(bundle, constants.R_OK);
    accessSync(join(bundle, HELPER_PROGRAM), constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Speaks with the macOS helper over a local socket: it is no child of ours and connects to us by itself. */
export class MacCaptureBackend extends HelperBackend {
  private readonly options: Required<MacBackendOptions>;
  /**
   * Also marks the current launch: a launcher's late error counts only while its own server is
   * still stored here, and hold refuses sockets once it is null.
   */
  private server: Server | null = null;
  /**
   * The one adopted socket. Events of a socket that is no longer stored here are ignored.
   */
  private connection: Socket | null = null;
  /**
   * Holds control.sock and helper.log. It outlives disconnect, so the log of a lost helper can
   * still be read, and goes with the next launch or with dispose.
   */
  private runtimeFolder: string | undefined;
  /**
   * Known only from the hello. While it is undefined no signal can be sent, and ending the helper
   * rests on the socket alone.
   */
  private helperProcess: number | undefined;
  private processWatch: NodeJS.Timeout | undefined;
  /**
   * Raw lines rather than parsed messages, because greet passes them through receive a second
   * time.
   */
  private early: string[] = [];
  private earlyCharacters = 0;

  constructor(options: MacBackendOptions) {
    const { platform = process.platform, packaged } = options;
    super(
      platform === "darwin" ? MAC_BACKEND_DESCRIPTOR : unsupportedBackendDescriptor(platform),
      {
        wrongPlatform: `The macOS capture helper cannot run on ${platform}. Use createCaptureBackend() to get the backend for this platform.`,
        missing: packaged
          ? "The signed native capture helper is missing from this build. Reinstall Velmora."
          : "Build the signed macOS helper application before starting capture.",
        noHandshake: "The native capture helper did not connect within 20s.",
        notRunning: "The native macOS capture helper is not running.",
        stopping: "The native capture helper was stopped.",
        stopped: "The native capture helper is stopped.",
        disposed: "The macOS capture backend has been disposed.",
      },
      HANDSHAKE_TIMEOUT_MS,
    );
    this.options = { isUsable: isUsableBundle, open: openWithLauncher, platform, ...options };
  }

  /**
   * The folder is removed only after the inherited dispose has settled, since the socket and the
   * helper's log file live in it.
   */
  override async dispose(): Promise<void> {
    await super.dispose();
    this.removeRuntimeFolder();
  }

  /**
   * Asks through a separate run of the helper. When the answer requires a restart, the capture
   * helper is stopped and started anew before this resolves, and the promise rejects if it does
   * not become ready. The answer is passed on unchanged, so requiresRestart is still true after
   * that restart.
   */
  override async requestScreenPermission(): Promise<{ screen: boolean; requiresRestart: boolean }> {
    if (!this.descriptor.supportsCapture) return { screen: false, requiresRestart: false };
    const answer = await this.askForScreen();
    if (answer.requiresRestart) {
      await this.stop();
      const status = await this.startAnew();
      if (status.health !== "ready")
        throw new Error(
          status.message ?? "Screen Recording changed, but the native capture helper could not restart.",
        );
    }
    return answer;
  }

  /**
   * The order of the candidates is their priority. Each call looks at the disk again, so a bundle
   * that has appeared since the last call is found.
   */
  protected findHelper(): string | undefined {
    return this.options.helperCandidates.find((bundle) => this.options.isUsable(bundle));
  }

  /**
   * Listens before opening the helper, which would otherwise find no socket to connect to. It
   * resolves once the launcher has been spawned, not once the helper has connected; the handshake
   * is completed later, in greet.
   */
  protected async launch(helper: string, token: string): Promise<void> {
    // A helper that cannot start is tried again and again, and each try makes a folder.
    this.removeRuntimeFolder();
    this.runtimeFolder = mkdtempSync(join(tmpdir(), "velmora-helper-"));
    // A launch that failed before its hello may have left lines here, which would otherwise be
    // replayed behind the hello of the next helper.
    this.early = [];
    this.earlyCharacters = 0;
    const socketPath = join(this.runtimeFolder, "control.sock");
    const server = createServer((socket) => this.hold(socket));
    // Stored before the wait below, so that disconnect can close the server while launch is still
    // waiting for it.
    this.server = server;
    server.listen(socketPath);
    // An error before the server listens rejects this wait and with it launch. The lasting error
    // handler is therefore added only afterwards.
    await once(server, "listening");
    // While this waited, the handshake may have ended or passed to another launch. Comparing
    // tokens keeps it from opening a helper that nobody expects.
    if (this.handshake?.token !== token) return;
    server.on("error", (error) => this.lose(`Native helper socket error: ${error.message}`));
    // Without -W the launcher ends soon after starting the helper, so its exit says nothing about
    // the helper and is not listened for.
    const launcher = this.options.open(
      helper,
      ["--socket", socketPath, "--token", token, "--log-file", join(this.runtimeFolder, "helper.log")],
      false,
    );
    launcher.stderr?.setEncoding("utf8").on("data", (chunk: string) => this.addLog(`open: ${chunk.trim()}`));
    launcher.on("error", (error) => {
      // A launcher from an earlier launch may fail late; that must not end the helper of the
      // current one.
      if (server === this.server) this.lose(`Could not launch the capture helper: ${error.message}`);
    });
  }

  protected get input(): Socket | null {
    return this.connection;
  }

  /**
   * The order of the branches is the gate: a hello is handled at once, anything else understood is
   * parked while a handshake is open, and only after that do answers settle requests and events go
   * out. A line that is no JSON is logged and skipped, and the connection goes on.
   */
  protected receive(line: string): void {
    let message: ReturnType<typeof readLeniently>;
    try {
      message = readLeniently(line, (id): id is string => this.pending.has(id));
    } catch {
      this.addLog(`Malformed protocol line: ${line.slice(0, MALFORMED_LINE_SHOWN)}`);
      return;
    }
    // A hello without an object as its result becomes {}, whose missing token makes greet refuse
    // it.
    if (message?.type === "hello") this.greet(message.hello ?? {});
    else if (message && this.handshake) this.keepForLater(line);
    else if (message?.type === "answer") this.pending.settle(message.answer);
    else if (message?.type === "event") {
      // Such an event is logged and then published like the others.
      if (message.event.event === "protocol-error")
        this.addLog(`Helper protocol error: ${JSON.stringify(message.event.result)}`);
      this.publish(message.event);
    }
  }

  /**
   * Goes from polite to forceful: a shutdown request, then SIGTERM, then SIGKILL, with a limited
   * wait for the socket to close after each of the first two. SIGTERM is sent even after a timely
   * close, because a closed socket does not prove that the process has ended.
   */
  protected async endHelper(): Promise<void> {
    const { connection, helperProcess } = this;
    // The listener is attached before the shutdown is written, so a quick close is not missed.
    // Without a writable connection this is falsy, and both waits then succeed at once.
    const closed = connection?.writable && new Promise((resolve) => connection.once("close", resolve));
    // Turns the time limit's rejection into false, so a helper that hangs does not make endHelper
    // throw.
    const closesInTime = () =>
      withTimeLimit(Promise.resolve(closed), STOP_TIMEOUT_MS, "The helper keeps its connection.").then(
        () => true,
        () => false,
      );
    // Written directly and not registered as a pending request: the closing socket is the reply
    // that counts. The empty callback leaves a write error without consequence here.
    if (closed) connection.write(requestLine(randomUUID(), "shutdown", {}), () => {});
    await closesInTime();
    if (helperProcess === undefined) return;
    signal(helperProcess, "SIGTERM");
    if (!(await closesInTime())) this.killHelper();
  }

  protected killHelper(): void {
    if (this.helperProcess !== undefined) signal(this.helperProcess, "SIGKILL");
  }

  protected disconnect(): void {
    clearInterval(this.processWatch);
    this.helperProcess = undefined;
    const { connection, server } = this;
    // With the fields cleared, the close event that destroy brings about is no longer current and
    // is not reported as a loss.
    this.connection = null;
    this.server = null;
    connection?.destroy();
    server?.close();
  }

  protected collectLog(): void {
    if (!this.runtimeFolder) return;
    try {
      const text = readFileSync(join(this.runtimeFolder, "helper.log"), "utf8");
      const lines = text.split(/\r?\n/).filter((line) => line.trim() !== "");
      // Of 100 lines that are not blank, numbers 61 to 100 are added.
      this.addLog(...lines.slice(-LOG_TAIL_LINES));
    } catch {
      // The helper has written none.
    }
  }

  /**
   * With eight entries in the log, the last six are appended, joined by bars; with none, the
   * reason stays as it is.
   */
  protected override lossMessage(reason: string): string {
    const lines = this.recentLog.slice(-LINES_IN_LOSS_MESSAGE);
    return lines.length > 0 ? `${reason} Last native log: ${lines.join(" | ")}` : reason;
  }

  private removeRuntimeFolder(): void {
    // force makes a folder that has already gone no error, and clearing the path makes a second
    // call do nothing.
    if (this.runtimeFolder) rmSync(this.runtimeFolder, { recursive: true, force: true });
    this.runtimeFolder = undefined;
  }

  private hold(socket: Socket): void {
    // One helper has one connection. A second socket, or one that arrives after disconnect, is
    // dropped without being read.
    if (this.connection || !this.server) {
      socket.destroy();
      return;
    }
    this.connection = socket;
    // Also handed to feed, because one line of a chunk can end the connection while more lines
    // follow it.
    const isCurrent = () => this.connection === socket;
    const lose = (reason: string) => isCurrent() && this.lose(reason);
    // The decoder keeps a character whose bytes are split over two chunks until the rest has
    // arrived.
    socket.setEncoding("utf8");
    socket.on("data", (chunk: string) => isCurrent() && this.feed(chunk, isCurrent));
    socket.on("error", (error) => lose(`Native helper socket error: ${error.message}`));
    socket.on("close", () => lose("The native capture helper closed its control connection."));
  }

  /** Keeps a line that came before the hello. It is read once the hello has shown the launch token. */
  private keepForLater(line: string): void {
    this.early.push(line);
    this.earlyCharacters += line.length;
    // The sum over all parked lines counts: 1,048,576 characters are still held, one more loses
    // the helper. Without a bound, a program that never says hello could fill the memory.
    if (this.earlyCharacters > MAX_EARLY_CHARACTERS)
      this.lose("The native capture helper sent too much before its handshake.");
  }

  private greet(hello: JsonObject): void {
    // A hello after the handshake is ignored, so it can change neither the identity nor the
    // watched process.
    if (!this.handshake) return;
    if (hello.token !== this.handshake.token) {
      this.lose("The native capture helper presented an unexpected handshake token.");
      return;
    }
    const mismatch = versionMismatch(hello, "helper");
    if (mismatch) {
      this.lose(mismatch);
      return;
    }
    const bundle = this.helperPath ?? "";
    // A missing or invalid id does not refuse the helper: it is reported as -1 and the process
    // watch stays off.
    const processId = isProcessId(hello.processId) ? hello.processId : undefined;
    this.watchProcess(processId);
    // Missing details get substitutes instead of failing the handshake; only token and version
    // decide that. launchMode follows from the helper's own statement on whether it is its own
    // responsible process.
    this.acceptHelper(
      {
        version: textOrNone(hello.version) ?? "unknown",
        bundleId: textOrNone(hello.bundleId) ?? "",
        bundlePath: textOrNone(hello.bundlePath) ?? bundle,
        executablePath: join(bundle, HELPER_PROGRAM),
        processId: processId ?? -1,
        screenPermission: hello.screenPermission === true,
        accessibilityPermission: false,
        responsibleProcessId: isProcessId(hello.responsibleProcessId)
          ? hello.responsibleProcessId
          : undefined,
        responsibleName: textOrNone(hello.responsibleName),
        responsibleBundleId: textOrNone(hello.responsibleBundleId),
        launchMode: hello.responsibleIsSelf === true ? "launch-services" : "direct-spawn",
      },
      CAPTURE_PROTOCOL_VERSION,
    );
    // The replay has to follow acceptHelper, since receive parks lines again while the handshake
    // is open. The list is emptied first, so nothing is replayed twice.
    const { early } = this;
    this.early = [];
    for (const line of early) this.receive(line);
  }

  private watchProcess(processId: number | undefined): void {
    clearInterval(this.processWatch);
    this.helperProcess = processId;
    if (processId === undefined) return;
    // Signal 0 delivers nothing and only tests whether the process exists. unref keeps this timer
    // from holding the application open.
    this.processWatch = setInterval(() => {
      if (!signal(processId, 0)) this.lose(`The native capture helper (pid ${processId}) exited.`);
    }, PROCESS_WATCH_MS).unref();
  }

  /**
   * Works without the running capture helper, in a folder of its own that is removed on success
   * and failure alike. The launcher's exit code is not looked at: a readable result file is what
   * counts as an answer.
   */
  private async askForScreen(): Promise<{ screen: boolean; requiresRestart: boolean }> {
    const helper = this.findHelper();
    if (!helper)
      throw new Error(
        this.options.packaged
          ? "The signed screen-permission helper is missing. Reinstall Velmora."
          : "Build the signed macOS helper application before requesting Screen Recording access.",
      );
    const folder = await mkdtemp(join(tmpdir(), "velmora-screen-permission-"));
    try {
      const resultPath = join(folder, "result.json");
      const complaints = await this.runScreenRequest(helper, resultPath);
      const text = await readFile(resultPath, "utf8").catch(() => {
        // Without complaints the message ends in a full stop; a complaint such as "no access"
        // makes it end in ": no access".
        const ending = complaints === "" ? "." : `: ${complaints}`;
        throw new Error(`The Screen Recording helper did not return a result${ending}`);
      });
      return readScreenAnswer(text);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  /** Resolves to what the launcher complained about, once the helper has ended. */
  private async runScreenRequest(helper: string, resultPath: string): Promise<string> {
    const launcher = this.options.open(
      helper,
      ["--request-screen-permission", "--result-file", resultPath],
      true,
    );
    let complaints = "";
    launcher.stderr?.setEncoding("utf8").on("data", (chunk: string) => {
      complaints += chunk;
    });
    try {
      // close comes after stderr has ended, so the complaints are complete by then; exit could
      // come earlier. An error event of the launcher rejects this wait as well and leads to the
      // same message as the time limit.
      await once(launcher, "close", { signal: AbortSignal.timeout(SCREEN_REQUEST_TIMEOUT_MS) });
    } catch {
      launcher.kill("SIGTERM");
      throw new Error("The macOS Screen Recording request did not finish.");
    }
    return complaints.trim();
  }
}

function readScreenAnswer(text: string): { screen: boolean; requiresRestart: boolean } {
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    throw new Error("The Screen Recording helper returned invalid JSON.");
  }
  // null cannot be destructured, hence the {}. A number or a string passes this line but has no
  // screen field and fails the next check.
  const { screen, requiresRestart } = (answer ?? {}) as JsonObject;
  if (typeof screen !== "boolean") throw new Error("The Screen Recording helper returned an invalid result.");
  // {"screen":true} gives requiresRestart false: only a literal true asks for a restart.
  return { screen, requiresRestart: requiresRestart === true };
}

/** False when there is no such process any longer. */
function signal(processId: number, name: NodeJS.Signals | 0): boolean {
  try {
    process.kill(processId, name);
    return true;
  } catch (error) {
    // Only ESRCH means that the process is gone. A refusal such as EPERM comes from a process that
    // exists, so it counts as alive.
    return !isNodeError(error, "ESRCH");
  }
}
