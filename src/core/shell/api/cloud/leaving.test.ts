/*
 * Holds one request of an upload or a cloud export at a chosen point, turns a setting off, lets
 * the request go, and counts what still reaches the service. The large table combines each switch
 * with every phase of the work it covers, then quits the application and starts it again, so work
 * that was merely written down for later is caught too. Separate tests cover an upload that must
 * go on, and sign-outs or old sign-ins that meet a request halfway.
 */
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { onlineDesk } from "./testing/onlineDesk.ts";

/** Off is off, for whatever is already on its way: the service is counted strictly. */

type Desk = Awaited<ReturnType<typeof onlineDesk>>;
type Application = Awaited<ReturnType<Desk["start"]>>;

const STORAGE = "PUT /storage/uploads/:token";
const RENDERS = "POST /v1/cloud-renders";
const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

/**
 * "before" holds a request that the service has not acted on yet, and "after" one that it has
 * carried out but not answered. The second kind leaves something behind that the computer does not
 * know of.
 */
const PHASES = {
  "an upload": [
    ["POST /v1/clips", "before"],
    ["POST /v1/clips/:clipId/uploads", "after"],
    [STORAGE, "before"],
    ["POST /v1/clips/:clipId/uploads/:uploadId/finalize", "before"],
  ],
  "a cloud export": [
    [RENDERS, "before"],
    [RENDERS, "after"],
    [STORAGE, "before"],
    [`${RENDERS}/:jobId/submit`, "before"],
    [`GET /v1/cloud-renders/:jobId`, "before"],
    ["GET /storage/objects/:token", "before"],
  ],
} as const;
type Work = keyof typeof PHASES;

/** Each way to say "no more", and the work that it covers. */
const SWITCHES = {
  "Cloud Rendering": { covers: ["a cloud export"], off: ({ rendering }) => rendering.turn(false) },
  "Cloud sync": {
    covers: ["an upload", "a cloud export"],
    off: ({ send }) => send({ type: "account.cloud.disable" }),
  },
  "Camera and microphone": {
    covers: ["an upload", "a cloud export"],
    off: ({ send }) => send({ type: "account.cloud.preferences", media_tracks_enabled: false }),
  },
  "Sync new clips automatically": {
    covers: ["an upload", "a cloud export"],
    off: ({ send }) => send({ type: "account.cloud.preferences", auto_upload: false }),
  },
  "the account": {
    covers: ["an upload", "a cloud export"],
    off: ({ send }) => send({ type: "account.logout" }),
  },
} satisfies Record<string, { covers: Work[]; off(application: Application): Promise<unknown> }>;
type Switch = keyof typeof SWITCHES;

test("an upload that somebody chose outlasts “Sync new clips automatically”", async () => {
  const { clip, start, faults, state, trader } = await onlineDesk({ isFilmed: true });
  const application = await start();
  const { send } = application;
  await application.signIn();
  await send({ type: "account.cloud.enable", ...CONSENT });
  const { reached, release } = faults.hold(STORAGE);
  await send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await reached;
  // The upload was asked for by name, so this preference, which is about new clips, must not stop
  // it halfway.
  await send({ type: "account.cloud.preferences", auto_upload: false });
  release();
  await application.cloud.idle();
  expect(state.clips.find(trader, clip.id)?.objects).toHaveProperty("source");
});

test("a sign-out stops a cloud export before the service has answered it", async () => {
  const { clip, start, faults, state, trader } = await onlineDesk({ isFilmed: true });
  trader.cloud_rendering_enabled = true;
  const { signIn, send, renders, renderClip } = await start();
  await signIn();
  await renders.snapshot();
  const upload = faults.hold(STORAGE, "before", { times: 9 });
  const exporting = Promise.resolve(renderClip(clip.id, "clean", undefined)).catch(() => {});
  await upload.reached;
  // Holding the logout as well shows that the export ends by itself, and not because the service
  // has ended the session.
  const signOut = faults.hold("POST /v1/auth/logout");
  const leaving = send({ type: "account.logout" });
  await signOut.reached;
  await exporting;
  // Counted while the uploads are still held. The same number after their release means that no
  // further file was sent, and "awaiting_upload" that the render was never submitted.
  const sent = faults.requests(STORAGE).length;
  upload.release();
  await setTimeout(200);
  expect([faults.requests(STORAGE).length, state.renders.all[0]?.status]).toEqual([sent, "awaiting_upload"]);
  signOut.release();
  await leaving;
});

test("a post that the service has made without having answered does not outlast the sign-out", async () => {
  const { clip, start, faults, state, trader } = await onlineDesk();
  const { signIn, send } = await start();
  await signIn();
  await send({ type: "account.cloud.enable", ...CONSENT });
  // The post exists at the service while the computer still waits to hear of it, so the sign-out
  // has to learn of it before it can take it back.
  const post = faults.hold("POST /v1/clips/:clipId/post", "after");
  await send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw", post_when_synced: true });
  await post.reached;
  const isPublic = () => state.clips.find(trader, clip.id)?.post !== undefined;
  expect(isPublic()).toBe(true);
  // Not awaited here, as the sign-out may have to wait for the post's answer, which is released
  // two lines below.
  const leaving = send({ type: "account.logout" });
  await setTimeout(200);
  post.release();
  await leaving;
  expect(isPublic()).toBe(false);
});

