/*
 * Checks that a text removed from a shared layout is in no video made afterwards, on whichever of
 * two computers it is rendered. Both are signed in to one simulated service. The tests save
 * layouts through the page's bridge, wait until the change has reached the project stored in the
 * cloud, render, and then look for white boxes in the first frame of the video. Those waits
 * matter, as the other computer can only follow what the cloud already has.
 */
import { expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { exportFault } from "#model/exporting/exportFreshness.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { giveConsent, untilState } from "../driver/cloud.ts";
import { storedClip } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { deskAndLaptop, type OnlineComputer } from "../driver/onlineComputer.ts";

/**
 * In shares of the frame, over its full width: rect(0.4, 0.2) covers the height from 40 to 60
 * percent.
 */
const rect = (y: number, height: number) => ({ x: 0, y, width: 1, height });
const LAYOUT = "of-the-desk";
/** White boxes with texts at the top and in the middle, over a dark chart. */
const ACCOUNT = { id: "account", kind: "text", rect: rect(0, 0.2), z: 9, text: "ACCOUNT 4711" } as const;
const NAME = { id: "name", kind: "text", rect: rect(0.4, 0.2), z: 9, text: "Ada Lovelace" } as const;
const CHART = { id: "chart", kind: "chart", rect: rect(0, 1), z: 0 } as const;
/**
 * Letters and background are both white, so a box is one even area whose brightness does not
 * depend on its text.
 */
const WHITE = { color: "#ffffff", background: "#ffffff", fontSize: 0.03 };

/**
 * Called without texts, it gives a layout that has the chart alone. The id is the same each time,
 * so saving replaces the earlier design.
 */
const layoutWith = (...texts: (typeof ACCOUNT | typeof NAME)[]): ClipLayout => ({
  id: LAYOUT,
  name: "Mine",
  aspect: "square",
  background: "#000000",
  elements: [CHART, ...texts.map((text) => ({ ...text, ...WHITE }))],
  createdAt: "2026-01-01T00:00:00.000Z",
  updatedAt: "2026-01-01T00:00:00.000Z",
});

/** Which of the two boxes a video shows. */
function boxesIn(path: string): string[] {
  // Cuts a strip 40 pixels wide from the middle of the first frame and shrinks it to five grey
  // pixels, one byte for each fifth of the height.
  const rows = ffmpeg(
    "-i",
    path,
    "-frames:v",
    "1",
    "-vf",
    "crop=40:ih,scale=1:5,format=gray",
    "-f",
    "rawvideo",
    "-",
  );
  // The account's box at 0 is row 0, and the name's at 0.4 is row 0.4 × 5 = 2. The chart's dark
  // grey is about 32 and white is near 255, so 60 separates them.
  return [ACCOUNT, NAME].filter(({ rect: { y } }) => rows[Math.round(y * 5)]! > 60).map(({ id }) => id);
}

function clipOn({ home }: OnlineComputer, symbol: string): ClipRecord {
  const clip = editableClip(home, symbol, 2, [segment(0, 2)], { recordedSize: { width: 160, height: 90 } });
  // Puts a plain dark recording at the clip's path, as a bright chart would pass for a box.
  ffmpeg("-f", "lavfi", "-i", "color=0x202020:s=160x90:r=30:d=2", "-pix_fmt", "yuv420p", clip.rawPath!);
  return clip;
}

/**
 * Saves an edit that selects the layout. Without it the clip would not be tied to the design whose
 * changes are tested.
 */
const showIn = ({ page }: OnlineComputer, { id }: ClipRecord, selectedLayoutId = LAYOUT) =>
  ask(page, "saveClipEdit", id, {
    sourceDurationSeconds: 2,
    estimatedDurationSeconds: 2,
    segments: [segment(0, 2)],
    overlays: [],
    updatedAt: new Date().toISOString(),
    selectedLayoutId,
  });
const sync = async (computer: OnlineComputer, { id }: ClipRecord) => {
  await computer.send({ type: "account.cloud.upload", clip_id: id, source: "raw" });
  await untilState(computer, id, "synced");
};

async function start(computer: OnlineComputer): Promise<void> {
  const { trader } = computer.service;
  await computer.open();
  await computer.page.resize(1180, 780);
  await skipGuides(computer.page, trader);
  await computer.signIn(trader);
  await giveConsent(computer);
}

test("what is removed from a layout is in no later video, also where the computer that changes it has opened no clip of it", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const clip = clipOn(laptop, "BBB");
  writeLibrary(laptop.home, [clip]);
  await start(laptop);
  // Both know it from a clip that is gone.
  await ask(laptop.page, "saveLayout", layoutWith(ACCOUNT, NAME));
  await showIn(laptop, clip);
  await sync(laptop, clip);
  await start(desk);
  await ask(desk.page, "saveLayout", layoutWith(ACCOUNT, NAME));
  // The desk has only received the clip through the cloud and never opened it, which is the case
  // this test is about.
  await waitUntil("the clip on the desk", () => storedClip(desk.page, clip), 90_000);

  const inCloud = () => service.state.clips.find(service.trader, clip.id)!;
  const shown = () => (inCloud().project!.recipe as { layout: ClipLayout }).layout.elements;
  await ask(desk.page, "saveLayout", layoutWith(NAME));
  // The desk saves the layout, yet the wait is for the project of the laptop's clip. Posting
  // before that would prove nothing.
  await waitUntil("the new design in the cloud", () => !shown().some(({ id }) => id === ACCOUNT.id), 90_000);
  await ask(laptop.page, "renderClip", clip.id, "clean", {}, "post");
  await waitUntil("the post", () => inCloud().post, 90_000);
  expect(boxesIn(inCloud().post!.video.path)).toEqual(["name"]);
});

