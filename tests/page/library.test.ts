/*
 * Drives the app in a real page against a stubbed backend and checks what a user would notice,
 * above all in the clip library: scroll position, focus, tooltips, and what the way back from a
 * clip or the designer restores. A test opens a page through `pages.open`, and its `prepare` hook
 * changes the boot data that the stub hands out. The result is kept in the module's `page`, which
 * the helpers below read, so a test must assign it before it calls them. Later news reaches the
 * app through `window.stub.push`, and the tests then compare positions or texts with what they
 * noted before.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { type StubbedWindow, skipTour, stubbedPages } from "../driver/stubbedPage.ts";

/**
 * Types alone, no code: callbacks given to `page.evaluate` run in the browser, where the stub
 * hangs on `window`.
 */
declare const window: StubbedWindow;

const pages = stubbedPages();
/**
 * Shared by the helpers and replaced at the start of a test, so the tests here must run one after
 * another.
 */
let page: Page;

/**
 * `exact` makes a string match the whole name, so that "Edit" does not find "Edit the … layout" as
 * well. It has no effect on a regular expression, which must bring its own anchors.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

/** The library with 2,000 clips: T0, T1…, every tenth of which is an NQ too. */
async function openLibrary() {
  page = await pages.open({
    inWorkspace: true,
    prepare: (stub) => {
      const [clip] = stub.boot.clips;
      stub.boot.clips = Array.from({ length: 2000 }, (_, index) => ({
        ...clip!,
        id: `clip-${index}`,
        symbol: `T${index}${index % 10 === 0 ? "NQ" : ""}`,
      }));
    },
  });
  await page.getByRole("navigation").getByRole("button", { name: "Clip library" }).click();
  await skipTour(page);
}

const scrollTo = (top: number) =>
  page.locator(".app-view").evaluate(async (view, to) => {
    view.scrollTop = to;
    // The first callback runs before the frame with the new position is painted, the second one
    // frame later. By then the page has had time to react to the scrolling.
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  }, top);

/**
 * Announces a finished trade as a copy of the first clip. Without a second argument the id serves
 * as the symbol too; whoever needs one symbol twice must pass different ids.
 */
const closeTrade = (id: string, symbol = id) =>
  page.evaluate(
    (names) => {
      window.stub.push({ type: "clip-created", payload: { ...window.stub.boot.clips[0]!, ...names } });
    },
    { id, symbol },
  );

// New clips stand at the beginning, so NEW pushes the rows down by one and T0NQ comes to lie under
// a pointer that rests where T1 was. A press at that moment must not delete T0NQ.
test("a press on a bin deletes the clip it was meant for, or none", async () => {
  await openLibrary();
  await button("Rows view").click();
  const bin = (name: string): Locator => page.getByRole("button", { name: `Delete the ${name} clip` });
  const hover = async (name: string) => {
    await button(`Open the ${name} clip`).hover();
    await bin(name).hover();
  };
  await hover("T0NQ");
  await hover("T1");
  await closeTrade("NEW");
  await button("Open the NEW clip").waitFor();
  // Bare mouse events, because `click()` would look the bin up again and move the pointer to it.
  // Here the pointer has to stay where it was while the rows moved.
  await page.mouse.down();
  await page.mouse.up();
  await hover("T1");
  await page.mouse.down();
  await page.mouse.up();
  // 2000 clips and NEW make 2001, so a total of 2000 means that one clip went in the two presses.
  // The next line makes sure that it was not T0NQ.
  await page.getByText("2000 of 2000 clips").waitFor();
  expect(await button("Open the T0NQ clip").count()).toBe(1);
});

