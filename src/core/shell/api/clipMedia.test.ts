import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setImmediate, setTimeout as wait } from "node:timers/promises";
import { describe, expect, onTestFinished, test } from "vitest";
import { SmallDisk } from "#core/capture/controller/testing/smallDisk.ts";
import { FULL_DISK } from "#core/common/index.ts";
import { ClipChanges, ClipStore, ClipVault, freeBytes, ROOM_FOR_NEXT_TRADE } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { footageBytes, RoomForWork } from "../roomForWork.ts";
import { SparePreviews } from "../sparePreviews.ts";
import { ClipMedia } from "./clipMedia.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** The real library; only the join of the footage is stood in for, by `joinFootage`. */
function setUp(
  joinFootage: (clip: ClipRecord) => unknown = () => {},
  folder = temporaryFolder(onTestFinished),
) {
  const store = new ClipStore(join(folder, "state.json"));
  const vault = new ClipVault(join(folder, "Clips"));
  const renderer = {
    async materializeClipPreview(clip: ClipRecord, path: string) {
      await joinFootage(clip);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, `${clip.segments.length} fragments`);
      return { path, lostFootage: [] };
    },
  };
  const clips = new ClipChanges(store, vault);
  const damaged: string[] = [];
  const shown: string[] = [];
  const session = { isOn: false };
  const previews = new SparePreviews({
    store,
    clips,
    vault,
    renderer: { isIntact: async ({ id }) => !damaged.includes(id) },
    shownClips: async () => shown,
  });
  const room = new RoomForWork({
    previews,
    clipsFolder: vault.root(),
    userFolder: folder,
    workingFolder: join(folder, "temp"),
    isSessionOn: () => session.isOn,
  });
  const events = { send() {}, notify() {} } as unknown as PageEvents;
  const media = new ClipMedia(
    {
      store,
      clips,
      vault,
      renderer,
      previews,
      room,
    } as unknown as Services,
    events,
  );
  const footage = (count: number): SegmentRef[] =>
    Array.from({ length: count }, (_, index) => {
      const path = join(folder, `${index}.m4s`);
      writeFileSync(path, "media");
      return { path, initializationPath: path, startedAt: index, endedAt: index + 1, durationSeconds: 1 };
    });
  const exportOf = async (clip: ClipRecord, work: (signal: AbortSignal) => Promise<void> = async () => {}) =>
    room.forVideo(await footageBytes(clip), folder, new AbortController().signal, work);
  return { folder, store, media, previews, footage, damaged, shown, session, room, exportOf };
}

test("an empty preview, as a full disk leaves it, is made anew", async () => {
  const { store, media, footage } = setUp();
  const clip = rawClip({ id: "a", segments: footage(1) });
  await store.upsertClip(clip);
  const { rawPath } = await media.ensurePreview(clip);
  writeFileSync(rawPath!, "");
  await media.ensurePreview(clip);
  expect(readFileSync(rawPath!, "utf8")).toBe("1 fragments");
});

test("what the user changes while a copied clip is being saved is kept", async () => {
  const { store, media, footage } = setUp();
  const clip = rawClip({ id: "a", segments: footage(1) });
  await store.upsertClip(clip);
  const adopting = media.adopt(clip);
  while (!store.getClip("a")?.vault) await setImmediate();
  await store.upsertClip({ ...store.getClip("a")!, symbol: "MES" });
  expect(await adopting).toMatchObject({ symbol: "MES", vault: { fileCount: 1 } });
});

test("two callers at once copy a clip's footage once", async () => {
  const { folder, store, media, footage } = setUp();
  const clip = rawClip({ id: "a", segments: footage(2) });
  await store.upsertClip(clip);
  const [first, second] = await Promise.all([media.adopt(clip), media.adopt(clip)]);
  expect(second).toBe(first);
  expect(readdirSync(join(folder, "Clips/a/source")).sort()).toEqual(["0.m4s", "1.m4s"]);
});

test("footage and a camera that could not be copied come home once the disk takes them", async () => {
  const { folder, store, media, footage } = setUp();
  const webcamPath = join(folder, "camera.webm");
  writeFileSync(webcamPath, "media");
  const clip = rawClip({ id: "a", segments: footage(2), webcamPath });
  await store.upsertClip(clip);
  const inTheWay = [join(folder, "Clips"), join(folder, "Clips/a/camera")];
  writeFileSync(inTheWay[0]!, "");
  await media.adoptLeftBehind();
  expect(store.getClip("a")).toEqual(clip);
  rmSync(inTheWay[0]!);
  mkdirSync(join(folder, "Clips/a"), { recursive: true });
  writeFileSync(inTheWay[1]!, "");
  await media.adoptLeftBehind();
  const { segments, webcamPath: camera } = store.getClip("a")!;
  for (const { path } of segments) expect(dirname(path)).toBe(join(folder, "Clips/a/source"));
  expect(camera).toBe(webcamPath);
  rmSync(inTheWay[1]!);
  await media.adoptLeftBehind();
  expect(store.getClip("a")).toMatchObject({ webcamPath: join(folder, "Clips/a/camera/camera.webm") });
});

