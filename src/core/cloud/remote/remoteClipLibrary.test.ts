import { randomBytes, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import { cloudEditFingerprint } from "#contract/editFingerprint.ts";
import { cloudLacks } from "#contract/projectState.ts";
import type { ObjectKind } from "#contract/service/clips.ts";
import { isInside, sha256Of } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import {
  ClipChanges,
  ClipStore,
  ClipVault,
  finishDeletions,
  followFoundFolders,
  LayoutStore,
} from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { testLayout } from "#core/render/testing/testFootage.ts";
import { ampleRoom } from "#core/shell/testing/ampleRoom.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cameraSecondAt } from "#model/editing/cameraClock.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { clipNeedsExport, versionsIn } from "#model/exporting/exportFreshness.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { clipName, withTickerOf } from "#model/trades.ts";
import { projectObject } from "#simulators/service/library/clipLibrary.ts";
import { toCreateClipRequest } from "../facts/clipRequests.ts";
import { toPnlReading } from "../facts/pnlReading.ts";
import { portableClipMetadata, portableSettings } from "../project/recipe.ts";
import { editFingerprintOf, hasStaleProject, noteRedesign } from "../sources/receipt.ts";
import { RemoteClipLibrary } from "./remoteClipLibrary.ts";

const DOWNLOAD = "GET /storage/objects/:token";
const ADDRESS = "POST /v1/clips/:clipId/download-url";

/** A computer whose account has one clip of 60 s in the cloud. Only the measuring of a file is stood in for. */
async function setUp() {
  const rig = await accountRig();
  const folder = temporaryFolder(onTestFinished);
  const store = new ClipStore(join(folder, "state.json"));
  const layouts = new LayoutStore(join(folder, "layouts.json"));
  await Promise.all([store.load(), layouts.load()]);
  const trash = join(folder, "in the trash");
  const vault = new ClipVault(join(folder, "Clips"), {
    hasLeft: (id) => store.finishDeletion(id),
    moveToTrash: async (path) => renameSync(path, trash),
  });
  const clips = new ClipChanges(store, vault);
  Object.assign(rig.library, {
    getClip: (id: string) => store.getClip(id),
    getLayout: (id: string) => layouts.getLayout(id),
    changeClip: clips.apply.bind(clips),
  });
  const account = await rig.launch();
  await account.signIn();
  const measured = { durationSeconds: 60, width: 160, height: 90, codec: "h264" };
  const renderer = { probe: async () => measured, createClipThumbnail: async () => undefined };
  const room = { ...ampleRoom };
  const remote = new RemoteClipLibrary({ account, store, clips, layouts, renderer, room });
  onTestFinished(() => remote.dispose());
  const events: DesktopEvent[] = [];
  remote.on("event", (event) => events.push(event));

  const original = rawClip({ id: randomUUID() });
  const cloud = rig.state.clips.add(rig.trader, toCreateClipRequest(original, "1"));
  const upload = (kind: ObjectKind, content_type = "video/mp4") => {
    const [path, bytes] = [rig.state.storage.newPath(), randomBytes(2000)];
    writeFileSync(path, bytes);
    const checksum_sha256 = sha256Of(bytes);
    rig.state.clips.store(cloud, kind, { path, size: bytes.length, content_type, checksum_sha256 });
    return bytes;
  };
  const saveInCloud = (fields: object = {}, layout?: object) => {
    const clip = { ...portableClipMetadata(original, "clean"), rawPath: "input:media_0", ...fields };
    cloud.project = {
      clip_id: original.id,
      recipe_version: 1,
      inputs: [
        { id: "media_0", role: "source", bytes: 2000, sha256: "0".repeat(64), content_type: "video/mp4" },
      ],
      revision: (cloud.project?.revision ?? 0) + 1,
      recipe: { clip, template: "clean", layout, settings: portableSettings({}) },
      source: projectObject(cloud, "editable_source", cloud.objects.editable_source!.checksum_sha256),
    };
  };
  const recording = upload("editable_source");
  saveInCloud();
  const { id } = original;
  const change = (fields: Partial<ClipRecord>) => clips.apply(id, () => fields);
  const stored = () => store.getClip(id)!;
  const parts = { account, store, vault, trash, clips, layouts, room, remote, events, measured };
  return { ...rig, ...parts, id, original, cloud, recording, upload, saveInCloud, change, stored };
}

test("a listing brings the clip with its still, at most twice a minute, and never one that was deleted here", async () => {
  const { remote, vault, upload, stored, store, id, faults, pass } = await setUp();
  const still = upload("thumbnail", "image/jpeg");
  await remote.refresh();
  expect(stored()).toMatchObject({
    symbol: "ES1!",
    cloudSource: { downloadState: "pending", latestProjectRevision: 1 },
  });
  await eventually(() => expect(readFileSync(stored().thumbnailPath!)).toEqual(still));
  await remote.refresh();
  expect(faults.requests("GET /v1/clips")).toHaveLength(1);

  const clip = stored();
  await store.removeClip(id);
  await remote.removeCache(clip, (download) => vault.removeDownload(clip, download));
  pass(31);
  await remote.refresh();
  expect(faults.requests("GET /v1/clips")).toHaveLength(2);
  expect([store.getClips(), existsSync(remote.directoryFor(clip))]).toEqual([[], false]);
});

test("who waits for the news of other computers gets those that came while the clips were being listed", async () => {
  const { remote, faults, saveInCloud, stored } = await setUp();
  const { reached, release } = faults.hold("GET /v1/clips/:clipId/project");
  const early = remote.refresh();
  await reached;
  saveInCloud();
  const awaited = remote.refresh(true);
  release();
  await Promise.all([early, awaited]);
  expect(stored().cloudSource?.latestProjectRevision).toBe(2);
});

test("a trade whose clip was deleted in the cloud counts no longer, until it is there again", async () => {
  const { remote, state, cloud, store, stored, original, trader, saveInCloud, events, pass } = await setUp();
  const inPips = { pnl: 12.5, pnlUnit: "PIPS" } as const;
  saveInCloud(inPips);
  Object.assign(cloud.facts, toCreateClipRequest({ ...original, ...inPips }, "1"));
  await remote.refresh();
  expect(stored()).toMatchObject(inPips);

  state.clips.remove(cloud);
  pass(31);
  await remote.refresh();
  expect(store.getClips()).toEqual([]);
  expect(events.at(-1)).toMatchObject({ type: "clips-removed", payload: { ids: [original.id] } });
  const again = state.clips.add(trader, toCreateClipRequest(original, "1"));
  Object.assign(again, { project: cloud.project, objects: cloud.objects });
  pass(31);
  await remote.refresh();
  expect(stored()).toMatchObject({ id: original.id });
});

test("what was downloaded of a clip goes once that is deleted, or has its own folder here", async () => {
  const { account, remote, store, layouts, stored, id, original } = await setUp();
  const open = () => {
    const clips = new ClipChanges(store, new ClipVault(temporaryFolder(onTestFinished)));
    const renderer = { probe: async () => undefined as never, createClipThumbnail: async () => undefined };
    const library = new RemoteClipLibrary({ account, store, clips, layouts, renderer, room: ampleRoom });
    onTestFinished(() => library.dispose());
    library.mediaRoots();
  };
  await remote.refresh();
  const { rawPath } = await remote.ensure(id);
  const folder = remote.directoryFor(stored());
  mkdirSync(join(folder, "exports"));
  open();
  await pause(100);
  expect(readdirSync(folder)).toContain(basename(rawPath!));
  await store.upsertClip(original);
  open();
  await eventually(() => expect(readdirSync(folder)).toEqual(["exports"]));
  await store.removeClip(id);
  open();
  await eventually(() => expect(existsSync(folder)).toBe(false));
});

test("a downloaded clip that is deleted goes to the trash, and is this computer's when it is put back", async () => {
  const { remote, vault, store, stored, id, recording, trash } = await setUp();
  await remote.refresh();
  await remote.ensure(id);
  const clip = stored();
  await store.removeClip(id);
  const removed = await remote.removeCache(clip, (download) => vault.removeDownload(clip, download));
  expect([removed.leftTo, existsSync(remote.directoryFor(clip))]).toEqual(["trash", false]);
  renameSync(trash, vault.directoryFor(id));
  await followFoundFolders(store, vault.root(), { isStart: true });
  expect(stored()).toMatchObject({ cloudSource: undefined, cloudProject: { revision: 1 } });
  expect(readFileSync(stored().rawPath!)).toEqual(recording);
});

test("a download is found after the settings were copied to a new computer, and kept when its cloud copy is gone", async () => {
  const { account, remote, store, clips, layouts, state, cloud, stored, id, recording, change, pass } =
    await setUp();
  await remote.refresh();
  const { rawPath } = await remote.ensure(id);
  remote.dispose();
  const [, within] = rawPath!.split(account.directory);
  await change({ rawPath: join("/home/before/Velmora/account", within!) });
  const renderer = { probe: async () => undefined as never, createClipThumbnail: async () => undefined };
  const library = new RemoteClipLibrary({ account, store, clips, layouts, renderer, room: ampleRoom });
  onTestFinished(() => library.dispose());
  state.clips.remove(cloud);
  pass(31);
  await library.refresh();
  expect(stored().cloudSource).toBeUndefined();
  expect(readFileSync(stored().rawPath!)).toEqual(recording);
});

test.each(["", ", though its own folder was put there"])(
  "a downloaded clip whose cloud copy is gone becomes one of this computer%s",
  async (circumstance) => {
    const { remote, vault, state, cloud, stored, id, recording, pass, change, saveInCloud } = await setUp();
    const fragment = (startedAt: number, durationSeconds: number) => ({
      ...{ path: "input:media_0", initializationPath: "input:media_0" },
      ...{ startedAt, endedAt: startedAt + durationSeconds, durationSeconds },
    });
    saveInCloud({ segments: [fragment(0, 20), fragment(35, 40)] });
    await remote.refresh();
    const downloaded = await remote.ensure(id);
    await change({ quantity: 7 });
    const directory = vault.directoryFor(id);
    if (circumstance) {
      mkdirSync(directory, { recursive: true });
      const rawPath = join(directory, "own.mp4");
      writeFileSync(rawPath, recording);
      const folder = { directory, adoptedAt: "2026", fileCount: 1, sourceBytes: 1, cameraCopied: false };
      await vault.writeSidecar({ ...downloaded, cloudSource: undefined, rawPath, vault: folder });
    }
    state.clips.remove(cloud);
    pass(31);
    await remote.refresh();
    expect(stored()).toMatchObject({ quantity: 7, vault: { directory } });
    expect([stored().cloudSource, stored().cloudProject?.revision]).toEqual([undefined, undefined]);
    expect(isInside(stored().rawPath!, directory)).toBe(true);
    expect(readFileSync(stored().rawPath!)).toEqual(recording);
    // The camera ran on through the hole, which only the fragments in the cloud told.
    expect([10, 30].map((second) => cameraSecondAt(stored(), second))).toEqual([10, 45]);
  },
);

test("a clip whose folder is away is downloaded, and keeps an edit that the cloud lacks", async () => {
  const { remote, vault, store, original, trader, stored, id, recording } = await setUp();
  const directory = vault.directoryFor(id);
  await store.upsertClip({
    ...original,
    quantity: 7,
    rawPath: join(directory, "preview.mp4"),
    vault: { directory, adoptedAt: "2026", fileCount: 1, sourceBytes: 1, cameraCopied: false },
    cloudProject: { accountId: trader.id, revision: 1, localEditsPending: true },
  });
  await remote.ensureAway(id);
  expect(stored()).toMatchObject({ quantity: 7, cloudProject: { localEditsPending: true } });
  expect(readFileSync(stored().rawPath!)).toEqual(recording);
});

test.each(["", ", though it was never downloaded"])(
  "a clip that is deleted while its folder is away stays deleted when that returns%s",
  async (circumstance) => {
    const { remote, vault, store, trash, original, trader, faults, stored, id } = await setUp();
    const directory = vault.directoryFor(id);
    const place = { directory, adoptedAt: "2026", fileCount: 1, sourceBytes: 1, cameraCopied: false };
    const cloudProject = { accountId: trader.id, revision: 1, localEditsPending: false };
    const own = { ...original, vault: place, cloudProject };
    await store.upsertClip(own);
    if (circumstance) faults.fail(DOWNLOAD, { status: 404 });
    await remote.ensureAway(id).catch(() => {});
    const clip = stored();
    await store.removeClip(id);
    await remote.removeCache(clip, (download) => vault.removeDownload(clip, download));
    expect(existsSync(remote.directoryFor(clip))).toBe(false);

    rmSync(trash, { recursive: true, force: true });
    mkdirSync(directory, { recursive: true });
    await vault.writeSidecar(own);
    await followFoundFolders(store, vault.root(), { isStart: true });
    expect(store.getClips()).toEqual([]);
    await finishDeletions(store, vault);
    expect(existsSync(directory)).toBe(false);
  },
);

test("a clip whose news a listing is bringing opens all the same from the cloud, or with the latest edit if that is chosen", async () => {
  const { remote, vault, store, faults, original, trader, id, recording, saveInCloud, pass } = await setUp();
  const directory = vault.directoryFor(id);
  const edited = {
    ...original,
    quantity: 7,
    rawPath: join(directory, "preview.mp4"),
    vault: { directory, adoptedAt: "2026", fileCount: 1, sourceBytes: 1, cameraCopied: false },
    cloudProject: { accountId: trader.id, revision: 1, localEditsPending: true },
  };
  const openInListing = async (open: () => Promise<ClipRecord>) => {
    await store.upsertClip(edited);
    saveInCloud({ quantity: 9 });
    pass(31);
    const { reached, release } = faults.hold("GET /v1/clips/:clipId/project");
    const listing = remote.refresh();
    await reached;
    const [opened] = await Promise.all([open(), pause(100).then(release)]);
    await listing;
    return opened;
  };
  expect(await openInListing(() => remote.refreshLocalProject(id, true))).toMatchObject({ quantity: 9 });
  const { quantity, rawPath } = await openInListing(() => remote.ensureAway(id));
  expect([quantity, readFileSync(rawPath!)]).toEqual([7, recording]);
});

test("a recording is downloaded only if the disk has room for it, and opens without any once it is here", async () => {
  const { remote, room, stored, id } = await setUp();
  await remote.refresh();
  const wanted: number[] = [];
  let partial = "";
  room.forFile = async (bytes, path) => {
    wanted.push(bytes);
    partial = `${path}.partial`;
    expect(existsSync(partial)).toBe(false);
    throw new Error("This clip needs 1 MB.");
  };
  await expect(remote.ensure(id)).rejects.toThrow("This clip needs 1 MB.");
  expect(stored().cloudSource).toMatchObject({ downloadState: "failed", error: "This clip needs 1 MB." });
  expect([wanted, existsSync(remote.directoryFor(stored()))]).toEqual([[2000], false]);
  mkdirSync(dirname(partial), { recursive: true });
  writeFileSync(partial, "what a killed run had downloaded");
  await expect(remote.ensure(id)).rejects.toThrow("This clip needs 1 MB.");
  const { forFile } = room;
  room.forFile = ampleRoom.forFile;
  await remote.ensure(id);
  room.forFile = forFile;
  expect((await remote.ensure(id)).cloudSource?.downloadState).toBe("ready");
});

test("which trades a clip shows, and when the trader was seen and heard, is known before it is opened, and stays known", async () => {
  const { remote, saveInCloud, original, stored, id, faults, pass } = await setUp();
  const [first] = mergePartsOf(original);
  const parts = [first!, { ...first!, clipId: "second", offsetSeconds: 30, symbol: "NQ1!", pnl: -20 }];
  const merge = { mergedAt: original.closedAt, join: "copy" as const, parts, warnings: ["/home/me is full"] };
  const presence = { filmed: [{ start: 0, end: 4 }], voiced: [{ start: 2, end: 9 }] };
  const told = { quantity: 3, continuesClipId: "first", merge, ...presence };
  saveInCloud(portableClipMetadata({ ...original, ...told }, "clean"));
  faults.fail("GET /v1/clips/:clipId/project", { status: 503 });
  await remote.refresh();
  expect(stored()).toMatchObject({ quantity: 0 });
  for (let listing = 0; listing < 2; listing++) {
    pass(31);
    await remote.refresh();
    expect(stored()).toMatchObject({ ...told, merge: { parts } });
    expect(faults.requests("GET /v1/clips/:clipId/project")).toHaveLength(2);
  }
  expect(stored().merge?.warnings).toBeUndefined();
  await remote.ensure(id);
  expect(stored()).toMatchObject({ rawPath: expect.any(String), ...told, merge: { parts } });
});

test("a clip that may show too much is to be looked at on every computer, until somebody has", async () => {
  const { remote, saveInCloud, original, stored, change, id } = await setUp();
  const mayShowTooMuch = portableClipMetadata({ ...original, awaitsLook: true }, "clean");
  saveInCloud(mayShowTooMuch);
  await remote.refresh();
  expect(stored().awaitsLook).toBe(true);
  await remote.ensure(id);
  expect(stored().awaitsLook).toBe(true);
  await change({ awaitsLook: undefined, lookedAt: new Date().toISOString() });
  saveInCloud(mayShowTooMuch);
  await remote.ensure(id);
  expect(stored().awaitsLook).toBeUndefined();
});

test("an odd record costs no other clip, and a service that names ever new pages is not asked for ever", async () => {
  const { remote, stored, faults, pass } = await setUp();
  for (let page = 0; page < 600; page++)
    faults.fail("GET /v1/clips", { status: 200, body: { items: [null, {}], next_cursor: `${page}` } });
  await expect(remote.refresh()).rejects.toThrow("repeated page");
  expect(faults.requests("GET /v1/clips").length).toBeLessThan(600);
  faults.heal();
  pass(31);
  await remote.refresh();
  expect(stored()).toBeDefined();
});

test("a clip that closed after the last day of all calendars is not taken from the list", async () => {
  const { remote, cloud, stored } = await setUp();
  cloud.facts.closed_at = "+275760-09-13T00:00:00.000Z";
  await remote.refresh();
  expect(stored()).toBeUndefined();
});

test("a still that storage refuses, or that arrives damaged, is fetched again", async () => {
  const { remote, upload, cloud, stored, faults, pass } = await setUp();
  const still = upload("thumbnail", "image/jpeg");
  const { path } = cloud.objects.thumbnail!;
  const listUntil = (check: () => void) =>
    eventually(async () => {
      pass(31);
      await remote.refresh();
      check();
    });
  writeFileSync(path, randomBytes(still.length));
  faults.fail(DOWNLOAD, { status: 503 });
  await listUntil(() => expect(faults.requests(DOWNLOAD).length).toBeGreaterThan(1));
  expect(stored().thumbnailPath).toBeUndefined();
  writeFileSync(path, still);
  await listUntil(() => expect(readFileSync(stored().thumbnailPath!)).toEqual(still));
});

test("a listing tells the page only what is new", async () => {
  const { remote, events, pass, saveInCloud } = await setUp();
  for (const change of [() => {}, () => {}, saveInCloud]) {
    change();
    pass(31);
    await remote.refresh();
  }
  expect(events).toMatchObject(
    [1, 2].map((latestProjectRevision) => ({ payload: { cloudSource: { latestProjectRevision } } })),
  );
});

test.each([
  ["EUR", { pnl: 40, pnlUnit: "EUR" }],
  ["TICKS", { pnl: 40, pnlUnit: "TICKS" }],
  ["PIPS", {}],
] as const)("a listed P&L in %s never passes for dollars", async (unit, listed) => {
  const { remote, cloud, stored } = await setUp();
  cloud.facts.pnl = toPnlReading(40, unit, true);
  await remote.refresh();
  const { pnl, pnlUnit } = stored();
  expect({ pnl, pnlUnit }).toEqual(listed);
});

test("a listing never replaces a clip that was recorded here", async () => {
  const { remote, store, original, stored, events } = await setUp();
  await store.upsertClip(original);
  await remote.refresh();
  expect([stored(), events]).toEqual([original, []]);
});

test("a listing never replaces another account's copy of the clip while that holds an unsaved edit", async () => {
  const { remote, store, original, stored, staff } = await setUp();
  const theirs: ClipRecord = {
    ...original,
    cloudSource: { accountId: staff.id, remote: true, downloadState: "ready" },
    cloudProject: { accountId: staff.id, revision: 1, localEditsPending: true },
  };
  await store.upsertClip(theirs);
  await remote.refresh();
  expect(stored()).toEqual(theirs);
});

test("a layout has the design that was saved last on any computer, and is there once", async () => {
  const { remote, id, saveInCloud, change, layouts, trader } = await setUp();
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const withNumber = testLayout("square", [{ kind: "text", rect, text: "Account 123" }]);
  const cleaned = { ...withNumber, elements: [] };
  const monday = "2026-03-02T10:00:00.000Z";
  await layouts.saveLayout(withNumber, monday);
  await remote.refresh();
  const count = layouts.getLayouts().length;
  /** Saved on another computer, and opened here. */
  const open = async (layout: object) => {
    saveInCloud({}, layout);
    const clip = await remote.ensure(id);
    expect([clip.layoutId, layouts.getLayouts().length]).toEqual(["layout", count]);
    const shown = layouts.getLayout("layout")!.elements.length;
    return {
      shown,
      isToBeSaved: hasStaleProject(clip, trader.id),
      isEdited: cloudLacks(clip, trader.id) !== "nothing",
    };
  };
  const tuesday = { ...cleaned, updatedAt: "2026-03-03T10:00:00.000Z" };
  expect(await open(tuesday)).toEqual({ shown: 0, isToBeSaved: false, isEdited: false });
  // The other computer has cut the clip with the design that it still has.
  const old = { ...withNumber, updatedAt: monday };
  expect(await open(old)).toEqual({ shown: 0, isToBeSaved: true, isEdited: false });
  // It came there from the cloud, and got another id.
  expect(await open({ ...old, id: `cloud-${id}-1` })).toMatchObject({ shown: 0, isToBeSaved: true });
  // The clip is being edited here.
  await layouts.saveLayout(withNumber, monday);
  await change({ cloudProject: { accountId: trader.id, revision: 1, localEditsPending: true } });
  expect(await open(tuesday)).toMatchObject({ shown: 0, isEdited: true });
});

test("a starter that another version saved with a clip is not replaced unasked, or both would do so for ever", async () => {
  const { remote, id, saveInCloud, layouts, trader } = await setUp();
  const [starter] = layouts.getLayouts();
  saveInCloud({}, { ...starter!, elements: starter!.elements.slice(0, 1) });
  await remote.refresh();
  expect(hasStaleProject(await remote.ensure(id), trader.id)).toBe(false);
  expect(layouts.getLayouts()[0]).toEqual(starter);
});

test("a listed clip brings the new design of its layout, and one that was deleted here stays away", async () => {
  const { remote, id, saveInCloud, layouts, stored, faults, pass, trader } = await setUp();
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const withNumber = testLayout("square", [{ kind: "text", rect, text: "Account 123" }]);
  await layouts.saveLayout(withNumber, "2026-03-02T10:00:00.000Z");
  await remote.refresh();
  saveInCloud({}, { ...withNumber, elements: [], updatedAt: "2026-03-03T10:00:00.000Z" });
  faults.fail("GET /v1/clips/:clipId/project", { status: 503, times: 9 });
  pass(31);
  await remote.refresh();
  expect(layouts.getLayout("layout")!.elements).toHaveLength(1);
  faults.heal();
  // An earlier listing, or a restart, must not have made it old news.
  pass(31);
  await remote.refresh();
  expect(layouts.getLayout("layout")!.elements).toEqual([]);

  await remote.ensure(id);
  expect(stored().layoutId).toBe("layout");
  await layouts.deleteLayout("layout");
  const segments = [{ start: 0, end: 60, speed: 1, kind: "context" }];
  const cut = { sourceDurationSeconds: 60, estimatedDurationSeconds: 60, segments, overlays: [] };
  const userEdit = { ...cut, selectedLayoutId: "layout", updatedAt: "2026-03-04T10:00:00.000Z" };
  // The clip still names it, so that no video shows what it may have hidden; also when it was deleted over there.
  for (const layout of [withNumber, undefined]) {
    saveInCloud({ userEdit }, layout);
    const clip = await remote.ensure(id);
    expect([layouts.getLayout("layout"), effectiveEdit(clip).layoutId]).toEqual([undefined, "layout"]);
    expect(cloudLacks(clip, trader.id)).toBe("nothing");
  }
});

test("a new design is saved with the clips of other computers, though those have saved another version since", async () => {
  const { remote, id, saveInCloud, layouts, cloud, store, clips, account } = await setUp();
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: false, upload_existing: false };
  await account.send({ type: "account.cloud.enable", ...consent } as AccountCommand);
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const withNumber = testLayout("square", [{ kind: "text", rect, text: "Account 123" }]);
  saveInCloud({ quantity: 2 }, withNumber);
  await remote.refresh();
  await remote.ensure(id);
  await layouts.saveLayout({ ...withNumber, elements: [] });
  await noteRedesign({ store, clips }, "layout", cloud.account.id);
  saveInCloud({ quantity: 3 }, withNumber);
  await remote.sendNews();
  expect(cloud.project).toMatchObject({
    revision: 4,
    recipe: { clip: { quantity: 3 }, layout: { elements: [] } },
  });
});