test("what is in view stays there while clips arrive, and they stand at the beginning", async () => {
  await openLibrary();
  // Names the clip at one fixed point of the window and the height at which its top lies. Two
  // equal answers mean that neither the clip nor its place has changed.
  const inView = () =>
    page.evaluate(() => {
      const picture = document.elementFromPoint(700, 400)!.closest(".clip-card, .clip-row")!;
      return [picture.querySelector(".clip-name")!.textContent, picture.getBoundingClientRect().top];
    });
  const newest = button("Open the NEW4 clip");
  for (const view of ["Grid view", "Rows view"]) {
    await button(view).click();
    await scrollTo(60_000);
    const before = await inView();
    for (const id of ["NEW1", "NEW2", "NEW3", "NEW4"]) {
      // The view's name goes into the id, since both rounds bring the symbols NEW1 to NEW4. That
      // is also why `newest` needs `first()` in the second round.
      await closeTrade(`${id}${view}`, id);
      // Sets the position that is already there. Nothing moves by this, but the two frames of
      // `scrollTo` pass, in which a late jump would show.
      await scrollTo(await page.locator(".app-view").evaluate((element) => element.scrollTop));
      expect(await inView()).toEqual(before);
    }
    await scrollTo(0);
    await newest.first().waitFor();
  }
});

test("a search is shown from its first match on", async () => {
  await openLibrary();
  await scrollTo(60_000);
  await page.getByLabel("Search clips by ticker").fill("nq");
  // Every tenth of the 2000 symbols ends in NQ, which makes 200; the search is typed in small
  // letters and finds them nevertheless.
  await page.getByText("200 of 2000 clips").waitFor();
  await expect.poll(() => button("Open the T0NQ clip").isVisible()).toBe(true);
  expect(await page.locator(".app-view").evaluate((view) => view.scrollTop)).toBe(0);
});

test("the keyboard walks from the docked bars to the clips in view, clear of both", async () => {
  await openLibrary();
  const pictures = page.locator(".clip-thumbnail");
  // Seven picked clips bring up the merge tray, the lower of the two bars between which a focused
  // clip has to be seen.
  for (let index = 0; index < 7; index++) await pictures.nth(index).click({ modifiers: ["Control"] });
  await scrollTo(60_000);
  // Presses a key and says where the focus went. A condition that does not hold yields false,
  // which then stands in the failed comparison. On a bar the page may not have scrolled at all; on
  // a clip it may have moved by less than 127 pixels, half of `aCard`, and the focused element
  // must lie between the bars.
  const press = async (key: string) => {
    await page.keyboard.press(key);
    return page.evaluate(() => {
      const focused = document.activeElement!;
      const { top, bottom } = focused.getBoundingClientRect();
      const bars = [".library-toolbar", ".merge-tray"].map((bar) => document.querySelector(bar)!);
      const [above, below] = bars.map((bar) => bar.getBoundingClientRect());
      const moved = Math.abs(document.querySelector(".app-view")!.scrollTop - 60_000);
      if (bars.some((bar) => bar.contains(focused))) return moved === 0 && "docked";
      const aCard = 254;
      return moved < aCard / 2 && top >= above!.bottom && bottom <= below!.top && "clip in view";
    });
  };
  await page.getByLabel("Search clips by ticker").focus();
  expect([await press("Tab"), await press("Tab"), await press("Tab")]).toEqual([
    "docked",
    "docked",
    "clip in view",
  ]);
  // `press` measures from 60,000, so the position has to be set again after the walk above.
  await scrollTo(60_000);
  const tray = page.getByRole("region", { name: "Merge clips" });
  await tray.getByRole("button", { name: "Move T0NQ later" }).focus();
  expect(await press("Shift+Tab")).toBe("clip in view");
});

test("the cloud on a clip's picture says what it means to whoever points at it", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: ({ boot }) =>
      Object.assign(boot.clips[0]!, {
        rawPath: undefined,
        cloudSource: { remote: true, accountId: "account", downloadState: "pending" },
      }),
  });
  const { x, y, width, height } = (await page.locator(".clip-cloud").first().boundingBox())!;
  // Asks for the element that a pointer would hit at the middle of the cloud. If something lay
  // over the cloud, its title would not be found from there.
  const tooltip = await page.evaluate(
    ([left, top]) => document.elementFromPoint(left!, top!)?.closest("[title]")?.getAttribute("title"),
    [x + width / 2, y + height / 2],
  );
  expect(tooltip).toBe("Stored in cloud · Not downloaded on this device");
});

