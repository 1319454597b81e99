import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { CAPTURE_PROTOCOL_VERSION, type HelperCommand, type JsonObject } from "#contract/helperProtocol.ts";
import { describeError } from "#core/common/index.ts";
import { type BinaryResolution, isFile } from "../media/binaries.ts";
import { activateWindow, type SpawnProcess } from "./activateWindow.ts";
import { unsupportedBackendDescriptor, WINDOWS_BACKEND_DESCRIPTOR } from "./descriptors.ts";
import { HelperBackend } from "./helperBackend.ts";
import { type HelperMessage, isProcessId, readStrictly, textOrNone, versionMismatch } from "./messages.ts";
import { requestLine } from "./pendingRequests.ts";

const HANDSHAKE_TIMEOUT_MS = 20_000;
const SHUTDOWN_TIMEOUT_MS = 15_000;
const MAX_LOG_LINE_LENGTH = 4_000;
/** A process that ends closes its output first; its exit, which says more, gets so long to arrive. */
const EXIT_GRACE_MS = 200;

export interface WindowsBackendOptions {
  platform?: string;
  packaged: boolean;
  /** Helper programs to look for; the first that exists wins. */
  helperCandidates: string[];
  logFolder: string;
  resolveFfmpeg: () => BinaryResolution;
  spawnProcess?: SpawnProcess;
  handshakeTimeoutMs?: number;
  shutdownTimeoutMs?: number;
}

/** Speaks with the Windows helper, a child process, over its standard streams. Any fault ends that process. */
export class WindowsCaptureBackend extends HelperBackend {
  private readonly spawnProcess: SpawnProcess;
  private child: ChildProcess | null = null;
  private unfinishedLogLine = "";

  constructor(private readonly options: WindowsBackendOptions) {
    const { platform = process.platform, packaged, handshakeTimeoutMs = HANDSHAKE_TIMEOUT_MS } = options;
    super(
      platform === "win32" ? WINDOWS_BACKEND_DESCRIPTOR : unsupportedBackendDescriptor(platform),
      {
        wrongPlatform: `The Windows capture helper cannot run on ${platform}.`,
        missing: packaged
          ? "The Windows capture helper is missing from this installation. Reinstall Velmora."
          : "Build the Windows capture helper before starting capture.",
        noHandshake: "The Windows capture helper did not send its handshake within 20s.",
        notRunning: "The Windows capture helper is not running.",
        stopping: "The Windows capture helper was stopped.",
        stopped: "The Windows capture helper is stopped.",
        disposed: "The Windows capture backend has been disposed.",
      },
      handshakeTimeoutMs,
    );
    this.spawnProcess = options.spawnProcess ?? spawn;
  }

  protected override async perform(
    command: HelperCommand,
    payload: object,
    timeoutMs: number,
  ): Promise<JsonObject> {
    if (command === "activateSource")
      return activateWindow(payload, this.helperPath, timeoutMs, this.spawnProcess);
    return super.perform(
      command,
      command === "startCapture" ? this.withEncoder(payload) : payload,
      timeoutMs,
    );
  }

  protected findHelper(): string | undefined {
    return this.options.helperCandidates.find(isFile);
  }

  protected async launch(helper: string, token: string): Promise<void> {
    this.identity = undefined;
    this.unfinishedLogLine = "";
    const { logFolder } = this.options;
    await mkdir(logFolder, { recursive: true });
    if (this.handshake?.token !== token) return;
    const logFile = join(logFolder, "windows-capture-helper.log");
    const child = this.spawnProcess(helper, ["--token", token, "--log-file", logFile], {
      stdio: "pipe",
      windowsHide: true,
      shell: false,
    });
    this.child = child;
    const isCurrent = () => this.child === child;
    const lose = (reason: string) => isCurrent() && this.lose(reason);
    child.on("error", (error) => lose(`Could not run the Windows capture helper: ${error.message}`));
    child.on("exit", (code, signal) =>
      lose(`The Windows capture helper exited (${signal ?? `code ${code ?? "unknown"}`}).`),
    );
    child.stdin?.on("error", (error) => lose(`Windows capture helper input error: ${error.message}`));
    child.stdout?.setEncoding("utf8");
    child.stdout?.on("data", (chunk: string) => isCurrent() && this.feed(chunk, isCurrent));
    child.stdout?.on("error", (error) => lose(`Windows capture helper output error: ${error.message}`));
    child.stdout?.on("end", () => {
      setTimeout(() => lose("The Windows capture helper closed its protocol output."), EXIT_GRACE_MS).unref();
    });
    child.stderr?.setEncoding("utf8");
    child.stderr?.on("data", (chunk: string) => isCurrent() && this.addErrorOutput(chunk));
    child.stderr?.on("error", () => {});
  }

