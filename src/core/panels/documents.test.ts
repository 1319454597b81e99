/*
 * Runs the pill's page and the region picker's page in a real Chromium and checks what they draw
 * and what they report. Data goes in through the page's global update functions, and reports come
 * back as console lines with a `velmora-` prefix, which the listeners gather in `lines`. One
 * browser page serves all the tests, so the pill's document is loaded afresh before each of its
 * tests. Because reports arrive late, most checks on them poll.
 */
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { OverlayLevels, OverlayPageUpdate, RegionPageUpdate } from "#contract/panels.ts";
import { LEFT_OUT } from "#desktop/chromium/browser.ts";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import { overlayDocument, regionDocument } from "./documents.ts";

let browser: Browser;
let page: Page;
/** What the page told the core, in order. */
let lines: string[];

beforeAll(async () => {
  // Chromium does not start its sandbox as root, so it is switched off only for user 0. `getuid`
  // does not exist on Windows, hence the optional call.
  const args = [`--disable-features=${LEFT_OUT}`, ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])];
  browser = await chromium.launch({ executablePath: findChromium(), args });
  page = await browser.newPage({ viewport: { width: 880, height: 336 } });
  page.on("console", (message) => lines.push(message.text()));
  // An uncaught error in the page is kept under a prefix that `told` does not match, so it shows
  // in `lines` without passing for a report.
  page.on("pageerror", (error) => lines.push(`failed: ${error.message}`));
});
afterAll(() => browser.close());

/** What the page has told in lines of this kind. They arrive a moment after the press. */
const told = (kind: string) =>
  lines
    .filter((line) => line.startsWith(`velmora-${kind}:`))
    .map((line) => line.slice(`velmora-${kind}:`.length));
const text = (id: string) => page.locator(`#${id}`).innerText();

