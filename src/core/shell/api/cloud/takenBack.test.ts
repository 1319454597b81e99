import { readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { Share } from "#contract/desktopApi.ts";
import { sha256Of } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import type { CloudClip } from "#simulators/service/library/clipLibrary.ts";
import { onlineDesk } from "./testing/onlineDesk.ts";

type Computer = Awaited<ReturnType<typeof onlineDesk>>;
type Application = Awaited<ReturnType<Computer["start"]>>;
const exportIn = (exportMode: "cloud" | "local", { renderClip }: Application, id: string, share?: Share) =>
  Promise.resolve(renderClip(id, "clean", { exportMode }, share));
/** Also those that were given up, of which the service hears in the background. */
const cloudExportsEnd = ({ file }: Pick<Computer, "file">) =>
  eventually(() => expect(readFileSync(file("cloud-render-jobs.json"), "utf8")).toBe("[]"));

type Phase = readonly [route: string, when: "before" | "after"];

const RENDERS = "/v1/cloud-renders";
/** The requests that each kind of work waits for, one after the other. */
const PHASES = {
  "an upload": [
    ["POST /v1/clips", "before"],
    ["POST /v1/clips", "after"],
    ["POST /v1/clips/:clipId/uploads", "after"],
    ["PUT /storage/uploads/:token", "before"],
    ["POST /v1/clips/:clipId/uploads/:uploadId/finalize", "before"],
    ["POST /v1/clips/:clipId/uploads/:uploadId/finalize", "after"],
    ["PUT /v1/clips/:clipId/project", "after"],
    ["PUT /v1/clips/:clipId/metadata", "before"],
  ],
  "a post": [
    ["POST /v1/clips/:clipId/post", "before"],
    ["POST /v1/clips/:clipId/post", "after"],
  ],
  "a cloud export": [
    [`POST ${RENDERS}`, "after"],
    ["PUT /storage/uploads/:token", "before"],
    [`POST ${RENDERS}/:jobId/submit`, "after"],
    [`GET ${RENDERS}/:jobId`, "before"],
    [`POST ${RENDERS}/:jobId/download-url`, "after"],
    ["GET /storage/objects/:token", "before"],
    [`POST ${RENDERS}/:jobId/ack-download`, "after"],
  ],
} as const satisfies Record<string, readonly Phase[]>;
type Work = keyof typeof PHASES;

const CONSENT = { copy_version: 1, media_tracks_enabled: false, auto_upload: true, upload_existing: false };

const DEEDS = {
  cancel: ({ send, renders }, clip_id, work) =>
    work === "a cloud export"
      ? renders.cancel(clip_id)
      : send({ type: "account.cloud.remove-from-queue", clip_id }),
  "take down": ({ send }, clip_id) => send({ type: "account.profile.unpost", clip_id }),
  delete: ({ send }, clip_id) => send({ type: "account.cloud.delete-cloud-copy", clip_id }),
  "switch off": ({ send }) => send({ type: "account.cloud.disable" }),
  "switch off and on": async ({ send }) => {
    await send({ type: "account.cloud.disable" });
    await send({ type: "account.cloud.enable", ...CONSENT });
  },
} satisfies Record<string, (application: Application, clipId: string, work: Work) => Promise<unknown>>;
type Deed = keyof typeof DEEDS;

const cases = Object.entries(PHASES).flatMap(([work, phases]) =>
  phases.flatMap(([route, when]) =>
    Object.keys(DEEDS).map((deed) => [deed, work, when, route] as [Deed, Work, Phase[1], string]),
  ),
);

test.each(cases)(
  "“%s”, pressed during %s %s the service did %s, holds at the next start after a quit",
  async (deed, work, when, route) => {
    const { clip, notices, start, exported, faults, state, trader, pass, file } = await onlineDesk();
    const { id: clip_id } = clip;
    const first = await start();
    await first.signIn();
    await first.send({ type: "account.cloud.enable", ...CONSENT });
    const upload = async (post_when_synced: boolean) => {
      await first.send({ type: "account.cloud.upload", clip_id, source: "raw", post_when_synced });
      await first.cloud.idle();
    };
    const isSwitchedOff = deed.startsWith("switch off");
    const isFirstCopy =
      work === "an upload" || (work === "a cloud export" && (isSwitchedOff || deed === "cancel"));
    if (!isFirstCopy) await upload(work === "a cloud export");

    const { reached, release } = faults.hold(route, when);
    void (work === "a cloud export" ? exportIn("cloud", first, clip_id) : upload(true)).catch(() => {});
    await reached;
    notices.length = 0;
    // The first deletion fails, so the one that the next start repeats is late.
    faults.fail("DELETE /v1/clips/:clipId", { status: 500 });
    void DEEDS[deed](first, clip_id, work).catch(() => {});
    await setTimeout(150);
    const quit = first.quit();
    await setTimeout(20);
    release();
    await quit;

    const next = await start();
    const requests = () => faults.requests("PUT /storage/uploads/:token").length;
    const sent = requests();
    for (let hour = 0; hour < 3; hour++) {
      pass(3600);
      if (!next.session.accountId) await next.signIn();
      await next.renders.resume();
      if (work === "a cloud export") await cloudExportsEnd({ file });
      await next.cloud.reconcile();
      await next.cloud.idle();
    }
    const copy = state.clips.find(trader, clip_id);
    const view = next.cloud.view(clip_id);
    expect([copy?.post, view.posted]).toEqual([undefined, false]);
    if (deed === "delete") expect([copy, view.state]).toEqual([undefined, "local_only"]);
    if (deed === "take down") expect(view.state).toBe("synced");
    // The export itself goes on without the library, but ends as any other if sync is on again by then.
    if (!isSwitchedOff || work !== "a cloud export") {
      if (isSwitchedOff || deed === "cancel") expect(requests()).toBe(sent);
    } else if (deed === "switch off") expect(copy).toBeUndefined();
    if (work === "a cloud export") expect(exported()).toBe(deed !== "cancel");
    // The page would list such a job as waiting for its upload for ever.
    expect(state.renders.all.filter(({ status }) => status === "awaiting_upload")).toEqual([]);
    // No video stays in the cloud without a word.
    const isKept = copy !== undefined && Object.keys(copy.objects).length > 0;
    const isTold = notices.join().includes("in your cloud library");
    expect(view.state === "synced" || isTold).toBe(isKept);
  },
);

test("a cloud copy is deleted also where the next start tries that before it has taken in the export of the time", async () => {
  const { clip, start, faults, state, trader, pass, file } = await onlineDesk();
  const first = await start();
  await first.signIn();
  await first.send({ type: "account.cloud.enable", ...CONSENT });
  await first.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await first.cloud.idle();
  const rendered = faults.hold(`POST ${RENDERS}/:jobId/ack-download`);
  void exportIn("cloud", first, clip.id).catch(() => {});
  await rendered.reached;
  const saved = faults.hold("GET /v1/clips/:clipId/project");
  rendered.release();
  await saved.reached;
  faults.fail("DELETE /v1/clips/:clipId", { status: 500 });
  await first.send({ type: "account.cloud.delete-cloud-copy", clip_id: clip.id });
  const quit = first.quit();
  saved.release();
  await quit;

  const resumed = faults.hold(`GET ${RENDERS}/:jobId`);
  const next = await start();
  await resumed.reached;
  pass(3600);
  await next.cloud.reconcile();
  await next.cloud.idle();
  resumed.release();
  await cloudExportsEnd({ file });
  await next.cloud.idle();
  expect([state.clips.find(trader, clip.id), next.cloud.view(clip.id).state]).toEqual([
    undefined,
    "local_only",
  ]);
});

/** What takes a post back while its video is still being exported. */
const CHANGES_OF_MIND = {
  "take down": DEEDS["take down"],
  delete: DEEDS.delete,
  "switch off": DEEDS["switch off"],
  "switch off and on": DEEDS["switch off and on"],
  "sign out and in": async ({ send, signIn }) => {
    await send({ type: "account.logout" });
    await signIn();
  },
  "delete the clip": ({ deleteClip }, clipId) => Promise.resolve(deleteClip(clipId)),
} satisfies Record<string, (application: Application, clipId: string) => Promise<unknown>>;

const EXPORT_PHASES = [
  ["local", "on this computer"],
  ["cloud", `POST ${RENDERS}`],
  ["cloud", `GET ${RENDERS}/:jobId`],
  ["cloud", "GET /storage/objects/:token"],
] as const;
const changes = EXPORT_PHASES.flatMap(([mode, phase]) =>
  Object.keys(CHANGES_OF_MIND).map(
    (deed) => [deed, mode, phase] as [keyof typeof CHANGES_OF_MIND, typeof mode, typeof phase],
  ),
);

test.each(changes)(
  "after “%s” during the %s export that “Post” has begun (%s), nothing is posted",
  async (deed, mode, phase) => {
    const { clip, exported, hold, start, faults, state, trader, pass, file } = await onlineDesk();
    const application = await start();
    await application.signIn();
    await application.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
    const { reached, release } =
      mode === "local" ? { reached: undefined, release: hold() } : faults.hold(phase);
    const exporting = exportIn(mode, application, clip.id, "post").catch(() => {});
    await reached;
    await eventually(() => expect(application.cloud.view(clip.id).to_be_posted).toBe(true));
    await CHANGES_OF_MIND[deed](application, clip.id);
    release();
    await exporting;
    for (let minute = 0; minute < 3; minute++) {
      pass(60);
      await application.renders.resume();
      if (mode === "cloud") await cloudExportsEnd({ file });
      await application.cloud.reconcile();
      await application.cloud.idle();
    }
    expect(exported()).toBe(deed !== "delete the clip");
    const copy = state.clips.find(trader, clip.id);
    expect([copy?.post, application.cloud.view(clip.id).to_be_posted]).toEqual([undefined, undefined]);
    // Where only the post was called off, the upload goes on. Whoever comes back may have asked for new clips.
    if (!deed.endsWith("and on") && !deed.endsWith("and in"))
      expect(copy !== undefined).toBe(deed === "take down");
  },
);

test("a post that was called off while the service makes it can be pressed again at once", async () => {
  const { clip, start, faults, state, trader, pass } = await onlineDesk();
  const application = await start();
  await application.signIn();
  await application.send({ type: "account.cloud.enable", ...CONSENT });
  await exportIn("local", application, clip.id);
  const press = () => Promise.resolve(application.renderClip(clip.id, "clean", undefined, "post"));
  const { reached, release } = faults.hold("POST /v1/clips/:clipId/post");
  void press();
  await reached;
  await application.send({ type: "account.profile.call-off", clip_id: clip.id });
  await press();
  release();
  for (let minute = 0; minute < 3; minute++) {
    pass(60);
    await application.cloud.reconcile();
    await application.cloud.idle();
  }
  expect(state.clips.find(trader, clip.id)?.post).toBeDefined();
});

const posted = (record: CloudClip | undefined) => record?.post?.video.checksum_sha256;
const fileOf = ({ store, clip }: Computer) => sha256Of(readFileSync(store.getClip(clip.id)!.exportPath!));

test.each([
  ["which sounds otherwise", "waits for its upload", "POST /v1/clips/:clipId/uploads", "none"],
  ["which is the same", "waits for its upload", "POST /v1/clips/:clipId/uploads", "second"],
  ["which is the same", "is uploaded", "POST /v1/clips/:clipId/uploads/:uploadId/finalize", "first"],
  ["which is the same", "is posted", "POST /v1/clips/:clipId/post", "first"],
] as const)(
  "of an export for oneself, %s, and the one to be posted, which %s, the right one becomes public",
  async (second, waits, phase, expected) => {
    const desk = await onlineDesk();
    const { clip, start, faults, state, trader, pass } = desk;
    const application = await start();
    await application.signIn();
    await application.send({ type: "account.cloud.enable", ...CONSENT });
    const isWaiting = waits === "waits for its upload";
    if (isWaiting) faults.fail(phase, { status: 503, times: 9 });
    const { reached, release } = faults.hold(phase, "before", { skip: isWaiting ? 9 : 0 });
    await exportIn("local", application, clip.id, "post");
    const first = fileOf(desk);
    if (!isWaiting) await reached;
    else await eventually(() => expect(application.cloud.view(clip.id).error).not.toBeNull());
    pass(1);
    const includeCameraAudio = second === "which is the same";
    await application.renderClip(clip.id, "clean", { includeCameraAudio }, undefined);
    release();
    for (let hour = 0; hour < 3; hour++) {
      faults.heal();
      pass(3600);
      await application.cloud.reconcile();
      await application.cloud.idle();
    }
    const record = state.clips.find(trader, clip.id);
    expect(posted(record)).toBe({ none: undefined, first, second: fileOf(desk) }[expected]);
    expect(record?.objects.export?.checksum_sha256).toBe(fileOf(desk));
    const { to_be_posted, error } = application.cloud.view(clip.id);
    expect([to_be_posted, error?.message]).toEqual([
      undefined,
      expected === "none" ? expect.stringContaining("A newer export took its place") : undefined,
    ]);
  },
);

test.each(["local", "cloud"] as const)(
  "a post whose %s export a quit cuts off is made if that export goes on, and does not wait for ever",
  async (mode) => {
    const desk = await onlineDesk();
    const { clip, hold, start, faults, state, trader, pass } = desk;
    const first = await start();
    await first.signIn();
    await first.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
    const { reached, release } =
      mode === "local" ? { reached: undefined, release: hold() } : faults.hold("GET /storage/objects/:token");
    void exportIn(mode, first, clip.id, "post").catch(() => {});
    await reached;
    await eventually(() => expect(first.cloud.view(clip.id).to_be_posted).toBe(true));
    const quit = first.quit();
    release();
    await quit;
    // As the library reads it at the next start.
    await desk.store.upsertClip({ ...desk.store.getClip(clip.id)!, status: "failed" });

    const next = await start();
    await next.signIn();
    await next.renders.resume();
    for (let hour = 0; hour < 3; hour++) {
      pass(3600);
      await next.cloud.reconcile();
      await next.cloud.idle();
    }
    const record = state.clips.find(trader, clip.id);
    expect(posted(record)).toBe(mode === "cloud" ? fileOf(desk) : undefined);
    expect(next.cloud.view(clip.id).to_be_posted).toBeUndefined();
    const reason = mode === "local" ? expect.stringContaining("Press Post to publish it.") : undefined;
    expect(desk.store.getClip(clip.id)?.failureReason).toEqual(reason);
    // The upload that was never begun must not keep automatic uploads away.
    expect(next.cloud.takesUnasked(clip.id, true)).toBe(true);
  },
);

test("the video of an edited clip replaces the cloud's at the next start, where a quit right after its export comes first", async () => {
  const desk = await onlineDesk();
  const { clip, store, start, faults, state, trader, pass } = desk;
  const first = await start();
  await first.signIn();
  await first.send({ type: "account.cloud.enable", ...CONSENT });
  await first.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await exportIn("local", first, clip.id);
  await eventually(() => expect(state.clips.find(trader, clip.id)?.objects).toHaveProperty("export"));
  await first.cloud.idle();
  pass(60);
  const userEdit = { sourceDurationSeconds: 1, estimatedDurationSeconds: 1, segments: [], overlays: [] };
  const edited = { ...userEdit, updatedAt: new Date().toISOString() };
  await store.upsertClip({ ...store.getClip(clip.id)!, userEdit: edited });
  const { reached } = faults.hold("GET /v1/clips", "before");
  await exportIn("local", first, clip.id);
  await reached;
  await first.quit();

  const next = await start();
  await next.signIn();
  await next.cloud.idle();
  const { objects } = state.clips.find(trader, clip.id)!;
  expect(objects.export?.checksum_sha256).toBe(fileOf(desk));
});

test.each([
  ["as after every trade", undefined],
  ["which is posted all the same", "post"],
] as const)("“Upload to cloud” takes the video of the export that is running, %s", async (_, share) => {
  const desk = await onlineDesk();
  const { clip, hold, start, state, trader } = desk;
  const application = await start();
  await application.signIn();
  await application.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
  const release = hold();
  const exporting = exportIn("local", application, clip.id, share);
  await eventually(() => expect(desk.store.getClip(clip.id)?.status).toBe("rendering"));
  const uploading = application.renderClip(clip.id, "clean", undefined, "upload");
  release();
  await Promise.all([exporting, uploading]);
  await eventually(() => expect(application.cloud.view(clip.id).state).toBe("synced"));
  await application.cloud.idle();
  const record = state.clips.find(trader, clip.id);
  expect(record?.objects.export?.checksum_sha256).toBe(fileOf(desk));
  expect(posted(record)).toBe(share && fileOf(desk));
  expect(desk.store.getClip(clip.id)?.exportPath).not.toContain("-2-");
});

test.each([
  ["its first copy goes with it", false],
  ["a copy that was there before stays", true],
])("of a clip that is deleted here while its cloud export downloads, %s", async (_, hadCopy) => {
  const desk = await onlineDesk();
  const { clip, store, start, faults, state, trader } = desk;
  const application = await start();
  await application.signIn();
  await application.send({ type: "account.cloud.enable", ...CONSENT });
  if (hadCopy) await application.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await application.cloud.idle();
  const { reached, release } = faults.hold("GET /storage/objects/:token");
  const exporting = exportIn("cloud", application, clip.id).catch(() => {});
  await reached;
  expect(state.clips.find(trader, clip.id)).toBeDefined();
  await store.removeClip(clip.id);
  await application.renders.abandon(clip.id);
  release();
  await exporting;
  await cloudExportsEnd(desk);
  expect(state.clips.find(trader, clip.id) !== undefined).toBe(hadCopy);
});

test("a video that “off” takes out of the cloud leaves it after the next start if a quit comes between", async () => {
  const desk = await onlineDesk();
  const { clip, start, faults, state, trader } = desk;
  const first = await start();
  await first.signIn();
  await first.send({ type: "account.cloud.enable", ...CONSENT });
  const submission = faults.hold(`POST ${RENDERS}/:jobId/submit`, "after");
  const cancellation = faults.hold(`POST ${RENDERS}/:jobId/cancel`, "after");
  void exportIn("cloud", first, clip.id).catch(() => {});
  await submission.reached;
  await eventually(() => expect(state.clips.find(trader, clip.id)).toBeDefined());
  void first.send({ type: "account.cloud.disable" }).catch(() => {});
  await cancellation.reached;

  // The queue has written its last, but the application has yet to end.
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  vi.spyOn(first.session, "close").mockReturnValue(ended);
  const quit = first.quit();
  await first.cloudQueues.dispose();
  faults.fail("DELETE /v1/clips/:clipId", { status: 500 });
  cancellation.release();
  await eventually(() => expect(faults.requests("DELETE /v1/clips/:clipId")[0]?.status).toBe(500));
  await setTimeout(50);
  end();
  submission.release();
  await quit;

  const next = await start();
  await next.signIn();
  await next.renders.resume();
  await cloudExportsEnd(desk);
  await next.cloud.idle();
  expect(state.clips.find(trader, clip.id)).toBeUndefined();
});
