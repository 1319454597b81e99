import { randomBytes, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { FULL_DISK, sha256Of } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { played, sourceSecondAt, TINY, testClip } from "#core/render/testing/testFootage.ts";
import { testRecording } from "#core/render/testing/testRecording.ts";
import { ampleRoom } from "#core/shell/testing/ampleRoom.ts";
import type { ClipRecord } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import type { Fault } from "#simulators/service/index.ts";
import type { ObjectStore } from "#simulators/service/library/objectStore.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { type CloudRenderFallback, type CloudRenderOutcome, outcomeOf } from "../project/failures.ts";
import { type CloudRenderHooks, CloudRenderService } from "./cloudRenderService.ts";
import { cloudOnlyReason, judged } from "./verdicts.ts";

const CREATE = "POST /v1/cloud-renders";
const SUBMIT = "POST /v1/cloud-renders/:jobId/submit";
const READ = "GET /v1/cloud-renders/:jobId";
const CANCEL = "POST /v1/cloud-renders/:jobId/cancel";
const TICKET = "POST /v1/cloud-renders/:jobId/download-url";
const ACKNOWLEDGE = "POST /v1/cloud-renders/:jobId/ack-download";
const UPLOAD = "PUT /storage/uploads/:token";
const DOWNLOAD = "GET /storage/objects/:token";

const { footage } = testRecording();

/** Random bytes serve as the rendered video where a test only follows them to the disk. */
function renderNoise(storage: ObjectStore): void {
  const render = vi.spyOn(RenderFarm.prototype, "render").mockImplementation(async () => {
    const [path, bytes] = [storage.newPath(), randomBytes(100_000)];
    writeFileSync(path, bytes);
    const checksum_sha256 = sha256Of(bytes);
    return { final: { path, size: bytes.length, content_type: "video/mp4", checksum_sha256 } } as never;
  });
  onTestFinished(() => render.mockRestore());
}

/** A signed-in computer beside the service; `restart` gives it a new render service over the same files. */
async function setUp({ reallyRender = false } = {}) {
  const rig = await accountRig();
  if (!reallyRender) renderNoise(rig.state.storage);
  const account = await rig.launch();
  await account.signIn();
  const folder = temporaryFolder(onTestFinished);
  const outputPath = join(folder, "exports", "video.mp4");
  const titles: string[] = [];
  const room = { ...ampleRoom };
  const hooks = {
    isSynced: () => false,
    mayRender: (): boolean => true,
    isEditedSince: () => false,
    maySync: (): boolean => false,
    probePreview: async () => ({ durationSeconds: 0 }),
    ensureLocalPreview: async () => (reallyRender ? undefined : join(folder, "preview.mp4")),
    progress() {},
    notice: ({ title }) => void titles.push(title),
    setting: vi.fn(async () => {}),
    recovered: vi.fn(async () => {}),
    stopped: vi.fn(async () => {}),
    cancelled: vi.fn(async () => {}),
    fallback: vi.fn(async () => {}),
    settleEdit: vi.fn(async () => {}),
    leftInCloud: vi.fn(async () => {}),
  } satisfies CloudRenderHooks;
  const start = () => {
    const service = new CloudRenderService({
      ...{ account, appVersion: "1", hooks, room },
      sleep: () => setTimeout(50),
    });
    onTestFinished(() => service.dispose());
    return service;
  };
  const clip = testClip(footage, [played(4, 5)], {}, { ...TINY, updatedAt: "2026-03-04T15:00:00.000Z" });
  const computer = {
    ...rig,
    account,
    hooks,
    room,
    titles,
    folder,
    outputPath,
    clip,
    renders: start(),
    restart() {
      computer.renders.dispose();
      computer.renders = start();
    },
    render: (fields: Partial<ClipRecord> = {}, path = outputPath) =>
      computer.renders.render(
        {
          clip: { ...clip, ...fields },
          template: "clean",
          settings: DEFAULT_EXPORT_SETTINGS,
          outputPath: path,
        },
        async (entry) => entry,
      ),
    /** Starts an export, and restarts when it has come to this request. */
    async interruptAt(route: string, when?: Fault["when"], fields?: Partial<ClipRecord>) {
      const { reached, release } = rig.faults.hold(route, when);
      const rendering = computer.render(fields).catch(() => {});
      await reached;
      computer.restart();
      release();
      await rendering;
    },
    saved: () => JSON.parse(readFileSync(rig.file("cloud-render-jobs.json"), "utf8")),
    job: () => rig.state.renders.all[0]!,
  };
  return computer;
}

test("an export is rendered from the uploaded files, and a second one sends none of them again", async () => {
  const { render, state, faults, folder, outputPath, saved, job } = await setUp({ reallyRender: true });
  const { previewPath } = await render();
  expect(await sourceSecondAt(outputPath, 0.5)).toBeCloseTo(4.5, 0);
  expect(await sourceSecondAt(previewPath, 7)).toBeCloseTo(7, 0);
  expect(job().acknowledged).toEqual(["final", "preview"]);
  expect(saved()).toEqual([]);
  expect(JSON.stringify(faults.requests(CREATE)[0]!.body)).not.toContain("velmora-");

  const sent = state.storage.bytesReceived;
  await render({}, join(folder, "again.mp4"));
  expect(state.storage.bytesReceived).toBe(sent);
  expect(existsSync(join(folder, "again.mp4"))).toBe(true);
});

test("a video that the disk has no room for is downloaded once it has some, and meanwhile spends no ticket", async () => {
  const { render, renders, room, faults, hooks, outputPath } = await setUp();
  const full = Object.assign(new Error("The session needs the room."), { code: FULL_DISK });
  room.forFile = async (bytes, _path, _signal, work) => {
    if (bytes > 0) throw full;
    return work(AbortSignal.abort(full));
  };
  await expect(render()).rejects.toThrow(full.message);
  for (let time = 0; time < 3; time++) await renders.resume();
  expect([faults.requests(TICKET).length, existsSync(outputPath)]).toEqual([1, false]);
  room.forFile = ampleRoom.forFile;
  await renders.resume();
  expect([hooks.recovered.mock.calls.length, existsSync(outputPath)]).toEqual([1, true]);
});

test.each([
  [CREATE, "after"],
  [UPLOAD, "before"],
  [SUBMIT, "after"],
  [READ, "before"],
  [DOWNLOAD, "before"],
  [ACKNOWLEDGE, "after"],
] as const)(
  "an export that is interrupted at %s ends as one job and one video, also if it is resumed twice at once",
  async (route, when) => {
    const computer = await setUp();
    await computer.interruptAt(route, when);
    expect(JSON.stringify(computer.saved())).not.toContain("/storage/uploads");
    await Promise.all([computer.renders.resume(), computer.renders.resume()]);
    await computer.renders.resume();
    expect(computer.hooks.recovered).toHaveBeenCalledOnce();
    expect(computer.state.renders.all).toHaveLength(1);
    expect(readFileSync(computer.outputPath)).toEqual(readFileSync(computer.job().files.final!.path));
    expect(computer.saved()).toEqual([]);
  },
);

test("without a keychain the sessions are not stored, but asked for again", async () => {
  const computer = await setUp();
  computer.keychain.isAvailable = () => false;
  await computer.interruptAt(UPLOAD);
  expect(computer.saved()[0]).not.toHaveProperty("sealedUploads");
  await computer.renders.resume();
  expect(computer.hooks.recovered).toHaveBeenCalledOnce();
  expect(computer.state.renders.all).toHaveLength(1);
});

test("a request that was saved with plain addresses goes on in its own sessions", async () => {
  const computer = await setUp();
  await computer.interruptAt(UPLOAD);
  const [{ sealedUploads, ...entry }] = computer.saved();
  const uploads = JSON.parse((await computer.account.secretBox.open(sealedUploads))!);
  writeFileSync(computer.file("cloud-render-jobs.json"), JSON.stringify([{ ...entry, uploads }]));
  computer.restart();
  await computer.renders.resume();
  expect(computer.hooks.recovered).toHaveBeenCalledOnce();
  expect(computer.faults.requests(CREATE)).toHaveLength(1);
});

test("an answer may have null for the uploads of a job that needs none, for the settings, and for a job", async () => {
  const { render, renders, faults } = await setUp();
  faults.fail(CREATE, { status: 200, body: { job: { id: "j", source_reused: true }, uploads: null } });
  faults.fail(SUBMIT, { status: 200, body: {} });
  faults.fail(READ, { status: 200, body: { job: { id: "j", state: "failed", error: "No." } } });
  await expect(render()).rejects.toThrow("No. Exporting locally instead.");

  const jobs = [null, { id: "j", state: "running", queue_class: "standard" }];
  faults.fail("GET /v1/cloud-renders", { status: 200, body: { jobs, settings: null } });
  expect((await renders.snapshot()).jobs).toMatchObject([{ status: "running", queue: "standard" }]);
});

test("an export whose video is being stored is not resumed", async () => {
  const { renders, hooks, clip, outputPath, job } = await setUp();
  const order = {
    clip,
    template: "clean",
    settings: DEFAULT_EXPORT_SETTINGS,
    outputPath,
  } as const;
  await renders.render(order, () => renders.resume());
  expect(hooks.recovered).not.toHaveBeenCalled();
  expect(job().acknowledged).toEqual(["final"]);
});

const elsewhere = {
  job: { id: "j" },
  uploads: [{ input_id: "media_0", session_uri: "https://evil.example/u" }],
};
const ticket = { url: "https://evil.example/v", bytes: 1, sha256: "a".repeat(64) };

test.each<[string, Fault, CloudRenderOutcome, string, number]>([
  [CREATE, { status: 503, code: "render_unavailable" }, "here", "Exporting locally instead.", 0],
  [CREATE, { status: 409, code: "idempotency_mismatch" }, "ended", "its saved reservation", 0],
  [CREATE, { status: 400, code: "invalid_request" }, "here", "rejected the export request", 0],
  [CREATE, { status: 200, body: elsewhere }, "here", "upload", 0],
  [CREATE, { status: 500 }, "pending", "connection was interrupted", 1],
  [SUBMIT, { drop: true }, "pending", "connection was interrupted", 1],
  [UPLOAD, { status: 503, times: 99 }, "pending", "connection was interrupted", 1],
  [
    READ,
    { status: 200, body: { job: { id: "j", state: "failed", error: { message: "No." } } } },
    "here",
    "No. Exporting",
    0,
  ],
  [
    READ,
    { status: 200, body: { job: { id: "j", status: "cancelled" } } },
    "cancelled",
    "Cloud rendering cancelled.",
    0,
  ],
  [TICKET, { status: 429, code: "download_limit" }, "here", "download attempts have been used", 0],
  [TICKET, { status: 200, body: ticket }, "paused", "The cloud download response is invalid.", 1],
  [DOWNLOAD, { status: 302, headers: { location: "/" } }, "paused", "Cloud download failed (302)", 1],
  [DOWNLOAD, { status: 200, body: "short" }, "paused", "did not pass its integrity check", 1],
  [DOWNLOAD, { drop: true }, "pending", "connection was interrupted", 1],
])("%s answered with %j", async (route, fault, outcome, message, stillSaved) => {
  const { faults, render, saved, outputPath } = await setUp();
  faults.fail(route, fault);
  const failure = await render().catch((error) => error);
  expect(outcomeOf(failure)).toBe(outcome);
  expect(failure.message).toContain(message);
  expect(saved()).toHaveLength(stillSaved);
  expect([outputPath, `${outputPath}.partial`].filter(existsSync)).toEqual([]);
});

test.each(["file", "session", "job"])(
  "an export whose %s is gone is made on this computer, once",
  async (lost) => {
    const computer = await setUp();
    const rawPath = join(computer.folder, "whole.mp4");
    writeFileSync(rawPath, randomBytes(1000));
    await computer.interruptAt(lost === "job" ? READ : UPLOAD, "before", { segments: [], rawPath });
    if (lost === "file") rmSync(rawPath);
    if (lost === "session") computer.state.storage.sessions.clear();
    if (lost === "job") computer.state.renders.all = [];
    await computer.renders.resume();
    await computer.renders.resume();
    expect(computer.hooks.fallback).toHaveBeenCalledOnce();
    expect(computer.saved()).toEqual([]);
    if (lost !== "job") await eventually(() => expect(computer.job().status).toBe("cancelled"));
  },
);

test.each<[string, Partial<ClipRecord>, number]>([
  ["whose footage is still here is exported here", {}, 1],
  [
    "whose footage is in the cloud alone is only told of",
    { cloudSource: { accountId: "", remote: true, downloadState: "ready" } as const },
    0,
  ],
])("a clip %s once its cloud export is gone", async (_, fields, times) => {
  const computer = await setUp();
  await computer.interruptAt(READ);
  const [entry] = computer.saved();
  // The service was to take the recordings from the cloud library.
  const reusing = { ...entry, clip: { ...entry.clip, ...fields }, sourceClipId: entry.clip.id };
  writeFileSync(computer.file("cloud-render-jobs.json"), JSON.stringify([reusing]));
  computer.state.renders.all = [];
  computer.restart();
  await computer.renders.resume();
  expect(computer.hooks.fallback).toHaveBeenCalledTimes(times);
  expect(computer.titles.includes("Cloud export needs attention")).toBe(times === 0);
});

test("an export whose end cannot be written down has succeeded all the same", async () => {
  const { renders, clip, outputPath, file } = await setUp();
  const settings = DEFAULT_EXPORT_SETTINGS;
  const kept = await renders.render({ clip, template: "clean", settings, outputPath }, async () => {
    rmSync(file("cloud-render-jobs.json"));
    mkdirSync(join(file("cloud-render-jobs.json"), "full"), { recursive: true });
    return "kept";
  });
  expect(kept).toBe("kept");
});

test.each([true, false])("a request can be cancelled (the service knows its job: %s)", async (known) => {
  const computer = await setUp();
  computer.state.renders.hold();
  await computer.interruptAt(READ);
  const job = computer.job();
  if (!known) computer.state.renders.all = [];
  await computer.renders.cancel(job.id);
  expect(job.status).toBe(known ? "cancelled" : "queued");
  expect(computer.hooks.cancelled).toHaveBeenCalledOnce();
  expect(computer.saved()).toEqual([]);
});

test("an export that is cancelled says so at once, and the service is told until it answers", async () => {
  const { state, faults, hooks, titles, render, renders, job, saved, clip } = await setUp();
  const progress = vi.spyOn(hooks, "progress");
  state.renders.hold();
  const { reached } = faults.hold(READ);
  const rendering = render().catch((error) => error.message);
  await reached;
  const silent = faults.hold(CANCEL, "before", { status: 503 });
  const cancelling = renders.cancel(clip.id);
  expect(await rendering).toBe("Cloud export cancelled.");
  await eventually(() => expect(titles.at(-1)).toBe("Cloud export cancelled"));
  expect(saved()).toMatchObject([{ withdrawn: true }]);
  expect(hooks.cancelled).toHaveBeenCalledOnce();
  expect(progress).not.toHaveBeenCalledWith(expect.anything(), 0, "reconnecting");
  silent.release();
  await cancelling;
  await renders.resume();
  await eventually(() => expect([job().status, saved()]).toEqual(["cancelled", []]));
});

test.each(["a revoked sign-in", "a sign-out"])(
  "an export that is cancelled stays so through %s, and the service is told after the next sign-in",
  async (what) => {
    const { state, faults, account, render, renders, job, saved, clip } = await setUp();
    state.renders.hold();
    const { reached } = faults.hold(READ);
    const rendering = render().catch(() => {});
    await reached;
    const answer = faults.hold(CANCEL, "before", { status: 401, code: "token_invalid" });
    const cancelling = renders.cancel(clip.id);
    await rendering;
    await answer.reached;
    if (what === "a sign-out") await account.session.logout();
    answer.release();
    await cancelling;
    expect(saved()).toMatchObject([{ withdrawn: true }]);
    await account.signIn();
    await renders.resume();
    await eventually(() => expect([job().status, saved()]).toEqual(["cancelled", []]));
  },
);

test.each(["before", "after"] as const)(
  "an export that is cancelled %s the service makes its job leaves none waiting for its upload",
  async (when) => {
    const { state, faults, render, renders, saved, clip } = await setUp();
    const { reached, release } = faults.hold(CREATE, when);
    const rendering = render().catch((error) => error.message);
    await reached;
    await renders.cancel(clip.id);
    release();
    expect(await rendering).toBe("Cloud export cancelled.");
    await setTimeout(50);
    expect([state.renders.all.map(({ status }) => status), saved()]).toEqual([["cancelled"], []]);
  },
);

test("the service is not asked again for the job of a cancelled export once it has refused it", async () => {
  const { faults, render, renders, saved, clip } = await setUp();
  const { reached, release } = faults.hold(CREATE);
  faults.fail(CREATE, { status: 409, code: "resource_limit" });
  const rendering = render().catch(() => {});
  await reached;
  await renders.cancel(clip.id);
  release();
  await rendering;
  await renders.resume();
  expect([saved(), faults.requests(CREATE).length]).toEqual([[], 2]);
});

test("an export that had ended before it was cancelled is said to be in the cloud", async () => {
  const computer = await setUp();
  computer.hooks.maySync = () => true;
  await computer.interruptAt(DOWNLOAD);
  await computer.renders.cancel(computer.clip.id);
  expect(computer.hooks.leftInCloud).toHaveBeenCalledOnce();
  expect(computer.saved()).toEqual([]);
});

test("a file of the user's at the destination stays, and is complained of once", async () => {
  const computer = await setUp();
  const path = join(computer.folder, "mine.mp4");
  writeFileSync(path, "mine");
  await expect(computer.render({}, path)).rejects.toThrow("A different file already occupies");
  await computer.renders.resume();
  await computer.renders.resume();
  expect(computer.titles.filter((title) => title === "Cloud render paused")).toHaveLength(1);
  expect(computer.hooks.stopped).not.toHaveBeenCalled();
  expect(readFileSync(path, "utf8")).toBe("mine");
  rmSync(path);
  await computer.renders.resume();
  expect(computer.hooks.recovered).toHaveBeenCalledOnce();
});

test("the only original of a clip without fragments stays its recording", async () => {
  const { render, folder } = await setUp();
  const rawPath = join(folder, "merged.mp4");
  writeFileSync(rawPath, randomBytes(1000));
  expect((await render({ segments: [], rawPath })).previewPath).toBe(rawPath);
});

test.each([
  [404, true],
  [500, false],
])(
  "when the service answers %i for the saved edit, the export may replace it: %s",
  async (status, replaces) => {
    const { render, hooks, faults, trader } = await setUp();
    hooks.maySync = () => true;
    faults.fail("GET /v1/clips/:clipId/project", { status, times: 99 });
    faults.fail(CREATE, { status: 400, code: "invalid_request" });
    const cloudProject = { accountId: trader.id, revision: 1, localEditsPending: false };
    await expect(render({ cloudProject })).rejects.toThrow("rejected the export request");
    expect(faults.requests(CREATE)[0]!.body).toMatchObject({ sync_to_cloud: replaces });
  },
);

test("a checksum in capitals is the same checksum", async () => {
  const computer = await setUp();
  await computer.interruptAt(TICKET);
  const file = computer.job().files.final!;
  file.checksum_sha256 = file.checksum_sha256.toUpperCase();
  await computer.renders.resume();
  expect(statSync(computer.outputPath).size).toBe(file.size);
});

test("a sign-out stops the upload, and the request waits for its own account", async () => {
  const { faults, render, renders, account, hooks, state, staff } = await setUp();
  const { reached } = faults.hold(UPLOAD, "before", { times: footage.length + 1 });
  const rendering = render().catch((error) => error.message);
  await reached;
  await account.session.logout();
  renders.obeyGate();
  expect(await rendering).toBe("Cloud render paused until the original account signs in.");
  faults.heal();
  await account.signIn(staff);
  await renders.resume();
  expect(state.storage.bytesReceived).toBe(0);
  await account.session.logout();
  await account.signIn();
  await renders.resume();
  expect(hooks.recovered).toHaveBeenCalledOnce();
});

test("an unreadable job file is kept aside, and the user is told", async () => {
  const computer = await setUp();
  await computer.renders.resume();
  writeFileSync(computer.file("cloud-render-jobs.json"), "[{ half");
  computer.restart();
  await computer.renders.resume();
  expect(computer.titles).toEqual(["Cloud jobs need attention"]);
  const aside = readdirSync(computer.file("")).find((name) => name.includes("corrupt"));
  expect(readFileSync(computer.file(aside!), "utf8")).toBe("[{ half");
});

test("a deleted clip's job is given up, and cancelled as soon as the service answers", async () => {
  const computer = await setUp();
  const { state, faults, render, renders, job } = computer;
  state.renders.hold();
  const id = randomUUID();
  const { reached } = faults.hold(READ);
  const rendering = render({ id }).catch((error) => error.message);
  await reached;
  faults.fail(CANCEL, { status: 503 });
  await renders.abandon(id);
  expect(await rendering).toBe("Cloud export cancelled.");
  expect(await renders.hasPending(id)).toBe(false);
  await eventually(() => expect(faults.requests(CANCEL)[0]?.status).toBe(503));
  computer.restart();
  await computer.renders.resume();
  await eventually(() => expect(computer.saved()).toEqual([]));
  expect(job().status).toBe("cancelled");
  expect(computer.hooks.recovered).not.toHaveBeenCalled();
});

test("the job of a clip that is deleted after a sign-out is cancelled once its account is back", async () => {
  const computer = await setUp();
  const { state, account, clip, hooks, job } = computer;
  state.renders.hold();
  await computer.interruptAt(READ);
  await account.session.logout();
  await computer.renders.abandon(clip.id);
  await account.signIn();
  void computer.renders.resume();
  await eventually(() => expect(job().status).toBe("cancelled"));
  expect(hooks.recovered).not.toHaveBeenCalled();
});

test("a list of jobs that was asked for before the setting was changed does not change it back", async () => {
  const { faults, renders, hooks } = await setUp();
  const { reached, release } = faults.hold("GET /v1/cloud-renders", "after");
  const stale = renders.snapshot();
  await reached;
  await renders.setEnabled(true);
  release();
  await stale;
  await renders.snapshot();
  expect(hooks.setting.mock.calls).toEqual([[true]]);
});

test("a refusal for a clip that only the cloud can export speaks of no local export", () => {
  const refused = judged({ code: "download_limit" }) as CloudRenderFallback;
  expect(cloudOnlyReason(refused)).toBe(
    "The cloud video's download attempts have been used. This clip must be exported in the cloud.",
  );
});
