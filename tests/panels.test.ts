/*
 * Checks the status pill and the region picker in a running application fed by a scripted chart.
 * Each test opens the application on its own temporary home, and most then start a session by a
 * direct request and work in the pill's window. The main window stays in use for reading back
 * settings and clips. Home and application are shared variables, so a test that restarts must quit
 * the first application itself before opening the second.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import { XConnection } from "#desktop/x11/connection.ts";
import type { Scenario } from "#simulators/capture-helper/scenario.ts";
import { startDisplay } from "./driver/display.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "./driver/index.ts";
import { ask, CHART, simulatedChart } from "./driver/simulatedChart.ts";

const MARKUP = "<img src=x onerror=alert(1)>";

let home: string;
let application: DrivenApplication;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "velmora-panels-"));
});
afterEach(async () => {
  await application?.quit();
  // Removal is retried because a process that is just ending can still hold or write files here.
  rmSync(home, { recursive: true, force: true, maxRetries: 15, retryDelay: 100 });
});

/** On a screen of 1920 × 1080 with a task bar of 40, beside a chart that trades as told. */
async function open(scenario: Partial<Scenario>, display?: string): Promise<DrivenWindow> {
  // The inner quotes keep the braces and the space together as one shell argument. With a real
  // display the simulated screen is left out.
  const screen = display ? "" : `"--screen-info={1920x1080 workAreaBottom=40}"`;
  // The wrapper puts the screen switch ahead of whatever arguments the application passes, and
  // exec lets the browser take over the shell's process.
  writeFileSync(join(home, "chromium"), `#!/bin/sh\nexec ${findChromium()} ${screen} "$@"\n`, {
    mode: 0o755,
  });
  application = await startApplication({
    home,
    display,
    environment: {
      VELMORA_CHROMIUM: join(home, "chromium"),
      ...simulatedChart(home, "darwin", scenario),
    },
  });
  return application.window("Velmora");
}

async function startSession(page: DrivenWindow): Promise<DrivenWindow> {
  await waitUntil("the main window to show", async () =>
    (await application.windows()).some(({ title, visible }) => title === "Velmora" && visible),
  );
  // The request skips the main window's forms, and a post-roll of one second keeps the wait for a
  // clip short.
  await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
  return application.window("Velmora Status");
}

const button = (name: string | RegExp) => ({ role: "button", name });
const placeOf = (window: DrivenWindow) =>
  window.evaluate<number[]>("[screenX, screenY, innerWidth, innerHeight]");

test("a whole session from the pill alone", async () => {
  const page = await open({ symbol: "NQ1!", steps: [{ at: 1, do: "trade", quantity: 2, takeProfit: 1600 }] });
  const pill = await startSession(page);
  await pill.waitForText("2 long");
  await pill.waitFor("the trade's result", () => !document.querySelector<HTMLElement>("#pnl")?.hidden);
  // The position is measured only once the height has settled at 64. On the 1920 wide screen, 1022
  // + 880 leaves a margin of 18 at the right, equal to the one at the top.
  await pill.waitFor("room for the pill alone", () => innerHeight === 64);
  expect(await placeOf(pill)).toEqual([1022, 18, 880, 64]);

  await pill.click(button(/^TP/));
  await pill.click(button("My prices"));
  // The 50 points between 21000 and 21050, times 2 contracts, give $2000 at $20 a point.
  await pill.fill({ role: "spinbutton", name: "Entry price" }, "21000");
  await pill.fill({ role: "spinbutton", name: "Take-profit" }, "21050");
  await pill.waitForText("+$2000.00");
  await pill.click(button("Apply"));
  await pill.waitFor("the pill to show the typed level", () =>
    document.querySelector("#takeProfit[data-source=manual]")?.textContent?.includes("+$2000.00"),
  );

  await pill.click(button("Overlay settings"));
  await pill.click({ role: "slider", name: "Pre-roll seconds" });
  // Reading the setting through the main window proves that the change left the pill's own page.
  await waitUntil(
    "the new pre-roll",
    async () => (await ask(page, "bootstrap")).settings.preRollSeconds > 25,
  );
  await pill.click(button("Done"));

  // The hook goes in just before the last two clicks, so earlier intents are not counted. It still
  // passes each line on to the original console.info, and intents is left undeclared to become a
  // global that the later evaluate can read.
  await pill.evaluate(`
    intents = [];
    console.info = ((tell) => (line) => {
      if (line.includes(":intent:")) intents.push(line);
      tell(line);
    })(console.info)`);
  await pill.click(button("End session"));
  await pill.click(button("Clip saved"), 30_000);
  const { capture, clips } = await ask(page, "bootstrap");
  expect(capture.phase).toBe("idle");
  // Matching against an array also fixes its length, so the session must leave exactly one clip.
  expect(clips).toMatchObject([{ symbol: "NQ1!", levels: { source: "manual", takeProfitPrice: 21050 } }]);
  expect(await pill.evaluate("intents")).toEqual([
    'velmora-overlay:intent:{"type":"stop"}',
    `velmora-overlay:intent:{"type":"open-clip","clipId":"${clips[0]!.id}"}`,
  ]);
});

