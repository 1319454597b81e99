/*
 * Drives the account's parts of the page in a browser, against a stub in place of the desktop
 * bridge. The tests open through one helper that puts an account into the boot data and swaps the
 * clip renderer for a promise that a test rejects by hand. An upload therefore hangs at 0% until
 * the test lets it fail, before or after its dialog has closed.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { type StubbedWindow, skipTour, stubbedPages } from "../driver/stubbedPage.ts";

declare const window: StubbedWindow & { failExport: () => void; exported: string };

const pages = stubbedPages();

/** Signed in, with cloud sync on, two uploads paused and an error told. The newest clip is somebody else's. */
async function openSignedIn(): Promise<Page> {
  const page = await pages.open({
    prepare: (stub) => {
      // The same object serves as boot state and as the answer to account commands, so a command
      // changes nothing.
      const account = {
        account: { status: "active", safe_profile: { id: "ann", display_name: "Ann" } },
        session: { state: "active" },
        cloud: {
          sync_enabled: true,
          sync_summary: { synced: 0, queued: 0, uploading: 0, paused: 2 },
          others_signed_in: [{ since: stub.boot.clips[0]!.openedAt, until: null }],
        },
        last_error: { code: "internal", message: "It failed.", what_still_works: "Recording." },
      };
      stub.boot.account = { status: "ready", ...account } as never;
      // Each render replaces `failExport`, which then rejects the latest upload. It does not exist
      // before the first render, so a test waits for the 0% text first.
      stub.renderClip = (id) =>
        new Promise((_, reject) => {
          window.exported = id;
          window.failExport = () => reject(new Error("The disk is full."));
        });
      const command = async () => ({ type: "state", account });
      Object.assign(window, { velmoraAccount: { command, onAccountEvent: () => () => {} } });
    },
  });
  await skipTour(page);
  return page;
}

test("an upload goes on without its dialog, and what fails then is told in a notice", async () => {
  const page = await openSignedIn();
  await page.locator(".clip-thumbnail").first().click();
  await skipTour(page);
  const dialog = page.getByRole("dialog", { name: "Upload to cloud" });
  const notice = page.locator(".toast").getByText(/was not uploaded The disk is full\.$/);
  const upload = async () => {
    await page.getByRole("button", { name: "Sync", exact: true }).click();
    await dialog.getByRole("button", { name: "Upload", exact: true }).click();
    await dialog.getByText("Exporting… 0%").waitFor();
  };
  await upload();
  await page.evaluate(() => window.failExport());
  await dialog.getByText("The disk is full.").waitFor();
  await page.keyboard.press("Escape");
  // A failure already told in the open dialog must not be told a second time.
  expect(await notice.count()).toBe(0);

  await upload();
  await page.keyboard.press("Escape");
  // Failing before the dialog is gone would test the first case again.
  await dialog.waitFor({ state: "detached" });
  await page.evaluate(() => window.failExport());
  await notice.waitFor();
});

test("the profile offers to upload one's own newest clip", async () => {
  const page = await openSignedIn();
  for (const name of ["Profile", "Upload your newest clip", "Upload"]) {
    await page.getByRole("button", { name, exact: true }).click();
    if (name === "Profile") await skipTour(page);
  }
  await page.getByText("Exporting… 0%").waitFor();
  // Clip 0 was opened at the moment from which somebody else was signed in, so the newest own clip
  // is the one at index 1.
  expect(
    await page.evaluate(() => window.stub.boot.clips.findIndex(({ id }) => id === window.exported)),
  ).toBe(1);
});

test("the account's banners leave most of a small window to the view", async () => {
  const page = await openSignedIn();
  await page.setViewportSize({ width: 1093, height: 614 });
  await page.context().setOffline(true);
  await page.getByText("No internet connection").waitFor();
  expect((await page.locator(".app-view").boundingBox())!.height).toBeGreaterThan(614 / 2);
  const support = page.getByRole("button", { name: "Contact support" });
  await support.scrollIntoViewIfNeeded();
  // A trial click checks that nothing covers the button, without pressing it.
  await support.click({ trial: true });
});
