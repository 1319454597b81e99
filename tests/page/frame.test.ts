/*
 * Tests what surrounds the views: the first-run carousel, guided tours, failure screens, the
 * session shortcut and toasts. A test opens a page whose desktop bridge is a stub, shapes that
 * stub in `prepare` before the page starts, and later pushes events through `window.stub` as the
 * desktop side would. Expectations are read from the drawn page, from the focused element or from
 * the settings that the stub holds. The open page lives in one variable that the helpers share, so
 * `open` has to come first in a test.
 */
import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import type { DesktopStub } from "#page/testing/desktopStub.ts";
import { type OpenOptions, type StubbedWindow, stubbedPages } from "../driver/stubbedPage.ts";

declare const window: StubbedWindow;

const pages = stubbedPages();
/**
 * Helpers read this when they are called, so after a second `open` they act on the new page.
 */
let page: Page;

async function open(options?: OpenOptions) {
  page = await pages.open(options);
}

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * An element without text, such as an icon button, answers its label, because the empty string
 * falls through `||`.
 */
const focusedText = () =>
  page.evaluate(() => document.activeElement?.textContent || document.activeElement?.ariaLabel);
const firstRun = (stub: DesktopStub) => {
  stub.boot.settings.guides.welcomeCompleted = false;
};

describe("the welcome carousel", () => {
  test("is walked and finished by keyboard, once", async () => {
    await open({
      prepare: (stub) => {
        stub.boot.settings.guides.welcomeCompleted = false;
        // Saving is counted and held back for 100 ms, so the second press of the double click
        // below arrives while the first save still runs. A count of 1 then shows that the press
        // was ignored, not merely late.
        const update = stub.updateSettings;
        Object.assign(window, { saves: 0 });
        stub.updateSettings = async (patch) => {
          (window as unknown as { saves: number }).saves += 1;
          await new Promise((resolve) => setTimeout(resolve, 100));
          return update(patch);
        };
      },
    });
    const title = page.getByRole("heading", { level: 1 });
    await title.waitFor();
    await expect.poll(focusedText).toBe("Your best trades deserve a replay.");

    // On the first slide ArrowLeft must do nothing. ArrowRight then leads to slide 2; had the
    // first key wrapped round to slide 5, the title would be another one.
    await page.keyboard.press("ArrowLeft");
    await page.keyboard.press("ArrowRight");
    expect(await title.textContent()).toBe("Trade first. Clips follow.");
    await expect.poll(focusedText).toBe("2 of 5: automatic trade capture");
    // With Control held the key is not the carousel's, so slide 2 stays. Plain End goes to slide
    // 5, and ArrowRight does not wrap from there to the first.
    await page.keyboard.press("Control+End");
    expect(await title.textContent()).toBe("Trade first. Clips follow.");
    await page.keyboard.press("End");
    await page.keyboard.press("ArrowRight");
    expect(await title.textContent()).toBe("A trade worth taking. A clip worth sharing.");

    await page.keyboard.press("Tab");
    await expect.poll(focusedText).toBe("Take me to Velmora");
    await button("Take me to Velmora").dblclick();
    await button("Continue without an account").waitFor();
    expect(await page.evaluate(() => (window as unknown as { saves: number }).saves)).toBe(1);
    expect(await page.evaluate(() => window.stub.boot.settings.guides.welcomeCompleted)).toBe(true);
  });

  test("stays, says so and can be finished again when its completion was not stored", async () => {
    await open({
      prepare: (stub) => {
        stub.boot.settings.guides.welcomeCompleted = false;
        const update = stub.updateSettings;
        stub.updateSettings = async () => {
          // The working function is put back before the throw, so just the first save fails and
          // the second press can succeed.
          stub.updateSettings = update;
          throw new Error("The disk is full.");
        };
      },
    });
    await page.getByRole("tab", { name: "5 of 5" }).click();
    await button("Take me to Velmora").click();
    await page.getByText("Could not save your guide progress. Please try again.").waitFor();
    await button("Take me to Velmora").click();
    await button("Continue without an account").waitFor();
  });

  const animations = () =>
    page.evaluate(() => document.querySelector(".demo")!.getAnimations({ subtree: true }).length);

  test("stands still when asked to, by its button or by the system", async () => {
    await open({ prepare: firstRun, moving: true });
    await page.locator(".demo").waitFor();
    // Without this check the zero after the pause would also pass on a demo that had no animation
    // at all.
    expect(await animations()).toBeGreaterThan(0);
    await button("Pause feature animations").click();
    expect(await animations()).toBe(0);
    await page.close();

    await open({ prepare: firstRun });
    await page.locator(".demo").waitFor();
    // Opened without `moving`, the whole document has to stand still, not just the demo, and no
    // button is pressed for it.
    expect(await page.evaluate(() => document.getAnimations().length)).toBe(0);
  });
});