test("a new design goes to the cloud with a clip that was never opened here, where none that was is shown through it", async () => {
  const { remote, saveInCloud, layouts, cloud, store, clips, account, faults, pass } = await setUp();
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: false, upload_existing: false };
  await account.send({ type: "account.cloud.enable", ...consent } as AccountCommand);
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const withNumber = testLayout("square", [{ kind: "text", rect, text: "Account 123" }]);
  await layouts.saveLayout(withNumber, withNumber.updatedAt);
  saveInCloud({ quantity: 7 }, withNumber);
  await remote.refresh();
  await remote.sendNews();
  const before = cloud.project!;
  await layouts.saveLayout({ ...withNumber, elements: [] });
  await noteRedesign({ store, clips }, "layout", cloud.account.id);
  for (let listing = 0; listing < 3; listing++) {
    await remote.sendNews();
    pass(31);
    await remote.refresh();
  }
  const { recipe, inputs, source } = before;
  const layout = layouts.getLayout("layout");
  expect(cloud.project).toMatchObject({ recipe: { ...(recipe as object), layout }, inputs, source });
  expect(faults.requests("PUT /v1/clips/:clipId/project")).toHaveLength(1);
});

test("another name for a layout takes the place of no newer design that this computer has yet to hear of", async () => {
  const { remote, id, saveInCloud, layouts, cloud, store, clips, account } = await setUp();
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: false, upload_existing: false };
  await account.send({ type: "account.cloud.enable", ...consent } as AccountCommand);
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const withNumber = testLayout("square", [{ kind: "text", rect, text: "Account 123" }]);
  saveInCloud({}, withNumber);
  await remote.refresh();
  await remote.ensure(id);
  saveInCloud({}, { ...withNumber, elements: [], updatedAt: new Date().toISOString() });
  await layouts.saveLayout({ ...withNumber, name: "Renamed" });
  await noteRedesign({ store, clips }, "layout", cloud.account.id);
  await remote.sendNews();
  expect(cloud.project).toMatchObject({ recipe: { layout: { elements: [] } } });
  expect(layouts.getLayout("layout")!.elements).toEqual([]);
});

