/*
 * Walks through the application's pages in a browser, with a stub in place of the core, and looks
 * for accessibility faults in each state on the way. Every test opens a page of its own and puts
 * it in `page`, on which the helpers act, so one has to be opened before they are called. Within a
 * test the steps build on each other, as each click leads to the next state to be checked. The
 * stub's data is changed, or messages are pushed, to reach states that clicks alone would not
 * bring.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "../driver/index.ts";
import { type OpenOptions, type StubbedWindow, skipTour, stubbedPages } from "../driver/stubbedPage.ts";

/**
 * For the types only: it describes the `window` within the callbacks that run in the page.
 */
declare const window: StubbedWindow;

const pages = stubbedPages();
let page: Page;

/**
 * Takes the first of several matches. `exact` applies to plain strings, so that "Layouts" does not
 * also hit longer names; a regular expression matches by itself.
 */
const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).first().click();

async function check(what: string) {
  // A soft expectation notes the faults under the name of the state and goes on, so that one run
  // reports on all the states it reaches.
  expect.soft(await accessibilityFaults(page), what).toEqual([]);
}

async function checkTabs(list: string) {
  const tabs = page.getByRole("tablist", { name: list }).getByRole("tab");
  // `all()` does not wait, and would give an empty list if the tabs were not there yet.
  await tabs.first().waitFor();
  // Leaves the last tab open, so a caller that needs another one has to go back to it.
  for (const tab of await tabs.all()) {
    await tab.click();
    await check(`${list}: ${await tab.textContent()}`);
  }
}

/**
 * `prepare` can change the data with which the page starts. The tour is skipped, as it would
 * otherwise be part of what is checked.
 */
async function openView(name: string, prepare?: OpenOptions["prepare"]) {
  page = await pages.open({ inWorkspace: true, prepare });
  await page.getByRole("navigation").getByRole("button", { name }).click();
  await skipTour(page);
}

test("the welcome and the sign-in screen", async () => {
  page = await pages.open({
    prepare: (stub) => {
      stub.boot.settings.guides.welcomeCompleted = false;
    },
  });
  // The tabs' names begin with "1 of 5" to "5 of 5", which the pattern ties to the start of the
  // name.
  for (const slide of [1, 2, 3, 4, 5]) {
    await page.getByRole("tab", { name: new RegExp(`^${slide} of 5`) }).click();
    await check(`welcome ${slide}`);
  }
  await press("Take me to Velmora");
  await page.getByRole("button", { name: "Continue without an account" }).waitFor();
  await check("sign-in");
});

test("the overview with its toasts, and the source picker with and without its tour", async () => {
  page = await pages.open({ inWorkspace: true });
  // The chart has to be drawn before the check, or it would be missing from what is looked at.
  await page.locator(".journal-chart svg").first().waitFor();
  // Pushes the notice as a message to the page, so that an error toast is on screen during the
  // check.
  await page.evaluate(() =>
    window.stub.push({
      type: "notice",
      payload: { level: "error", title: "Export failed", message: "The disk is full." },
    }),
  );
  await check("overview");
  await press("Start session");
  // The picker is checked twice: first under the tour, then by itself once the tour is gone.
  await page.locator(".tutorial-panel").waitFor();
  await check("tour");
  await skipTour(page);
  await check("source picker");
  await press(/TradingView/);
  await press("Start watching");
  await page.getByText("Session elapsed").waitFor();
  await check("overview in a session");
  // Runs in the page and draws a black square of 400 by 400, so that the preview gets a real
  // picture as its data URL.
  await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 400, height: 400 });
    canvas.getContext("2d")!.fillRect(0, 0, 400, 400);
    const frame = { sourceId: "window:391", width: 400, height: 400, capturedAt: Date.now(), frameIndex: 1 };
    window.stub.push({ type: "capture-preview", payload: { ...frame, dataUrl: canvas.toDataURL() } });
  });
  await page.getByRole("navigation").getByRole("button", { name: "Capture setup" }).click();
  await checkTabs("Capture setup sections");
});

test("the library, its merge tray and the dialogs that export", async () => {
  // Gives one clip a failure, gaps and no thumbnail, and sets another one rendering, so that a
  // single check covers these states too.
  await openView("Clip library", ({ boot: { clips } }) => {
    Object.assign(clips[2]!, { thumbnailPath: undefined, status: "failed", hasGaps: true });
    Object.assign(clips[3]!, { status: "rendering" });
  });
  // Clicking two clips with Control held selects both, which brings up the merge tray.
  for (const index of [0, 1])
    await page
      .locator(".clip-thumbnail")
      .nth(index)
      .click({ modifiers: ["Control"] });
  await check("library");
  await press("Rows view");
  // Keeps the pointer on a row, so that its look under the pointer is checked as well.
  await page.locator(".clip-row").first().hover();
  await check("library rows");
  await press("Export with layout");
  await page.getByRole("dialog", { name: "Export with layout" }).waitFor();
  await check("layout picker");
  await press("Export clip");
  // Waits for text within the dialog, since its frame can be there before its content.
  await page.getByRole("dialog", { name: "Export clip" }).getByText("Encode time").waitFor();
  await check("export dialog");
});

test("the layouts, the designer and their questions", async () => {
  await openView("Layouts");
  await press("New layout");
  await check("new layout");
  await page.keyboard.press("Escape");
  await checkTabs("Layouts and editing strategies");
  // The check of the tabs ended on the last one, and the layout to edit is on this one.
  await page.getByRole("tab", { name: /^Layouts/ }).click();
  await press("Edit the Desktop recap layout");
  await skipTour(page);
  await check("designer");
  await press("Symbol element");
  // Moves the chosen element, which leaves a change unsaved. Without one there would be no reason
  // to ask on leaving.
  await page.keyboard.press("ArrowRight");
  await check("designer with a readout");
  await press("Layouts");
  await page.getByRole("alertdialog", { name: /without saving/ }).waitFor();
  await check("leaving");
  // Stays in the designer, where the next button asks the question about deleting.
  await press("Keep editing");
  await press("Delete");
  await page.getByRole("alertdialog", { name: /^Delete/ }).waitFor();
  await check("deleting");
});

test("the settings", async () => {
  await openView("Settings");
  await checkTabs("Settings sections");
});