/** In each phase the service is away for every other switch. */
const cases = Object.entries(SWITCHES).flatMap(([name, { covers }], row) =>
  covers.flatMap((work) =>
    PHASES[work].map(
      ([route, when], column) => [name as Switch, work, when, route, (row + column) % 2 === 1] as const,
    ),
  ),
);

test.each(cases)(
  "once “%s” is off during %s, %s the service did %s (and is away: %s), nothing that it covers leaves any more",
  async (name, work, when, route, isAway) => {
    const { clip, store, start, faults, state, trader, pass } = await onlineDesk({ isFilmed: true });
    trader.cloud_rendering_enabled = work === "a cloud export";
    const first = await start();
    await first.signIn();
    await first.renders.snapshot();
    // With sync, the export that is made here instead would be uploaded.
    if (name !== "Cloud Rendering") await first.send({ type: "account.cloud.enable", ...CONSENT });

    const { reached, release } = faults.hold(route, when, { times: 9 });
    const exporting = Promise.resolve(first.renderClip(clip.id, "clean", undefined)).catch(() => {});
    await reached;
    // A cloud export sends its files side by side.
    const { sessions: opened } = state.storage;
    // Every opened upload session must have its request at the service before the switch is
    // turned, or the count below would miss one that is still on its way.
    if (route === STORAGE) await eventually(() => expect(faults.requests(route)).toHaveLength(opened.size));
    await setTimeout(100);
    // Marks the line between before and after: the number of requests so far, and the tokens of
    // the sessions already open. The set is a copy, because the service's own map goes on growing.
    const [before, sessions] = [faults.requests().length, new Set(opened.keys())];
    if (isAway) faults.restFor(600, "none");
    // The switch is neither awaited nor required to succeed, since the service may be away. What
    // was turned off must stay off even then.
    void SWITCHES[name].off(first).catch(() => {});
    await setTimeout(100);
    release();
    await setTimeout(100);
    // What is exported here instead would be cut off by the quit, of which only the next reading of the library tells.
    if (name === "Cloud Rendering") await exporting;
    await first.quit();
    faults.heal();

    const next = await start();
    // Three hours with renders resumed and the library reconciled give each leftover several
    // chances to be sent after all.
    for (let hour = 0; hour < 3; hour++) {
      pass(3600);
      await next.renders.resume();
      await next.cloud.reconcile();
      await next.cloud.idle();
    }

    const sent = faults.requests().slice(before);
    // The last part of a storage address is the session's token, and requests to other routes drop
    // out through the empty list.
    const received = sent.flatMap(({ route: to, url }) => (to === STORAGE ? url.split("/").at(-1)! : []));
    // The camera's consent leaves the chart, and those for the library leave a render that it does not keep.
    const coversAll =
      name === "Cloud Rendering" ||
      name === "the account" ||
      (work === "an upload" && name !== "Camera and microphone");
    // Where the switch covers everything, no file at all may have been sent. Otherwise just the
    // sessions opened before the switch count, as a new upload without what was withdrawn is
    // allowed.
    expect(received.filter((token) => coversAll || sessions.has(token))).toEqual([]);
    if (name === "the account") return;

    const isExported = { status: "ready", exportPath: expect.any(String) };
    // Apart from a sign-out, the trader still gets the video: the clip ends as exported on this
    // computer.
    await eventually(() => expect(store.getClip(clip.id)).toMatchObject(isExported));
    // A render that was given up must also be closed at the service, and not be left waiting for
    // files.
    await eventually(() =>
      expect(state.renders.all.filter(({ status }) => status === "awaiting_upload")).toEqual([]),
    );
    const kept = Object.keys(state.clips.find(trader, clip.id)?.objects ?? {});
    // Turning off the camera and microphone still lets the rest of the clip be synced, so just
    // that switch may leave objects in the library.
    if (name !== "Camera and microphone") expect(kept).toEqual([]);
    expect(kept).not.toContain("editable_camera");
    if (work === "a cloud export") expect(kept).not.toContain("export");
  },
);

test("nothing is shared after all when the service, once sync is off, asks for a newer sign-in", async () => {
  const { clip, start, faults, pass } = await onlineDesk();
  const { signIn, send, cloud } = await start();
  await signIn();
  await send({ type: "account.cloud.enable", ...CONSENT });
  await send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await cloud.idle();
  const { reached, release } = faults.hold("POST /v1/clips/:clipId/post");
  const posting = send({ type: "account.profile.post", clip_id: clip.id });
  await reached;
  const off = send({ type: "account.cloud.disable" });
  // Two hours pass while the post is held, so the service finds the sign-in too old once it gets
  // to it.
  pass(2 * 3600);
  release();
  expect(await posting).toMatchObject({ type: "error" });
  await off;
  // The list has to match in length too: the refused request is the only one, so it was not sent
  // again after a newer sign-in.
  expect(faults.requests("POST /v1/clips/:clipId/post")).toMatchObject([{ status: 401 }]);
});
