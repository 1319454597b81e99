import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { commonArguments, environmentFor, prepareProfile } from "#desktop/chromium/browser.ts";
import { DevtoolsPipe } from "#desktop/chromium/devtoolsPipe.ts";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import { startManagedDisplay } from "../driver/display.ts";
import { startApplication, waitUntil } from "../driver/index.ts";

const RUNS = 9;
const PAGE_FOLDER = join(import.meta.dirname, "../../dist/page");
const TYPES: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".css": "text/css" };

/** When the page first showed something, in milliseconds since the epoch. */
const FIRST_PAINT = `(() => {
  const [paint] = performance.getEntriesByName("first-contentful-paint");
  return paint ? performance.timeOrigin + paint.startTime : 0;
})()`;

async function applicationStart(home: string, display: string): Promise<number> {
  const started = Date.now();
  // Where a build machine names certificates of its own, Node reads them all before it runs a line of any program.
  const application = await startApplication({ home, display, environment: { NODE_EXTRA_CA_CERTS: "" } });
  const window = await application.window("Velmora");
  const painted = await waitUntil("the first paint", () => window.evaluate<number>(FIRST_PAINT));
  await application.quit();
  return painted - started;
}

/** The same page, at the same size, in a Chromium with the same switches and preferences that does nothing else. */
async function bareStart(profile: string, address: string, display: string): Promise<number> {
  prepareProfile(profile);
  const started = Date.now();
  const chromium = spawn(
    findChromium() ?? "chromium",
    [
      ...commonArguments(profile),
      "--ozone-platform=x11",
      "--window-size=1680,1050",
      "--remote-debugging-pipe",
      `--app=${address}`,
    ],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      detached: true,
      env: { ...environmentFor(profile), DISPLAY: display },
    },
  );
  const ended = new Promise((resolve) => chromium.on("exit", resolve));
  const [, , , output, input] = chromium.stdio;
  const pipe = new DevtoolsPipe(output as Writable, input as Readable, () => {});
  const page = await waitUntil("the page", async () => {
    const { targetInfos } = await pipe.send<{ targetInfos: { targetId: string; url: string }[] }>(
      "Target.getTargets",
    );
    return targetInfos.find(({ url }) => url.startsWith(address));
  });
  const attach = { targetId: page.targetId, flatten: true };
  const { sessionId } = await pipe.send<{ sessionId: string }>("Target.attachToTarget", attach);
  const painted = await waitUntil("the first paint", async () => {
    const evaluate = { expression: FIRST_PAINT, returnByValue: true };
    return (await pipe.send<{ result: { value: number } }>("Runtime.evaluate", evaluate, sessionId)).result
      .value;
  });
  await pipe.send("Browser.close");
  await ended;
  return painted - started;
}

/**
 * The middle time of each measure. They take turns, so that a slow minute of the machine falls on all. The first round
 * fills new profiles and does not count.
 */
async function typical(...measures: (() => Promise<number>)[]): Promise<number[]> {
  const times = measures.map((): number[] => []);
  for (let run = 0; run <= RUNS; run++)
    for (const [index, measure] of measures.entries()) times[index]!.push(await measure());
  return times.map((own) => own.slice(1).sort((a, b) => a - b)[Math.floor(RUNS / 2)]!);
}

export const figures = {
  /** From starting the built application to its first drawn page on a display, against the page in a bare Chromium. */
  async "start-up"() {
    const home = mkdtempSync(join(tmpdir(), "velmora-bench-"));
    const display = await startManagedDisplay();
    const server = createServer(({ url = "/" }, response) => {
      try {
        const file = readFileSync(join(PAGE_FOLDER, new URL(url, "http://localhost").pathname));
        response
          .writeHead(200, { "content-type": TYPES[extname(url)] ?? "application/octet-stream" })
          .end(file);
      } catch {
        response.writeHead(404).end();
      }
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/index.html`;
    try {
      const [value, baseline] = await typical(
        () => applicationStart(home, display.name),
        () => bareStart(join(home, "bare"), address, display.name),
      );
      return { value, unit: "ms", baseline };
    } finally {
      display.stop();
      server.close();
      server.closeAllConnections();
      await waitUntil("the folder to be removed", () => {
        rmSync(home, { recursive: true, force: true });
        return true;
      });
    }
  },
};
