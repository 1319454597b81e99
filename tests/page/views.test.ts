/*
 * Drives the app's views in a real page against a stubbed backend: library, editor, export dialog,
 * layout designer, settings, capture, profile and cloud renders. A test opens a page through
 * `openView`, `openDesigner` or `pages.open`, which leaves it in the shared `page` that the
 * locators and helpers read. The `prepare` hook runs inside the page, where it changes the stub's
 * data or replaces its methods to delay, refuse or record calls. From then on the test acts as a
 * user, or pushes backend events through `window.stub`, and waits for what the view shows. Where
 * nothing may happen, it compares counts, positions or settings with those noted before.
 */
import { createCanvas, loadImage } from "@napi-rs/canvas";
import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import { type OpenOptions, type StubbedWindow, skipTour, stubbedPages } from "../driver/stubbedPage.ts";

declare const window: StubbedWindow;

const pages = stubbedPages();
let page: Page;

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * `inWorkspace` is spread last and thus wins over the caller's options. Tests that start with an
 * account of their own call `pages.open` themselves. A `prepare` given here runs in the page, so
 * it cannot use variables of this module.
 */
async function openView(name: string, options: OpenOptions = {}) {
  page = await pages.open({ ...options, inWorkspace: true });
  await page.getByRole("navigation").getByRole("button", { name }).click();
  await skipTour(page);
}

/**
 * Needs an open page in the workspace. Two tours are skipped, one on entering the library and one
 * on opening the clip.
 */
async function openFirstClip() {
  await page.getByRole("navigation").getByRole("button", { name: "Clip library" }).click();
  await skipTour(page);
  await button(/^Open the/)
    .first()
    .click();
  await skipTour(page);
}

test("the library is searched, walked by keyboard and picked from for a merge", async () => {
  await openView("Clip library");
  const search = page.getByLabel("Search clips by ticker");
  await search.fill(" no such ticker ");
  // The message quotes the search without the spaces that were typed around it.
  await page.getByText("No clip matches “no such ticker”").waitFor();
  await button("Clear search").click();

  await search.focus();
  // Collects the names that eight presses of Tab lead to. Repeated names fall together, and the
  // check below asks only that the three kinds of stop are among them, in whatever order.
  const reached = new Set<string>();
  for (let press = 0; press < 8; press++) {
    await page.keyboard.press("Tab");
    reached.add(
      await page.evaluate(
        () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent ?? "",
      ),
    );
  }
  expect([...reached]).toEqual(
    expect.arrayContaining(["Rows view", expect.stringMatching(/^Open the/), "Export with layout"]),
  );

  const cards = page.locator(".clip-card");
  // The second card is picked by Control and click, the first one afterwards by its checkbox, so
  // both ways of picking are used before the order is changed.
  await cards
    .nth(1)
    .locator(".clip-thumbnail")
    .click({ modifiers: ["Control"] });
  await cards.nth(0).getByRole("checkbox").check({ force: true });
  const order = page.locator(".merge-part strong");
  const [first, second] = await order.allTextContents();
  const from = (await order.nth(0).boundingBox())!;
  const to = (await order.nth(1).boundingBox())!;
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // Lets go 60 pixels beyond the right end of the second part. The five steps give the drag moves
  // on its way, as a hand would, where a single jump might not be taken for one.
  await page.mouse.move(to.x + to.width + 60, to.y, { steps: 5 });
  await page.mouse.up();
  expect(await order.allTextContents()).toEqual([second, first]);
});

test("a recording whose parts cannot be joined says so", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      const part = {
        path: "a.m4s",
        initializationPath: "a.mp4",
        startedAt: 0,
        endedAt: 9,
        durationSeconds: 9,
      };
      // Without a raw file or an export, the clip has nothing but its one part to be played from.
      // The preview that would be made of it is refused on the next line.
      Object.assign(stub.boot.clips[0]!, { rawPath: undefined, exportPath: undefined, segments: [part] });
      stub.ensureClipPreview = () => Promise.reject(new Error("A part is missing."));
    },
  });
  await page.locator(".clip-thumbnail").first().click();
  await page.locator(".toast").getByText("A part is missing.").waitFor();
  // The toast passes, so the reason must also stand where the video would be.
  await page.locator(".ce-nothing").getByText("A part is missing.").waitFor();
});

test("the editor says where its stage does not show the video that is to be looked at", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: ({ boot }) => {
      const lastExport = { layoutId: boot.layouts[0]!.id, settings: {}, madeFrom: {} };
      // Changes all clips, so that it does not matter which of them the library shows first.
      for (const clip of boot.clips) Object.assign(clip, { awaitsLook: true, lastExport });
    },
  });
  await openFirstClip();
  const warning = page.locator(".ce-offer--warning");
  await warning.getByText("It is not in the layout that you see here").waitFor();
  await warning.getByRole("button", { name: "I have looked" }).click();
  // Looking is confirmed once; the warning has to leave the page and not merely be hidden.
  await warning.waitFor({ state: "detached" });
});

test("the editor's way to an upload without an account is the sign-in, and then the account's settings", async () => {
  page = await pages.open({ inWorkspace: true });
  await openFirstClip();
  await button("Sign in to upload").click();
  await button("Continue without an account").click();
  await page.getByRole("tab", { name: "Account", selected: true }).waitFor();
});

test("the editor offers to post as soon as somebody is signed in; the account's details come later and disturb no work", async () => {
  page = await pages.open({
    // No `inWorkspace` here: the ready account in the boot data is what leads into the app.
    prepare: ({ boot }) => {
      const cloud = { sync_enabled: true, sync_summary: {} };
      // The account is active but has no `safe_profile` yet. That is enough for the Post button;
      // the profile comes with the event further down.
      Object.assign(boot, {
        account: { status: "ready", account: { status: "active" }, session: {}, cloud, last_error: null },
      });
      // Kept on `window`, so that the later `evaluate` can reach the listeners that the app
      // registered and tell them the news.
      const listeners: unknown[] = [];
      const onAccountEvent = (listener: unknown) => {
        listeners.push(listener);
        return () => {};
      };
      Object.assign(window, { listeners, velmoraAccount: { command: async () => false, onAccountEvent } });
    },
  });
  await skipTour(page);
  await openFirstClip();
  await button("Post").waitFor();

  await button("Auto Edit").click();
  // A handle stays with this one element, where a locator would look again. If the event replaced
  // the dialog by a new one, the old element would be gone from the page and count as not visible.
  const dialog = await page.locator(".vl-dialog").elementHandle();
  await page.evaluate(() => {
    const { listeners, stub } = window as unknown as StubbedWindow & {
      listeners: ((event: object) => void)[];
    };
    const account = { status: "active", safe_profile: { id: "trader" } };
    const event = { type: "account-state", payload: { ...stub.boot.account, account } };
    for (const tell of listeners) tell(event);
  });
  // There is nothing to wait for when nothing is to happen, so the app gets a fixed time in which
  // it could do the wrong thing.
  await page.waitForTimeout(200);
  expect(await dialog!.isVisible()).toBe(true);
});