test("what the user changed in an imported layout outlives the next opening", async () => {
  const { remote, id, saveInCloud, layouts } = await setUp();
  saveInCloud({}, testLayout("square", []));
  await remote.refresh();
  const { layoutId } = await remote.ensure(id);
  await layouts.saveLayout({ ...layouts.getLayout(layoutId!), name: "Renamed" });
  expect((await remote.ensure(id)).layoutId).toBe(layoutId);
  expect(layouts.getLayout(layoutId!)?.name).toBe("Renamed");
});

test("a clip keeps its export, and a newer edit alone makes that old", async () => {
  const { remote, id, saveInCloud, change, original } = await setUp();
  await remote.refresh();
  const { autoEdit } = await remote.ensure(id);
  const madeFrom = versionsIn({ ...original, autoEdit }, undefined);
  await change({ status: "ready", lastExport: { layoutId: null, madeFrom } as ClipRecord["lastExport"] });
  const isOld = async () => clipNeedsExport(await remote.ensure(id), []);
  // As after an unchanged export on another computer.
  saveInCloud();
  expect(await isOld()).toBe(false);
  const { sourceDurationSeconds, segments } = autoEdit!;
  const cut = { ...autoEdit!, segments: [{ ...segments[0]!, end: sourceDurationSeconds / 2 }] };
  saveInCloud({ userEdit: { ...cut, overlays: [], updatedAt: new Date().toISOString() } });
  expect(await isOld()).toBe(true);
});

