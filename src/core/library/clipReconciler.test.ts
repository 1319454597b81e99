import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { silentLogger } from "../common/index.ts";
import { libraryTimeIn, ownLibraryTimeIn } from "./diskPresence.ts";
import {
  backfillThumbnails,
  ClipChanges,
  ClipReconciler,
  ClipStore,
  ClipVault,
  finishDeletions,
  followFoundFolders,
} from "./index.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

const [A, B, COPIED, RECORDED_SINCE] = ["a", "b", "c", "d"].map(
  (digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`,
) as [string, string, string, string];

const edit = { sourceDurationSeconds: 1, estimatedDurationSeconds: 1, segments: [], overlays: [] };

let drive: string;
let clipsRoot: string;
let store: ClipStore;
let reconciler: ClipReconciler;
let now = 0;

beforeEach(() => {
  const folder = temporaryFolder(onTestFinished);
  drive = join(folder, "drive");
  clipsRoot = join(drive, "Velmora", "Clips");
  mkdirSync(clipsRoot, { recursive: true });
  now = 0;
  store = new ClipStore(join(folder, "state.json"), { logger: silentLogger });
  reconciler = new ClipReconciler(store, clipsRoot, { clock: { now: () => now } });
});

async function addClip(id: string, fields: Partial<ClipRecord> = {}): Promise<void> {
  await store.upsertClip(rawClip({ id, ...fields }));
}

async function addClipIn(directory: string, id: string, fields?: Partial<ClipRecord>): Promise<void> {
  mkdirSync(directory, { recursive: true });
  const ownFolder = { directory, adoptedAt: "2026", fileCount: 0, sourceBytes: 0, cameraCopied: false };
  await addClip(id, { vault: ownFolder, ...fields });
  await vault().writeSidecar(store.getClip(id)!);
}

const vault = () =>
  new ClipVault(clipsRoot, {
    libraryTime: () => store.writtenAt,
    hasLeft: (id) => store.finishDeletion(id),
    moveToTrash: async (path) => renameSync(path, join(drive, "trash")),
  });

const ids = () =>
  store
    .getClips()
    .map(({ id }) => id)
    .sort();

describe("what is dropped", () => {
  test("a clip whose folder was deleted, for good; a clip being recorded and a cloud clip stay", async () => {
    await addClipIn(join(clipsRoot, "kept"), "kept");
    await addClipIn(join(clipsRoot, "gone"), "gone");
    await addClip("recording");
    const cloudSource = { accountId: "me", remote: true as const, downloadState: "pending" as const };
    await addClip("cloud", { status: "ready", cloudSource });
    rmSync(join(clipsRoot, "gone"), { recursive: true });
    const removed: string[][] = [];
    reconciler.on("removed", (dropped) => removed.push(dropped));

    expect(await reconciler.run()).toEqual({ removedIds: ["gone"] });
    expect(removed).toEqual([["gone"]]);
    await addClip("gone");
    expect(ids()).toEqual(["cloud", "kept", "recording"]);
  });

  test("a clip that was made and lost its folder between two passes", async () => {
    await reconciler.run();
    await addClipIn(join(clipsRoot, "a"), "a");
    rmSync(join(clipsRoot, "a"), { recursive: true });
    expect(await reconciler.run()).toEqual({ removedIds: ["a"] });
  });

  test("every clip of a Clips folder that the user deleted", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    rmSync(clipsRoot, { recursive: true });
    expect(await reconciler.run()).toEqual({ removedIds: ["a"] });
  });

  test("nothing on a drive that is unplugged", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    await addClipIn(join(drive, "moved", "b"), "b");
    await addClip("c", { status: "ready", exportPath: join(drive, "exports", "c.mp4") });
    renameSync(drive, `${drive} unplugged`);
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    renameSync(`${drive} unplugged`, drive);
    rmSync(join(drive, "moved", "b"), { recursive: true });
    expect(await reconciler.run()).toEqual({ removedIds: ["b"] });
  });

  test("nothing while a drive is away, nor once it is back, when Velmora has made its folders on the empty mount point", async () => {
    await addClipIn(join(clipsRoot, "on-drive"), "on-drive");
    await addClip("cached", {
      status: "failed",
      manifestPath: join(drive, "Velmora", "CaptureCache", "a.json"),
    });
    renameSync(drive, `${drive} unplugged`);
    mkdirSync(join(drive, "Velmora", "CaptureCache"), { recursive: true });
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    await store.removeClip("cached");
    await addClipIn(join(clipsRoot, "on-mount-point"), "on-mount-point");
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    renameSync(drive, `${drive} covered`);
    renameSync(`${drive} unplugged`, drive);
    expect(await reconciler.run()).toEqual({ removedIds: [] });
  });

  test("a clip whose folder was made by someone else, once it has been seen and is gone", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    rmSync(join(drive, "Velmora", ".clip-folders"));
    await reconciler.run();
    rmSync(join(clipsRoot, "a"), { recursive: true });
    expect(await reconciler.run()).toEqual({ removedIds: ["a"] });
  });

  test("nothing when the Clips folder is a link to a drive that is unplugged", async () => {
    const link = join(drive, "linked");
    symlinkSync(clipsRoot, link);
    await addClipIn(join(link, "a"), "a");
    renameSync(clipsRoot, `${clipsRoot} unplugged`);
    expect(await new ClipReconciler(store, link).run()).toEqual({ removedIds: [] });
  });

  test("a finished clip without a folder once its last file is gone", async () => {
    const [first, last] = [join(drive, "1.mp4"), join(drive, "2.mp4")];
    writeFileSync(last, "");
    await addClip("a", { status: "failed", rawPath: first, exportPath: last });
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    rmSync(last);
    expect(await reconciler.run()).toEqual({ removedIds: ["a"] });
  });

  test("a record without any media only after a recovery looked for it", async () => {
    await addClip("before", { status: "failed" });
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    reconciler.recoveryFinished();
    await addClip("after", { status: "failed" });
    expect(await reconciler.run()).toEqual({ removedIds: ["before"] });
    expect(ids()).toEqual(["after"]);
  });

  test("no clip whose folder appears between the listing and the judgement", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    const stale = new ClipReconciler(store, clipsRoot, { listFolder: async () => [] });
    expect(await stale.run()).toEqual({ removedIds: [] });
  });
});

describe("what comes back", () => {
  const start = async (root: string) => {
    await followFoundFolders(store, root, { isStart: true });
    return new ClipReconciler(store, root).run();
  };

  test.each([
    ["the user's own folder has another name", "me", "you"],
    ["the Videos folder lies on another drive", "me/Videos", "me/disk/My Videos"],
    ["only Clips was moved to the new Videos folder", "me/Videos/Velmora/Clips", "me/disk/Velmora/Clips"],
  ])("every clip with all that moved with it, when %s", async (_, from, to) => {
    const [before, now] = [join(drive, from), join(drive, to)];
    const clipsFolder = join(drive, "me", "Videos", "Velmora", "Clips");
    const paths = {
      rawPath: join(clipsFolder, "a", "preview.mp4"),
      thumbnailPath: join(drive, "me", "Pictures", "a.jpg"),
      exportPath: join(drive, "me", "Videos", "Velmora", "Exports", "a.mp4"),
    };
    await addClipIn(join(clipsFolder, "a"), "a", paths);
    for (const path of Object.values(paths)) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, "");
    }
    mkdirSync(dirname(now), { recursive: true });
    renameSync(before, now);
    const newRoot = now + clipsFolder.slice(before.length);
    expect(await start(newRoot)).toEqual({ removedIds: [] });
    const { vault, rawPath, thumbnailPath, exportPath } = store.getClip("a")!;
    expect(vault!.directory).toBe(join(newRoot, "a"));
    expect([rawPath, thumbnailPath, exportPath].map((path) => existsSync(path!))).toEqual([true, true, true]);
  });

  test("a clip whose folder was renamed, with its edit, under the folder's own name", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    await addClipIn(join(clipsRoot, "b"), "b");
    renameSync(join(clipsRoot, "a"), join(clipsRoot, "my best trade"));
    expect(await reconciler.run()).toEqual({ removedIds: [] });
    expect(readdirSync(clipsRoot).sort()).toEqual(["a", "b"]);
  });

  test("a deleted clip at the next start after its folder was put back, whatever its name is now", async () => {
    await addClipIn(join(clipsRoot, A), A, { symbol: "ES" });
    await store.removeClip(A);
    await vault().remove(A);
    await start(clipsRoot);
    expect(ids()).toEqual([]);
    renameSync(join(drive, "trash"), join(clipsRoot, "a (restored)"));
    await start(clipsRoot);
    await addClip(A, { ...store.getClip(A), pnl: 5 });
    expect(store.getClip(A)).toMatchObject({
      symbol: "ES",
      pnl: 5,
      vault: { directory: join(clipsRoot, A) },
    });
  });
});

test.each([
  ["its own", A],
  ["the archive's", "sent by a friend"],
])(
  "a clip's folder that was zipped and unpacked is found in one of %s name, known or not",
  async (_, name) => {
    await addClipIn(join(clipsRoot, A), A, { symbol: "ES" });
    await addClipIn(join(clipsRoot, B), B);
    const packed = join(drive, A);
    for (const isKnown of [true, false]) {
      renameSync(join(clipsRoot, A), packed);
      if (!isKnown) await reconciler.run();
      expect(ids()).toEqual(isKnown ? [A, B] : [B]);
      mkdirSync(join(clipsRoot, name, "__MACOSX"), { recursive: true });
      renameSync(packed, join(clipsRoot, name, A));
      await followFoundFolders(store, clipsRoot, { isStart: true });
      expect(await reconciler.run()).toEqual({ removedIds: [] });
      expect(store.getClip(A)).toMatchObject({ symbol: "ES", vault: { directory: join(clipsRoot, A) } });
      expect(existsSync(join(clipsRoot, A, "clip.json"))).toBe(true);
      rmSync(join(clipsRoot, `${name}.unpacked`), { recursive: true });
    }
  },
);

test.each([
  ["the Clips folder", ["Clips", "Clips"]],
  ["the folder around it", ["Velmora", "Clips"]],
])("all clips are found after %s was zipped on another computer and unpacked here", async (_, inside) => {
  for (const id of [A, B]) await addClipIn(join(clipsRoot, id), id);
  const packed = join(drive, "packed");
  renameSync(clipsRoot, packed);
  const unpacked = join(drive, "Velmora", ...inside);
  mkdirSync(dirname(unpacked), { recursive: true });
  renameSync(packed, unpacked);
  store = new ClipStore(join(drive, "new", "state.json"), { logger: silentLogger });
  await followFoundFolders(store, clipsRoot, { isStart: true });
  expect(ids()).toEqual([A, B]);
  expect(store.getClip(A)!.vault!.directory).toBe(join(clipsRoot, A));
});

test("a friend's version of a clip is told and keeps its name, whether or not the library knows the clip", async () => {
  await addClipIn(join(clipsRoot, A), A);
  const names = ["Clip from Tom", `${A} (1)`];
  for (const name of names) cpSync(join(clipsRoot, A), join(clipsRoot, name), { recursive: true });
  for (const isKnown of [true, false]) {
    if (!isKnown) store = new ClipStore(join(drive, "new", "state.json"), { logger: silentLogger });
    const { copies } = await followFoundFolders(store, clipsRoot, { isStart: true });
    expect(copies.sort()).toEqual(names.toSorted());
    expect(readdirSync(clipsRoot).sort()).toEqual([A, ...names].sort());
    expect(store.getClip(A)!.vault!.directory).toBe(join(clipsRoot, A));
  }
});

test("a trade still gets its export when a quit comes between its footage and the library", async () => {
  await addClip(A);
  const directory = join(clipsRoot, A);
  const ownFolder = { directory, adoptedAt: "2026", fileCount: 2, sourceBytes: 1, cameraCopied: false };
  const [path, initializationPath] = [join(directory, "1.m4s"), join(directory, "0.mp4")];
  const segments = [{ path, initializationPath, startedAt: 0, endedAt: 1, durationSeconds: 1 }];
  for (const id of [A, B]) {
    mkdirSync(join(clipsRoot, id));
    const clip = rawClip({ id, segments, vault: ownFolder, awaitsExport: true });
    writeFileSync(join(clipsRoot, id, "clip.json"), JSON.stringify({ writtenAt: "2099-01-01", clip }));
  }
  store = new ClipStore(join(drive, "..", "state.json"), { logger: silentLogger });
  await store.load();
  await followFoundFolders(store, clipsRoot, { isStart: true });
  const awaiting = store.getClips(({ awaitsExport }) => awaitsExport === true);
  expect([ids(), awaiting.map(({ id }) => id)]).toEqual([[A, B], [A]]);
  // Nor may the other one be uploaded by itself.
  expect(ids().filter((id) => store.getClip(id)!.isFound)).toEqual([B]);
});

describe("another computer that shares the clips", () => {
  const segment = (directory: string, startedAt: number) => {
    const [path, initializationPath] = [join(directory, `${startedAt}.m4s`), join(directory, "0.mp4")];
    return { path, initializationPath, startedAt, endedAt: startedAt + 1, durationSeconds: 1 };
  };
  const [ofA, ofB] = [() => join(clipsRoot, A), () => join(clipsRoot, B)];
  const cloudSource = { accountId: "me", remote: true, downloadState: "pending" } as const;
  /** It has a library of its own, and leaves this to the next start here. */
  async function workThere(work: () => Promise<void>): Promise<void> {
    const here = store;
    vi.stubEnv("VELMORA_HOME", "/home/laptop");
    vi.setSystemTime(Date.now() + 3_600_000);
    onTestFinished(() => void vi.useRealTimers());
    store = new ClipStore(join(drive, "..", "laptop.json"), { logger: silentLogger });
    await work();
    vi.unstubAllEnvs();
    store = here;
    await followFoundFolders(store, clipsRoot, { isStart: true });
  }

  test("may be exporting or merging, which nobody has interrupted", async () => {
    const { symbol, side, quantity, openedAt, closedAt } = rawClip({ id: A });
    const part = { clipId: A, offsetSeconds: 0, durationSeconds: 1, timeline: [] };
    const parts = [{ ...part, symbol, side, quantity, openedAt, closedAt }];
    const merge = { mergedAt: openedAt, join: "copy" as const, parts };
    await workThere(async () => {
      await addClipIn(ofA(), A, { status: "rendering" });
      await addClipIn(ofB(), B, { status: "rendering", merge });
    });
    expect(store.getClips()).toMatchObject([{ id: A, status: "raw" }]);
    expect(store.getClip(A)).not.toHaveProperty("failureReason");
  });

  test("is what this one looks like after its home folder was renamed, and its clips follow all the same", async () => {
    await addClipIn(ofA(), A);
    renameSync(clipsRoot, join(drive, "Clips"));
    vi.stubEnv("VELMORA_HOME", "/home/renamed");
    onTestFinished(() => void vi.unstubAllEnvs());
    await followFoundFolders(store, join(drive, "Clips"), { isStart: true });
    expect(store.getClip(A)!.vault!.directory).toBe(join(drive, "Clips", A));
  });

  test("takes no footage away that it has not seen", async () => {
    const segments = [segment(join(clipsRoot, "..", "CaptureCache"), 0), segment(ofA(), 1)];
    await addClipIn(ofA(), A, { segments });
    await workThere(() => addClipIn(ofA(), A, { segments: segments.slice(1), symbol: "NQ1!" }));
    expect(store.getClip(A)).toMatchObject({ segments });
  });

  test("brings no deleted clip back by changing its description, until its footage is there", async () => {
    const rawPath = join(ofA(), "preview.mp4");
    await addClipIn(ofA(), A, { rawPath });
    await store.removeClip(A);
    await vault().remove(A);
    await workThere(() => addClipIn(ofA(), A, { rawPath }));
    expect(ids()).toEqual([]);
    writeFileSync(rawPath, "video");
    await followFoundFolders(store, clipsRoot, { isStart: true });
    expect(ids()).toEqual([A]);
  });

  test.each([
    ["records, too", () => addClipIn(ofA(), A)],
    ["only follows what the other records", () => addClip(A, { cloudSource })],
  ])("is no sign that the settings come from a backup on one that %s", async (_, work) => {
    await work();
    const clipsPath = join(drive, "..", "state-clips.jsonl");
    const library = readFileSync(clipsPath);
    await workThere(() => addClipIn(ofB(), B));
    writeFileSync(clipsPath, library);
    const opened = new ClipStore(join(drive, "..", "state.json"), { logger: silentLogger });
    await opened.load();
    expect(opened.isFromBackup(await ownLibraryTimeIn(clipsRoot))).toBe(false);
  });
});

describe("a deletion that a quit cuts off", () => {
  const restart = async () => {
    store = new ClipStore(join(drive, "..", "state.json"), { logger: silentLogger });
    await store.load();
    await followFoundFolders(store, clipsRoot, { isStart: true });
    expect(ids()).toEqual([]);
    await finishDeletions(store, vault());
  };

  test.each([
    ["before its folder moves", A],
    ["while its folder has another name", `${A}.deleted`],
  ])("%s is finished by the next start, and forgotten once the folder has left", async (_, name) => {
    await addClipIn(join(clipsRoot, A), A);
    await store.removeClip(A);
    renameSync(join(clipsRoot, A), join(clipsRoot, name));
    await restart();
    expect(readdirSync(clipsRoot)).toEqual([]);

    renameSync(join(drive, "trash"), join(clipsRoot, A));
    await followFoundFolders(store, clipsRoot, { isStart: true });
    expect(ids()).toEqual([A]);
  });

  test("waits for its drive, also when that is away at the next start", async () => {
    await addClipIn(join(clipsRoot, A), A);
    renameSync(drive, `${drive} unplugged`);
    await store.removeClip(A);
    await vault().remove(A);
    await restart();
    renameSync(`${drive} unplugged`, drive);
    await restart();
    expect(readdirSync(clipsRoot)).toEqual([]);
    expect(store.getUnfinishedDeletions()).toEqual([]);
  });
});

describe("settings from a backup are known to be older", () => {
  const open = async () => {
    store = new ClipStore(join(drive, "..", "state.json"), { logger: silentLogger });
    await store.load();
    return store.isFromBackup(await libraryTimeIn(clipsRoot));
  };

  test.each(["schema 5", "schema 4"])(
    "though only clips of other computers have changed since (%s)",
    async (version) => {
      const settings = dirname(drive);
      const cloudSource = { accountId: "me", remote: true, downloadState: "pending" } as const;
      await addClip(A, { cloudSource });
      const backup = readFileSync(join(settings, "state-clips.jsonl"), "utf8");
      const earlier = { clips: store.getClips() };
      vi.setSystemTime(Date.now() + 3_600_000);
      onTestFinished(() => void vi.useRealTimers());
      await new ClipChanges(store, vault()).apply(A, () => ({}));
      expect(await open()).toBe(false);
      if (version === "schema 5") writeFileSync(join(settings, "state-clips.jsonl"), backup);
      else writeFileSync(join(settings, "state.json"), JSON.stringify(earlier));
      expect(await open()).toBe(true);
      await followFoundFolders(store, clipsRoot, { isStart: true });
      expect(await open(), "at the next start").toBe(false);
    },
  );
});

test("an empty library from a backup is known to be older at one start alone", async () => {
  const settings = join(drive, "..");
  await addClip(A);
  await store.removeClip(A);
  const backup = readFileSync(join(settings, "state-clips.jsonl"));
  vi.setSystemTime(Date.now() + 3_600_000);
  onTestFinished(() => void vi.useRealTimers());
  await addClip(B);
  await vault().noteTime();
  writeFileSync(join(settings, "state-clips.jsonl"), backup);
  for (const isOlder of [true, false]) {
    store = new ClipStore(join(settings, "state.json"), { logger: silentLogger });
    await store.load();
    expect(store.isFromBackup(await ownLibraryTimeIn(clipsRoot))).toBe(isOlder);
    await followFoundFolders(store, clipsRoot, { isStart: true });
  }
});

describe("a lost library", () => {
  const statePath = () => join(drive, "..", "state.json");
  const clipsPath = () => join(drive, "..", "state-clips.jsonl");
  async function reopen(root: string): Promise<void> {
    store = new ClipStore(statePath(), { logger: silentLogger });
    await store.load();
    await followFoundFolders(store, root, { isStart: true });
  }

  test.each([
    ["is damaged", () => "{"],
    ["is missing", () => undefined],
    ["lost one record", (text: string) => text.replace('"symbol"', '"lost"')],
  ])("has every clip again that a folder describes, when its file %s", async (_, damage) => {
    for (const id of [A, B]) await addClipIn(join(clipsRoot, id), id);
    const damaged = damage(readFileSync(clipsPath(), "utf8"));
    rmSync(clipsPath());
    if (damaged) writeFileSync(clipsPath(), damaged);
    renameSync(join(drive, "Velmora"), join(drive, "moved"));
    const newRoot = join(drive, "moved", "Clips");
    await reopen(newRoot);
    expect(ids()).toEqual([A, B]);
    expect(store.getClip(B)!.vault!.directory).toBe(join(newRoot, B));

    // As when the Clips folder of a computer with Windows is copied here.
    mkdirSync(join(newRoot, "copied"));
    const directory = "D:\\Videos\\Velmora\\Clips\\copied";
    const [path, initializationPath] = ["1.m4s", "0.mp4"].map((name) => `${directory}\\source\\${name}`);
    const segment = { path, initializationPath, startedAt: 0, endedAt: 1, durationSeconds: 1 };
    const { vault: ownFolder, ...others } = store.getClip(A)!;
    const clip = { ...others, id: COPIED, vault: { ...ownFolder, directory }, segments: [segment] };
    writeFileSync(join(newRoot, "copied", "clip.json"), JSON.stringify({ clip }));
    await reopen(newRoot);
    expect(ids()).toEqual([A, B, COPIED]);
    expect(store.getClip(COPIED)!.segments).toMatchObject([
      { path: join(newRoot, COPIED, "source", "1.m4s") },
    ]);
  });

  test("takes the place of cloud clips with its folders, but of no edit that another computer has made since", async () => {
    const edited = (updatedAt: string) => ({ userEdit: { ...edit, updatedAt } });
    const cloudSource = { accountId: "me", remote: true as const, downloadState: "ready" as const };
    for (const id of ["edited here", "edited there"])
      await addClipIn(join(clipsRoot, id), id, edited("2026-02"));
    rmSync(clipsPath());
    store = new ClipStore(statePath(), { logger: silentLogger });
    await addClip("edited here", { cloudSource, ...edited("2026-01") });
    await addClip("edited there", { cloudSource, ...edited("2026-03") });
    await reopen(clipsRoot);
    const kept = ["edited here", "edited there"].map((id) => store.getClip(id)!);
    expect(kept.map(({ userEdit }) => userEdit!.updatedAt)).toEqual(["2026-02", "2026-03"]);
    expect(kept.map((clip) => [clip.vault !== undefined, clip.cloudSource])).toEqual([
      [true, undefined],
      [true, undefined],
    ]);
  });

  test("that a backup has replaced, or that lost an edit, has every clip as its folder describes it", async () => {
    const edited = (sourceDurationSeconds: number) => ({
      userEdit: { ...edit, sourceDurationSeconds, updatedAt: `2026-0${sourceDurationSeconds}` },
    });
    for (const id of [A, B]) await addClipIn(join(clipsRoot, id), id, edited(1));
    const backup = readFileSync(clipsPath(), "utf8");
    const clipsInState = store.getClips();
    vi.setSystemTime(Date.now() + 3_600_000);
    onTestFinished(() => void vi.useRealTimers());
    await addClipIn(join(clipsRoot, A), A, edited(2));
    const editOf = (id: string) => store.getClip(id)!.userEdit!.sourceDurationSeconds;
    const withDamagedEdit = readFileSync(clipsPath(), "utf8").replace('"2026-02"', "2");
    for (const damaged of [backup, "", withDamagedEdit]) {
      const putBack = () => {
        writeFileSync(clipsPath(), damaged);
        if (!damaged) writeFileSync(statePath(), JSON.stringify({ clips: clipsInState }));
        // A sync program may have brought the list as another computer left it before.
        utimesSync(join(drive, "Velmora", ".clip-folders"), 0, 0);
      };
      putBack();
      const opened = new ClipStore(statePath(), { logger: silentLogger });
      await opened.load();
      expect(opened.isFromBackup(await libraryTimeIn(clipsRoot))).toBe(damaged !== withDamagedEdit);
      putBack();
      await reopen(clipsRoot);
      expect([editOf(A), editOf(B)]).toEqual([2, 1]);
    }
    await reopen(clipsRoot);
    expect(store.isOutdated(await libraryTimeIn(clipsRoot)), "once it is written anew").toBe(false);
  });

  test.each([
    ["copied over it", writeFileSync],
    [
      "copied over it, and cannot be replaced yet,",
      (path: string, content: Buffer) => {
        writeFileSync(path, content);
        mkdirSync(`${clipsPath()}.${process.pid}.0.tmp`, { recursive: true });
      },
    ],
    [
      "put in its place",
      (path: string, content: Buffer) => {
        rmSync(path);
        writeFileSync(path, content);
      },
    ],
  ])("keeps all that is done since a backup that is %s while it is in use", async (_, putBack) => {
    const settings = dirname(statePath());
    const recorded = (pnl: number) => ({ pnlTimeline: [{ atSeconds: 1, pnl, unit: "USD" as const }] });
    for (const id of [A, B]) await addClipIn(join(clipsRoot, id), id, recorded(1));
    const backup = readdirSync(settings, { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => [join(settings, name), readFileSync(join(settings, name))] as const);
    const changes = new ClipChanges(store, vault());
    await changes.apply(A, () => ({ symbol: "NQ" }));
    await addClipIn(join(clipsRoot, COPIED), COPIED, recorded(2));
    for (const [path, content] of backup) putBack(path, content);
    await addClipIn(join(clipsRoot, RECORDED_SINCE), RECORDED_SINCE, recorded(3));
    for (const quantity of [2, 3]) await changes.apply(B, () => ({ quantity }));

    await reopen(clipsRoot);
    const told = ids().map((id) => store.getClip(id)!);
    expect(
      told.map(({ symbol, quantity, pnlTimeline }) => [symbol, quantity, pnlTimeline?.[0]?.pnl]),
    ).toEqual([
      ["NQ", 1, 1],
      ["ES1!", 3, 1],
      ["ES1!", 1, 2],
      ["ES1!", 1, 3],
    ]);
  });

  test("is no backup though the clock was ahead once, and its file has been written anew since", async () => {
    const now = Date.now();
    onTestFinished(() => void vi.useRealTimers());
    vi.setSystemTime(now + 24 * 3_600_000);
    await addClipIn(join(clipsRoot, A), A);
    vi.setSystemTime(now);
    appendFileSync(clipsPath(), "damaged\n");
    await reopen(clipsRoot);
    await new ClipChanges(store, vault()).apply(A, () => ({ symbol: "NQ" }));
    await reopen(clipsRoot);
    expect(readFileSync(clipsPath(), "utf8")).not.toContain("damaged");
    expect(store.isFromBackup(await ownLibraryTimeIn(clipsRoot))).toBe(false);
  });

  test("whose drive was not there at first is built again once it is", async () => {
    await addClipIn(join(clipsRoot, A), A);
    writeFileSync(clipsPath(), "{");
    await reopen(join(drive, "unplugged"));
    await store.updateSettings({ overlayEnabled: false });
    await reopen(clipsRoot);
    expect(ids()).toEqual([A]);
  });
});

describe("passes", () => {
  test("an unchanged disk is judged once", async () => {
    await addClipIn(join(clipsRoot, "a"), "a");
    mkdirSync(join(clipsRoot, "unknown"));
    writeFileSync(join(clipsRoot, ".hidden"), "");
    now = 5;
    await reconciler.run();
    now = 10;
    await reconciler.run();
    const at = new Date(5).toISOString();
    expect(reconciler.lastReport()).toEqual({ at, folders: 3, orphanFolders: 1, removed: 0 });
  });

  test("a focus joins the pass in flight and waits 1.5 s for the next", async () => {
    const pass = reconciler.run();
    expect(await reconciler.onFocus()).toBe(await pass);
    now = 1499;
    expect(await reconciler.onFocus()).toBeUndefined();
    now = 1500;
    expect(await reconciler.onFocus()).toEqual({ removedIds: [] });
  });
});

test("recordings get the picture that they lack, and keep what was changed while it was made", async () => {
  const segments = [{ path: "1", initializationPath: "0", startedAt: 0, endedAt: 1, durationSeconds: 1 }];
  const still = join(drive, "still.jpg");
  writeFileSync(still, "jpg");
  await addClip("bare", { segments });
  await addClip("unreadable", { segments, thumbnailPath: `${still} is gone` });
  await addClip("has one", { segments, thumbnailPath: still });
  await addClip("without footage");
  await addClip("merged", { rawPath: join(drive, "joined.mp4") });
  const createClipThumbnail = async ({ id }: ClipRecord) => {
    if (id === "merged") return still;
    if (id !== "bare") return undefined;
    await addClip(id, { segments, symbol: "named meanwhile" });
    return still;
  };
  const clips = new ClipChanges(store, new ClipVault(clipsRoot));
  const told: ClipRecord[] = [];
  clips.on("changed", (clip) => told.push(clip));
  expect(await backfillThumbnails(store, clips, { createClipThumbnail })).toEqual({
    generated: 2,
    failed: 1,
  });
  expect(told.map(({ id }) => id).sort()).toEqual(["bare", "merged"]);
  expect(store.getClip("bare")).toMatchObject({ symbol: "named meanwhile", thumbnailPath: still });
});

test("an export that begins while the older clips are read is not taken for one that the last exit cut off", async () => {
  const folderOf = (id: string) => join(clipsRoot, `clip-${id}`);
  const ids = Array.from({ length: 101 }, (_, index) => `${String(index).padStart(8, "0")}${A.slice(8)}`);
  for (const id of ids) await addClipIn(folderOf(id), id);
  store = new ClipStore(join(drive, "..", "state.json"), { logger: silentLogger });
  await store.load();
  const libraryTime = await libraryTimeIn(clipsRoot);
  const [id] = store.newestClips(1).map((clip) => clip.id);
  await new ClipChanges(store, vault()).apply(id!, () => ({ status: "rendering" }));
  store.readRest();
  await store.whole;
  await followFoundFolders(store, clipsRoot, { isStart: true, libraryTime });
  expect(store.getClip(id!)!.status).toBe("rendering");
});