describe("the pill's page", () => {
  const levels: OverlayLevels = {
    source: "chart",
    canEdit: true,
    takeProfit: "+$200.00",
    entryPrice: 100,
    direction: "long",
    quantity: 2,
    pointValue: 50,
    currency: "USD",
    computable: true,
  };
  // The least that puts the pill into a trade with its levels showing. Tests spread it and
  // override single fields.
  const inTrade: Partial<OverlayPageUpdate> = {
    state: "in-trade",
    title: "NQ1!",
    groups: [{ id: "levels", items: ["tp", "sl"] }],
    levels,
  };
  // The state travels as JSON, so a field set to `undefined` is left out on the way. The tests use
  // this to take a direction or an entry price away.
  const update = (state: Partial<OverlayPageUpdate>) =>
    page.evaluate(`velmoraOverlayUpdate(${JSON.stringify(state)})`);

  beforeEach(async () => {
    // What the page before had still to tell arrives before it is gone.
    await page.goto("about:blank");
    // The console listener reads this variable at each message, so a new array is enough. It has
    // to be in place before the document loads, or what the page prints while loading would be
    // lost.
    lines = [];
    await page.setContent(overlayDocument());
  });

  test("an empty update draws a pill that claims nothing", async () => {
    await update({});
    expect((await text("row")).trim().replace(/\s+/g, " ")).toBe("‹ ⚙ End session Velmora");
    await page.getByRole("button", { name: "Overlay settings" }).click();
    expect(await text("settings")).toContain("Capture settings are not loaded yet.");
  });

  test("what the chart or the user wrote is shown as text", async () => {
    // Were this inserted as HTML, the broken image would run its handler and print "run" to the
    // console.
    const markup = "<img src=x onerror=console.log('run')>";
    await update({
      ...inTrade,
      title: markup,
      levels: { ...levels, takeProfit: markup, instrumentLabel: markup },
    });
    expect(await text("title")).toBe(markup);
    expect(await page.locator("img").count()).toBe(0);
    expect(lines).not.toContain("run");
  });

  test("it tells where it draws, once, and the small pill is 34 wide", async () => {
    await update({});
    await expect.poll(() => told("overlay:rect").length).toBeGreaterThan(0);
    await update({});
    // A repeated report would come late, so the test gives it time before it looks for duplicates.
    await page.waitForTimeout(100);
    const reports = told("overlay:rect");
    // A set drops equal lines, so the sizes agree only if no rectangle was told twice.
    expect(new Set(reports).size).toBe(reports.length);
    await page.getByRole("button", { name: "Collapse overlay" }).click();
    await expect.poll(() => told("overlay:rect").at(-1)).toBe('[{"x":12,"y":12,"width":34,"height":34}]');
    await expect.poll(() => told("overlay:intent")).toEqual(['{"type":"collapse","collapsed":true}']);
  });

  test("a press on its body drags it, a press on a control does not", async () => {
    await update({ ...inTrade, metrics: { quantity: "2 long" } });
    const { x, y } = (await page.locator("#quantity").boundingBox())!;
    // The press lands on the quantity readout, which is part of the body and no control. The move
    // of 10 pixels is what yields the "move" phase between "start" and "end".
    await page.mouse.move(x + 20, y + 5);
    await page.mouse.down();
    await page.mouse.move(x + 30, y + 5);
    await page.mouse.up();
    const phases = () => told("overlay:drag").map((line) => JSON.parse(line).phase);
    await expect.poll(phases).toEqual(["start", "move", "end"]);
    await page.getByRole("button", { name: "End session" }).click();
    // Still the three phases of the first drag: the press on End session added none.
    expect(phases()).toHaveLength(3);
    await expect.poll(() => told("overlay:intent")).toEqual(['{"type":"stop"}']);
  });

  test("no button moves while the pill tells more or less", async () => {
    // The boxes of the three buttons are compared whole, so a change of size would fail as well as
    // a shift.
    const places = () =>
      Promise.all(["collapse", "gear", "stop"].map((id) => page.locator(`#${id}`).boundingBox()));
    await update({ state: "watching", title: "Watching", elapsedSinceMs: 0 });
    const before = await places();
    await update({ ...inTrade, metrics: { quantity: "2 long", pnl: "+$1,250.00" } });
    expect(await places()).toEqual(before);
  });

  test.each([
    ["the small pill", "expand", { collapsed: true }, '{"type":"collapse","collapsed":false}'],
    ["a popover's Done", "settingsDone", { settingsOpen: true }, '{"type":"close-settings"}'],
  ])("a double click on %s, which can move the pill, ends no session", async (_, id, state, intent) => {
    await update(state);
    // Both clicks happen in one script, with no pause between them, as when the pill moves and the
    // second click of a double click lands on End session. Only the first may count.
    await page.evaluate(`for (const id of ["${id}", "stop"]) document.getElementById(id).click()`);
    // After this pause a press on End session has to work again, so the guard against the second
    // click must have ended. The single "stop" below comes from that later press.
    await page.waitForTimeout(600);
    await page.getByRole("button", { name: "End session" }).click();
    await expect.poll(() => told("overlay:intent")).toEqual([intent, '{"type":"stop"}']);
  });

  test("where the row is too narrow the title gives way, then the levels, and never the result", async () => {
    const pnl = "+$1,234,567,890.25";
    // Both levels are as wide as the result, so together with the long quantity they overfill the
    // row.
    const long = { ...levels, takeProfit: pnl, stopLoss: pnl };
    await update({
      ...inTrade,
      elapsedSinceMs: 0,
      metrics: { quantity: "1234567.25 long", pnl },
      levels: long,
    });
    const boxOf = async (id: string) => (await page.locator(`#${id}`).boundingBox())!;
    const [result, readouts, row] = [await boxOf("pnl"), await boxOf("levels"), await boxOf("row")];
    // The result has to end before the levels begin, and the levels before the row ends, so
    // nothing overlaps or sticks out.
    expect(result.x + result.width).toBeLessThan(readouts.x);
    expect(readouts.x + readouts.width).toBeLessThan(row.x + row.width);
  });

  test("an update never moves a slider that is being slid", async () => {
    const settings = { settingsOpen: true, controls: { canStop: true, preRollSeconds: 5 } };
    await update(settings);
    const { x, y, width } = (await page.getByRole("slider", { name: "Pre-roll" }).boundingBox())!;
    await page.mouse.move(x + width * 0.9, y + 8);
    await page.mouse.down();
    // This update arrives while the mouse is still down and says 5 seconds again. If it moved the
    // slider, the release would not report the place that was pressed.
    await update(settings);
    await page.mouse.up();
    // The pattern asks for 50 to 59 seconds, which fits a press at nine tenths of the width. A
    // plain 5, the value in the update, does not match.
    await expect.poll(() => told("overlay:intent").join()).toMatch(/^{"type":"set-pre-roll","seconds":5\d}$/);
  });

  test("a control that cannot be used now still says what it is for", async () => {
    await update({ ...inTrade, settingsOpen: true });
    const replay = page.getByRole("button", { name: "Replay tutorial", disabled: true });
    const tooltip = await replay.evaluate((button) => {
      const { x, y } = button.getBoundingClientRect();
      // Asks what lies under a point just inside the button's corner, as the mouse would find it,
      // then takes the nearest title from there outwards. The test therefore holds whether the
      // title sits on the button or on an element around it.
      return document.elementFromPoint(x + 9, y + 9)?.closest<HTMLElement>("[title]")?.title;
    });
    expect(tooltip).toBe("Replay the guide while waiting for your next trade");
  });

  describe("the editor of take-profit and stop-loss", () => {
    const field = (name: string) => page.getByRole("textbox", { name });
    const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
    const previews = async () => [await text("takeProfitPreview"), await text("stopLossPreview")];
    // Opening goes through the TP button, which itself tells an "open-levels" intent. Tests that
    // read the intents afterwards have to skip that first one.
    async function open(change: Partial<OverlayLevels> = {}) {
      await update({ ...inTrade, levels: { ...levels, ...change } });
      await page.getByRole("button", { name: /^TP/ }).click();
      await press("My prices");
    }

    // A preview is the distance from the entry times quantity times point value, turned round for
    // a short: (110 − 100) × 2 × 50 = 1000. Halves round upwards, not away from zero, so 0.125
    // becomes 0.13 and −0.125 becomes −0.12. Without a direction no sign can be given, and a dash
    // is shown.
    test.each<[string, Partial<OverlayLevels>, [string, string], [string, string]]>([
      ["a long position", {}, ["110", "95"], ["+$1000.00", "-$500.00"]],
      ["a short one", { direction: "short" }, ["110", "95"], ["-$1000.00", "+$500.00"]],
      ["halves go up", { quantity: 1, pointValue: 1 }, ["100.125", "99.875"], ["+$0.13", "-$0.12"]],
      ["an unknown side", { direction: undefined }, ["110", ""], ["—", "—"]],
    ])("prices %s", async (_, change, [takeProfit, stopLoss], expected) => {
      await open(change);
      await field("Take-profit").fill(takeProfit);
      await field("Stop-loss").fill(stopLoss);
      expect(await previews()).toEqual(expected);
    });

    test("refuses by itself what the core could not price, and leaves an empty field out", async () => {
      // The missing entry price is complained about first, before the empty targets are looked at.
      await open({ entryPrice: undefined });
      await press("Apply");
      expect(await text("levelsNotice")).toBe("Enter the entry price these targets are measured from.");
      await field("Entry price").fill("100");
      await press("Apply");
      expect(await text("levelsNotice")).toBe("Enter a take-profit or a stop-loss price.");
      await field("Take-profit").fill("110");
      // One unreadable price blocks the whole form even though the take-profit is good. Typing
      // also hides the old notice, which is checked before the next press.
      await field("Stop-loss").fill("95?");
      expect(await page.locator("#levelsNotice").isVisible()).toBe(false);
      await press("Apply");
      expect(await text("levelsNotice")).toBe("Enter a take-profit or a stop-loss price.");
      // An empty field, unlike "95?", is allowed: Enter then applies the form, and the intent has
      // no `stopLossPrice` at all.
      await field("Stop-loss").fill("");
      await field("Take-profit").press("Enter");
      await expect
        .poll(() => told("overlay:intent").slice(1))
        .toEqual(['{"type":"set-levels","mode":"manual","entryPrice":"100","takeProfitPrice":"110"}']);
    });

    test("a coin's small price is filled in with all its decimals", async () => {
      // JavaScript writes this number as "5e-7" by default, which is not how a price should stand
      // in the field.
      await open({ entryPrice: 5e-7 });
      expect(await field("Entry price").inputValue()).toBe("0.0000005");
    });

    test("prices are taken as they are written, beside the position's own", async () => {
      // The entry price decides how separators are read: beside 21000, "21.050,25" is 21050.25 and
      // "20.900" is 20900, not 20.9. The previews follow with 50.25 × 2 × 20 = 2010 and −100 × 2 ×
      // 20 = −4000.
      await open({ entryPrice: 21_000, pointValue: 20 });
      await field("Take-profit").pressSequentially("21.050,25");
      await field("Stop-loss").pressSequentially("20.900");
      expect(await previews()).toEqual(["+$2010.00", "-$4000.00"]);
      await press("Apply");
      await expect
        .poll(() => JSON.parse(told("overlay:intent")[1] ?? "{}"))
        .toMatchObject({ entryPrice: "21000", takeProfitPrice: "21050.25", stopLossPrice: "20900" });
    });

    test("updates never touch what is being typed; the end of the trade closes it", async () => {
      await open();
      await field("Take-profit").fill("12");
      // The update changes the quantity and brings a notice while "12" is in the field. The notice
      // has to appear and the typed text has to stay.
      await update({ ...inTrade, levelsOpen: true, levels: { ...levels, quantity: 4 }, levelsNotice: "No." });
      expect(await field("Take-profit").inputValue()).toBe("12");
      expect(await text("levelsNotice")).toBe("No.");
      // This update has no trade in it, so the editor closes although `levelsOpen` is still true,
      // and the page tells that it closed.
      await update({ levelsOpen: true });
      expect(await page.locator("#editor").isVisible()).toBe(false);
      await expect
        .poll(() => told("overlay:intent"))
        .toEqual(['{"type":"open-levels"}', '{"type":"close-levels"}']);
    });

    test("a contract without a price is named and cannot be applied", async () => {
      await open({ computable: false, instrumentLabel: "XX · contract not in Velmora's table" });
      expect(await text("levelsNotice")).toContain("XX");
      expect(await page.getByRole("button", { name: "Apply" }).isDisabled()).toBe(true);
      // Going back to the chart's values needs no price from the form, so it still works while
      // Apply is disabled.
      await press("Use chart values");
      await expect.poll(() => told("overlay:intent").at(-1)).toBe('{"type":"set-levels","mode":"auto"}');
    });
  });
});