test("Export stays in the smallest window beside a posted clip's largest figures", async () => {
  page = await pages.open({
    prepare: ({ boot }) => {
      const [clip] = boot.clips;
      // Long figures on purpose: quantity, loss and views compete with the button for the 800
      // pixels.
      Object.assign(clip!, { quantity: 100_000, pnl: -1_234_567.89, pnlUnit: "USD" });
      const account = { status: "active", safe_profile: { id: "ann" } };
      const cloud = { sync_enabled: true, sync_summary: {} };
      const status = {
        clip_id: clip!.id,
        public_id: "post",
        posted: true,
        views: 1_234_567,
        public_url: null,
      };
      Object.assign(boot, { account: { status: "ready", account, session: {}, cloud, last_error: null } });
      Object.assign(window, {
        velmoraAccount: {
          // Answers the one question about the clip's post and returns false to other commands.
          command: async ({ type }: { type: string }) =>
            type === "account.profile.clip-status" && { type: "profile-clip-status", status },
          onAccountEvent: () => () => {},
        },
      });
    },
  });
  await skipTour(page);
  await openFirstClip();
  await page.setViewportSize({ width: 800, height: 600 });
  // The views arrive after the editor is drawn. Measured before that, the button would have room
  // that it does not keep.
  await page.getByTitle("1,234,567 views on this post").waitFor();
  const { x, width } = (await button("Export").boundingBox())!;
  // The right edge of the button must lie inside the window, which is 800 wide.
  expect(x + width).toBeLessThan(800);
});

test("a stalled session says why, and the overview keeps its margin at the end", async () => {
  page = await pages.open({ inWorkspace: true });
  await page.evaluate(() => {
    const stall = {
      phase: "stalled",
      message: "No frames arrive.",
      chartWatcher: { phase: "watching" },
    } as const;
    // The stall is laid over the present status, so the fields that it does not name stay as they
    // were.
    const payload = { ...window.stub.boot.capture, ...stall };
    window.stub.push({ type: "capture-status", payload });
  });
  await page.locator(".capture-card").getByText("No frames arrive.").waitFor();
  // The chart adds to the height of the page, so the end is measured only once it is drawn.
  await page.locator(".journal-chart svg").first().waitFor();
  const margin = await page.locator(".app-view").evaluate((view) => {
    view.scrollTop = view.scrollHeight;
    // With the page scrolled to its end, this is the distance from the bottom of the last element
    // to the bottom of the window.
    return innerHeight - view.querySelector(".vl-page > :last-child")!.getBoundingClientRect().bottom;
  });
  expect(margin).toBeGreaterThan(20);
});

test("a long library draws only what is near, down to its last clip", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      const [clip] = stub.boot.clips;
      stub.boot.clips = Array.from({ length: 5000 }, (_, index) => ({
        ...clip!,
        id: `clip-${index}`,
        symbol: `T${index}`,
      }));
    },
  });
  const view = page.locator(".app-view");
  const reached = await view.evaluate(async (element) => {
    // Fifty frames of 100 pixels come to exactly 5000. If the list moved the position by itself
    // while it exchanged cards, the sum would be a different one.
    for (let frame = 0; frame < 50; frame++) {
      element.scrollTop += 100;
      await new Promise(requestAnimationFrame);
    }
    return element.scrollTop;
  });
  expect(reached).toBe(5000);
  await view.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  // Counting from 0, T4999 is the last of the 5000 clips.
  await button("Open the T4999 clip").waitFor();
  // Checked at the end of the list, after the long way down, so cards that were left behind would
  // be counted as well.
  expect(await page.locator(".clip-card").count()).toBeLessThan(40);
});

test("hundreds of posts and thousands of clips ready to post do not hold up the profile; one taken down elsewhere joins them", async () => {
  page = await pages.open({
    prepare: ({ boot }) => {
      const [clip] = boot.clips;
      boot.clips = Array.from({ length: 5000 }, (_, index) => ({
        ...clip!,
        userEdit: undefined,
        id: `${index}`,
      }));
      // What the cloud knows of the clips: clip 0 is posted, the other 4999 are not and so are
      // ready to post. The later checks rest on this 4999.
      const clips = boot.clips.map(({ id }) => ({
        clip_id: id,
        state: "synced",
        unedited: true,
        posted: id === "0",
        to_be_taken_down: false,
      }));
      // Belongs to the first post and not to a local clip. It is the entry that lets `post-0` say
      // that it waits to be taken down.
      clips.push({ ...clips[1]!, clip_id: "post-0", to_be_taken_down: true });
      const posts = Array.from({ length: 800 }, (_, index) => ({
        id: `post-${index}`,
        pnl: { amount: null },
        views: 0,
      }));
      const listeners: ((event: object) => void)[] = [];
      // The same entry as that of clip 0, but no longer posted, as if the post had been taken down
      // on another device.
      const takenDown = { type: "cloud-clip", payload: { ...clips[0], posted: false } };
      const account = { status: "active", safe_profile: { id: "ann", display_name: "Ann" } };
      const cloud = { sync_enabled: true, sync_summary: {} };
      Object.assign(boot, { account: { status: "ready", account, session: {}, cloud, last_error: null } });
      Object.assign(window, {
        takeDown() {
          for (const listener of listeners) listener(takenDown);
        },
        velmoraAccount: {
          async command({ type }: { type: string }) {
            if (type === "account.cloud.list") return { type: "cloud-list", clips };
            if (type !== "account.profile.clips") return null;
            // Holds the posts back until the test calls `listPosts()`. The clips that are ready
            // thus have to show while the posts are still on their way.
            await new Promise((done) => Object.assign(window, { listPosts: done }));
            return { type: "profile-clips", clips: posts, next_cursor: null };
          },
          onAccountEvent(listener: (event: object) => void) {
            listeners.push(listener);
            return () => {};
          },
        },
      });
    },
  });
  await skipTour(page);
  await button("Profile").click();
  const ready = page.locator(".profile-ready li");
  const posts = page.locator(".posted-clip");
  await ready.first().waitFor();
  await page.evaluate("listPosts()");
  await posts.first().getByText("Waiting to be taken down").waitFor();
  // Out of nearly 5800 entries in both lists, fewer than 100 may stand in the page.
  expect((await ready.count()) + (await posts.count())).toBeLessThan(100);
  await page.locator(".app-view").evaluate((view) => view.scrollTo(0, view.scrollHeight));
  // `aria-posinset` counts from 1 through the whole list, drawn or not, so 4999 is the last clip
  // that is ready.
  await page.locator(".profile-ready [aria-posinset='4999']").waitFor();
  await page.getByText("Ready to post", { exact: true }).scrollIntoViewIfNeeded();
  // The way back up has to draw the beginning again, which was removed while the end was in view.
  await page.locator(".profile-ready [aria-posinset='1']").waitFor();
  await page.evaluate("takeDown()");
  // Clip 0 has joined the others: 4999 and one make 5000.
  await page.locator(".profile-ready [aria-setsize='5000']").first().waitFor();
});