describe("a guided tour", () => {
  const panel = () => page.getByRole("dialog", { name: "Overview tutorial" });
  // Read through `expect.poll`, since the stored progress may follow the panel's change a little
  // later.
  const progress = () => page.evaluate(() => window.stub.boot.settings.guides.tutorials["local-device"]);

  test("is walked by keyboard, hides while a session runs and comes back on request", async () => {
    await open();
    await button("Continue without an account").click();
    await panel().getByRole("button", { name: "Next" }).click();
    await panel().getByRole("heading", { name: "Your latest clips" }).waitFor();
    await page.keyboard.press("ArrowLeft");
    await panel().getByRole("heading", { name: "Start your first session" }).waitFor();
    await expect.poll(progress).toEqual({ home: { status: "active", step: "overview-start" } });

    // The session is started on the stub and not in the page, so the tour has to react to the
    // reported state alone.
    await page.evaluate(() =>
      window.stub.startCapture({ source: { id: "window:1", name: "Chart", kind: "window" } }),
    );
    await panel().waitFor({ state: "detached" });
    await page.evaluate(() => window.stub.stopCapture());
    await panel().waitFor();

    await panel().focus();
    await page.keyboard.press("Escape");
    await panel().waitFor({ state: "detached" });
    await expect.poll(focusedText).toBe("Start session");
    // Skipping keeps the step that was reached: Next and ArrowLeft led back to the first step, so
    // `overview-start` is stored.
    await expect.poll(progress).toEqual({ home: { status: "skipped", step: "overview-start" } });

    await button("Replay page tutorial").click();
    await panel().getByText("1 / 3").waitFor();
    const focusedId = () => page.evaluate(() => document.activeElement?.id);
    await expect.poll(focusedId).toBe("velmora-tutorial-panel");
    // Pressing the button takes the focus away from the open panel, so a replay of a running tour
    // has to bring it back.
    await button("Replay page tutorial").click();
    await expect.poll(focusedId).toBe("velmora-tutorial-panel");
  });

  test("moves by one step at a double click, and nothing under its panel takes the second press", async () => {
    await open();
    await button("Continue without an account").click();
    // The delay spreads the two presses, so the page can redraw before the second lands. Reaching
    // the second step, and not the third, shows that one press counted.
    await panel().getByRole("button", { name: "Next" }).dblclick({ delay: 50 });
    await panel().getByRole("heading", { name: "Your latest clips" }).waitFor();
    // Counts clicks that bubble up to the page's root. The listener is added after the Next
    // presses, so the count covers just the double click on Skip, whose second press may land
    // where the panel has already gone.
    await page.evaluate(() => {
      Object.assign(window, { presses: 0 });
      document.querySelector("#root")!.addEventListener("click", () => {
        (window as unknown as { presses: number }).presses++;
      });
    });
    await panel().locator("footer").getByRole("button", { name: "Skip tutorial" }).dblclick({ delay: 50 });
    await panel().waitFor({ state: "detached" });
    // One step was taken before the skip, hence `overview-recent`. Two steps would have stored a
    // later one.
    await expect.poll(progress).toEqual({ home: { status: "skipped", step: "overview-recent" } });
    expect(await page.evaluate(() => (window as unknown as { presses: number }).presses)).toBe(0);
  });

  test("of the source picker is skipped by Escape, which leaves the picker open", async () => {
    await open({ inWorkspace: true });
    await button("Start session").click();
    const tour = page.getByRole("dialog", { name: "Start a session tutorial" });
    const picker = page.locator("[data-tour-surface='source-picker']");
    await tour.waitFor();
    await picker.focus();
    // Going backwards from the picker itself must lead into the tour's panel, so that the keyboard
    // reaches both while they are open together.
    await page.keyboard.press("Shift+Tab");
    await expect.poll(focusedText).toBe("Next");
    await page.keyboard.press("Escape");
    await tour.waitFor({ state: "detached" });
    expect(await picker.isVisible()).toBe(true);

    // With the tour gone the picker has to hold the focus by itself, also at the press that wraps
    // from its last control to its first.
    for (let press = 0; press < 40; press++) {
      await page.keyboard.press("Tab");
      expect(await picker.evaluate((dialog) => dialog.contains(document.activeElement))).toBe(true);
    }
    // While an input method composes text, Escape cancels the composition and belongs to it, so
    // the picker must ignore the key.
    await picker.dispatchEvent("keydown", { key: "Escape", isComposing: true });
    expect(await picker.isVisible(), "it ended what an input method was composing").toBe(true);
    // With nothing focused the key goes to the document's body. Escape has to close the picker
    // from there too, and give the focus back to the button that opened it.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.keyboard.press("Escape");
    await picker.waitFor({ state: "detached" });
    await expect.poll(focusedText).toBe("Start session");
  });

  test("of the source picker waits until Velmora may record", async () => {
    await open({
      inWorkspace: true,
      prepare: (stub) => {
        stub.boot.permissions.screen = "denied";
      },
    });
    const tour = page.getByRole("dialog", { name: "Start a session tutorial" });
    await button("Start session").click();
    await page.getByText("Metadata only", { exact: true }).waitFor();
    // An absence cannot be waited for, so the tour gets a fixed time in which it would have
    // appeared.
    await page.waitForTimeout(300);
    expect(await tour.count()).toBe(0);
    await page.evaluate(() => {
      // The other permissions are kept, and the change arrives as an event, so the tour has to
      // start without a reload or another press.
      const payload = { ...window.stub.boot.permissions, screen: "granted" as const };
      window.stub.push({ type: "permissions", payload });
    });
    await tour.getByRole("heading", { name: "Select a window or display" }).waitFor();
  });

  test("shows the beginning of what fills the window, and is not offered where nothing is explained", async () => {
    await open({
      prepare: (stub) => {
        stub.boot.clips = [];
      },
    });
    await button("Continue without an account").click();
    // Two presses lead from step 1 to step 3, the last, where the button is called Done.
    for (let step = 0; step < 2; step++) await panel().getByRole("button", { name: "Next" }).click();
    await panel().getByRole("heading", { name: "A journal built from your clips" }).waitFor();
    const heading = (await page.getByRole("heading", { name: "Your trading journal" }).boundingBox())!;
    const { y, height } = (await panel().boundingBox())!;
    // The heading has to start at or below the panel's lower edge, but less than 60 pixels below
    // it. With a panel at y 100 that is 200 high, its top may lie from 300 to just under 360.
    expect(heading.y).toBeGreaterThanOrEqual(y + height);
    expect(heading.y).toBeLessThan(y + height + 60);
    await panel().getByRole("button", { name: "Done" }).click();
    await page.getByRole("navigation").getByRole("button", { name: "Clip library" }).click();
    // The clip library without a clip has nothing to explain, so the replay button has to go.
    await button("Replay page tutorial").waitFor({ state: "detached" });
  });
});