  protected get input(): ChildProcess["stdin"] | undefined {
    return this.child?.stdin;
  }

  protected receive(line: string): void {
    let message: HelperMessage;
    try {
      message = this.handshake ? this.readHello(line, this.handshake.token) : this.readMessage(line);
    } catch (error) {
      this.lose(`Windows helper protocol fault: ${describeError(error)}`);
      return;
    }
    if (message.type === "hello") this.greet(message.hello ?? {});
    else if (message.type === "answer") this.pending.settle(message.answer);
    else this.publish(message.event);
  }

  protected async endHelper(): Promise<void> {
    const { child } = this;
    if (!child || !isRunning(child)) return;
    const exited = new Promise<void>((resolve) => child.once("exit", () => resolve()));
    child.stdin?.end(requestLine(randomUUID(), "shutdown", {}));
    const { shutdownTimeoutMs = SHUTDOWN_TIMEOUT_MS } = this.options;
    const limit = setTimeout(() => child.kill("SIGKILL"), shutdownTimeoutMs);
    await exited;
    clearTimeout(limit);
  }

  protected killHelper(): void {
    if (this.child && isRunning(this.child)) this.child.kill("SIGKILL");
  }

  protected disconnect(): void {
    this.killHelper();
    const { child } = this;
    this.child = null;
    this.identity = undefined;
    child?.stdin?.destroy();
    child?.stdout?.destroy();
    child?.stderr?.destroy();
  }

  protected collectLog(): void {
    this.addErrorOutput("\n");
  }

  private readHello(line: string, token: string): HelperMessage {
    let message: HelperMessage | undefined;
    try {
      message = readStrictly(line);
    } catch {
      // Whatever it is, it is no hello.
    }
    if (message?.type !== "hello") throw new Error("The first helper message must be hello.");
    const hello = message.hello ?? {};
    if (hello.token !== token) throw new Error("Unexpected helper handshake token.");
    const mismatch = versionMismatch(hello, "Windows helper");
    if (mismatch) throw new Error(mismatch);
    const isChild = isProcessId(hello.processId) && hello.processId === this.child?.pid;
    if (!isChild || typeof hello.version !== "string")
      throw new Error("The Windows helper returned an invalid process identity.");
    return message;
  }

  private readMessage(line: string): HelperMessage {
    const message = readStrictly(line);
    if (message.type === "hello") throw new Error("The Windows helper sent a duplicate handshake.");
    if (message.type === "event" && message.event.event === "protocol-error")
      throw new Error(`Helper rejected protocol input: ${JSON.stringify(message.event.result)}`);
    return message;
  }

  private greet(hello: JsonObject): void {
    const program = this.helperPath ?? "";
    this.acceptHelper(
      {
        version: hello.version as string,
        bundleId: textOrNone(hello.bundleId) ?? "",
        bundlePath: textOrNone(hello.bundlePath) ?? program,
        executablePath: textOrNone(hello.executablePath) ?? program,
        processId: hello.processId as number,
        screenPermission: hello.screenPermission === true,
        accessibilityPermission: false,
        launchMode: "stdio",
      },
      CAPTURE_PROTOCOL_VERSION,
    );
  }

  private addErrorOutput(chunk: string): void {
    const lines = (this.unfinishedLogLine + chunk).split(/\r?\n/);
    this.unfinishedLogLine = lines.pop()!.slice(-MAX_LOG_LINE_LENGTH);
    this.addLog(
      ...lines.filter((line) => line.trim() !== "").map((line) => line.slice(0, MAX_LOG_LINE_LENGTH)),
    );
  }

  /** The helper brings no encoder; that ships with the application. */
  private withEncoder(payload: object): object {
    const ffmpeg = this.options.resolveFfmpeg();
    if (!ffmpeg.path) throw new Error(ffmpeg.problem ?? "The bundled ffmpeg.exe is missing.");
    if (ffmpeg.warning) this.addLog(ffmpeg.warning);
    return { ...payload, ffmpegPath: ffmpeg.path };
  }
}

const isRunning = (child: ChildProcess): boolean =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null;