// Draws a rectangle from (200, 100) to (600, 400) and presses at five points to see which gesture
// each one starts.
test("the region picker's page tells which part of the rectangle was pressed", async () => {
  lines = [];
  await page.setViewportSize({ width: 1200, height: 700 });
  await page.setContent(regionDocument("<b>Chart</b>"));
  expect(await text("source")).toBe("<b>Chart</b>");
  const update: RegionPageUpdate = {
    rect: { x: 200, y: 100, width: 400, height: 300 },
    size: { width: 1200, height: 700 },
    inSight: { x: 0, y: 0, width: 1200, height: 620 },
    preset: "full",
    presets: [{ id: "full", label: "Full window" }],
    sizeLabel: "400 × 300 px",
    ratioLabel: "4:3",
    dragging: false,
    tutorial: null,
  };
  await page.evaluate(`velmoraRegionUpdate(${JSON.stringify(update)})`);
  const bar = (await page.locator("#bar").boundingBox())!;
  // The window is 700 high but only 620 of it is in sight, so the bar has to end above that line
  // to be reachable.
  expect(bar.y + bar.height).toBeLessThan(update.inSight.height);
  // In order: the top left corner, the middle of the bottom edge, the inside, and a free spot to
  // the right, which starts a new rectangle. The last point, below the rectangle, must start no
  // gesture, so five presses give four names.
  for (const [x, y] of [
    [200, 100],
    [400, 400],
    [400, 200],
    [900, 300],
    [600, 550],
  ] as const) {
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.up();
  }
  // Drag lines without a gesture are dropped, which leaves one name for each drag that was
  // started.
  const gestures = () => told("region:drag").flatMap((line) => JSON.parse(line).gesture ?? []);
  await expect.poll(gestures).toEqual(["nw", "s", "move", "draw"]);
});
