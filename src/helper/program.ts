import { appendFileSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { parseArgs } from "node:util";
import { CAPTURE_PROTOCOL_VERSION, type NativeHello } from "#contract/helperProtocol.ts";
import { Connection } from "./connection.ts";
import type { Desktop } from "./desktop.ts";
import type { CaptureHelper } from "./helper.ts";

const VERSION = "1.0.0";

const OPTIONS = {
  token: { type: "string" },
  socket: { type: "string" },
  "log-file": { type: "string" },
  "activate-window": { type: "string" },
  "request-screen-permission": { type: "boolean" },
  "result-file": { type: "string" },
} as const;

/**
 * Does what the command line asks for: one of two single tasks, or the protocol, over a socket (macOS) or the standard
 * streams (Windows). `greet` sends the "hello" event and answers with the object that handles the commands.
 */
export async function runHelper(
  desktop: Desktop,
  greet: (connection: Connection, hello: NativeHello) => Pick<CaptureHelper, "handle" | "stopCapture">,
): Promise<void> {
  const { values: options } = parseArgs({ options: OPTIONS });
  if (options["activate-window"]) {
    console.log(JSON.stringify(await desktop.activate(options["activate-window"])));
    return;
  }
  if (options["request-screen-permission"] && options["result-file"]) {
    const screen = await desktop.askToRecord();
    // A helper that is already running learns of the new permission only when it is started again.
    writeFileSync(options["result-file"], JSON.stringify({ screen, requiresRestart: screen }));
    return;
  }

  const logFile = options["log-file"];
  if (logFile) {
    writeFileSync(logFile, `Capture helper ${VERSION} started as process ${process.pid}\n`);
    process.on("uncaughtExceptionMonitor", (error) => appendFileSync(logFile, `${error.stack}\n`));
  }
  const screenPermission = await desktop.mayRecord();
  const socket = options.socket ? connect(options.socket) : undefined;
  const connection = new Connection(socket ?? process.stdin, socket ?? process.stdout);
  const helper = greet(connection, {
    token: options.token ?? "",
    protocolVersion: CAPTURE_PROTOCOL_VERSION,
    processId: process.pid,
    version: VERSION,
    bundleId: "com.velmora.capture",
    screenPermission,
    // macOS counts the helper's permissions as its own only when the system's launcher, process 1, has started it.
    responsibleIsSelf: process.ppid === 1,
  });
  await connection.serve((command, payload) => helper.handle(command, payload));
  await helper.stopCapture();
  await connection.close();
  process.exit(0);
}
