import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { clipsOnDisk, editableClip, writeLibrary } from "../driver/clips.ts";
import { startManagedDisplay, type VirtualDisplay } from "../driver/display.ts";
import {
  type DrivenApplication,
  type DrivenWindow,
  type Spot,
  startApplication,
  waitUntil,
} from "../driver/index.ts";
import { RealPointer } from "../driver/realPointer.ts";
import { CHART, simulatedChart } from "../driver/simulatedChart.ts";

/** One application, on a display at 200 %, to which one thing after the other happens. */

const BACK_BUTTON = 8;
const ENTER = 36;
const END_SESSION = { role: "button", name: "End session" };

const home = mkdtempSync(join(tmpdir(), "velmora-faults-"));
/** A clip whose export begins with a notice, and fails at once. */
const damaged = editableClip(home, "OLD", 1, [segment(0, 1)], { recordedSize: { width: 160, height: 90 } });
let display: VirtualDisplay;
let application: DrivenApplication;
let page: DrivenWindow;

beforeAll(async () => {
  display = await startManagedDisplay("2560x1600");
  writeFileSync(damaged.rawPath!, "no film");
  writeLibrary(home, [damaged]);
  const mishap = join(home, "mishap.cjs");
  writeFileSync(mishap, `process.on("SIGUSR2", () => { throw new Error("Out of the blue."); });`);
  application = await startApplication({
    home,
    display: display.name,
    environment: {
      GDK_SCALE: "2",
      NODE_OPTIONS: `--require ${mishap}`,
      ...simulatedChart(home, "win32", { steps: [{ at: 1, do: "trade", quantity: 2 }] }),
    },
  });
  page = await application.window("Velmora");
});
afterAll(async () => {
  await application?.quit();
  display?.stop();
  await removeFolder(home);
});

test("a notice shows in the corner while the user has the window minimised", async () => {
  const shows = async (title: string) =>
    (await application.windows()).some((window) => window.title === title && window.visible);
  await waitUntil("the window to count as visible", () => shows("Velmora"));
  await page.setState("minimized");
  await waitUntil("it to count as hidden", async () => !(await shows("Velmora")));
  await ask(page, "renderClip", damaged.id, "clean").catch(() => {});
  await waitUntil("the card", () => shows("Velmora notice"));
  await page.setState("normal");
  await waitUntil("the card to leave", async () => !(await shows("Velmora notice")));
});

test("the main window comes back where it stood, however often it steps aside", async () => {
  const place = () => page.evaluate<number[]>("[screenX, screenY]");
  const stood = await place();
  for (const _ of ["once", "again"]) {
    const picked = ask(page, "pickCaptureRegion", { sourceId: CHART.id });
    const region = await application.window("Velmora capture region");
    await region.click({ role: "button", name: "Cancel" });
    await picked;
  }
  expect(await place()).toEqual(stood);
});

test("neither the browser's menu nor its tools open", async () => {
  const opened = await page.evaluate(() =>
    [
      new MouseEvent("contextmenu", { cancelable: true }),
      new KeyboardEvent("keydown", { code: "F12", cancelable: true }),
      new KeyboardEvent("keydown", { code: "KeyI", ctrlKey: true, shiftKey: true, cancelable: true }),
      new KeyboardEvent("keydown", { code: "KeyC", ctrlKey: true, cancelable: true }),
    ].map((event) => document.body.dispatchEvent(event)),
  );
  expect(opened).toEqual([false, false, false, true]);
});

describe("during a trade", () => {
  let pill: DrivenWindow;
  beforeAll(async () => {
    await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
    pill = await application.window("Velmora Status");
    await pill.waitForText("2 long", 60_000);
  }, 120_000);

  test("the whole pill takes the pointer, and the mouse's Back button leaves it as it is", async () => {
    expect(await pill.evaluate("devicePixelRatio")).toBe(2);
    const pointer = await RealPointer.open(display.name);
    await pill.evaluate(`addEventListener("pointerup", ({ button }) => { window.released = button; })`);
    await waitUntil("the pill's last button to feel the pointer", async () => {
      const { x, y } = await pill.locate(END_SESSION);
      const [left = 0, top = 0] = await pill.evaluate<number[]>("[screenX, screenY]");
      pointer.moveTo(2 * (left + x), 2 * (top + y));
      pointer.press(BACK_BUTTON);
      pointer.release(BACK_BUTTON);
      return pill.evaluate("window.released === 3");
    });
    expect(await pill.evaluate("history.length")).toBe(1);
    expect(await pill.has(END_SESSION)).toBe(true);
  });

  test("a pill that was hidden comes back above every other window", async () => {
    for (const overlayEnabled of [false, true]) {
      await ask(page, "updateSettings", { overlayEnabled });
      await waitUntil("the pill to follow the setting", async () =>
        (await application.windows()).some(({ id, visible }) => id === pill.id && visible === overlayEnabled),
      );
    }
    await pill.click({ role: "button", name: "Overlay settings" });
    await pill.click({ role: "button", name: "Open Velmora" });
    const pointer = await RealPointer.open(display.name);
    await page.evaluate(`addEventListener("pointerup", () => { window.released = true; })`);
    const reaches = (window: DrivenWindow, { x, y }: Spot) =>
      waitUntil("a press to arrive", async () => {
        const [left = 0, top = 0] = await pill.evaluate<number[]>("[screenX, screenY]");
        pointer.moveTo(2 * (left + x), 2 * (top + y));
        pointer.press();
        pointer.release();
        return window.evaluate("window.released !== undefined");
      });
    await pill.evaluate("delete window.released");
    // A press just below the pill raises the main window as far as it can rise.
    await reaches(page, { x: 30, y: 90 });
    await reaches(pill, await pill.locate("2 long"));
  });

  test("malformed messages of the page are dropped", async () => {
    await page.evaluate(`{
    const { stringify } = JSON;
    for (const text of ["{", "null", '{"type":"send","channel":"x","args":5}']) {
      JSON.stringify = () => text;
      velmora.bootstrap();
    }
    JSON.stringify = stringify;
  }`);
    expect((await ask(page, "bootstrap")).capture.phase).toBe("in-trade");
    await expect.poll(() => application.output.match(/message of the page was dropped/g)).toHaveLength(3);
  });

  test("pages whose processes die come back", async () => {
    for (const [window, name] of [
      [page, "main"],
      [pill, "pill"],
    ] as const) {
      window.crash();
      await waitUntil("the log", () => application.output.includes(`page_crashed {"page":"${name}"`));
    }
    await page.waitFor("the page's bridge", "velmora.bootstrap()");
    await pill.waitForText("2 long");
  });

  test("an uncaught error saves the open trade before it is told", async () => {
    process.kill(application.pid!, "SIGUSR2");
    await waitUntil("the box", () => application.output.includes("Velmora has to close"), 60_000);
    expect(readFileSync(join(home, "logs", "velmora.log"), "utf8")).toContain("Error: Out of the blue.");
    const clips = await clipsOnDisk(home);
    expect(clips.filter(({ id }) => id !== damaged.id)).toMatchObject([
      { status: "raw", vault: { directory: expect.stringContaining(home) } },
    ]);
    const keyboard = await RealPointer.open(display.name);
    const isDismissed = () => {
      keyboard.strike(ENTER);
      return Promise.race([application.ended.then(() => true), pause(100)]);
    };
    await waitUntil("the box to be dismissed", isDismissed, 60_000);
    expect(await application.ended).toBe(1);
  });
});
