/*
 * Runs the region picker and the floating pill on a virtual display, with a real pointer where
 * hit-testing or dragging matters. The first group uses a chart named with markup, frames and
 * draws a region, then moves and collapses the pill. The last test starts the application again on
 * the same home folder and expects the pill where the group left it. The tests therefore have to
 * run in the order written, with one application open at a time.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { Scenario } from "#simulators/capture-helper/scenario.ts";
import { ask } from "../driver/bridge.ts";
import { startDisplay, type VirtualDisplay } from "../driver/display.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";
import { RealPointer } from "../driver/realPointer.ts";
import { CHART, playStep, simulatedChart } from "../driver/simulatedChart.ts";

/**
 * Inserted as HTML, this would become an image element and no longer be readable as text. The
 * tests wait for the literal characters, which appear only if it is shown as plain text.
 */
const MARKUP = "<img src=x onerror=alert(1)>";

/** The panels float on a real display: without one Chromium draws every window but the first only once a second. */
let display: VirtualDisplay;
let home: string;
let application: DrivenApplication;
beforeAll(async () => {
  display = await startDisplay();
  home = mkdtempSync(join(tmpdir(), "velmora-panels-"));
});
afterAll(async () => {
  // The optional calls matter when setup failed before either was assigned. The application quits
  // before its display and folder go.
  await application?.quit();
  display?.stop();
  await removeFolder(home);
});

/** Starts the application beside a chart that trades as told. */
async function open(scenario: Partial<Scenario>): Promise<DrivenWindow> {
  const environment = simulatedChart(home, "darwin", scenario);
  application = await startApplication({ home, display: display.name, environment });
  return application.window("Velmora");
}

async function startSession(page: DrivenWindow): Promise<DrivenWindow> {
  // Capture starts only once the main window is visible, not merely present.
  await waitUntil("the main window to show", async () =>
    (await application.windows()).some(({ title, visible }) => title === "Velmora" && visible),
  );
  await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
  return application.window("Velmora Status");
}

const button = (name: string | RegExp) => ({ role: "button", name });
/**
 * Gives the position on the screen first, then the inner size, in the order the expectations below
 * list them.
 */
const placeOf = (window: DrivenWindow) =>
  window.evaluate<number[]>("[screenX, screenY, innerWidth, innerHeight]");

describe("beside a chart whose name and symbol are markup", () => {
  const WINDOW = { width: 1920, height: 1080 };
  let page: DrivenWindow;
  beforeAll(async () => {
    const steps: Scenario["steps"] = [{ at: 0.5, do: "trade", quantity: -1 }];
    page = await open({ ...WINDOW, name: MARKUP, symbol: MARKUP, steps });
  });
  // Quits before the next test opens the same home folder, where the pill's place has been kept.
  afterAll(() => application?.quit());

  test("a region is framed over the whole screen", async () => {
    // Left unawaited because the answer comes only when the region is confirmed further down.
    const picked = ask(page, "pickCaptureRegion", { sourceId: "window:4711" });
    const region = await application.window("Velmora capture region");
    await region.waitForText(MARKUP);
    await region.click(button("Mobile 9:16"));
    await region.waitForText("0.56:1");
    await region.click(button("Use this region"));
    // At full height, 1080 px, a 9:16 frame is 607.5 px wide, and 607.5 / 1920 = 0.31640625.
    // Centred, it leaves (1 - 0.31640625) / 2 = 0.341796875 on the left.
    expect(await picked).toEqual({
      status: "confirmed",
      region: { x: 0.341796875, y: 0, width: 0.31640625, height: 1, framedIn: WINDOW },
    });
  });

  test("a region is drawn with the pointer", async () => {
    const picked = ask(page, "pickCaptureRegion", { sourceId: "window:4711" });
    const region = await application.window("Velmora capture region");
    await region.click(button("Mobile 9:16"));
    await region.waitForText("0.56:1");
    const pointer = await RealPointer.open(display.name);
    await region.evaluate(`addEventListener("pointermove", ({ x, y }) => { window.felt = [x, y]; })`);
    // Repeats until the page itself has felt the pointer at 96,108, and only then hands back the
    // window's place. The place is read anew in each attempt, so a window that is still moving
    // does not spoil the drag.
    const [left = 0, top = 0] = await waitUntil("the picker to take the pointer", async () => {
      const [x = 0, y = 0] = await placeOf(region);
      // Goes one pixel aside first, because a pointer that already rests on the target would cause
      // no move event in a later attempt.
      pointer.moveTo(x + 97, y + 108);
      pointer.moveTo(x + 96, y + 108);
      return (await region.evaluate("String(felt)")) === "96,108" && [x, y];
    });
    pointer.press();
    // The drag covers 243 by 432 px, which is exactly 9:16. From 96,108 on a 1920×1080 picture
    // that gives x 0.05, y 0.1 and height 0.4.
    pointer.moveTo(left + 96 + 243, top + 108 + 432);
    // The button is released only after the page has drawn the full height, so that the last move
    // is not lost.
    await region.waitFor(
      "the rectangle",
      () => document.querySelector<HTMLElement>("#region")?.style.height === "432px",
    );
    pointer.release();
    await region.click(button("Use this region"));
    expect((await picked).region).toEqual({
      ...{ x: 0.05, y: 0.1, width: 243 / 1920, height: 0.4 },
      framedIn: WINDOW,
    });
  });

  test("clicks beside the pill reach the chart, and the pill follows the hand that drags it", async () => {
    const pill = await startSession(page);
    await pill.waitForText(MARKUP.slice(0, 20).toUpperCase());
    await expect.poll(() => placeOf(pill)).toEqual([1022, 18, 880, 64]);

    const pointer = await RealPointer.open(display.name);
    // Takes coordinates relative to the pill's window and tells whether a window lies under the
    // pointer there.
    const isOverWindow = (x: number, y: number) => {
      pointer.moveTo(1022 + x, 18 + y);
      return pointer.windowBeneath();
    };
    // The window is larger than the pill drawn in it. Points near its top and right edges must let
    // clicks through, while 16,32 must hit the pill.
    await waitUntil("a click to fall through above the pill", async () => !(await isOverWindow(34, 4)));
    await waitUntil("a click to fall through beside it", async () => !(await isOverWindow(870, 32)));
    await waitUntil("the pill to take the pointer", () => isOverWindow(16, 32));
    pointer.press();
    await pill.waitFor("the drag to begin", () => document.querySelector("#pill.dragging"));
    // Moves 100 px to the right at the same height, so the window's left edge goes from 1022 to
    // 1122 and its top stays at 18.
    pointer.moveTo(1022 + 16 + 100, 18 + 32);
    await pill.waitFor("the pill to follow", () => screenX === 1122 && screenY === 18);
    pointer.release();
    await pill.waitFor("the drag to end", () => !document.querySelector("#pill.dragging"));
    await pill.click(button("Collapse overlay"));
    await pill.waitFor("the small pill", () => innerWidth === 58 && innerHeight === 58);
  });
});