test("a library that stayed in the old Videos folder is not copied into the new one", async () => {
  const { folder, store, media, footage } = setUp();
  const vault = { directory: folder, adoptedAt: "2026", fileCount: 1, sourceBytes: 5, cameraCopied: false };
  const clip = rawClip({ id: "a", segments: footage(1), vault });
  await store.upsertClip(clip);
  await media.adoptLeftBehind();
  expect(store.getClip("a")).toEqual(clip);
});

test("opening a clip whose folder is away makes none in its place", async () => {
  const { folder, store, media, footage } = setUp();
  const clip = rawClip({ id: "a", segments: footage(1) });
  await store.upsertClip(clip);
  const adopted = await media.adopt(clip);
  renameSync(join(folder, "Clips/a"), join(folder, "Clips/my best trade"));
  await expect(media.ensurePreview(adopted)).rejects.toThrow("This clip's folder");
  expect(readdirSync(join(folder, "Clips"))).toEqual(["my best trade"]);
});

test.each([
  ["more fragments", 3, 3],
  ["the rest of a fragment", 1, 2],
])(
  "footage that lands while a preview is joined is part of it: %s",
  async (_, fragments, durationSeconds) => {
    const joined: number[] = [];
    const { store, media, footage } = setUp(async (clip) => {
      joined.push(clip.durationSeconds);
      const landed = { segments: footage(fragments), durationSeconds };
      if (joined.length === 1) await store.upsertClip({ ...store.getClip("a")!, ...landed });
    });
    const clip = rawClip({ id: "a", segments: footage(1), durationSeconds: 1 });
    await store.upsertClip(clip);
    const [playable, shared] = await Promise.all([media.ensurePreview(clip), media.ensurePreview(clip)]);
    expect(shared).toBe(playable);
    expect(await media.ensurePreview(clip)).toEqual(playable);
    expect(joined).toEqual([1, durationSeconds]);
    expect(store.getClip("a")).toMatchObject({ rawPath: playable.rawPath, durationSeconds });
  },
);

