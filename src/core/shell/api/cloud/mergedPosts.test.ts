/*
 * Runs one or two simulated computers against a simulated service and checks which symbol,
 * direction, profit, closing time and exits the service holds for a clip merged from two trades. A
 * test cuts the video with play, renders and posts it with post, then compares told, which reads
 * the service's state, with LESSON, MISTAKE or BOTH. The desk, the service and the faked date are
 * set up anew for each test. The clock is moved by hand before a computer looks for news. Tests
 * with a second computer start it themselves and end it in a finally block, since afterEach ends
 * only the desk.
 */
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { clipName } from "#model/trades.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { renderAsTexts, type WholeComputer, wholeComputer } from "./testing/wholeComputer.ts";

/** A post of a merged clip tells the trades of its video. */

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
const day = (time: string) => `2126-03-02T${time}:00.000Z`;
const lesson = rawClip({ id: randomUUID(), durationSeconds: 30, pnl: 100, pnlUnit: "USD" });
const mistake = rawClip({
  ...{ id: randomUUID(), durationSeconds: 30, symbol: "NQ1!", side: "short", pnl: -40, pnlUnit: "USD" },
  ...{ openedAt: day("15:00"), closedAt: day("15:10") },
});
/**
 * The index sets the offset, so the lesson plays from 0 to 30 seconds of the joined recording and
 * the mistake from 30 to 60. A cut at 30 therefore separates the two trades exactly.
 */
const parts = [lesson, mistake]
  .flatMap(mergePartsOf)
  .map((part, at) => ({ ...part, offsetSeconds: at * 30 }));
/**
 * The record has to agree with its parts: 100 - 40 gives the profit of 60, two times 30 seconds
 * give 60, and it closes when the mistake does. The exits lie 10 seconds into each part, at 10 and
 * 40, so a video of 0 to 45 still contains both.
 */
const merged: ClipRecord = {
  ...lesson,
  id: randomUUID(),
  pnl: 60,
  closedAt: mistake.closedAt,
  durationSeconds: 60,
  recordedSize: { width: 160, height: 90 },
  markers: parts.map(({ offsetSeconds }, at) => ({
    ...{ id: `${at}`, type: "exit", offsetSeconds: offsetSeconds + 10, label: "" },
  })),
  merge: { mergedAt: day("16:00"), join: "copy", parts },
  autoEdit: {
    ...{ sourceDurationSeconds: 60, estimatedDurationSeconds: 60 },
    segments: [{ start: 0, end: 60, speed: 1, kind: "context" }],
  },
};

const LESSON = { symbol: "ES1!", direction: "long", pnl: 100, closed_at: lesson.closedAt, exits: 1 };
const MISTAKE = { symbol: "NQ1!", direction: "short", pnl: -40, closed_at: mistake.closedAt, exits: 1 };
/**
 * A long and a short trade have no common direction, hence "unknown".
 */
const BOTH = { symbol: "ES1! + NQ1!", direction: "unknown", pnl: 60, closed_at: merged.closedAt, exits: 2 };

let service: Service;
let desk: WholeComputer;

beforeEach(async () => {
  service = await startService();
  // Only Date is faked. Timeouts and intervals run for real, so waiting still works while the date
  // stands still until setSystemTime moves it.
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  desk = await start();
  // The merged clip gets a file that exists on disk, as its recording is to be uploaded. Its bytes
  // need not be a video, because rendering is replaced by renderAsTexts.
  const rawPath = join(temporaryFolder(onTestFinished), "joined.mp4");
  writeFileSync(rawPath, "recording");
  for (const clip of [lesson, mistake, { ...merged, rawPath }]) await desk.store.upsertClip(clip);
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await desk.end();
  await service.stop();
});

async function start(): Promise<WholeComputer> {
  const computer = await wholeComputer(service, false);
  await computer.signIn();
  await computer.send({ type: "account.cloud.enable", ...CONSENT });
  return computer;
}

