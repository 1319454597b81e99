/*
 * Tests the ticker, posting and cloud sync in the real window against a simulated service whose
 * faults and records the tests set directly. One clip stays open in the editor throughout, and
 * each test begins where the one before left the clip, its post and its upload, so their order
 * matters. Faults are set or requests held before the click that meets them, then healed or
 * released to see how the page recovers.
 */
import { readFileSync, rmSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { giveConsent } from "../driver/cloud.ts";
import { openInEditor, savedEdit, storedClip } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { accessibilityFaults, type DrivenWindow, waitUntil } from "../driver/index.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";

let service: Service;
let computer: OnlineComputer;
let page: DrivenWindow;
let clip: ClipRecord;

beforeAll(async () => {
  service = await startService();
  computer = new OnlineComputer(service);
  // Three segments of 1 s each, so the first export lasts 3 s; each later Delete takes one away
  // until only 3 to 4 is left.
  clip = editableClip(computer.home, "XYZ", 4, [segment(0, 1), segment(1.5, 2.5), segment(3, 4)], {
    recordedSize: { width: 160, height: 90 },
  });
  ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=4", "-pix_fmt", "yuv420p", clip.rawPath!);
  // The library has to be on disk before the computer is opened, and the recording in place before
  // the editor shows it.
  writeLibrary(computer.home, [clip]);
  await computer.open();
  page = computer.page;
  await page.resize(1180, 780);
  await skipGuides(page, service.trader);
  await computer.signIn(service.trader);
  await giveConsent(computer);
  await openInEditor(page, clip);
});
afterAll(async () => {
  await computer?.remove();
  await service?.stop();
});

const click = (name: string | RegExp, role = "button") => page.click({ role, name });
const inCloud = () => service.state.clips.find(service.trader, clip.id);

test("the ticker is chosen from the catalogue, by keys that leave the document alone", async () => {
  // So many failures outlast repeated requests, so the error stays until heal() and only the press
  // on Retry brings the results.
  service.faults.fail("GET /v1/tickers/search", { status: 400, times: 100 });
  await click(/^Change ticker/);
  await click("Futures", "tab");
  await page.click({ role: "combobox" });
  await page.insert("es");
  await page.waitForText("Retry");
  service.faults.heal();
  await click("Retry");
  await page.locate({ role: "option", name: /^ES1!/ });
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.press("Enter");
  await page.locate({ role: "button", name: "Change ticker (currently ES1!)" });
  // An undefined userEdit shows that typing and Enter in the search changed the ticker without
  // touching the cut.
  const { symbol, userEdit } = await storedClip(page, clip);
  expect([symbol, userEdit]).toEqual(["ES1!", undefined]);

  // However the search is closed, the keyboard has to return to the button that opened it, or the
  // next key would go astray.
  const closeWith = async (choice: () => Promise<void>) => {
    await click(/^Change ticker/);
    await page.waitFor("the search", () => document.activeElement?.role === "combobox");
    await choice();
    await page.waitFor("the ticker to have the keyboard", () =>
      document.activeElement?.textContent?.startsWith("Change ticker"),
    );
  };
  await closeWith(() => page.press("Escape"));
  await closeWith(async () => {
    await page.insert("es");
    await click(/^ES1!/, "option");
  });
});

/** Presses Post, and answers with the clip once the service publishes exactly its export. */
async function post(): Promise<ClipRecord> {
  await click("Post");
  await page.locate({ role: "button", name: "Posted" }, 90_000);
  const posted = await storedClip(page, clip);
  // Byte for byte, so an older export or a file cut short would be noticed.
  expect(readFileSync(inCloud()!.post!.video.path).equals(readFileSync(posted.exportPath!))).toBe(true);
  return posted;
}

async function removePost(): Promise<void> {
  await click("Posted");
  await click("Remove post", "menuitem");
  // Waits for the button to offer Post again, because a following post() presses it at once.
  await page.locate({ role: "button", name: "Post" });
}

test("whoever has chosen a username on the web site can post once the window is in front again", async () => {
  // Its source is also pasted into an expression for the page, so it may use nothing from outside
  // itself.
  const canPost = () =>
    [...document.querySelectorAll("button")].some(
      (button) =>
        button.textContent === "Post" && button.getAttribute("aria-disabled") !== "true" && !button.disabled,
    );
  const comeBack = async () => {
    for (const event of ["blur", "focus"]) await page.evaluate(`dispatchEvent(new Event("${event}"))`);
  };
  const { username } = service.trader;
  // Changes the account at the service alone; the page learns of it only when the window comes to
  // the front.
  service.trader.username = null;
  await comeBack();
  await page.waitFor("Post to be refused", `!(${canPost})()`);
  service.trader.username = username;
  await comeBack();
  await page.waitFor("Post to be offered", canPost);
});

test("a post whose upload is refused leaves the upload to be tried again", async () => {
  service.faults.fail("POST /v1/clips/:clipId/uploads", { status: 400, times: 100 });
  await click("Post");
  await page.locate({ role: "button", name: "Retry upload" }, 90_000);
  service.faults.heal();
});

test("a post that is refused or has to wait is told where it was pressed, and can be called off", async () => {
  const route = "POST /v1/clips/:clipId/post";
  service.faults.fail(route, { status: 409, code: "profile_handle_required" });
  await click("Post");
  await page.waitForText("Not posted. Your profile needs a username", 90_000);
  service.faults.fail(route, { status: 503, times: 100 });
  await click("Not posted");
  await page.waitForText("Not posted yet.");
  await page.hover({ role: "button", name: "Export" });
  service.faults.restFor(3600);
  await click("Waiting to post");
  await page.locate({ role: "button", name: "Post" });
  service.faults.heal();
  expect(inCloud()!.post).toBeUndefined();

  // The request has reached the service but its answer is held back, so the post is called off
  // while its outcome is still unknown to the page. The service's record is then polled, since the
  // post may disappear only after the release.
  const held = service.faults.hold(route, "after");
  await click("Post");
  await held.reached;
  await page.hover({ role: "button", name: "Export" });
  await click("Waiting to post");
  await page.locate({ role: "button", name: "Post" });
  held.release();
  await waitUntil("the end of the post", () => !inCloud()!.post);
});

test("Post publishes the cut on the stage, and exports again only after an edit or when the file is gone", async () => {
  const first = await post();
  expect(first.verified!.durationSeconds).toBeCloseTo(3, 1);
  await page.waitForText("0 views");
  await removePost();
  // An equal lastExport means that the file was used again; once the file is removed, the same cut
  // has to be exported anew.
  expect((await post()).lastExport).toEqual(first.lastExport);
  await removePost();
  rmSync(first.exportPath!);
  expect((await post()).lastExport).not.toEqual(first.lastExport);
  await removePost();

  // Takes one of the three segments, so the next export lasts 2 s instead of 3.
  await page.press("Delete");
  expect((await post()).verified!.durationSeconds).toBeCloseTo(2, 1);
});

test("a clip that another computer has posted is posted from here, too, and can be removed", async () => {
  const record = inCloud()!;
  const { post: posted } = record;
  await removePost();
  // Puts the post back at the service without telling the application, as another computer's post
  // would appear to it.
  record.post = posted;
  await click("Post");
  await removePost();
  expect(record.post).toBeUndefined();
});

test("an edit after the upload is shown as not synced until it is saved to the cloud", async () => {
  // With sync off, the following edit stays on this computer and the upload falls behind it.
  await computer.send({ type: "account.cloud.disable" });
  await page.press("Delete");
  await savedEdit(page, clip);
  await click(/^Synced Edited changes not saved/);
  await page.waitForText("Edited changes not synced");
  await click("Turn on cloud sync");
  await click("Not now");
  await giveConsent(computer);
  await click(/^Synced Edited changes not saved/);
  expect(await accessibilityFaults(page)).toEqual([]);
  // Held before the click, so that the state of saving lasts until the page has been seen to show
  // it.
  const save = service.faults.hold("PUT /v1/clips/:clipId/project");
  await click("Save edited changes");
  await save.reached;
  await page.waitForText("Saving edited changes…");
  save.release();
  await page.locate({ role: "button", name: "Synced" }, 90_000);
  expect(inCloud()!.project!.recipe).toMatchObject({ clip: { userEdit: { segments: [segment(3, 4)] } } });
});

test("a ticker that is slow to reach the cloud brings back no older edit, and a long one fits the header", async () => {
  // While the new ticker is on its way, undo brings back a segment. The answer to the renaming
  // must then carry that newer edit, not the one from when it was sent.
  const correction = service.faults.hold("PATCH /v1/clips/:clipId");
  const renamed = ask(page, "setClipSymbol", clip.id, "NASDAQ:A-VERY-LONG-TICKER");
  await correction.reached;
  await page.press("Control+z");
  const edit = await savedEdit(page, clip);
  correction.release();
  expect((await renamed).clip.userEdit).toEqual(edit);
  const overflowing = () =>
    [...document.querySelectorAll(".ce-header-row, .ce-header-row > .ce-status")].filter(
      ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
    ).length;
  expect(await page.evaluate(overflowing)).toBe(0);
});
