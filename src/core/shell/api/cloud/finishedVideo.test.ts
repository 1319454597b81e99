/*
 * Exports a clip to a local file while automatic upload is off, then asks for a post and reads the
 * video that the simulated service holds for the public. `beforeEach` rebuilds the service, the
 * computer and the exported record that the tests share, and the export has to come last because
 * it needs the signed-in computer. Each test then tampers with the files on disk before it calls
 * `post`, so the text of the public video tells where it came from.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { renderAsTexts, type WholeComputer, wholeComputer } from "./testing/wholeComputer.ts";

/** A post takes the clip's finished video, if that lies there and shows the clip as it is. */

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: false, upload_existing: false };

let service: Service;
let desk: WholeComputer;
let exported: ClipRecord;

beforeEach(async () => {
  service = await startService();
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  desk = await wholeComputer(service, true);
  await desk.signIn();
  await desk.send({ type: "account.cloud.enable", ...CONSENT });
  // Keeps the record as this export left it. `desk.clip` moves on with later renders, so the tests
  // compare against these paths.
  exported = await desk.request("renderClip", desk.clip!.id, "clean", { exportMode: "local" });
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await desk.end();
  await service.stop();
});

const publicVideo = () => service.state.clips.find(service.trader, exported.id)?.post?.video.path;

async function post(): Promise<string> {
  await desk.request("renderClip", exported.id, "clean", undefined, "post");
  await eventually(() => expect(publicVideo()).toBeDefined());
  await desk.account.cloud.idle();
  return readFileSync(publicVideo()!, "utf8");
}

test.each(["a recorded", "a merged"])("is all that %s clip needs", async (kind) => {
  const { rawPath, segments, exportPath } = exported;
  // With the recording and its segments gone there is nothing left to render from, so equal text
  // below means that the finished file itself was sent.
  for (const path of [rawPath!, ...segments.flatMap((part) => [part.path, part.initializationPath])])
    rmSync(path, { force: true });
  if (kind === "a merged") await desk.store.upsertClip({ ...desk.clip!, segments: [] });
  expect(await post()).toBe(readFileSync(exportPath!, "utf8"));
  expect(desk.told).toEqual([]);
  expect(desk.account.cloud.view(exported.id)).toMatchObject({ posted: true, state: "synced" });
});

test("is never what somebody else has put in its place, which stays there", async () => {
  const { exportPath } = exported;
  writeFileSync(exportPath!, "a friend's own cut");
  expect(await post()).not.toContain("friend");
  expect(readFileSync(exportPath!, "utf8")).toBe("a friend's own cut");
  // The new video was written under another path, which is how the foreign file survives.
  expect(desk.clip!.exportPath).not.toBe(exportPath);
});