const inCloud = () => service.state.clips.find(service.trader, merged.id);
/**
 * Fails on a clip that the service doesn't have yet, so call it only after a first upload. The
 * exits are counted from the metadata's events, not from the facts, which shows whether both were
 * cut alike.
 */
function told() {
  const { facts, metadata } = inCloud()!;
  const { symbol, direction, pnl, closed_at } = facts;
  return { symbol, direction, pnl: pnl.amount, closed_at, exits: metadata?.events.length };
}
/**
 * A clip can be posted already while a newer video still waits to be, so both flags are needed to
 * know that the post is up to date.
 */
const isPublic = (computer: WholeComputer) => {
  const { posted, to_be_posted } = computer.account.cloud.view(merged.id);
  return posted && !to_be_posted;
};

/** Has the next video play these seconds of the recording. */
async function play(start: number, end: number, computer = desk): Promise<void> {
  // The kept piece runs at speed 1, so its estimated length is simply end - start: play(30, 60)
  // gives 30 seconds. A new edit replaces the whole cut and does not narrow the one before.
  await computer.request("saveClipEdit", merged.id, {
    ...{
      sourceDurationSeconds: 60,
      estimatedDurationSeconds: end - start,
      updatedAt: new Date().toISOString(),
    },
    segments: [{ start, end, speed: 1, kind: "context" }],
    overlays: [],
  });
}

async function post(exportMode: "local" | "cloud" = "local", computer = desk): Promise<void> {
  // Undefined before the first post. Afterwards the wait below needs a different checksum, so
  // posting an unchanged video again would never get past it; change the cut first.
  const before = inCloud()?.post?.video.checksum_sha256;
  await computer.request("renderClip", merged.id, "clean", { exportMode }, "post");
  await eventually(() => {
    expect(inCloud()?.post?.video.checksum_sha256).not.toBe(before);
    expect(isPublic(computer)).toBe(true);
  });
  // The post may be public while other uploads still run. Waiting for them keeps their requests
  // out of the next step of a test.
  await computer.account.cloud.idle();
}

test("a post tells the trades that its video plays, however often these change", async () => {
  await play(0, 30);
  await post();
  expect(told()).toEqual(LESSON);
  await play(0, 45);
  // The fault stops the request that saves the project. The post is started without await, so that
  // the test can look at the page between the request's arrival and its release.
  const { reached, release } = service.faults.hold("PUT /v1/clips/:clipId/project");
  const posting = post();
  await reached;
  expect(told(), "until the other video is public").toEqual(LESSON);
  release();
  await posting;
  expect(told()).toEqual(BOTH);
  await play(0, 30);
  await post();
  expect(told()).toEqual(LESSON);
  // The cut narrows only what the post tells. The local record keeps both trades and is still
  // named after both.
  expect(clipName(desk.clip!)).toBe("ES1! + NQ1!");

  // Both source clips are renamed, yet the post may take over only MES1!, since its video ends at
  // 30 seconds. The local name takes both.
  await desk.request("setClipSymbol", mistake.id, "MNQ1!");
  await desk.request("setClipSymbol", lesson.id, "MES1!");
  vi.setSystemTime(Date.now() + 61_000);
  await desk.look();
  await eventually(() => expect(told()).toEqual({ ...LESSON, symbol: "MES1!" }));
  expect(clipName(desk.clip!)).toBe("MES1! + MNQ1!");
});