describe("a failure", () => {
  test("of the core's first answer is shown, and the retry starts the page", async () => {
    await open({
      prepare: (stub) => {
        const bootstrap = stub.bootstrap;
        stub.bootstrap = async () => {
          // Just the first answer fails; the retry gets the real one.
          stub.bootstrap = bootstrap;
          throw new Error("The library could not be read.");
        };
      },
    });
    await page.getByText("Velmora could not load desktop status").waitFor();
    await page.getByText("The library could not be read.").waitFor();
    await button("Retry startup").click();
    await button("Continue without an account").waitFor();
  });

  test("of drawing replaces the page until it is reloaded", async () => {
    await open({ inWorkspace: true });
    await page.evaluate(() => {
      // An object stands where the page expects a word. The cast gets it past the type check, so
      // the failure comes while the clip is drawn.
      const broken = { ...window.stub.boot.clips[0]!, id: "broken", side: {} as "long" };
      window.stub.push({ type: "clip-created", payload: broken });
    });
    await page.getByText("Velmora hit an error and stopped drawing").waitFor();
    await button("Reload").click();
    await button("Continue without an account").waitFor();
  });

  test("to receive the bridge is explained", async () => {
    // Removes the whole bridge before the page starts, so there is nothing to ask, which differs
    // from a bridge whose answer fails.
    await open({ prepare: () => Reflect.deleteProperty(window, "velmora") });
    await page.getByText("This is a build problem, not a permission problem.").waitFor();
  });
});