test("after a restart the pill is as it was left, and a whole session runs from it alone", async () => {
  const page = await open({ symbol: "NQ1!", steps: [{ at: 1, do: "trade", quantity: 2, takeProfit: 1600 }] });
  const pill = await startSession(page);
  await expect.poll(() => placeOf(pill)).toEqual([1122, 18, 58, 58]);
  await pill.click(button("Expand the Velmora overlay"));
  await pill.waitForText("2 long");
  await pill.waitFor("the trade's result", () => !document.querySelector<HTMLElement>("#pnl")?.hidden);
  // The small pill stood at 1122. Expanded there, its 880 px would reach 2002, so it is expected
  // at 1040, where its right edge lies at 1920.
  await expect.poll(() => placeOf(pill)).toEqual([1040, 18, 880, 64]);

  await pill.click(button(/^TP/));
  await pill.click(button("My prices"));
  await pill.fill({ role: "textbox", name: "Entry price" }, "21000");
  await pill.fill({ role: "textbox", name: "Take-profit" }, "21050");
  // The gain is 50 points on 2 contracts at $20 a point: 50 × 2 × 20 = 2000. It has to appear
  // before the prices are applied.
  await pill.waitForText("+$2000.00");
  await pill.click(button("Apply"));
  await pill.waitFor("the pill to show the typed level", () =>
    document.querySelector("#takeProfit[data-source=manual]")?.textContent?.includes("+$2000.00"),
  );

  await pill.click(button("Overlay settings"));
  // Holds when the control is hidden as well as when it is absent.
  await pill.waitFor(
    "no pre-roll where clips begin at the entry",
    () => !document.querySelector("#preRoll:not([hidden])"),
  );
  // Rolling mode gives clips a pre-roll, so the slider used next becomes available.
  await ask(page, "updateSettings", { recordMode: "rolling" });
  await pill.click({ role: "slider", name: "Pre-roll seconds" });
  await waitUntil(
    "the new pre-roll",
    async () => (await ask(page, "bootstrap")).settings.preRollSeconds > 25,
  );
  await pill.click(button("Done"));

  // Collects the pill's intent lines while still passing each line to the original console.info.
  // The list is a global of the page, so that a later evaluate can read it. It has to be installed
  // before the clicks it should witness.
  await pill.evaluate(`
    intents = [];
    console.info = ((tell) => (line) => {
      if (line.includes(":intent:")) intents.push(line);
      tell(line);
    })(console.info)`);
  playStep(home, { do: "trade", quantity: 0 });
  await pill.click(button("Clip saved"), 60_000);
  await pill.click(button("End session"));
  await waitUntil("the session's end", async () => (await ask(page, "bootstrap")).capture.phase === "idle");
  const [clip] = (await ask(page, "bootstrap")).clips;
  expect(clip).toMatchObject({ symbol: "NQ1!", levels: { source: "manual", takeProfitPrice: 21050 } });
  // Exact equality checks order and number: one intent to open the saved clip, then one to stop,
  // and nothing else since the hook was installed.
  expect(await pill.evaluate("intents")).toEqual([
    `velmora-overlay:intent:{"type":"open-clip","clipId":"${clip!.id}"}`,
    'velmora-overlay:intent:{"type":"stop"}',
  ]);
});