test("a newer video changes what the page tells only once it is posted", async () => {
  await play(0, 30);
  await post();
  // The first round widens the video from 30 to 60 seconds, the second narrows it again. Each
  // starts from what the round before has posted, so the order of the rows matters.
  for (const [end, before, after] of [
    [60, LESSON, BOTH],
    [30, BOTH, LESSON],
  ] as const) {
    // This is the checksum of the uploaded export, not of the post's video: the export changes
    // here while the post has to stay as it was.
    const { checksum_sha256 } = inCloud()!.objects.export!;
    await play(0, end);
    await desk.request("renderClip", merged.id, "clean", { exportMode: "local" }, "upload");
    await eventually(() => {
      expect(inCloud()!.objects.export?.checksum_sha256).not.toBe(checksum_sha256);
      expect(desk.account.cloud.view(merged.id).state).toBe("synced");
    });
    vi.setSystemTime(Date.now() + 61_000);
    // Gives the computer a full round of synchronising in which it could wrongly send the new
    // trades before the post.
    await desk.look();
    await desk.account.cloud.idle();
    expect(told()).toEqual(before);

    await desk.send({ type: "account.profile.post", clip_id: merged.id });
    await desk.account.cloud.idle();
    expect(told()).toEqual(after);
  }
});

test("a video that was exported anew during its upload is posted with its own trades", async () => {
  await post();
  expect(told()).toEqual(BOTH);
  await play(0, 30);
  // Held at the end of the upload, the 30-second video is already on its way when the edit goes
  // back to 60 seconds and is exported again. The post must tell the trades of the video that was
  // sent, not those of the latest edit.
  const { reached, release } = service.faults.hold("POST /v1/clips/:clipId/uploads/:uploadId/finalize");
  const posting = post();
  await reached;
  await play(0, 60);
  await desk.request("renderClip", merged.id, "clean", { exportMode: "local" });
  release();
  await posting;
  await desk.look();
  await desk.account.cloud.idle();
  expect(told()).toEqual(LESSON);
});

test("a video that the cloud makes tells its trades alone, too, and so does its name", async () => {
  service.trader.cloud_rendering_enabled = true;
  await desk.request("updateSettings", { cloudRenderingEnabled: true });
  await play(30, 60);
  await post("cloud");
  // The single render job proves that the cloud made the video and not the computer.
  expect([told(), service.state.renders.all.length]).toEqual([MISTAKE, 1]);
  expect(basename(desk.clip!.exportPath!)).toMatch(/^NQ1-/);
});

test("two computers know all trades of a merged clip, and leave to each other what its post tells", async () => {
  const laptop = await start();
  const lookAround = async () => {
    // Each computer gets two turns, so that what the desk sends can reach the laptop and an answer
    // can come back.
    for (const computer of [laptop, desk, laptop, desk]) {
      vi.setSystemTime(Date.now() + 61_000);
      await computer.look();
      await computer.account.cloud.idle();
    }
  };
  try {
    await play(0, 30);
    await post();
    await lookAround();
    await eventually(() => expect(laptop.clip?.merge).toBeDefined());
    await laptop.request("ensureCloudClipSource", merged.id);
    // Name, profit and closing time are those of the whole merged clip, whatever its video shows.
    // They must match on both computers while the post tells only the lesson.
    const ofClip = ({ clip }: WholeComputer) => [clipName(clip!), clip!.pnl, clip!.closedAt];
    expect(ofClip(laptop)).toEqual(ofClip(desk));
    await lookAround();
    expect([ofClip(laptop), told()]).toEqual([ofClip(desk), LESSON]);

    await play(0, 60, laptop);
    await post("local", laptop);
    await lookAround();
    expect(told()).toEqual(BOTH);
    await play(0, 30, laptop);
    await post("local", laptop);
    await lookAround();
    expect(told()).toEqual(LESSON);

    // A ticker typed for the merged clip itself stands for its trades together, so it replaces the
    // joined name on both computers and in the post.
    await desk.request("setClipSymbol", merged.id, "MONDAY");
    await lookAround();
    expect([clipName(laptop.clip!), told()]).toEqual(["MONDAY", { ...LESSON, symbol: "MONDAY" }]);
  } finally {
    await laptop.end();
  }
});