test("⌘⇧R or Ctrl+Shift+R opens the source picker and ends a running session, from anywhere", async () => {
  await open({ inWorkspace: true });
  await button("Choose window & start").hover();
  await page.getByRole("tooltip", { name: "Start / stop Ctrl+Shift+R" }).waitFor();
  await page.locator(".clip-card").first().hover();
  // The shortcut has to work over an open dialog as well, so one is opened first.
  await button("Export with layout").first().click();
  await page.getByRole("dialog", { name: "Export with layout" }).waitFor();
  await page.keyboard.press("Meta+Shift+R");
  // The trial click passes only when the picker's header can be hit, so the export dialog must not
  // lie over it.
  await page.locator("[data-tour-surface='source-picker'] > header").click({ trial: true });
  await page.evaluate(() =>
    window.stub.startCapture({ source: { id: "window:1", name: "Chart", kind: "window" } }),
  );
  await page.keyboard.press("Control+Shift+R");
  await page.waitForFunction(() => window.stub.boot.capture.phase === "idle");
});

test("a toast goes after six seconds, one with a button after twelve, and none while it is pointed at", async () => {
  await open({ inWorkspace: true });
  await page.clock.install({ time: "2026-01-05T10:00:00Z" });
  // From here the page's time stands still except for `runFor`, which makes the lifetimes below
  // exact.
  await page.clock.pauseAt("2026-01-05T11:00:00Z");
  await page.evaluate(() => {
    const notice = { level: "info", title: "Trade detected", message: "ES1! · Long" } as const;
    window.stub.push({ type: "notice", payload: notice });
    window.stub.push({ type: "clip-created", payload: { ...window.stub.boot.clips[0]!, id: "new" } });
  });
  const toasts = page.locator(".toast");
  await expect.poll(() => toasts.count()).toBe(2);
  await page.clock.runFor(4_000);
  // An unrelated event that redraws the page must not restart a toast's time. If it did, the plain
  // notice would last until 10,000 ms and both toasts would still be there at the next count.
  await page.evaluate(() => window.stub.push({ type: "capture-status", payload: window.stub.boot.capture }));
  // 4,000 + 2,100 = 6,100 ms, just past the six seconds of the plain notice. The toast about the
  // new clip stays.
  await page.clock.runFor(2_100);
  await expect.poll(() => toasts.count()).toBe(1);
  // 6,100 + 5,500 = 11,600 ms, shortly before the twelve seconds end, so the pointer arrives while
  // the toast is still there.
  await page.clock.runFor(5_500);
  await toasts.hover();
  await page.clock.runFor(20_000);
  expect(await toasts.count()).toBe(1);
  await page.mouse.move(0, 0);
  // Enough for a full twelve seconds, whether the time starts again when the pointer leaves or
  // goes on with what was left.
  await page.clock.runFor(12_100);
  await expect.poll(() => toasts.count()).toBe(0);
});

test("a notice in the title bar leaves the engine's status free", async () => {
  await open({ inWorkspace: true });
  await page.locator(".clip-thumbnail").first().click();
  await page.evaluate(() => {
    // 420 characters without a space, so the text has no easy place to break and pushes the notice
    // as wide as it may get.
    const message = "/Videos/Velmora/Clips".repeat(20);
    window.stub.push({ type: "notice", payload: { level: "info", title: "Clip saved", message } });
  });
  for (const width of [1180, 800]) {
    await page.setViewportSize({ width, height: 600 });
    const notice = (await page.locator(".toast").boundingBox())!;
    const status = (await page.locator(".engine-status").boundingBox())!;
    // The notice shares the height of the title bar with the status, so it has to start to the
    // right of it.
    expect(notice.y).toBeLessThan(status.y + status.height);
    expect(notice.x).toBeGreaterThan(status.x + status.width);
  }
});

test.each([740, 540])("no notice comes under a pointer that rests at a height of %i", async (y) => {
  await open({ inWorkspace: true });
  await page.mouse.move(1100, y);
  for (let count = 1; count <= 4; count++) {
    await page.evaluate(() =>
      window.stub.push({
        type: "notice",
        payload: { level: "info", title: "Moved to the trash", message: "ES1!" },
      }),
    );
    await expect.poll(() => page.locator(".toast").count()).toBe(count);
    // The topmost element at the pointer must not belong to a toast. One that came up there would
    // count as pointed at and would not go by itself.
    const covered = await page.evaluate((top) => document.elementFromPoint(1100, top)!.closest(".toast"), y);
    expect(covered).toBeNull();
  }
});

test("every view draws under the installed page's policy", async () => {
  await open({ inWorkspace: true });
  const rows = page.getByRole("navigation", { name: "Main navigation" }).getByRole("button");
  for (const row of await rows.all()) {
    await row.click();
    expect(await row.getAttribute("aria-current")).toBe("page");
    // Gives the view time to draw before the next one replaces it.
    await page.waitForTimeout(100);
  }
});