test("a newer edit arrives with its layout, and the recording is downloaded once", async () => {
  const { remote, id, recording, saveInCloud, layouts, faults, events } = await setUp();
  await remote.refresh();
  const [first] = await Promise.all([remote.ensure(id), remote.ensure(id)]);
  expect(readFileSync(first.rawPath!)).toEqual(recording);
  saveInCloud({ quantity: 33 }, testLayout("square", []));
  expect(await remote.ensure(id)).toMatchObject({
    quantity: 33,
    layoutId: "layout",
    cloudProject: { revision: 2, localEditsPending: false },
    cloudSource: { downloadState: "ready", projectRevision: 2 },
  });
  expect(layouts.getLayout("layout")?.aspect).toBe("square");
  expect(faults.requests(DOWNLOAD)).toHaveLength(1);
  expect(events.at(-2)?.payload).toMatchObject({
    cloudSource: { versionUpdate: true, downloadedBytes: 2000 },
  });

  const [mine] = layouts.getLayouts();
  saveInCloud({}, { ...mine, id: "theirs" });
  expect((await remote.ensure(id)).layoutId, "no second copy of it").toBe(mine!.id);
});

test.each([false, true])(
  "an edit made here wins until the latest is asked for (the cloud's recording changed too: %s)",
  async (rerecorded) => {
    const { remote, id, recording, change, upload, saveInCloud } = await setUp();
    await remote.refresh();
    await remote.ensure(id);
    await change({ quantity: 11 });
    if (rerecorded) upload("editable_source");
    const takeProfit = { value: 600, unit: "USD" };
    saveInCloud({ quantity: 22, takeProfit });
    const kept = await remote.ensure(id);
    expect(kept.takeProfit).toEqual(rerecorded ? undefined : takeProfit);
    expect(kept).toMatchObject({
      quantity: 11,
      cloudProject: { revision: 1, localEditsPending: true },
      cloudSource: { downloadState: "ready", projectRevision: 1, latestProjectRevision: 2 },
    });
    expect(readFileSync(kept.rawPath!)).toEqual(recording);
    expect(await remote.ensure(id, true)).toMatchObject({
      quantity: 22,
      cloudProject: { revision: 2, localEditsPending: false },
    });
  },
);

