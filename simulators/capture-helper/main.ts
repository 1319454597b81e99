import { appendFileSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { parseArgs } from "node:util";
import { CAPTURE_PROTOCOL_VERSION, type NativeHello } from "#contract/helperProtocol.ts";
import { Connection } from "./connection.ts";
import { CaptureHelper } from "./helper.ts";
import { ScenarioRun } from "./scenario.ts";
import type { HelperPlatform } from "./sources.ts";

/**
 * Stands in for the capture helpers of macOS and Windows: it draws a chart, trades on it as a scenario file
 * (VELMORA_SCENARIO) says, records it, and speaks the helpers' protocol with their command lines.
 */
const { values: options } = parseArgs({
  options: {
    token: { type: "string" },
    socket: { type: "string" },
    "log-file": { type: "string" },
    "activate-window": { type: "string" },
    "request-screen-permission": { type: "boolean" },
    "result-file": { type: "string" },
  },
});

if (options["activate-window"]) {
  console.log(JSON.stringify({ raised: true, detail: `${options["activate-window"]} is in front.` }));
} else if (options["request-screen-permission"] && options["result-file"]) {
  const { screenPermission } = new ScenarioRun().scenario;
  writeFileSync(options["result-file"], JSON.stringify({ screen: screenPermission, requiresRestart: false }));
} else await serve();

async function serve(): Promise<void> {
  const run = new ScenarioRun();
  const fault = run.launch();
  const platform: HelperPlatform = options.socket ? "darwin" : "win32";
  const socket = options.socket ? connect(options.socket) : null;
  const connection = new Connection(socket ?? process.stdin, socket ?? process.stdout);
  if (options["log-file"]) appendFileSync(options["log-file"], `Simulated helper ${process.pid} started\n`);

  if (fault === "banner") connection.writeLine("Simulated capture helper 1.0");
  const hello: NativeHello = {
    token: fault === "bad-token" ? "0".repeat(48) : (options.token ?? ""),
    protocolVersion: fault === "wrong-version" ? 1 : CAPTURE_PROTOCOL_VERSION,
    processId: process.pid,
    version: "1.0.0-simulated",
    bundleId: "com.velmora.capture",
    executablePath: process.argv[1],
    screenPermission: run.scenario.screenPermission,
    ...(socket ? { responsibleIsSelf: true, responsibleName: "Velmora Capture" } : {}),
  };
  if (fault !== "silent") connection.event("hello", { ...hello });

  const helper = new CaptureHelper(connection, run, platform);
  await connection.serve(async (command, payload) => {
    if (command !== "shutdown") return helper.handle(command, payload);
    await helper.stopCapture();
    process.exit(0);
  });
  await helper.stopCapture();
  process.exit(0);
}
