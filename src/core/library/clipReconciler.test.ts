import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { silentLogger } from "../common/index.ts";
import { backfillRecoveredThumbnails, ClipReconciler, ClipStore, ClipVault } from "./index.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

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

async function addClipIn(directory: string, id: string): Promise<void> {
  mkdirSync(directory, { recursive: true });
  const vault = { directory, adoptedAt: "2026", fileCount: 0, sourceBytes: 0, cameraCopied: false };
  await addClip(id, { vault });
  await new ClipVault(clipsRoot).writeSidecar(store.getClip(id)!);
}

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

  test("no clip whose folder the user has renamed, which gets its name back", async () => {
    for (const id of ["renamed", "moved away"]) await addClipIn(join(clipsRoot, id), id);
    renameSync(join(clipsRoot, "renamed"), join(clipsRoot, "my best trade"));
    renameSync(join(clipsRoot, "moved away"), join(drive, "moved away"));
    expect(await reconciler.run()).toEqual({ removedIds: ["moved away"] });
    expect(readdirSync(clipsRoot)).toEqual(["renamed"]);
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

  test("nothing of either place when Velmora has made its folders on the empty mount point", async () => {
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
  const footageIn = (directory: string) => {
    const segment = { startedAt: 0, endedAt: 1, durationSeconds: 1 };
    return [
      { ...segment, path: join(directory, "source", "1.m4s"), initializationPath: join(directory, "0.mp4") },
    ];
  };
  async function recordIn(root: string, ...names: string[]): Promise<void> {
    for (const id of names) {
      const directory = join(root, id);
      await addClipIn(directory, id);
      await store.upsertClip({ ...store.getClip(id)!, segments: footageIn(directory) });
      await new ClipVault(root).writeSidecar(store.getClip(id)!);
    }
  }
  const footageOf = (id: string) => store.getClip(id)!.segments[0]!.path;

  test("every clip of a library that was moved, whatever stays behind in the old place", async () => {
    await recordIn(clipsRoot, "a", "b");
    const newRoot = join(drive, "new home", "Velmora", "Clips");
    mkdirSync(join(drive, "new home"));
    const moved = new ClipReconciler(store, newRoot);
    renameSync(join(drive, "Velmora"), join(drive, "unplugged"));
    mkdirSync(clipsRoot, { recursive: true });
    expect(await moved.run()).toEqual({ removedIds: [] });
    renameSync(join(drive, "unplugged"), join(drive, "new home", "Velmora"));
    expect(await moved.run()).toEqual({ removedIds: [] });
    expect(["a", "b"].map(footageOf)).toEqual(["a", "b"].map((id) => join(newRoot, id, "source", "1.m4s")));
    rmSync(join(newRoot, "a"), { recursive: true });
    expect(await moved.run()).toEqual({ removedIds: ["a"] });
  });

  test("every clip with its picture when the user's own folder got another name", async () => {
    const rootOf = (user: string) => join(drive, user, "Videos", "Velmora", "Clips");
    const stillOf = (user: string) => join(drive, user, "Pictures", "a.jpg");
    await recordIn(rootOf("me"), "a");
    await store.upsertClip({ ...store.getClip("a")!, thumbnailPath: stillOf("me") });
    renameSync(join(drive, "me"), join(drive, "you"));
    await new ClipReconciler(store, rootOf("you")).run();
    expect([footageOf("a"), store.getClip("a")!.thumbnailPath]).toEqual([
      join(rootOf("you"), "a", "source", "1.m4s"),
      stillOf("you"),
    ]);
  });

  test.each([
    ["is damaged", () => "{"],
    ["is missing", () => undefined],
    ["lost one record", (text: string) => text.replace('"symbol"', '"lost"')],
  ])("every clip of a state file that %s", async (_, damage) => {
    await recordIn(clipsRoot, "a", "b", "renamed");
    const statePath = join(drive, "..", "state.json");
    const damaged = damage(readFileSync(statePath, "utf8"));
    rmSync(statePath);
    if (damaged) writeFileSync(statePath, damaged);
    renameSync(join(clipsRoot, "renamed"), join(clipsRoot, "my best trade"));
    const newRoot = join(drive, "moved too", "Clips");

    // The drive is not there at first, and the library is written meanwhile.
    const reopen = async () => {
      store = new ClipStore(statePath, { logger: silentLogger });
      await store.load();
      return new ClipReconciler(store, newRoot);
    };
    await (await reopen()).run();
    await store.updateSettings({ overlayEnabled: false });
    renameSync(join(drive, "Velmora"), join(drive, "moved too"));
    await (await reopen()).run();
    expect(ids()).toEqual(["a", "b", "renamed"]);
    expect(footageOf("renamed")).toBe(join(newRoot, "renamed", "source", "1.m4s"));

    // From then on, what no record names is somebody else's.
    const directory = join(newRoot, "foreign");
    mkdirSync(directory);
    const clip = { ...store.getClip("a")!, id: "foreign" };
    writeFileSync(join(directory, "clip.json"), JSON.stringify({ clip }));
    await (await reopen()).run();
    expect(ids()).toEqual(["a", "b", "renamed"]);
  });

  test("a deleted clip whose folder the user puts back, but not while it is being deleted", async () => {
    await recordIn(clipsRoot, "a", "b");
    const trash = join(drive, "trash");
    let nameInTrash = "";
    const moveToTrash = async (path: string) => {
      await reconciler.run();
      nameInTrash = basename(path);
      renameSync(path, trash);
    };
    const vault = new ClipVault(clipsRoot, { moveToTrash });
    const found: string[][] = [];
    reconciler.on("found", (clips) => found.push(clips.map(({ id }) => id)));
    await reconciler.whileDeleting("a", async () => {
      await store.removeClip("a");
      await reconciler.run();
      expect(ids()).toEqual(["b"]);
      await vault.remove("a");
    });
    await reconciler.run();
    expect([ids(), found]).toEqual([["b"], []]);

    expect(nameInTrash).toMatch(/^ES1-2026-\d\d-\d\d-\d\d-\d\d-\d\d a$/);
    renameSync(trash, join(clipsRoot, nameInTrash));
    await reconciler.run();
    expect([ids(), found]).toEqual([["a", "b"], [["a"]]]);
    expect(footageOf("a")).toBe(join(clipsRoot, "a", "source", "1.m4s"));
    await addClip("a", { symbol: "can be changed again" });
    expect(store.getClip("a")!.symbol).toBe("can be changed again");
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

test("recovered recordings get the still they lack, laid on the record as it is by then", async () => {
  const detection = {
    source: "tradingview-position-label" as const,
    evidence: ["Recovered from the native capture manifest after startup or capture shutdown."],
  };
  const segments = [{ path: "1", initializationPath: "0", startedAt: 0, endedAt: 1, durationSeconds: 1 }];
  const still = join(drive, "still.jpg");
  writeFileSync(still, "jpg");
  await addClip("recovered", { detection, segments });
  await addClip("unreadable", { detection, segments });
  await addClip("has one", { detection, segments, thumbnailPath: still });
  await addClip("captured", { segments });
  const createClipThumbnail = async ({ id }: ClipRecord) => {
    if (id !== "recovered") return undefined;
    await addClip(id, { detection, segments, symbol: "named meanwhile" });
    return still;
  };
  expect(await backfillRecoveredThumbnails(store, { createClipThumbnail })).toEqual({
    generated: 1,
    failed: 1,
  });
  expect(store.getClip("recovered")).toMatchObject({ symbol: "named meanwhile", thumbnailPath: still });
});