type Computer = Awaited<ReturnType<typeof setUp>>;

test.each<[string, (computer: Computer) => unknown]>([
  [
    "exceeded its verified size",
    ({ faults }) => faults.fail(DOWNLOAD, { status: 200, body: "x".repeat(2001) }),
  ],
  [
    "did not pass its integrity check",
    ({ faults }) => faults.fail(DOWNLOAD, { status: 200, body: "x".repeat(2000) }),
  ],
  [
    "destination is invalid",
    ({ faults }) => faults.fail(ADDRESS, { status: 200, body: { url: "http://storage.velmora.app/a" } }),
  ],
  [
    "invalid verification details",
    ({ cloud }) => Object.assign(cloud.project!.source, { sha256: "../../elsewhere" }),
  ],
  ["no longer in your cloud library", ({ state, cloud }) => state.clips.remove(cloud)],
  ["invalid editable project details", ({ saveInCloud }) => saveInCloud({ markers: ["no marker"] })],
  ["invalid editable project details", ({ saveInCloud }) => saveInCloud({ newerField: 1 })],
  [
    "missing its editable camera recording",
    ({ saveInCloud }) => saveInCloud({ webcamPath: "input:media_1" }),
  ],
  [
    "does not cover the editable source timeline",
    ({ measured }) => Object.assign(measured, { durationSeconds: 58.7 }),
  ],
])("a download ends with '%s', and the clip says so", async (message, spoil) => {
  const computer = await setUp();
  const { remote, id, stored } = computer;
  await remote.refresh();
  spoil(computer);
  await expect(remote.ensure(id)).rejects.toThrow(message);
  expect(stored().cloudSource).toMatchObject({
    downloadState: "failed",
    error: expect.stringContaining(message),
  });
  expect(stored().rawPath).toBeUndefined();
  const folder = remote.directoryFor(stored());
  expect((existsSync(folder) ? readdirSync(folder) : []).join()).not.toContain(".partial");
});