test("a button that takes no presses still tells what it is for", async () => {
  page = await pages.open({ inWorkspace: true });
  await page.getByRole("navigation").getByRole("button", { name: "Clip library" }).click();
  await skipTour(page);
  await page
    .locator(".clip-thumbnail")
    .first()
    .click({ modifiers: ["Control"] });
  // With a single clip picked there is no place before it, so this button is disabled.
  const earlier = page.getByRole("button", { name: /^Move .* earlier$/, disabled: true });
  // `force` leaves out the wait for the button itself to receive the pointer, and the mouse simply
  // goes to where it stands.
  await earlier.hover({ force: true });
  await page.getByRole("tooltip", { name: /^Move .* earlier$/ }).waitFor();
});

test("a failed export is tried again in the layout that it was made in", async () => {
  page = await pages.open({
    inWorkspace: true,
    // The second layout is named on purpose: a dialog that fell back to the first one would not
    // show the words expected below.
    prepare: ({ boot }) =>
      Object.assign(boot.clips[0]!, { status: "failed", userEdit: undefined, layoutId: boot.layouts[1]!.id }),
  });
  const failed = page.locator(".clip-card").first();
  await failed.getByText("Export failed").waitFor();
  await failed.hover();
  await button("Retry export").first().click();
  await page
    .getByRole("dialog", { name: "Export clip" })
    .getByText("“Mobile recap” layout sets the shape.")
    .waitFor();
});

test("a dash in a layout's preview tells why there is no figure", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: ({ boot }) => Object.assign(boot.clips[0]!, { pnl: undefined }),
  });
  await page.locator(".clip-card").first().hover();
  await button("Export with layout").first().click();
  const dash = page
    .locator(".layout-card")
    .first()
    .getByTitle("No P&L was read off the chart for this trade.");
  expect(await dash.textContent()).toBe("P&L —");
});

test("back from a clip a view is as it was left, and begins anew when another was chosen", async () => {
  page = await pages.open({ inWorkspace: true });
  const show = (view: string) => page.getByRole("navigation").getByRole("button", { name: view }).click();
  // The scroll position and the label of the focused element. The label is null when that element
  // has none, as when nothing in the view has the focus.
  const state = () =>
    page.evaluate(() => [document.querySelector(".app-view")!.scrollTop, document.activeElement!.ariaLabel]);
  const month = page.getByLabel("Go to month and year");
  // Kept for the end of the test, where a newly chosen overview has to show this month again.
  const now = await month.inputValue();
  await month.fill("2026-12");
  const day = page.locator(".journal-cell", { has: page.locator("small") }).first();
  await day.click();
  await page.locator(".journal-day .journal-trade").first().click();
  await button("Overview").click();
  expect(await month.inputValue()).toBe("2026-12");
  expect(await day.getAttribute("aria-pressed")).toBe("true");

  await show("Clip library");
  await skipTour(page);
  const search = page.getByLabel("Search clips by ticker");
  await search.fill("q");
  await scrollTo(300);
  await search.focus();
  for (let tabs = 0; tabs < 3; tabs++) await page.keyboard.press("Tab");
  const left = await state();
  // Makes sure that there is something to restore: the focus on a clip that the search found, and
  // below it a position other than 0.
  expect(left).toEqual([expect.any(Number), expect.stringMatching(/^Open the .*Q.* clip$/)]);
  expect(left[0]).toBeGreaterThan(0);
  await page.keyboard.press("Enter");
  await button("Clip library").press("Enter");
  await search.waitFor();
  expect(await state()).toEqual(left);

  // Opens the same clip again, which works only because the focus was put back on it.
  await page.keyboard.press("Enter");
  await closeTrade("NEW");
  await button("Open clip library").click();
  // NEW has no "q" in it, so its appearance also shows that the search was dropped.
  await button("Open the NEW clip").waitFor();
  expect(await state()).toEqual([0, null]);

  await show("Overview");
  expect(await month.inputValue()).toBe(now);
  await show("Clip library");
  expect(await search.inputValue()).toBe("");
});