describe.runIf(SmallDisk.canBeMade)("on a disk without room for the next trade", () => {
  function onSmallDisk(kilobytes = 4096, joinFootage?: () => unknown) {
    const disk = new SmallDisk(kilobytes);
    onTestFinished(() => disk.remove());
    return { disk, ...setUp(joinFootage, disk.folder) };
  }

  test("a session has only those previews deleted that can be joined again, which then wait for its end", async () => {
    const { store, media, previews, footage, damaged, session } = onSmallDisk();
    const fields: Record<string, Partial<ClipRecord>> = {
      spare: {},
      damaged: {},
      "joined with losses": { lostFootage: [{ start: 0, end: 1 }] },
      exporting: { status: "rendering" },
      merged: { segments: [] },
    };
    for (const [id, change] of Object.entries(fields)) {
      const clip = rawClip({ id, segments: footage(1) });
      await store.upsertClip(clip);
      const { rawPath } = await media.ensurePreview(clip);
      await store.upsertClip({ ...store.getClip(id)!, rawPath, ...change });
    }
    damaged.push("damaged");
    session.isOn = true;
    await previews.makeRoomForTrade();
    const kept = store.getClips(({ rawPath }) => rawPath !== undefined && existsSync(rawPath));
    expect(kept.map(({ id }) => id).sort()).toEqual(Object.keys(fields).slice(1).sort());
    const spare = store.getClip("spare")!;
    await expect(media.ensurePreview(spare)).rejects.toThrow("wait for the end of the session");
    session.isOn = false;
    const { rawPath } = await media.ensurePreview(spare);
    expect(existsSync(rawPath!)).toBe(true);
  });

  test("a deleted clip stays where the trash has no room for its notes, and nothing of it is deleted for good", async () => {
    const { disk, store, media, footage } = onSmallDisk();
    const vault = new ClipVault(join(disk.folder, "Clips"), {
      moveToTrash: async () => writeFileSync(join(disk.folder, "a.info"), "where it was"),
    });
    await store.upsertClip(rawClip({ id: "a", segments: footage(1) }));
    await media.ensurePreview(store.getClip("a")!);
    disk.fill();
    expect(await vault.remove("a")).toMatchObject({ error: expect.stringContaining("too full") });
    expect(readdirSync(vault.directoryFor("a")).sort()).toEqual(["clip.json", "preview.mp4", "source"]);
  });

  test("a clip that cannot be joined for lack of room says so, and is exported all the same", async () => {
    const { disk, store, media, footage, exportOf } = onSmallDisk();
    const clip = rawClip({ id: "a", segments: footage(1) });
    writeFileSync(clip.segments[0]!.path, Buffer.alloc(2_000_000));
    await store.upsertClip(clip);
    await media.adopt(clip);
    disk.fill();
    await expect(media.ensurePreview(clip)).rejects.toThrow("This clip needs 2 MB on the disk");
    await exportOf(clip);
  });

  test("work that takes the room of a session after all is stopped, and says so", async () => {
    const { disk, footage, session, exportOf } = onSmallDisk(160 * 1024);
    session.isOn = true;
    const greedy = exportOf(rawClip({ id: "a", segments: footage(1) }), async (signal) => {
      for (let part = 0; !signal.aborted && part < 18; part++) {
        writeFileSync(join(disk.folder, `part-${part}`), Buffer.alloc(8 * 1024 ** 2));
        await wait(100);
      }
      signal.throwIfAborted();
    });
    await expect(greedy).rejects.toMatchObject({
      message: expect.stringMatching(/^It was stopped, as the session needs the room .* on the disk of/),
      code: FULL_DISK,
    });
    expect(await freeBytes(disk.folder)).toBeGreaterThan(30 * 1024 ** 2);
  });

  test("work that finds its disk full says which one", async () => {
    const { disk, footage, exportOf } = onSmallDisk();
    const exported = exportOf(rawClip({ id: "a", segments: footage(1) }), async () => {
      disk.fill();
      writeFileSync(join(disk.folder, "video"), Buffer.alloc(4096));
    });
    await expect(exported).rejects.toMatchObject({
      message: `The disk of ${disk.folder} is full. Free some space there, then try again.`,
      code: FULL_DISK,
    });
  });

  test("a preview takes the room of what a killed run has left of it", async () => {
    const { disk, footage, store, media, previews } = onSmallDisk();
    const clip = rawClip({ id: "a", segments: footage(1) });
    writeFileSync(clip.segments[0]!.path, Buffer.alloc(1_000_000));
    await store.upsertClip(clip);
    await media.adopt(clip);
    const left = (await freeBytes(disk.folder)) - 500_000;
    writeFileSync(join(dirname(previews.pathOf("a")), ".preview-1-1.tmp.mp4"), Buffer.alloc(left));
    await media.ensurePreview(clip);
  });

  test.each([
    ["no other work", 4096, "work", [true, false]],
    ["no trade while there is some room for it", 160 * 1024, "trade", [true, false]],
    ["a trade without room", 4096, "trade", [false, false]],
  ])("the recording on the screen goes for %s", async (_, kilobytes, reason, left) => {
    const { store, media, footage, shown, previews, exportOf } = onSmallDisk(kilobytes);
    const clips = ["shown", "older", "exported"].map((id) => rawClip({ id, segments: footage(1) }));
    for (const clip of clips) await store.upsertClip(clip);
    const [onScreen, older] = [await media.ensurePreview(clips[0]!), await media.ensurePreview(clips[1]!)];
    shown.push("shown");
    writeFileSync(clips[2]!.segments[0]!.path, Buffer.alloc(3_000_000));
    if (reason === "work") await exportOf(clips[2]!);
    else await previews.makeRoomForTrade(ROOM_FOR_NEXT_TRADE);
    expect([onScreen, older].map(({ rawPath }) => existsSync(rawPath!))).toEqual(left);
  });

  test("a session keeps its room also on the disk of the library, where an export is put together", async () => {
    const { disk, previews } = onSmallDisk(100 * 1024);
    const elsewhere = temporaryFolder(onTestFinished);
    const room = new RoomForWork({
      previews,
      clipsFolder: elsewhere,
      userFolder: disk.folder,
      workingFolder: join(disk.folder, "temp"),
      isSessionOn: () => true,
    });
    const exported = room.forVideo(1, elsewhere, new AbortController().signal, async (signal) => {
      disk.fill();
      while (!signal.aborted) await wait(50);
      signal.throwIfAborted();
    });
    await expect(exported).rejects.toThrow(
      `the session needs the room that is left on the disk of ${disk.folder}`,
    );
  });
});