test("what is removed from a layout is in no later video of any computer, whose windows stay open", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const [ofDesk, ofLaptop] = [clipOn(desk, "AAA"), clipOn(laptop, "BBB")];
  for (const [computer, clip] of [
    [desk, ofDesk],
    [laptop, ofLaptop],
  ] as const) {
    writeLibrary(computer.home, [clip]);
    await start(computer);
    // The laptop starts second and stops here. The desk's clip is in the cloud by then, and the
    // laptop has to get it from there.
    if (computer === laptop) continue;
    await ask(desk.page, "saveLayout", layoutWith(ACCOUNT, NAME));
    await showIn(desk, ofDesk);
    await sync(desk, ofDesk);
  }
  await waitUntil("the desk's clip on the laptop", () => storedClip(laptop.page, ofDesk), 90_000);
  await ask(laptop.page, "ensureCloudClipSource", ofDesk.id);
  await showIn(laptop, ofLaptop);
  await sync(laptop, ofLaptop);

  /** Posts the clip, and looks at what everybody sees. */
  const post = async ({ page }: OnlineComputer, clip: ClipRecord) => {
    const publicVideo = () => service.state.clips.find(service.trader, clip.id)?.post?.video;
    // Noted before rendering, because the clip is posted twice and the earlier video would
    // otherwise end the wait at once.
    const before = publicVideo()?.checksum_sha256;
    await ask(page, "renderClip", clip.id, "clean", {}, "post");
    await waitUntil(
      "the public video",
      () => publicVideo() && publicVideo()!.checksum_sha256 !== before,
      90_000,
    );
    return boxesIn(publicVideo()!.path);
  };

  /** Changes the layout on the desk, which sends it at once; only then can another computer know. */
  const changeOnDesk = async (layout: ClipLayout) => {
    // Every save that arrives raises the revision of the desk's clip, so a higher number shows
    // that the cloud has the new design.
    const savedRevision = () => service.state.clips.find(service.trader, ofDesk.id)!.project!.revision;
    const before = savedRevision();
    await ask(desk.page, "saveLayout", layout);
    await waitUntil("the new design in the cloud", () => savedRevision() > before);
  };

  // The account's number goes on the desk, and the laptop posts its own clip right after.
  await changeOnDesk(layoutWith(NAME));
  expect(await post(laptop, ofLaptop)).toEqual(["name"]);

  // The name goes while the laptop has no connection, and renames the layout as it knows it.
  service.faults.offline.add(service.state.sessions.all.at(-1)!.installation.id);
  await changeOnDesk(layoutWith());
  // This copy still has the name in it. The post after reconnecting must show no box, so the older
  // design may not bring back what the desk removed.
  await ask(laptop.page, "saveLayout", { ...layoutWith(NAME), name: "Renamed" });
  service.faults.offline.clear();
  expect(await post(laptop, ofLaptop)).toEqual([]);

  // An unchanged export on the laptop changes nothing on the desk.
  await ask(desk.page, "renderClip", ofDesk.id, "clean");
  expect(boxesIn((await storedClip(desk.page, ofDesk)).exportPath!)).toEqual([]);
  await ask(laptop.page, "renderClip", ofDesk.id, "clean");
  // Read after the laptop's export. The desk must then take over this same revision and find no
  // fault with the export it made before.
  const { revision } = service.state.clips.find(service.trader, ofDesk.id)!.project!;
  const taken = await ask(desk.page, "ensureCloudClipSource", ofDesk.id);
  expect(taken.cloudProject?.revision).toBe(revision);
  expect(exportFault(taken, await ask(desk.page, "listLayouts"))).toBeUndefined();

  // The layout is deleted on the desk. What it hides of the laptop's clip stays hidden there, too.
  await ask(desk.page, "deleteLayout", LAYOUT);
  const opened = await ask(desk.page, "ensureCloudClipSource", ofLaptop.id);
  // The clip keeps pointing at the deleted layout. Rendering is then refused, where dropping the
  // choice would show what the layout had hidden.
  expect(opened.userEdit?.selectedLayoutId).toBe(LAYOUT);
  await expect(ask(desk.page, "renderClip", ofLaptop.id, "clean")).rejects.toThrow("no longer exists");
  // Opening a clip that uses the deleted layout must not put it back into the desk's list.
  expect((await ask(desk.page, "bootstrap")).layouts.some(({ id }) => id === LAYOUT)).toBe(false);
});
