/*
 * Two computers of one trader run against a simulated service to follow a "cloud sync off" from
 * the computer where it was pressed offline to the other one. The laptop first shows that sync
 * works, and that a clip from before the consent stays local. The desk then loses its connection,
 * presses the button and is killed, so the wish has to outlive the process before it can be
 * delivered. From then on the laptop may upload nothing until somebody consents on the laptop
 * itself, whatever the desk has consented to since.
 */
import { expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { addToLibrary, editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { cloudViews, giveConsent, STORAGE, untilState } from "../driver/cloud.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { deskAndLaptop, type OnlineComputer } from "../driver/onlineComputer.ts";

const PATIENCE_MS = 90_000;
const button = (name: string) => ({ role: "button", name });

test("“off” that was pressed without a connection reaches the other computer, which asks anew", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const { faults, trader } = service;
  const record = ({ home }: OnlineComputer, fields: Partial<ClipRecord>) => {
    const size = { recordedSize: { width: 160, height: 90 } };
    const clip = editableClip(home, "ES1!", 2, [segment(0, 2)], { ...size, ...fields });
    ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=2", "-pix_fmt", "yuv420p", clip.rawPath!);
    return clip;
  };
  const inCloud = ({ id }: ClipRecord) => service.state.clips.find(trader, id);
  const exportOn = ({ page }: OnlineComputer, { id }: ClipRecord) =>
    ask(page, "renderClip", id, "clean", { exportMode: "local" });
  /** Without a keychain nobody is signed in at the next start. */
  const restart = async (computer: OnlineComputer, how: "quit" | "kill", meanwhile?: () => Promise<void>) => {
    await computer.close(how);
    await meanwhile?.();
    await computer.open();
    await computer.signIn(trader);
  };
  // Dates a century ahead put these two trades after the consent that the run gives, while
  // `declined` keeps the times from `editableClip`.
  const later = { openedAt: "2126-01-02T10:00:00.000Z", closedAt: "2126-01-02T10:00:30.000Z" };
  const consent = { media_tracks_enabled: true, auto_upload: true };

  const declined = record(laptop, {});
  const [first, second] = [record(laptop, later), record(laptop, later)];
  writeLibrary(laptop.home, [declined]);
  for (const computer of [desk, laptop]) {
    await computer.open();
    await skipGuides(computer.page, trader);
    await computer.signIn(trader);
    await giveConsent(computer, consent);
  }
  await restart(laptop, "quit", () => addToLibrary(laptop.home, [first, second]));
  await exportOn(laptop, declined);
  await exportOn(laptop, first);
  await untilState(laptop, first.id, "synced");
  expect(inCloud(declined)).toBeUndefined();

  // The desk is opened first in the loop above, so the first request carries its installation id
  // and only the desk goes offline.
  const [asked] = faults.requests("GET /v1/me");
  faults.offline.add(asked!.headers["x-velmora-installation-id"]);
  await desk.page.click(button("Settings"));
  await desk.page.click({ role: "tab", name: "Account" });
  await desk.page.click(button("Turn off cloud sync"));
  await desk.page.waitForText("Off — finished clips are not added to your cloud library.", PATIENCE_MS);
  // The desk already says "off" while the service still has it on, which proves that the press has
  // not got through yet.
  expect(trader.cloud_sync_enabled).toBe(true);
  faults.offline.clear();
  await restart(desk, "kill");
  await waitUntil("the service to hear of it", () => !trader.cloud_sync_enabled, PATIENCE_MS);

  // Counted before the export, so that an upload which was begun and then dropped would show as
  // well.
  const before = faults.requests(STORAGE).length;
  await exportOn(laptop, second);
  await laptop.page.waitForText("Cloud sync off — clips stay on this computer", PATIENCE_MS);
  await giveConsent(desk, consent);
  await restart(laptop, "quit");
  await laptop.page.waitForText("The clips of this one wait for your consent.", PATIENCE_MS);
  await exportOn(laptop, second);
  expect((await cloudViews(laptop)).find(({ clip_id }) => clip_id === second.id)?.state).not.toBe("synced");
  expect([faults.requests(STORAGE).length, inCloud(second)]).toEqual([before, undefined]);

  await laptop.page.click(button("Turn on cloud sync"));
  await laptop.page.click({ ...button("Turn on cloud sync"), nth: 1 });
  await laptop.page.waitForText("1 synced", PATIENCE_MS);
  // The one synced clip is `first`. `second` was exported before the new consent and stays out of
  // the cloud.
  expect(inCloud(second)).toBeUndefined();
}, 420_000);