test("a posted clip's upright picture that did not load comes when the connection returns, and is shown whole", async () => {
  page = await pages.open({
    prepare: ({ boot }) => {
      const account = { status: "active", safe_profile: { id: "ann", display_name: "Ann" } };
      const cloud = { sync_enabled: true, sync_summary: {} };
      Object.assign(boot, { account: { status: "ready", account, session: {}, cloud, last_error: null } });
      const clip = { id: "post", symbol: "ES1!", pnl: { amount: 1 }, views: 0, thumbnail_url: "poster.png" };
      Object.assign(window, {
        velmoraAccount: {
          command: async ({ type }: { type: string }) =>
            type === "account.profile.clips" && { type: "profile-clips", clips: [clip] },
          onAccountEvent: () => () => {},
        },
      });
    },
  });
  // Fails the first request alone; `times: 1` uses this route up.
  await page.route("**/poster.png", (route) => route.abort(), { times: 1 });
  await skipTour(page);
  await button("Profile").click();
  await page.locator(".posted-clip-frame").getByText("ES1!").waitFor();
  // Upright, 90 by 160, with green in the top 40 rows and nothing below. A frame that cropped the
  // picture to its middle would lose the green.
  const body = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="160"><path d="M0 0h90v40H0" fill="#0f0"/></svg>`;
  await page.route("**/poster.png", (route) => route.fulfill({ contentType: "image/svg+xml", body }));
  await page.context().setOffline(true);
  // The app must have noticed the loss before the connection returns, or there would be no return
  // for it to act on.
  await page.getByText("No internet connection").waitFor();
  await page.context().setOffline(false);
  await page.locator(".posted-clip-frame img").waitFor();
  const topOfPicture = async () => {
    const frame = await loadImage(await page.locator(".posted-clip-frame").screenshot());
    const context = createCanvas(1, 1).getContext("2d");
    // Shifts the screenshot so that the one pixel of the canvas takes the point in the middle of
    // the width, 5 pixels below the top.
    context.drawImage(frame, -frame.width / 2, -5);
    return [...context.getImageData(0, 0, 1, 1).data];
  };
  // Opaque green, the colour at the top of the picture. Polled, since the image element is there
  // before its picture is painted.
  await expect.poll(topOfPicture).toEqual([0, 255, 0, 255]);
});

test("a button still has the focus when its work is done", async () => {
  await openView("Capture setup", {
    prepare: (stub) => {
      const restart = stub.restartNativeHelper;
      // The work ends when the test calls `finish()`, so the busy state lasts as long as the test
      // needs it. The stub's own method then gives the answer.
      stub.restartNativeHelper = () =>
        new Promise((done) => Object.assign(window, { finish: () => done(restart()) }));
    },
  });
  await page.getByRole("tab", { name: "Diagnostics" }).click();
  await button("Restart native helper").press("Enter");
  // Busy and focused at once: a button that was disabled during its work could not be found by
  // this selector with the focus on it.
  await page.locator("[aria-busy=true]:focus").waitFor();
  await page.evaluate("finish()");
  await page.locator("button:not([aria-busy]):focus").getByText("Restart native helper").waitFor();
});

test("each control of the settings changes what it names, and nothing else", async () => {
  await openView("Settings", {
    prepare: (stub) => {
      // The "On trade" choice below has to change something, so the mode must start as a different
      // one.
      stub.boot.settings.recordMode = "rolling";
    },
  });
  const settings = () => page.evaluate(() => window.stub.boot.settings as object as Record<string, unknown>);
  const flip = (name: string) => page.getByRole("switch", { name }).click();
  const choose = (name: string) => button(name).click();
  const raise = (name: string) => page.getByRole("slider", { name }).press("ArrowRight");
  // For each tab, what to do, the name of the control, and the one setting that may change by it.
  const controls = {
    General: [[flip, "Launch at login", "launchAtLogin"]],
    Recording: [
      [raise, "Rolling buffer", "bufferSeconds"],
      [raise, "Pre-roll before entry", "preRollSeconds"],
      [raise, "Post-roll after exit", "postRollSeconds"],
      [raise, "Segment length", "segmentSeconds"],
      [choose, "On trade", "recordMode"],
      [choose, "30 fps", "captureFps"],
      [flip, "Microphone track", "microphoneEnabled"],
    ],
    Automation: [
      [flip, "Status overlay", "overlayEnabled"],
      [flip, "Show overlay and setup in screen recordings", "overlayCaptureEnabled"],
      [flip, "Export automatically", "autoExportEnabled"],
    ],
  } as const;
  for (const [tab, ofTab] of Object.entries(controls)) {
    await page.getByRole("tab", { name: tab }).click();
    for (const [use, name, setting] of ofTab) {
      const before = await settings();
      await use(name);
      // The setting is stored some time after the press, so the test waits until anything differs;
      // the name tells which control did nothing.
      await expect.poll(settings, { message: name }).not.toEqual(before);
      const after = await settings();
      // Puts the old value of the named setting back into the new ones. If the rest is untouched,
      // this equals what was there before; a second setting that changed along would stand out.
      expect({ ...after, [setting]: before[setting] }, name).toEqual(before);
    }
  }
});

test("whoever turns the camera off reads that the commentary is gone with it", async () => {
  await openView("Capture setup", {
    prepare: ({ boot: { settings } }) => {
      // Both are on, so the loss of the commentary comes from the camera's switch and not from a
      // microphone that was off.
      Object.assign(settings, { cameraEnabled: true, microphoneEnabled: true });
    },
  });
  const loss = page.getByText("Your commentary is not recorded either.");
  const camera = page.getByRole("switch", { name: "Camera" });
  await camera.click();
  await loss.waitFor();
  await camera.click();
  // Turning the camera on again has to take the words away too.
  await loss.waitFor({ state: "detached" });
});

test("a slider of the settings sends each position that it is dragged over once, however long storing takes", async () => {
  await openView("Settings", {
    prepare: (stub) => {
      stub.boot.settings.recordMode = "rolling";
      const update = stub.updateSettings;
      const sent: unknown[] = [];
      // The same array stays on `window`, so what is pushed later can be read from there.
      Object.assign(window, { sent });
      stub.updateSettings = async (patch) => {
        // Patches for other settings pass through without being noted.
        if (patch.bufferSeconds) sent.push(patch.bufferSeconds);
        // Storing takes 50 milliseconds, longer than the slider needs to reach its next position.
        // Answers thus come late, while the drag goes on.
        await new Promise((stored) => setTimeout(stored, 50));
        return update(patch);
      };
    },
  });
  await page.getByRole("tab", { name: "Recording" }).click();
  const slider = page.getByRole("slider", { name: "Rolling buffer" });
  const { x, y, width, height } = (await slider.boundingBox())!;
  // Moves the pointer to a share of the slider's width at half its height; 0.5 is the middle.
  const drag = (share: number, steps: number) =>
    page.mouse.move(x + width * share, y + height / 2, { steps });
  await drag(0.23, 1);
  await page.mouse.down();
  await drag(0.5, 60);
  await page.mouse.up();
  const sent = (await page.evaluate("sent")) as number[];
  // Guards the next check, which a list with a single value would pass without telling anything.
  expect(sent.length).toBeGreaterThan(2);
  // A set drops what occurs twice, so the lists are equal only if no position was sent again, not
  // even after others had come between.
  expect(sent).toEqual([...new Set(sent)]);
  // Once the late answers are in, the slider must rest where it was let go and not jump back to an
  // older one.
  await expect.poll(() => slider.inputValue()).toBe(String(sent.at(-1)));
});

test("a dialog that is walked through by keyboard in a small window keeps its title in sight", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      // A raw clip has no export yet, and its card offers "Export clip".
      stub.boot.clips[0] = { ...stub.boot.clips[0]!, status: "raw" };
    },
  });
  await page.setViewportSize({ width: 800, height: 600 });
  await page.locator(".clip-card").first().hover();
  await button("Export clip").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("about 20 seconds").waitFor();
  // Twelve presses lead through the dialog's controls. The browser scrolls to what gets the focus,
  // and that must not move the dialog itself, whose top holds the title.
  for (let press = 0; press < 12; press++) await page.keyboard.press("Tab");
  expect(await dialog.evaluate(({ scrollTop }) => scrollTop)).toBe(0);
});

test("the export plan is asked for once the choices rest, and the confirmed choices are sent", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      const plan = stub.previewExportPlan;
      const render = stub.renderClip;
      Object.assign(window, { plans: [], renders: [] });
      stub.previewExportPlan = (...asked) => {
        // Notes the quality of each request, so the list tells how often a plan was asked for and
        // with which choice.
        (window as unknown as { plans: unknown[] }).plans.push(asked[1]?.quality);
        return plan(...asked);
      };
      stub.renderClip = (...asked) => {
        // Keeps the second and third argument, the layout and the options, which are compared
        // below.
        (window as unknown as { renders: unknown[] }).renders.push(asked.slice(1, 3));
        return render(...asked);
      };
      stub.boot.clips[0] = { ...stub.boot.clips[0]!, status: "raw" };
    },
  });
  await page.locator(".clip-card").first().hover();
  await button("Export clip").click();
  const dialog = page.getByRole("dialog", { name: "Export clip" });
  await dialog.getByText("about 20 seconds").waitFor();
  await page.evaluate(() => {
    // Clicks the labels in one go, with no rest between them. In a group of radio buttons the last
    // click holds.
    for (const label of document.querySelectorAll<HTMLElement>(".export-radios label")) label.click();
  });
  await dialog.getByText("about 20 seconds").waitFor();
  await dialog.getByText("Show in Finder when it finishes").click();
  await dialog.getByRole("button", { name: "Export clip" }).click();
  await dialog.waitFor({ state: "detached" });

  const { plans, renders } = await page.evaluate(() => {
    const { plans, renders } = window as unknown as Record<"plans" | "renders", unknown[]>;
    return { plans, renders };
  });
  // One request on opening and one after the clicks. A plan asked for at each click would add more
  // entries.
  expect(plans).toEqual(["balanced", "high"]);
  expect(renders).toEqual([["clean", expect.objectContaining({ quality: "high", revealWhenDone: true })]]);
  // Nobody has chosen a mode, so that the setting for cloud rendering goes on deciding.
  expect(renders).not.toEqual([["clean", expect.objectContaining({ exportMode: expect.any(String) })]]);
});

test("why an export could not be planned is told until the next answer", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      stub.previewExportPlan = async () => {
        // The first call replaces the method before it fails, so the second one gets a promise
        // that stays open. The dialog is thus caught between two answers for as long as the test
        // looks.
        stub.previewExportPlan = () => new Promise(() => {});
        throw new Error("That layout no longer exists.");
      };
      stub.boot.clips[0] = { ...stub.boot.clips[0]!, status: "raw" };
    },
  });
  await page.locator(".clip-card").first().hover();
  await button("Export clip").click();
  const reason = page.getByText("That layout no longer exists.");
  await reason.waitFor();
  // A changed choice asks for a new plan, the one that is not answered.
  await page.getByText("60 fps").click();
  await page.getByRole("img", { name: "Checking" }).waitFor();
  expect(await reason.isVisible()).toBe(true);
});

test("an element that was dragged across the canvas is back after one undo", async () => {
  await openView("Layouts");
  await button("Edit the Desktop recap layout").click();
  await skipTour(page);
  const symbol = page.getByRole("button", { name: "Symbol element" });
  // `drag` starts from this place each time, so it finds the element only while that is where it
  // was at first. The undo below sees to that before the last drag.
  const start = (await symbol.boundingBox())!;
  const drag = async (distance: number) => {
    await page.mouse.move(start.x + 20, start.y + 8);
    await page.mouse.down();
    await page.mouse.move(start.x + 20 + distance, start.y + 8 + distance, { steps: 6 });
    await page.mouse.up();
  };
  // A press without a movement changes nothing and must not become a step to undo.
  await drag(0);
  expect(await button("Undo").isDisabled()).toBe(true);
  await drag(90);
  // The drag goes 90 pixels; more than 60 is asked, which leaves room for a place that is not met
  // to the pixel.
  expect((await symbol.boundingBox())!.x).toBeGreaterThan(start.x + 60);
  // The drag came in six moves. One undo must take them back together, and after it there is
  // nothing left to undo.
  await page.keyboard.press("Control+z");
  expect(await symbol.boundingBox()).toEqual(start);
  expect(await button("Undo").isDisabled()).toBe(true);

  await drag(0);
  // Redo after the click at the old place. Had the click counted as a new change, the undone drag
  // would have been thrown away.
  await page.keyboard.press("Control+Shift+z");
  expect((await symbol.boundingBox())!.x, "a mere click leaves the way forward").toBeGreaterThan(
    start.x + 60,
  );
  await button("Save layout").click();
  await button("Duplicate").click();
  expect(await button("Undo").isDisabled(), "the way back would lead into the original").toBe(true);
});

async function openDesigner() {
  await openView("Layouts");
  // Entry 1 is a clip, entry 0 is the choice without one. With a clip chosen, the designer offers
  // "Export this clip".
  await page.getByLabel("Preview layouts with").selectOption({ index: 1 });
  await button("Edit the Desktop recap layout").click();
  await skipTour(page);
}

test("a key goes to the open list, else to the dialog, and only then to the designer", async () => {
  await openDesigner();
  const boxes = page.locator(".designer-box");
  const count = await boxes.count();
  await button("Export this clip").click();
  const dialog = page.getByRole("dialog", { name: "Export clip" });
  // Opens the list inside the dialog. The first Escape belongs to it; that the Cancel button can
  // still be pressed afterwards shows that the dialog stayed.
  await dialog.getByLabel("Saved layout").click();
  await page.keyboard.press("Escape");
  await dialog.getByRole("button", { name: "Cancel" }).press("Backspace");
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  // Backspace in the dialog must not have reached the designer behind it.
  expect(await boxes.count()).toBe(count);
  await page.keyboard.press("Backspace");
  // The same key now removes the selected box, which shows that the check above was not passed for
  // want of a selection.
  expect(await boxes.count()).toBe(count - 1);
});

test("the inspector's fields hold what is typed, and only for their own element", async () => {
  await openDesigner();
  await button("Symbol element").click();
  // Left without confirming it: the next click selects another element, and 41 must not turn up in
  // that one's field, which reads 13.
  await page.getByLabel("Width").fill("41");
  await button("Side element").click();
  const width = page.getByLabel("Width");
  expect(await width.inputValue()).toBe("13");
  await width.fill("100");
  await width.press("ArrowDown");
  const x = page.getByRole("spinbutton", { name: "X", exact: true });
  await x.press("ArrowUp");
  await x.press("ArrowUp");
  await x.hover();
  // The wheel over a focused number field would change its number in a browser. Here it has to
  // scroll the inspector, and the value read after it is still the one from the keys.
  await page.mouse.wheel(0, 60);
  await expect
    .poll(() => page.evaluate(() => document.querySelector(".designer-inspector")!.scrollTop))
    .toBeGreaterThan(0);
  expect(await x.inputValue()).toBe("0.5");

  // Escape gives up the selection, and with nothing selected the inspector shows the fields of the
  // canvas.
  await page.keyboard.press("Escape");
  const background = page.getByLabel("Background text");
  await background.clear();
  // Typed key by key, so the field goes through "#fff", which is a whole colour already. It must
  // not be rewritten while more is coming.
  await background.pressSequentially("#ffffff");
  await background.blur();
  expect(await background.inputValue()).toBe("#ffffff");
});

test("what is typed after adding a text is its words", async () => {
  await openDesigner();
  const rows = page.locator(".designer-row");
  const count = await rows.count();
  await button(/^Text/).click();
  // Two spaces and one letter too many: neither the second space may be lost, nor may Backspace in
  // the next line remove the element instead of the letter.
  await page.keyboard.type("Won  itt");
  await page.keyboard.press("Backspace");
  expect(await page.getByLabel("Text", { exact: true }).inputValue()).toBe("Won  it");
  expect(await rows.count()).toBe(count + 1);
});

test.each([
  ["without a clip on the canvas", "No clip — placeholder boxes only"],
  ["for the clip itself", { index: 2 }],
])("a crop that is typed %s keeps its size in the largest window of a clip", async (_, shown) => {
  await openView("Layouts", {
    prepare: ({ boot }) => {
      // The window was resized during the clip. The crop has to refer to the larger size, 1600 by
      // 900, whether or not this clip is on the canvas.
      boot.clips[1]!.windowSizes = [
        { width: 1200, height: 800 },
        { width: 1600, height: 900 },
      ];
    },
  });
  await button("Edit the Desktop recap layout").click();
  await skipTour(page);
  // Chooses by label in the first case and by position in the second. Position 0 is the entry
  // without a clip, so 2 is the clip prepared above.
  await page.getByLabel("Preview with a real clip").selectOption(shown);
  await button("TradingView chart element").click();
  await page.getByLabel("Crop W").fill("80");
  await button("Save layout").click();
  await button("Saved").waitFor();
  const crops = await page.evaluate(() =>
    window.stub.boot.layouts.flatMap(({ elements }) => elements.map(({ crop }) => crop)),
  );
  // A width of 80 percent is stored as 0.8, together with the size it was framed in. Elements
  // without a crop give undefined in this list and do no harm.
  expect(crops).toContainEqual({ x: 0, y: 0, width: 0.8, height: 1, framedIn: { width: 1600, height: 900 } });
});

test("several choices in the colour picker are taken back by one undo", async () => {
  await openDesigner();
  await page.keyboard.press("Escape");
  const text = page.getByLabel("Background text");
  const before = await text.inputValue();
  const picker = page.getByLabel("Background", { exact: true });
  // Three values in a row, as a picker sends them while somebody looks for a colour. One undo must
  // lead back to the value before the first.
  for (const color of ["#102030", "#203040", "#304050"]) await picker.fill(color);
  expect(await text.inputValue()).toBe("#304050");
  await button("Undo").click();
  expect(await text.inputValue()).toBe(before);
  expect(await button("Undo").isDisabled()).toBe(true);
});

test("after a refused save the designer stays, also when the next one succeeds", async () => {
  await openDesigner();
  // A name of one space counts as none, so the save is refused.
  await page.getByLabel("Layout name").fill(" ");
  await button("Layouts").click();
  // The wish to close belongs to this save. Since it failed, a later save that succeeds must not
  // carry it out.
  await button("Save and close").click();
  await page.getByText("Layout needs a name").waitFor();
  await page.getByLabel("Layout name").fill("Named");
  await button("Save layout").click();
  await button("Saved").waitFor();
  // The field exists in the designer, so reading it shows that the designer is still open.
  expect(await page.getByLabel("Layout name").inputValue()).toBe("Named");
});

/**
 * The keys complete the test's title, the values prepare the stub. `satisfies` checks the
 * functions and types their arguments but keeps the keys.
 */
const FILMED = {
  "a clip that nobody has edited": ({ boot }) => {
    Object.assign(boot.clips[0]!, { webcamPath: "/camera.webm", status: "raw" });
  },
  "a merged clip": ({ boot }) => {
    const clip = boot.clips[0]!;
    // A merged clip has a `userEdit` even if nobody has worked on it, so that alone does not mean
    // that the camera was placed.
    const userEdit = { segments: [], overlays: [], updatedAt: clip.openedAt };
    const parts = boot.clips.slice(0, 2).map((part) => ({ ...part, offsetSeconds: 0, timeline: [] }));
    const merge = { mergedAt: clip.openedAt, parts, join: "copy" };
    Object.assign(clip, { webcamPath: "/camera.webm", status: "raw", userEdit, merge });
  },
} satisfies Record<string, OpenOptions["prepare"]>;

test.each(Object.entries(FILMED))(
  "the export dialog says that the trader's picture is left out of %s, and leads to the editor",
  async (_, prepare) => {
    await openView("Clip library", { prepare });
    const card = page.locator(".clip-card").first();
    await card.locator(".clip-thumbnail").focus();
    await card.getByRole("button", { name: "Export clip" }).click();
    await page.getByText("Without the camera picture.").waitFor();
    await page.getByRole("dialog").getByRole("button", { name: "Open editor" }).click();
    await skipTour(page);
    await page.getByRole("main", { name: "Clip editor" }).waitFor();
  },
);

test("the default layout is given up by the button that chose it, and the strategies say which default holds", async () => {
  await openView("Layouts");
  const strategies = page.getByRole("tab", { name: "Editing strategies" });
  await button("Make default").first().click();
  await strategies.click();
  await page
    .getByText(/^Finished trades export themselves through “/)
    .last()
    .waitFor();
  // Finished trades now go through the layout, and the default strategy says that it holds without
  // one.
  await page.getByText("Default without a layout").waitFor();
  await page.getByRole("tab", { name: /^Layouts/ }).click();
  // The button that was "Make default" is now called "Default". The exact name keeps it apart from
  // those of the other layouts.
  await button("Default").click();
  await strategies.click();
  await page.getByText("Default strategy").waitFor();
});

test("a layout that was not saved waits in the designer when the window opens again", async () => {
  await openDesigner();
  const name = page.getByLabel("Layout name");
  await name.fill("Half done");
  // Starts the app anew, which leads back to the question about an account; the draft has to
  // outlive this.
  await page.reload();
  await button("Continue without an account").click();
  await page.getByRole("navigation").getByRole("button", { name: "Layouts" }).click();
  // The way to the layouts ends in the designer at once, with the name that was typed and not
  // saved.
  expect(await name.inputValue()).toBe("Half done");
  await skipTour(page);

  await button("Layouts").click();
  // Once discarded, the draft must not come back after the next start; the list of layouts is
  // shown instead.
  await button("Discard changes").click();
  await page.reload();
  await button("Continue without an account").click();
  await page.getByRole("navigation").getByRole("button", { name: "Layouts" }).click();
  await button("Edit the Desktop recap layout").waitFor();
});

test("the element that takes over the selection keeps it when it is restacked", async () => {
  await openDesigner();
  await button("Symbol element").click();
  // Delete removes the symbol and passes the selection on. The two keys after it send the new
  // selection down without a click.
  for (const key of ["Delete", "[", "["]) await page.keyboard.press(key);
  // The row's text runs together: the element "Elapsed" at depth "z2". It must still be the marked
  // row after it has moved.
  expect(await page.locator(".designer-row [aria-current]").textContent()).toBe("Elapsedz2");
});

test("where Velmora cannot record it says so, and asks for no permission", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: (stub) => {
      stub.sources = [];
      // A permission that is not known must not lead to a request for it, since granting it would
      // not help on this system.
      stub.boot.permissions.screen = "unknown";
      stub.boot.nativeEngine.backend.supportsCapture = false;
      Object.assign(stub.boot.nativeEngine, { health: "unavailable", message: "No helper for this system." });
    },
  });
  await page.locator(".capture-card").getByText("No helper for this system.").waitFor();
  await button("Start session").click();
  const picker = page.getByRole("dialog", { name: "What should Velmora record?" });
  await picker.getByText("No helper for this system.").waitFor();
  // The reason above is all that may be told; words about the permission of another system would
  // send people the wrong way.
  expect(await picker.textContent()).not.toMatch(/macOS|Screen Recording/);
});

test("nothing takes the place of the chosen source, neither after a failed listing nor when it is gone", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: (stub) => {
      // Notes is the stored choice and Slack becomes the chosen one by the click below. Later the
      // two show whether the app falls back to the stored one.
      stub.boot.settings.selectedSource = stub.sources.find(({ appName }) => appName === "Notes");
    },
  });
  await page.getByRole("button", { name: "Start session" }).click();
  await page.getByRole("button", { name: "Notes", pressed: true }).waitFor();
  await page.getByRole("button", { name: "Slack" }).click();

  await page.evaluate(() => {
    const list = window.stub.listCaptureSources;
    window.stub.listCaptureSources = async () => {
      // Puts the working method back before it fails, so one listing is refused and the next
      // attempt succeeds.
      window.stub.listCaptureSources = list;
      throw new Error("The helper is busy.");
    };
  });
  await page.getByRole("button", { name: "Refresh live capture sources" }).click();
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("button", { name: "Slack", pressed: true }).waitFor();

  await page.evaluate(() => {
    window.stub.sources = window.stub.sources.filter(({ appName }) => appName !== "Slack");
  });
  await page.getByRole("button", { name: "Refresh live capture sources" }).click();
  await page.getByRole("button", { name: "Slack" }).waitFor({ state: "detached" });
  // Notes is still there and was once stored, but nobody chose it now, so nothing may be selected
  // and watching cannot start.
  await page.getByRole("button", { name: "Notes", pressed: false }).waitFor();
  expect(await button("Start watching").isDisabled()).toBe(true);
});

test("the click that brings the window to the front chooses a source, and the list is fetched anew", async () => {
  page = await pages.open({ inWorkspace: true });
  await button("Start session").click();
  const source = page.getByRole("button", { name: "Slack" });
  await source.hover();
  await page.evaluate(() => {
    window.stub.sources = window.stub.sources.filter(({ appName }) => appName !== "Notes");
    const comeToTheFront = () => window.dispatchEvent(new Event("focus"));
    // Sends the focus event during the press, before the press reaches the source, as when a click
    // brings a window forward. `once` keeps it to this one press.
    window.addEventListener("mousedown", comeToTheFront, { capture: true, once: true });
  });
  await page.mouse.down();
  // Leaves time for the new list to arrive while the button is held. A click needs press and
  // release on the same element, so the source's button must survive the list being renewed.
  await page.waitForTimeout(400);
  await page.mouse.up();
  await page.getByRole("button", { name: "Notes" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Slack", pressed: true }).waitFor();
});

test("a refusal of the screen is no longer told once access is granted", async () => {
  page = await pages.open({
    inWorkspace: true,
    prepare: (stub) => {
      const { permissions } = stub.boot;
      permissions.screen = "not-determined";
      // Refused, yet asking for a restart: both can be true at first, and the push further down
      // then turns the refusal into a grant.
      stub.requestScreenPermission = async () => ({
        granted: false,
        requiresRestart: true,
        helperRestarted: false,
        permissions: { ...permissions, screen: "denied" },
      });
    },
  });
  await page.getByRole("button", { name: "Start session" }).click();
  await page.getByRole("button", { name: "Request access" }).click();
  const refusal = page.getByText("macOS did not grant Screen Recording.");
  await refusal.waitFor();

  await page.evaluate(() => {
    const payload = { ...window.stub.boot.permissions, screen: "granted" as const };
    window.stub.push({ type: "permissions", payload });
  });
  await page.getByText("Restart required", { exact: true }).waitFor();
  // The restart is still needed and still told, but the words about the refusal have gone.
  expect(await refusal.isVisible()).toBe(false);
});

test("a double click on a bin deletes one clip", async () => {
  await openView("Clip library");
  await page.locator(".clip-card").first().hover();
  const bin = page.locator(".clip-delete").first();
  await bin.click();
  // One of 24 clips is gone, and the next card has moved to its place, under the pointer.
  await page.getByText("23 of 23 clips").waitFor();
  await page.locator(".clip-card").first().hover();
  await bin.hover();
  // `clickCount: 2` marks the press as the second of a double click. It falls on the bin of the
  // next clip and must not count there.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await page.evaluate(() => window.stub.boot.clips.length)).toBe(23);
});

test("the second press of the double click that opens a clip does not delete it", async () => {
  await openView("Clip library");
  await page.locator(".clip-thumbnail").first().click();
  // The editor's own bin, on which the second press of the double click on a picture may land.
  const bin = button("Delete this clip and its exports");
  await bin.hover();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await bin.isVisible()).toBe(true);
  // An ordinary click still deletes, so the press before was ignored for being a second one and
  // not because the bin does nothing.
  await bin.click();
  await page.getByText("23 of 23 clips").waitFor();
});

test("the journal's month is stepped through by keyboard", async () => {
  page = await pages.open({ inWorkspace: true });
  const month = page.getByLabel("Go to month and year");
  await month.fill("2025-03");
  await month.focus();
  // Two steps up from March lead to May, within the same year.
  for (let step = 0; step < 2; step++) await page.keyboard.press("ArrowUp");
  await page.getByRole("group", { name: "May 2025" }).waitFor();
});

test("the export dialog's switches stay in place when the size warnings arrive", async () => {
  await openView("Clip library", {
    prepare: (stub) => {
      const plan = stub.previewExportPlan;
      // One promise for all requests: plans asked for before the event wait for it, later ones go
      // through at once.
      const asked = new Promise((answer) => addEventListener("measured", answer));
      stub.previewExportPlan = (...request) => asked.then(() => plan(...request));
    },
  });
  await page.locator(".clip-thumbnail").first().click();
  await button("Export").click();
  const post = page.getByText("Post to your profile when it finishes");
  // The dialog opens with a movement.
  await (await post.elementHandle())!.waitForElementState("stable");
  const place = await post.boundingBox();
  await page.evaluate(() => dispatchEvent(new Event("measured")));
  await page
    .getByText(/^The footage is 1920 × 1080, so this exports at/)
    .first()
    .waitFor();
  // The warnings are in the page by now, and the switch must not have been pushed away from under
  // the pointer.
  expect(await post.boundingBox()).toEqual(place);
});

describe("four toasts cover no button", () => {
  /** Shows four toasts as long as those of a trade whose export took only seconds. */
  const longNews = () =>
    page.evaluate(() => {
      // The text is 24 characters long, so the four toasts hold between 48 and 192 of them.
      for (const [level, sentences] of [
        ["success", 2],
        ["info", 3],
        ["error", 8],
        ["warning", 6],
      ] as const)
        window.stub.push({
          type: "notice",
          payload: { level, title: "Local rendering", message: "Long words of the news. ".repeat(sentences) },
        });
    });
  /** What stands under the toasts and takes presses, in this part of the page. */
  const coveredIn = (part: string) =>
    page.evaluate((part) => {
      const toasts = [...document.querySelectorAll(".toast")].map((toast) => toast.getBoundingClientRect());
      // Without this, missing toasts would cover nothing and the test would pass. It also fails
      // when a second round piles up beside the first.
      if (toasts.length !== 4) return ["not four toasts"];
      return [...document.querySelectorAll(`${part} :is(button, input, select, a)`)]
        .filter((control) => {
          const { left, top, right, bottom, width } = control.getBoundingClientRect();
          // Two boxes overlap when each begins before the other ends, in both directions. Edges
          // that merely touch do not count, and controls of no width, such as hidden ones, are
          // left out.
          return (
            width > 0 &&
            toasts.some(
              (toast) => left < toast.right && right > toast.left && top < toast.bottom && bottom > toast.top,
            )
          );
        })
        .map((control) => control.outerHTML);
    }, part);

  test("of the designer beside its canvas, and none of a dialog", async () => {
    await openDesigner();
    await longNews();
    // The canvas itself may be covered; the columns around it may not.
    expect(await coveredIn(".designer > :not(.designer-middle)")).toEqual([]);
    await button("Export this clip").click();
    await page.getByRole("dialog", { name: "Export clip" }).waitFor();
    // The news comes again with the dialog open, because the toasts have to keep clear of that
    // too.
    await longNews();
    expect(await coveredIn(".vl-dialog")).toEqual([]);
  });

  test.each([
    { width: 1180, height: 780 },
    { width: 800, height: 600 },
  ])(
    "of the library while clips are merged, the editor and its dialog, at $width × $height",
    async (size) => {
      await openView("Clip library");
      await page.setViewportSize(size);
      const picture = page.locator(".clip-thumbnail").first();
      await picture.click({ modifiers: ["Control"] });
      // Sent once for the whole test. The toasts have to remain through the editor and its dialog,
      // as `coveredIn` asks for four of them each time.
      await longNews();
      expect(await coveredIn(".app-shell")).toEqual([]);
      // A plain click opens the clip, although one is picked for a merge.
      await picture.click();
      await page.locator(".ce-editor").waitFor();
      expect(await coveredIn(".app-shell")).toEqual([]);
      await button("Export").click();
      await page.getByRole("dialog", { name: "Export clip" }).waitFor();
      expect(await coveredIn(".vl-dialog")).toEqual([]);
    },
  );
});

test("the double click that opens a dialog neither closes nor answers it", async () => {
  await openView("Layouts");
  const bin = button("Delete the Desktop recap layout");
  await bin.click();
  const question = page.getByRole("alertdialog");
  const answer = (await question.getByRole("button", { name: "Delete layout" }).boundingBox())!;
  // A point outside the dialog, near the left edge of the window, where a single click closes it.
  const beside = { x: 5, y: 400 };
  for (const { x, y } of [beside, { x: answer.x + 9, y: answer.y + 9 }]) {
    // The second press of a double click, once beside the question and once on its answer. Neither
    // may do what a single one would.
    await page.mouse.move(x, y);
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    expect(await question.isVisible()).toBe(true);
  }
  // The counterpart: a click of its own beside the question does close it.
  await page.mouse.click(beside.x, beside.y);
  await question.waitFor({ state: "detached" });
});

test("only the default layout is said to leave new trades without one when it is deleted", async () => {
  await openView("Layouts");
  const question = page.getByRole("alertdialog");
  const isWarned = async () => {
    await button("Delete the Desktop recap layout").click();
    const text = await question.innerText();
    // Keeps the layout and closes the question, so that the helper can ask a second time.
    await question.getByRole("button", { name: "Keep layout" }).click();
    return text.includes("new trades");
  };
  expect(await isWarned()).toBe(false);
  // The same layout is asked about before and after it became the default, so the difference comes
  // from that alone.
  await button("Make default").first().click();
  expect(await isWarned()).toBe(true);
});

test("the double click that opens the export dialog neither closes it, nor starts the export, nor changes a choice", async () => {
  await openDesigner();
  await button("Export this clip").click();
  const dialog = page.getByRole("dialog", { name: "Export clip" });
  const upscaling = dialog.getByRole("switch", { name: "Allow upscaling" });
  await upscaling.hover();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await upscaling.isChecked()).toBe(false);
  // Either button would end the dialog if the press counted, so that it remains open answers for
  // both.
  for (const name of ["Close", "Export clip"]) {
    await dialog.getByRole("button", { name }).hover();
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    expect(await dialog.isVisible()).toBe(true);
  }
});

test("a new layout is chosen by keyboard", async () => {
  await openView("Layouts");
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  const open = async () => {
    // Opens the menu by key and waits until the focus has reached the first entry, since the keys
    // that follow go to whatever has the focus.
    await button("New layout").press("ArrowDown");
    await expect.poll(focused).toMatch(/^Desktop/);
  };
  await open();
  // Tab closes the menu without choosing; the menu then has to open again as before.
  await page.keyboard.press("Tab");
  await page.getByRole("menu").waitFor({ state: "hidden" });
  await open();
  // From the Desktop entry, ArrowUp leads round to the Square one, which Enter then takes.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  expect(await page.getByLabel("Layout name").inputValue()).toBe("Square layout");
});

test("the camera stands at its box in the designer, and where the clip's own edit puts it before an export", async () => {
  await openView("Layouts", {
    prepare: ({ boot: { clips, layouts } }) => {
      // The clip's edit wants the camera at 50% and 0%, the layout's box stands at 10% and 20%.
      // The two places tell which of them a view has used.
      const placement = { frame: { x: 0.5, y: 0, width: 0.5, height: 0.5 } };
      Object.assign(clips[0]!, {
        webcamPath: "/camera.mp4",
        userEdit: { segments: [], webcam: { placement } },
      });
      const rect = { x: 0.1, y: 0.2, width: 0.3, height: 0.3 };
      layouts[0]!.elements.push({ id: "camera", kind: "webcam", rect, z: 9 });
    },
  });
  // Reads the place from the inline style of the second element on the given surface.
  const camera = (surface: string) =>
    page
      .locator(`${surface} .layout-element`)
      .nth(1)
      .evaluate(({ style }) => [style.left, style.top]);
  await page.getByLabel("Preview layouts with").selectOption({ index: 1 });
  await button("Edit the Desktop recap layout").click();
  expect(await camera(".designer-canvas")).toEqual(["10%", "20%"]);

  await skipTour(page);
  await button("Layouts").click();
  await page.getByRole("navigation").getByRole("button", { name: "Clip library" }).click();
  await skipTour(page);
  await page.locator(".clip-card").first().hover();
  await button("Export with layout").first().click();
  // Before an export the clip's own placement wins, because that is what the video will show.
  expect(await camera(".layout-card:first-child")).toEqual(["50%", "0%"]);
});

test("the cloud renders page shows a slow PC, exports on their way, jobs, and a cancel that fails", async () => {
  await openView("Cloud rendering", {
    prepare: (stub) => {
      stub.boot.platform = "win32";
      // The cancel is refused, and the reason has to reach the page as an alert.
      stub.cancelCloudRender = () => Promise.reject(new Error("No connection."));
      const reasons = ["Fewer than 8 logical CPU cores"];
      const job = { queue: "priority", created_at: "2026-03-04T15:00:00.000Z" };
      stub.cloudRenderStatus = async () => ({
        requirements: { platform: "win32", logicalCores: 4, memoryGiB: 16, status: "slow", reasons },
        jobs: [
          { ...job, id: "a", status: "running", progress: 0.5, sync_to_cloud: true },
          { ...job, id: "b", status: "failed", error: { message: "Out of memory." } },
        ],
      });
    },
  });
  await page.getByText("4 CPU threads · 16 GB RAM. Fewer than 8 logical CPU cores. Enable").waitFor();
  await page.evaluate(() => {
    const clipId = window.stub.boot.clips[0]!.id;
    window.stub.push({ type: "render-progress", payload: { clipId, ratio: 0.42, stage: "preparing" } });
  });
  const bar = (name: string) => page.getByRole("progressbar", { name }).getAttribute("value");
  // A ratio of 0.42 is named as 42% and keeps its value as an attribute, which is a string. The
  // other bar belongs to the running job.
  expect([await bar("Preparing footage 42%"), await bar("Cloud export progress")]).toEqual(["0.42", "0.5"]);
  await page.getByText("Out of memory.").waitFor();
  await button("Cancel").last().click();
  await page.getByRole("alert").getByText("No connection.").waitFor();
});

test("the boxes of a scan lie on the frame, whatever its shape", async () => {
  await openView("Capture setup");
  await page.getByRole("tab", { name: "Diagnostics" }).click();
  await page.evaluate(async () => {
    const { stub } = window;
    const status = await stub.startCapture({ source: { id: "window:1", name: "Chart", kind: "window" } });
    // Places are shares of the frame, not pixels, so the same numbers fit a frame of any shape.
    const candidates = [{ text: "+$20.00", confidence: 1, x: 0.1, y: 0.2, width: 0.3, height: 0.1 }];
    const chartWatcher = { ...status.chartWatcher!, lastObservation: { detected: true, candidates } };
    stub.push({ type: "capture-status", payload: { ...status, chartWatcher } });
    const size = { width: 200, height: 400 };
    const dataUrl = Object.assign(document.createElement("canvas"), size).toDataURL();
    // An upright frame of 200 by 400, from the source that was started above. An image stretched
    // to a wide box would spoil the shares below.
    const frame = { ...size, dataUrl, sourceId: "window:1", capturedAt: Date.now(), frameIndex: 1 };
    stub.push({ type: "capture-preview", payload: frame });
  });
  const box = (await page.locator(".live-box").boundingBox())!;
  const frame = (await page.locator(".diagnostics .live-frame img").boundingBox())!;
  const shares = [
    frame.width / frame.height,
    (box.x - frame.x) / frame.width,
    (box.y - frame.y) / frame.height,
    box.width / frame.width,
  ];
  // 200 by 400 gives 0.5. The scan counts y from the bottom, so a box at 0.2 with height 0.1 has
  // its top at 1 − 0.2 − 0.1 = 0.7 from above; x and width stay 0.1 and 0.3. `closeTo` allows for
  // rounding.
  expect(shares).toEqual([0.5, 0.1, 0.7, 0.3].map((share) => expect.closeTo(share)));
});