test("back from a clip the session's clock shows the time at once", async () => {
  page = await pages.open({ inWorkspace: true });
  // The page's clock is replaced and then stopped, so time passes only in `runFor`: 5 seconds
  // here, and 600 more while the clip is open, which makes 10:05.
  await page.clock.install({ time: "2026-01-05T10:00:00Z" });
  await page.clock.pauseAt("2026-01-05T11:00:00Z");
  await page.evaluate(() =>
    window.stub.startCapture({ source: { id: "window:1", name: "Chart", kind: "window" } }),
  );
  await page.clock.runFor(5_000);
  const clock = page.locator(".capture-clock");
  await expect.poll(() => clock.textContent()).toContain("0:05");
  await page.locator(".clip-thumbnail").first().click();
  const back = button("Overview");
  await back.waitFor();
  await page.clock.runFor(600_000);
  await back.click();
  await clock.waitFor();
  // Read once, without polling. The clock stands still, so no later tick could correct a time that
  // was drawn wrong.
  expect(await clock.textContent()).toContain("10:05");
});

test("back from the designer the layouts are as they were left", async () => {
  page = await pages.open({ inWorkspace: true });
  await page.getByRole("navigation").getByRole("button", { name: "Layouts" }).click();
  await skipTour(page);
  // The last of these buttons, so that focusing it scrolls the page; at position 0 there would be
  // nothing to restore.
  const edit = button("Edit").last();
  const place = async () => {
    const isFocused = await edit.evaluate((element) => element === document.activeElement);
    return [isFocused, await edit.boundingBox()];
  };
  await edit.focus();
  const left = await place();
  expect(await page.locator(".app-view").evaluate((view) => view.scrollTop)).toBeGreaterThan(0);
  await page.keyboard.press("Enter");
  await skipTour(page);
  await button("Layouts").press("Enter");
  await edit.waitFor();
  expect(await place()).toEqual(left);
});

test("the designer's canvas can be worked on in the smallest window, below a banner and above a note", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: ({ boot }) => {
      const frame = { x: 0.1, y: 0.1, width: 0.3, height: 0.3 };
      // The clip's own edit puts the camera at x 0.1, the layouts put it at 0.5. The two disagree,
      // and the designer's note about the clip's own edit is waited for below.
      const webcam = { startSeconds: 0, endSeconds: 9, placement: { frame } };
      Object.assign(boot.clips[0]!, { webcamPath: "camera.mp4", userEdit: { segments: [], webcam } });
      for (const { elements } of boot.layouts)
        elements.push({ id: "camera", kind: "webcam", rect: { ...frame, x: 0.5 }, z: 1 });
    },
  });
  await page.setViewportSize({ width: 800, height: 600 });
  await page.getByRole("navigation").getByRole("button", { name: "Layouts" }).click();
  await skipTour(page);
  await button("Edit").first().click();
  await skipTour(page);
  await page.getByLabel("Preview with a real clip").selectOption({ index: 1 });
  await page.getByText("This clip's own edit places its camera").waitFor();
  expect((await page.locator(".designer-canvas").boundingBox())!.height).toBeGreaterThan(100);
  // `trial` waits until the button could be clicked, thus is visible and not covered, but does not
  // click it.
  await button("Export this clip").click({ trial: true });
});

test("a new text takes the words that are typed next", async () => {
  page = await pages.open({ inWorkspace: true });
  await page.getByRole("navigation").getByRole("button", { name: "Layouts" }).click();
  await skipTour(page);
  await button("Edit").first().click();
  await skipTour(page);
  const elements = page.locator(".designer-canvas .layout-element");
  const count = await elements.count();
  await button(/^Text/).first().click();
  // The typing below goes to whatever has the focus, so the new element has to be there first. No
  // field is clicked in between.
  await expect.poll(() => elements.count()).toBe(count + 1);
  await page.keyboard.type("My best trade");
  expect(await page.getByLabel("Text", { exact: true }).inputValue()).toBe("My best trade");
});