test.each([
  [
    "without a connection",
    "could not reach its servers",
    ({ faults }: Computer) => faults.fail("*", { drop: true, times: 99 }),
    [{ payload: { title: "Could not check the latest saved version" } }],
  ],
  [
    "deleted from the cloud",
    "no longer in your cloud library",
    ({ state, cloud }: Computer) => state.clips.remove(cloud),
    [],
  ],
])("%s a clip opens as it was here last, while its recording is whole", async (_, refusal, lose, notices) => {
  const computer = await setUp();
  const { remote, id, change, saveInCloud, events } = computer;
  await remote.refresh();
  await remote.ensure(id);
  const { rawPath, cloudSource } = await change({ quantity: 11 });
  saveInCloud({ quantity: 22 });
  lose(computer);
  expect(await remote.ensure(id)).toMatchObject({ quantity: 11, cloudSource });
  expect(events.filter(({ type }) => type === "notice")).toMatchObject(notices);
  writeFileSync(rawPath!, "damaged");
  await expect(remote.ensure(id)).rejects.toThrow(refusal);
});

test("a silent service keeps nobody for long from a clip that is here", async () => {
  const { remote, id, faults, change } = await setUp();
  await remote.refresh();
  await remote.ensure(id);
  // Any other request waits for its answer for 15 s or more.
  const openingSeconds = async (open: () => Promise<unknown>) => {
    faults.hold("GET /v1/clips/:clipId/project");
    const began = performance.now();
    await open();
    return (performance.now() - began) / 1000;
  };
  expect(await openingSeconds(() => remote.ensure(id))).toBeLessThan(15);
  await change({ cloudSource: undefined });
  const refreshed = () => expect(remote.refreshLocalProject(id)).rejects.toThrow("took too long to answer");
  expect(await openingSeconds(refreshed)).toBeLessThan(15);
});

