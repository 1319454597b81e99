import { existsSync, readFileSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { Reconciler } from "#core/cloud/sync/reconciler.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import type { ClipRecord } from "#model/clip.ts";
import { startService } from "#simulators/service/index.ts";
import { editOf, renderAsTexts, type WholeComputer, wholeComputer } from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

/** The clip was recorded on the desk, and has been opened on the laptop. */
async function twoComputers(recorded: true | "filmed" = true) {
  const service = await startService();
  onTestFinished(() => service.stop());
  renderAsTexts(service);
  vi.useFakeTimers({ toFake: ["Date"] });
  const [desk, laptop] = [await wholeComputer(service, recorded), await wholeComputer(service, false)];
  for (const { signIn, send } of [desk, laptop]) {
    await signIn();
    await send({ type: "account.cloud.enable", ...CONSENT });
  }
  const clip_id = desk.clip!.id;
  const copy = () => service.state.clips.find(service.trader, clip_id);
  const lookLater = (computer: WholeComputer) => {
    vi.setSystemTime(Date.now() + 3_600_000);
    return computer.look();
  };
  await desk.send({ type: "account.cloud.upload", clip_id, source: "raw" });
  await desk.account.cloud.idle();
  await lookLater(laptop);
  await eventually(() => expect(laptop.clip).toBeDefined());
  await laptop.request("ensureCloudClipSource", clip_id);
  return { service, desk, laptop, clip_id, copy, lookLater };
}

test.each([
  ["desk", "has only opened the clip"],
  ["web site", "has only opened the clip"],
  ["desk", "has exported the clip before"],
])(
  "a cloud copy that was deleted on the %s does not return with the export of a computer that %s",
  async (place, story) => {
    const { service, desk, laptop, clip_id, copy, lookLater } = await twoComputers();
    if (story.includes("exported")) {
      await laptop.request("renderClip", clip_id, "clean", undefined);
      await laptop.account.cloud.idle();
      expect(laptop.account.cloud.view(clip_id).state).toBe("synced");
    }
    // It exports before it has compared its queue with the cloud.
    const comparing = vi.spyOn(Reconciler.prototype, "run").mockResolvedValue();

    if (place === "desk") await desk.send({ type: "account.cloud.delete-cloud-copy", clip_id });
    else service.state.clips.remove(copy()!);
    await eventually(() => expect(copy()).toBeUndefined());
    await lookLater(laptop);
    await eventually(() => expect(laptop.clip?.cloudSource).toBeUndefined());
    await laptop.request("renderClip", clip_id, "clean", undefined);
    await laptop.account.cloud.idle();
    expect(copy()).toBeUndefined();
    expect(laptop.account.cloud.view(clip_id)).toMatchObject({ state: "local_only", error: null });
    comparing.mockRestore();
    await lookLater(desk);
    await desk.request("renderClip", clip_id, "clean", undefined);
    await desk.account.cloud.idle();
    expect(copy()).toBeUndefined();

    await laptop.send({ type: "account.cloud.upload", clip_id, source: "export" });
    await laptop.account.cloud.idle();
    expect(copy()?.objects.export).toBeDefined();
  },
);

const edited = (text: string) => ({
  sourceDurationSeconds: 60,
  estimatedDurationSeconds: 60,
  segments: [{ start: 0, end: 60, speed: 1, kind: "context" as const }],
  overlays: [{ id: "a", text, startSeconds: 0, endSeconds: 9, position: "top" as const }],
  updatedAt: new Date().toISOString(),
});

function loseFolder({ store, clip }: WholeComputer) {
  const directory = "/Volumes/away/Clips/clip";
  const vault = { directory, adoptedAt: "", fileCount: 1, sourceBytes: 1, cameraCopied: false };
  return store.upsertClip({ ...clip!, rawPath: `${directory}/raw.mp4`, vault });
}

test.each([
  ["has seen that", "here"],
  ["has seen that", "away"],
  ["has opened the clip meanwhile", "here"],
])(
  "what another computer uploads anew, after the cloud copy was deleted, is the newest edit also for one that %s, with its folder %s",
  async (story, place) => {
    const { service, desk, laptop, clip_id, copy, lookLater } = await twoComputers();
    service.state.clips.remove(copy()!);
    if (story === "has seen that") await lookLater(desk);
    else await desk.request("ensureCloudClipSource", clip_id);
    await lookLater(laptop);
    await eventually(() => expect(laptop.clip?.cloudSource).toBeUndefined());
    await laptop.request("saveClipEdit", clip_id, edited("7"));
    await laptop.request("setClipSymbol", clip_id, "NQ");
    await laptop.send({ type: "account.cloud.upload", clip_id, source: "raw" });
    await laptop.account.cloud.idle();
    if (place === "away") await loseFolder(desk);

    await lookLater(desk);
    await desk.account.cloud.idle();
    const opened = await desk.request("ensureCloudClipSource", clip_id);
    expect(editOf(opened)).toBe(7);
    expect(existsSync(opened.rawPath!)).toBe(true);
    expect(editOf((copy()!.project!.recipe as { clip: ClipRecord }).clip)).toBe(7);
  },
);

test("an edit that could not be saved, as the cloud copy was deleted, does not hide what another computer uploads anew", async () => {
  const { service, desk, laptop, clip_id, copy, lookLater } = await twoComputers();
  service.state.clips.remove(copy()!);
  await lookLater(desk);
  await desk.request("saveClipEdit", clip_id, edited("7"));
  expect(await desk.request("saveClipCloudEdits", clip_id, {})).toMatchObject({ state: "error" });
  await lookLater(laptop);
  await laptop.send({ type: "account.cloud.upload", clip_id, source: "raw" });
  await laptop.account.cloud.idle();
  await loseFolder(desk);

  const opened = await desk.request("ensureCloudClipSource", clip_id);
  expect(existsSync(opened.rawPath!)).toBe(true);
  expect(editOf(opened)).toBe(7);
});

test.each([
  ["has uploaded the clip anew without it", false, false],
  ["has edited the clip and uploaded it anew without it", true, false],
  ["has edited the clip and uploaded it anew, once the first knew that its copy was gone", true, true],
])(
  "a voice that was left out on one computer stays out of the posts of another, which %s",
  async (_, isEdited, isKnown) => {
    const { service, desk, laptop, clip_id, copy, lookLater } = await twoComputers("filmed");
    await laptop.request("renderClip", clip_id, "clean", { includeCameraAudio: false });
    await laptop.account.cloud.idle();
    service.state.clips.remove(copy()!);
    if (isKnown) {
      await lookLater(laptop);
      await eventually(() => expect(laptop.clip?.cloudSource).toBeUndefined());
    }
    if (isEdited) await desk.request("saveClipEdit", clip_id, edited("7"));
    await desk.send({ type: "account.cloud.upload", clip_id, source: "raw" });
    await desk.account.cloud.idle();

    await lookLater(laptop);
    const saved = () => copy()!.project!.recipe as { clip: ClipRecord };
    await eventually(() => expect(saved().clip.autoEdit?.isVoiced).toBe(false));
    expect(editOf(saved().clip)).toBe(isEdited ? 7 : 0);
    await desk.request("renderClip", clip_id, "clean", undefined, "post");
    await eventually(() => expect(copy()?.post).toBeDefined());
    expect(readFileSync(copy()!.post!.video.path, "utf8")).toContain("quiet");
  },
);

test("a voice that another computer has left out is not posted when the service failed as the newest edit was asked for", async () => {
  const { service, desk, laptop, clip_id, copy, lookLater } = await twoComputers("filmed");
  await laptop.request("renderClip", clip_id, "clean", { includeCameraAudio: false });
  await laptop.account.cloud.idle();
  expect((copy()!.project!.recipe as { clip: ClipRecord }).clip.autoEdit?.isVoiced).toBe(false);
  service.faults.fail("GET /v1/clips/:clipId/project", { status: 503, times: 9 });
  await desk.request("renderClip", clip_id, "clean", undefined, "post");
  service.faults.heal();
  for (let times = 0; times < 3; times++) {
    await lookLater(desk);
    await desk.account.cloud.idle();
  }
  expect(copy()?.post).toBeFalsy();
  expect(desk.account.cloud.view(clip_id).error?.message).toContain("voice");

  await desk.request("renderClip", clip_id, "clean", undefined, "post");
  await eventually(() => expect(copy()?.post).toBeTruthy());
  expect(readFileSync(copy()!.post!.video.path, "utf8")).toContain("quiet");
});

test("a voice that was left out in another computer's cloud export stays out of an edit that was made meanwhile", async () => {
  const { service, desk, laptop, clip_id, copy } = await twoComputers("filmed");
  await desk.request("saveClipEdit", clip_id, edited("6"));
  await desk.request("saveClipCloudEdits", clip_id, {});
  await laptop.request("ensureCloudClipSource", clip_id);
  const { reached, release } = service.faults.hold("POST /v1/cloud-renders");
  const exporting = laptop.request("renderClip", clip_id, "clean", { includeCameraAudio: false });
  await reached;
  vi.setSystemTime(Date.now() + 1000);
  await desk.request("saveClipEdit", clip_id, edited("7"));
  release();
  await exporting;
  await desk.request("renderClip", clip_id, "clean", undefined, "post");
  await eventually(() => expect(copy()?.post).toBeDefined());
  expect(readFileSync(copy()!.post!.video.path, "utf8")).toMatch(/^7 quiet/);
});

test.each(["desk", "laptop"])(
  "whoever leaves the voice out of a post on the %s posts the newest edit, though the other computer has made it",
  async (place) => {
    const computers = await twoComputers("filmed");
    const { desk, laptop, clip_id, copy } = computers;
    const [poster, editor] = place === "desk" ? [desk, laptop] : [laptop, desk];
    await editor.request("saveClipEdit", clip_id, edited("7"));
    await editor.request("saveClipCloudEdits", clip_id, {});
    await poster.request("renderClip", clip_id, "clean", { includeCameraAudio: false }, "post");
    await eventually(() => expect(copy()?.post).toBeDefined());
    expect(readFileSync(copy()!.post!.video.path, "utf8")).toMatch(/^7 quiet/);
    await editor.request("ensureCloudClipSource", clip_id);
    expect(editor.clip?.autoEdit?.isVoiced).toBe(false);
  },
);
