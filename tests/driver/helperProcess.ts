/*
 * Runs the capture helper as a child process and talks to it in lines of JSON: commands go to its
 * input, answers and events come from its output. It finds the chart's window, starts the
 * recording and then the watcher on that same window, and hands back the gathered events with the
 * means to ask more and to stop.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { CaptureStatus, ChartWatcherStatus } from "#contract/capture.ts";
import type {
  CaptureManifest,
  HelperCommand,
  JsonObject,
  NativeHello,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import { PATIENCE_MS } from "#core/common/testing/patience.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import { waitUntil } from "./waiting.ts";

const BUILT_HELPER = join(import.meta.dirname, "../../dist/node/helper.js");

interface Events {
  hello: NativeHello;
  "capture-status": CaptureStatus;
  "chart-watcher-status": ChartWatcherStatus;
  "trade-completed": CaptureManifest;
  position: { position: number };
}

/** The built capture helper by itself, recording and watching the chart on a display. */
export async function watchChart(
  display: string,
  outputDirectory: string,
  recordMode: StartCapturePayload["recordMode"],
  { program = process.execPath, args = [BUILT_HELPER], env = process.env, goesOn = false } = {},
) {
  const child = spawn(program, args, {
    env: { ...env, DISPLAY: display },
    stdio: ["pipe", "pipe", "inherit"],
  });
  // Holds just the newest result under each event name; a name is missing until its first event.
  const latest: Partial<Events> = {};
  /** All that it has told, with the seconds since its start. */
  const events: { at: number; event: { event: string; result: JsonObject } }[] = [];
  const startedAt = Date.now();
  const lines = createInterface({ input: child.stdout });
  lines.on("line", (line) => {
    const message = JSON.parse(line);
    if (message.type === "event") {
      latest[message.event as keyof Events] = message.result;
      events.push({ at: (Date.now() - startedAt) / 1000, event: message });
    } else lines.emit(message.id, message);
  });
  let requests = 0;
  async function ask(command: HelperCommand, payload = {}) {
    const id = `request ${++requests}`;
    child.stdin.write(`${JSON.stringify({ id, command, payload })}\n`);
    // Listening after the write is early enough, as no output is read before this function yields.
    // An answer that stays out rejects after PATIENCE_MS.
    const [answer] = await once(lines, id, { signal: AbortSignal.timeout(PATIENCE_MS) });
    if (!answer.ok) throw new Error(answer.error);
    return answer.result;
  }

  // The window may not be open yet, so the list is asked for again until a name begins with
  // "ES1!".
  const { id: sourceId } = await waitUntil("the chart's window", async () =>
    (await ask("listSources")).sources.find(({ name }: { name: string }) => name.startsWith("ES1!")),
  );
  const settings = {
    owner: {},
    region: FULL_SOURCE,
    outputDirectory,
    clipFiles: [],
    recordMode,
    bufferSeconds: 30,
    segmentSeconds: 2,
    fps: 60,
    goesOn,
  };
  await ask("startCapture", { sourceType: "window", sourceId, ...settings });
  await ask("startChartWatcher", { sourceId, scanIntervalMilliseconds: 750 });
  return {
    pid: child.pid!,
    latest,
    events,
    startedAt,
    ask,
    async stop() {
      child.stdin.end();
      // Closing the input tells the helper to finish. If it has already exited with a code, "exit"
      // would not come again, so it is not awaited.
      if (child.exitCode === null) await once(child, "exit");
    },
  };
}