test("a region is framed over the whole screen, and names are only ever text", async () => {
  const page = await open({ width: 1920, height: 1080, name: MARKUP, steps: [] });
  // Not awaited yet: the answer arrives only after the region is confirmed below, so waiting here
  // would block the test.
  const picked = ask(page, "pickCaptureRegion", { sourceId: "window:4711" });
  const region = await application.window("Velmora capture region");
  await region.waitForText(MARKUP);
  await region.click(button("Mobile 9:16"));
  await region.waitForText("0.56:1");
  await region.click(button("Use this region"));
  // At full height, 9:16 is 1080 × 9 / 16 = 607.5 pixels wide, or 0.31640625 of 1920. Centred,
  // that leaves (1 − 0.31640625) / 2 = 0.341796875 on the left.
  expect(await picked).toEqual({
    status: "confirmed",
    region: { x: 0.341796875, y: 0, width: 0.31640625, height: 1 },
  });
});

test("collapsed the pill is 58 by 58, also after a restart, and a symbol is only ever text", async () => {
  let pill = await startSession(await open({ steps: [] }));
  await pill.click(button("Collapse overlay"));
  await pill.waitFor("the small pill", () => innerWidth === 58 && innerHeight === 58);
  await application.quit();

  // The same home serves both starts, which is how the collapsed state can carry over.
  pill = await startSession(await open({ symbol: MARKUP, steps: [{ at: 0.5, do: "trade", quantity: -1 }] }));
  expect((await placeOf(pill)).slice(2)).toEqual([58, 58]);
  await pill.click(button("Expand the Velmora overlay"));
  await pill.waitFor("the whole pill", () => innerWidth === 880);
  await pill.waitForText(MARKUP.slice(0, 20).toUpperCase());
});

test("on a real display, clicks beside the pill reach the chart", async () => {
  const display = await startDisplay();
  const desktop = await XConnection.open(display.name, () => {});
  /** The window that a click there would reach; 0 is the desktop itself. */
  async function windowAt(x: number, y: number): Promise<number> {
    const WARP_POINTER = 41;
    const QUERY_POINTER = 38;
    const target = Buffer.alloc(20);
    // After the 4-byte request header, the destination window sits at offset 4 and the target x
    // and y at 16 and 18. The source window stays 0, so the move applies wherever the pointer was.
    target.writeUInt32LE(desktop.root, 4);
    target.writeInt16LE(x, 16);
    target.writeInt16LE(y, 18);
    desktop.tell(WARP_POINTER, 0, target);
    await new Promise((resolve) => setTimeout(resolve, 150));
    const root = Buffer.alloc(4);
    root.writeUInt32LE(desktop.root);
    // Offset 12 of the reply holds the root's child window under the pointer.
    return (await desktop.ask(QUERY_POINTER, 0, root)).readUInt32LE(12);
  }
  try {
    const pill = await startSession(await open({ steps: [] }, display.name));
    await pill.click(button("Skip tutorial"));
    await pill.waitFor("the bare pill", () => innerHeight === 64);
    const [left, top] = await placeOf(pill);
    // This must succeed first; otherwise a missing pill would also pass the checks below.
    await waitUntil("the pill to take the pointer", () => windowAt(left! + 34, top! + 32));
    // Both points lie inside the 880 × 64 window: one near its top edge, the other far along its
    // middle row.
    for (const [x, y] of [
      [34, 4],
      [800, 32],
    ] as const)
      await waitUntil("a click to fall through", async () => (await windowAt(left! + x, top! + y)) === 0);
  } finally {
    desktop.close();
    display.stop();
  }
});