test("a clip that was deleted from the cloud and uploaded again opens with its new edit", async () => {
  const { remote, id, cloud, saveInCloud, stored } = await setUp();
  saveInCloud({ quantity: 44 });
  await remote.refresh();
  await remote.ensure(id);
  cloud.project = undefined;
  saveInCloud({ quantity: 55 });
  await remote.ensure(id);
  expect(stored()).toMatchObject({ quantity: 55, cloudProject: { revision: 1 } });
});

test("a sign-out ends the download and hides the clip; another account reaches none of it", async () => {
  const { remote, id, faults, account, events, stored, staff } = await setUp();
  await remote.refresh();
  const [root] = remote.mediaRoots();
  const { reached } = faults.hold(DOWNLOAD);
  const downloading = remote.ensure(id).catch((error) => error.message);
  await reached;
  await account.session.logout();
  await remote.refresh();
  expect(await downloading).toBe("Sign in to the account that owns this cloud clip.");
  expect([stored().cloudSource?.downloadState, remote.mediaRoots()]).toEqual(["downloading", []]);
  await account.signIn(staff);
  await remote.refresh();
  expect(events.at(-1)).toEqual({ type: "clips-removed", payload: { ids: [id], transient: true } });
  expect(remote.mediaRoots()).not.toContain(root);
  await expect(remote.ensure(id)).rejects.toThrow("Sign in to the account that owns");
  await account.signIn();
  await remote.refresh();
  await eventually(() => expect(stored().cloudSource?.downloadState).toBe("pending"));
});

test("what was downloaded from an account that is to be deleted stays in the library after its last sign-out", async () => {
  const { remote, id, account, recording, trader, stored, pass } = await setUp();
  await remote.refresh();
  await remote.ensure(id);
  trader.status = "deletion_pending";
  await account.state.refresh();
  pass(31);
  await expect(remote.refresh()).rejects.toMatchObject({ code: "forbidden" });
  await account.session.logout();
  expect(stored().cloudSource).toBeUndefined();
  expect(readFileSync(stored().rawPath!)).toEqual(recording);
});

test.each(["another computer", "this computer"])(
  "a clip from %s has the ticker that was chosen last, on any computer",
  async (recordedOn) => {
    const { remote, id, cloud, change, stored, state, pass, account, trader } = await setUp();
    await remote.refresh();
    await remote.ensure(id);
    if (recordedOn === "this computer") {
      await change({ cloudSource: undefined });
      await account.cloud.journal.update(id, { cloud: { cloud_created: true } });
    }
    const refresh = () => {
      pass(31);
      return remote.refresh();
    };
    const chosenElsewhere = (symbol: string) => {
      cloud.facts.symbol = symbol;
      state.clips.touch(cloud);
    };
    chosenElsewhere("MES1!");
    await refresh();
    expect(stored().symbol).toBe("MES1!");
    // Its project still has the old ticker.
    const opened = await (stored().cloudSource ? remote.ensure(id) : remote.refreshLocalProject(id));
    expect([opened.symbol, cloudLacks(opened, trader.id)]).toEqual(["MES1!", "nothing"]);

    const chooseOffline = () =>
      change({ symbol: "CL1!", symbolEditedAt: new Date().toISOString(), cloudSymbol: stored().symbol });
    await chooseOffline();
    await refresh();
    expect([cloud.facts.symbol, stored().symbol, stored().cloudSymbol]).toEqual(["CL1!", "CL1!", undefined]);

    await change({ symbol: "NQ1!", symbolEditedAt: new Date().toISOString(), cloudSymbol: "CL1!" });
    pass(60);
    chosenElsewhere("GC1!");
    await refresh();
    expect([cloud.facts.symbol, stored().symbol]).toEqual(["GC1!", "GC1!"]);
  },
);

test("a clip whose ticker was not read has none on another computer either", async () => {
  const { remote, cloud, saveInCloud, stored, original, id } = await setUp();
  cloud.facts.symbol = null;
  saveInCloud(portableClipMetadata({ ...original, symbol: NO_SYMBOL }, "clean"));
  await remote.refresh();
  await remote.ensure(id);
  expect(stored().symbol).toBe(NO_SYMBOL);
});

test("a merged clip is still called after all its trades when one was corrected on another computer", async () => {
  const { remote, store, cloud, original, state, trader, account, pass } = await setUp();
  await remote.refresh();
  const parts = [original, rawClip({ id: "second", symbol: "NQ1!" })].flatMap(mergePartsOf);
  const merged = rawClip({
    id: randomUUID(),
    merge: { mergedAt: "2026-03-03T10:00:00.000Z", join: "copy", parts },
  });
  await store.upsertClip(merged);
  await account.cloud.journal.update(merged.id, { cloud: { cloud_created: true } });
  const mergedInCloud = state.clips.add(trader, toCreateClipRequest(merged, "1"));
  for (const record of [cloud, mergedInCloud]) {
    record.facts.symbol = "MES1!";
    state.clips.touch(record);
  }
  pass(31);
  await remote.refresh();
  expect(clipName(store.getClip(merged.id)!)).toBe("MES1! + NQ1!");
  expect(mergedInCloud.facts.symbol).toBe("MES1! + NQ1!");

  // Its trades follow from now on, too.
  cloud.facts.symbol = "SPY";
  state.clips.touch(cloud);
  for (let listing = 0; listing < 2; listing++) {
    pass(31);
    await remote.refresh();
  }
  expect(mergedInCloud.facts.symbol).toBe("SPY + NQ1!");
});