test.each([
  ["first", 30, "ES1!"],
  ["first and last", 45, "ES1! + NQ1! + CL1!"],
])(
  "the ticker of the %s trade, typed on another computer for all, stays where one was cut out",
  async (_, end, known) => {
    const laptop = await start();
    const after = ["ES1!", "CL1!"].map((symbol, at) => ({
      ...{ ...parts[1]!, clipId: randomUUID(), symbol },
      ...{ openedAt: day(`15:${at + 2}0`), closedAt: day(`15:${at + 2}5`) },
    }));
    // Four trades of 15 seconds start at 0, 15, 30 and 45. A video that ends at 30 leaves out the
    // third and fourth, one that ends at 45 only the fourth, CL1!.
    const four = [...parts, ...after].map((part, at) => ({
      ...part,
      offsetSeconds: at * 15,
      durationSeconds: 15,
    }));
    // The lesson's 100 and three times the mistake's -40 give -20.
    const facts = { pnl: -20, closedAt: four[3]!.closedAt, merge: { ...merged.merge!, parts: four } };
    await desk.store.upsertClip({ ...desk.store.getClip(merged.id)!, ...facts });
    const lookAround = async () => {
      vi.setSystemTime(Date.now() + 61_000);
      for (const computer of [desk, laptop]) {
        await computer.look();
        await computer.account.cloud.idle();
      }
    };
    try {
      await play(0, end);
      await post();
      await eventually(async () => {
        await lookAround();
        expect(laptop.clip?.merge).toBeDefined();
      });
      await laptop.request("setClipSymbol", merged.id, "ES1!");
      await eventually(async () => {
        await lookAround();
        expect(clipName(desk.store.getClip(merged.id)!)).toBe(known);
      });
      // One matching answer is not enough: a later round could send the old ticker again, so the
      // two computers take turns three more times.
      for (let times = 0; times < 3; times++) {
        await lookAround();
        expect(told().symbol).toBe("ES1!");
      }
    } finally {
      await laptop.end();
    }
  },
);

test("a ticker that another computer corrects for the only trade that a merged clip's video shows stays corrected", async () => {
  const laptop = await start();
  const lookAround = async () => {
    vi.setSystemTime(Date.now() + 61_000);
    for (const computer of [laptop, desk]) {
      await computer.look();
      await computer.account.cloud.idle();
    }
  };
  try {
    // The lesson is also stored and uploaded as a clip of its own, so that the laptop can correct
    // it there and not in the merged clip. It borrows the merged clip's recording to have a file
    // to send.
    await desk.store.upsertClip({ ...lesson, rawPath: desk.clip!.rawPath });
    await desk.account.cloud.enqueue(lesson.id);
    await play(0, 30);
    await post();
    await eventually(async () => {
      await lookAround();
      expect(laptop.clip?.merge).toBeDefined();
      expect(laptop.store.getClip(lesson.id)).toBeDefined();
    });
    await laptop.request("setClipSymbol", lesson.id, "MES1!");
    for (let times = 0; times < 3; times++) await lookAround();
    expect(told()).toEqual({ ...LESSON, symbol: "MES1!" });
    // The correction reaches the merged clip's name on both computers, next to NQ1!, which the
    // video doesn't show.
    expect([desk, laptop].map(({ clip }) => clipName(clip!))).toEqual(Array(2).fill("MES1! + NQ1!"));
  } finally {
    await laptop.end();
  }
});

test("a clip that another computer has merged is named after the ticker that was typed here for its trade before", async () => {
  const laptop = await start();
  try {
    // The laptop knows the lesson and its typed ticker before it hears of the merge, so it has to
    // apply the older correction to a clip that arrives later.
    await laptop.store.upsertClip(lesson);
    await laptop.request("setClipSymbol", lesson.id, "MES1!");
    await play(0, 60);
    await post();
    await eventually(async () => {
      vi.setSystemTime(Date.now() + 61_000);
      await laptop.look();
      expect(told().symbol).toBe("MES1! + NQ1!");
    });
    expect(clipName(laptop.store.getClip(merged.id)!)).toBe("MES1! + NQ1!");
  } finally {
    await laptop.end();
  }
});