test("a trade that was corrected where its clip was merged, or here, keeps that name in the cloud", async () => {
  const { remote, stored, state, cloud, original, saveInCloud, pass, change } = await setUp();
  const second = rawClip({ id: randomUUID(), symbol: "NQ1!" });
  const merge = {
    mergedAt: original.closedAt,
    join: "copy",
    parts: [original, second].flatMap(mergePartsOf),
  };
  const whole = { start: 0, end: 60, speed: 1, kind: "context" };
  const plan = { sourceDurationSeconds: 60, estimatedDurationSeconds: 60, segments: [whole] };
  saveInCloud({ autoEdit: { ...plan, merge } });
  const listAgain = () => {
    pass(31);
    return remote.refresh();
  };
  Object.assign(cloud.facts, { symbol: "ES1! + NQ1!", direction: "unknown" });
  await listAgain();
  cloud.facts.symbol = "MES1! + NQ1!";
  state.clips.touch(cloud);
  await listAgain();
  expect(cloud.facts.symbol).toBe("MES1! + NQ1!");
  const symbolEditedAt = new Date().toISOString();
  const [first, ...others] = merge.parts;
  const parts = [{ ...first, symbol: "MES1!", symbolEditedAt }, ...others];
  saveInCloud({ autoEdit: { ...plan, merge: { ...merge, parts } } });
  await listAgain();
  expect(clipName(stored())).toBe("MES1! + NQ1!");

  await change(withTickerOf({ ...second, symbol: "MNQ1!", symbolEditedAt }, stored())!);
  await listAgain();
  expect(cloud.facts.symbol).toBe("MES1! + MNQ1!");
});

test("a clip recorded here follows the edits of other computers by itself, but for one that was edited here", async () => {
  const { remote, store, original, trader, saveInCloud, change, stored, pass } = await setUp();
  const cloudProject = { accountId: trader.id, revision: 1, localEditsPending: false };
  await store.upsertClip({ ...original, cloudProject });
  const refresh = () => {
    pass(31);
    return remote.refresh();
  };
  saveInCloud({ quantity: 22 });
  await refresh();
  expect(stored()).toMatchObject({ quantity: 22, cloudProject: { revision: 2 } });
  await change({ quantity: 11 });
  saveInCloud({ quantity: 33 });
  await refresh();
  expect(stored().quantity).toBe(11);
});

test.each(["another computer", "this computer"])(
  "an edit that a clip from %s got since its cloud export began does not give way to the exported one",
  async (recordedOn) => {
    const { remote, store, original, id, trader, saveInCloud, change, cloud, pass } = await setUp();
    const saved = { accountId: trader.id, revision: 1, localEditsPending: false };
    if (recordedOn === "this computer") await store.upsertClip({ ...original, cloudProject: saved });
    else {
      await remote.refresh();
      await remote.ensure(id);
    }
    // It was saved before the export, which began with a quantity of 22, has stored that.
    await change({ quantity: 11, cloudProject: saved });
    saveInCloud({ quantity: 22 });
    let unsettled = [editFingerprintOf(cloud.project!)];
    remote.attachExports({ unsettledEdits: async () => unsettled, beganAt: async () => null });
    const open = () => (recordedOn === "this computer" ? remote.refreshLocalProject(id) : remote.ensure(id));
    expect((await open()).quantity).toBe(11);
    pass(31);
    await remote.refresh();
    expect((await remote.follow(id)).quantity).toBe(11);
    unsettled = [];
    expect((await open()).quantity).toBe(22);
  },
);

test("an edit that was saved outlives a copy that was deleted and uploaded again with an older one", async () => {
  const { remote, id, trader, change, stored } = await setUp();
  await remote.refresh();
  await remote.ensure(id);
  const segments = [{ start: 0, end: 9, speed: 1, kind: "context" as const }];
  const lengths = { sourceDurationSeconds: 60, estimatedDurationSeconds: 9 };
  const userEdit = { ...lengths, segments, overlays: [], updatedAt: "2099-01-01T00:00:00.000Z" };
  const savedEditFingerprint = cloudEditFingerprint({ ...stored(), userEdit });
  const receipt = { accountId: trader.id, revision: 5, savedEditFingerprint, localEditsPending: false };
  await change({ userEdit, cloudProject: receipt });
  expect((await remote.ensure(id)).userEdit).toMatchObject({ segments });
});

test("a clip recorded here takes a newer saved edit, and keeps its recordings", async () => {
  const { remote, store, original, id, trader, saveInCloud, change, state, cloud } = await setUp();
  const media = { rawPath: "/here/preview.mp4", webcamPath: "/here/camera.webm", webcamHasAudio: true };
  const cloudProject = { accountId: trader.id, revision: 1, localEditsPending: false };
  await store.upsertClip({ ...original, ...media, status: "ready", pnl: 5, cloudProject });
  saveInCloud({ quantity: 33, webcamHasAudio: false });
  const refreshed = await remote.refreshLocalProject(id);
  expect(refreshed).toMatchObject({ ...media, status: "ready", quantity: 33, cloudProject: { revision: 2 } });
  expect(refreshed.pnl).toBeUndefined();

  saveInCloud({ quantity: 66, durationSeconds: 60.3 });
  await expect(remote.refreshLocalProject(id)).rejects.toThrow("Your local recording and edits were kept.");
  await change({ quantity: 11 });
  saveInCloud({ quantity: 22 });
  expect((await remote.refreshLocalProject(id)).quantity).toBe(11);
  expect((await remote.refreshLocalProject(id, true)).quantity).toBe(22);
  state.clips.remove(cloud);
  expect((await remote.refreshLocalProject(id)).cloudProject?.revision).toBeUndefined();
});
