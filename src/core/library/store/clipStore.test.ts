import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { beforeEach, describe, expect, onTestFinished, test } from "vitest";
import type { ListedClip } from "#model/clip.ts";
import { DEFAULT_SETTINGS } from "#model/settings.ts";
import { silentLogger } from "../../common/index.ts";
import { ClipStore, clipIdForSession, followFoundFolders } from "../index.ts";
import { writeSidecar } from "../sidecar.ts";
import { rawClip, temporaryFolder } from "../testing/clips.ts";

let path: string;
beforeEach(() => {
  path = join(temporaryFolder(onTestFinished), "user-data", "velmora-state.json");
});

const openStore = (options = {}) =>
  new ClipStore(path, { logger: silentLogger, retryDelayMilliseconds: 1, ...options });

function put(content: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
}

async function load(content: unknown) {
  put(content);
  const store = openStore();
  return { store, report: await store.load() };
}

const verified = { durationSeconds: 1, width: 2, height: 2, codec: "h264" };
const onDisk = () => JSON.parse(readFileSync(path, "utf8"));
const OWN_FILES = /^velmora-(state\.json|clips\.jsonl|clips-\w+\.lists)$/;
const namesBeside = () => readdirSync(dirname(path)).filter((name) => !OWN_FILES.test(name));
const clipsPath = () => join(dirname(path), "velmora-clips.jsonl");

/** What the next start will find. */
async function clipsOnDisk() {
  const store = openStore();
  await store.load();
  return store.getClips();
}

/** Puts a folder where the library's file belongs, so that the file can be neither read nor replaced. */
function occupy(file = path): void {
  mkdirSync(join(file, "occupied"), { recursive: true });
}

const openTrade = {
  sessionId: "s",
  clipId: "c",
  symbol: "ES",
  side: "long" as const,
  quantity: 1,
  entryPrice: null,
  openedAt: "2026-03-02T14:30:00.000Z",
  markers: [],
  updatedAt: "2026-03-02T14:30:00.000Z",
};

describe("reading", () => {
  const looseEdit = {
    sourceDurationSeconds: 5,
    estimatedDurationSeconds: -1,
    segments: [],
    overlays: [
      { id: "o", text: "Hi", startSeconds: 0, endSeconds: 5, position: "top" as const, x: 1.2, fontSize: 2 },
    ],
    updatedAt: "2026-01-01T10:00:00.000Z",
  };

  test("a first start has an empty library, and the first clip creates the file", async () => {
    const store = openStore();
    expect(await store.load()).toEqual({ status: "empty", clipCount: 0 });
    await store.upsertClip(rawClip({ id: "a" }));
    expect(await clipsOnDisk()).toEqual([rawClip({ id: "a" })]);
    await store.updateSettings({});
    const content = {
      schemaVersion: 5,
      settings: DEFAULT_SETTINGS,
      deletedClipIds: [],
      unfinishedDeletions: [],
    };
    expect(readFileSync(path, "utf8")).toBe(`${JSON.stringify(content, null, 2)}\n`);
  });

  test.each([
    ["half a file", '{"schemaVersion": 4, "clips": [{"id"', "is not valid JSON"],
    ["an empty file", "", "is not valid JSON"],
    ["zeros after a power cut", "\0".repeat(64), "is not valid JSON"],
    ["a list", "[]", "does not contain a Velmora state object."],
    ["null", "null", "does not contain a Velmora state object."],
  ])("%s is moved aside, never replaced", async (_, content, fault) => {
    const { store, report } = await load(content);
    expect(report).toMatchObject({ status: "recovered", clipCount: 0 });
    expect(report.error).toContain(fault);
    expect(report.error).toMatch(
      ` The file was preserved at ${report.quarantinePath}; no clips were deleted.`,
    );
    await store.upsertClip(rawClip({ id: "new" }));
    expect(readFileSync(report.quarantinePath!, "utf8")).toBe(content);
  });

  test("a file saved by an editor with a byte-order mark loads", async () => {
    const { report } = await load(
      `\uFEFF${JSON.stringify({ schemaVersion: 4, clips: [rawClip({ id: "a" })] })}`,
    );
    expect(report).toEqual({ status: "loaded", clipCount: 1, migratedFrom: 4 });
  });

  test("what a killed write left is cleared away, and nothing else", async () => {
    put({});
    const others = [`${path}.corrupt-2026.json`, `${path}.1.bak`, join(dirname(path), "notes.1.2.tmp")];
    for (const file of [`${path}.4711.12.tmp`, ...others]) writeFileSync(file, "half");
    await load({ schemaVersion: 4, clips: [] });
    expect(namesBeside().sort()).toEqual(others.map((file) => basename(file)).sort());
  });

  test("an unreadable record is preserved as it was stored and costs no other", async () => {
    const broken = { symbol: "no id", note: "kept" };
    const { report } = await load({ schemaVersion: 4, clips: [broken, rawClip({ id: "a" })] });
    expect(report).toMatchObject({ status: "loaded", clipCount: 1, rejectedClipCount: 1 });
    expect(report.error).toBe(
      `Velmora could not read 1 stored clip record(s); they were preserved at ${report.rejectedClipPath}.`,
    );
    expect(JSON.parse(readFileSync(report.rejectedClipPath!, "utf8"))).toEqual([broken]);
  });

  test("an edit that cannot be read stays in a copy, made before the first write", async () => {
    const stored = {
      schemaVersion: 4,
      clips: [{ ...rawClip({ id: "a" }), userEdit: { segments: "woven" } }],
    };
    const { store, report } = await load(stored);
    expect(report).toMatchObject({ status: "loaded", clipCount: 1 });
    expect(store.getClip("a")).toEqual(rawClip({ id: "a" }));
    const copies = namesBeside();
    expect(copies).toHaveLength(1);
    expect(JSON.parse(readFileSync(join(dirname(path), copies[0]!), "utf8"))).toEqual(stored);
  });

  test("what cannot be read is told and kept once, not at every start", async () => {
    const store = openStore();
    await store.upsertClip(rawClip({ id: "a" }));
    await store.upsertClip(rawClip({ id: "b" }));
    const readable = readFileSync(clipsPath(), "utf8");
    const stored = (clip: object) => `${JSON.stringify(["c", 1, 0, clip])}\n`;
    const unreadable = `torn\n${stored({ id: "c" })}${stored({ ...rawClip({ id: "c" }), userEdit: "woven" })}`;
    writeFileSync(clipsPath(), readable.replace('"id":"b"', '"id":7') + unreadable);

    const start = async () => {
      const next = openStore();
      const { rejectedClipCount } = await next.load();
      await next.upsertClip(rawClip({ id: "a" }));
      return [rejectedClipCount, next.getClipIds().sort(), namesBeside().length];
    };
    expect(await start()).toEqual([1, ["a", "c"], 2]);
    expect(await start()).toEqual([undefined, ["a", "c"], 2]);
    const original = namesBeside().find((name) => name.includes("original"))!;
    expect(readFileSync(join(dirname(path), original), "utf8")).toContain(unreadable);
  });

  test.each<[string, object, object]>([
    ["an unknown key is dropped", { extra: 1 }, {}],
    ["an edit is kept that could not be saved any more", { userEdit: looseEdit }, { userEdit: looseEdit }],
    ["an unreadable merge is dropped alone", { merge: { parts: [] }, verified: undefined }, {}],
    [
      "what cannot be read of an edit or an export is dropped alone",
      {
        userEdit: { segments: [{ start: 0, end: 1, speed: 1, kind: "sparkle" }] },
        lastExport: { settings: "of a later version" },
        pnlTimeline: [{ atSeconds: 1, pnl: 5, unit: "USD" }],
      },
      { pnlTimeline: [{ atSeconds: 1, pnl: 5, unit: "USD" }] },
    ],
    [
      "footage that is no list of segments is named",
      { segments: undefined, segmentPaths: ["/old/1.mp4", "/old/2.mp4"] },
      {
        hasGaps: true,
        status: "failed",
        failureReason:
          "Recorded by an earlier Velmora build whose segment index is not compatible with fragmented MP4 " +
          "capture. The original files are still on disk: /old/1.mp4, /old/2.mp4",
      },
    ],
    ["missing basics are filled in", { markers: null, template: "?", status: "?", hasGaps: undefined }, {}],
  ])("a record loads: %s", async (_, stored, expected) => {
    const { store } = await load({ schemaVersion: 4, clips: [{ ...rawClip({ id: "a" }), ...stored }] });
    expect(store.getClip("a")).toEqual({ ...rawClip({ id: "a" }), ...expected });
  });

  test("settings are read field by field", async () => {
    const stored = {
      bufferSeconds: 5000,
      captureFps: 25,
      autoModeEnabled: false,
      cameraDevice: null,
      recordMode: "rolling",
      defaultLayoutId: "  mine ",
      captureRegion: { x: 0.5, y: 0, width: 0.6, height: 1 },
      exportSettings: { resolution: 720, quality: "high", destinationDirectory: "/exports" },
      guides: {
        welcomeCompleted: true,
        tutorials: { " padded": {}, me: { home: { status: "?", step: "1" } } },
      },
    };
    const { store } = await load({ schemaVersion: 4, settings: stored, clips: [] });
    expect(store.getSettings()).toEqual({
      ...DEFAULT_SETTINGS,
      bufferSeconds: 5000,
      recordMode: "rolling",
      defaultLayoutId: "mine",
      exportSettings: { ...DEFAULT_SETTINGS.exportSettings, quality: "high" },
      guides: { welcomeCompleted: true, tutorials: { me: {} } },
    });
  });

  test("no stored mode outlasts the end of cloud rendering, and no clip is silent for another's export", async () => {
    const exportSettings = { exportMode: "cloud", includeCameraAudio: false, quality: "high" } as const;
    const { store } = await load({ schemaVersion: 4, settings: { exportSettings }, clips: [] });
    const unchosen = { ...DEFAULT_SETTINGS.exportSettings, quality: "high" };
    expect(store.getSettings().exportSettings).toEqual(unchosen);
    await store.updateSettings({ exportSettings });
    expect(store.getSettings().exportSettings).toEqual({ ...unchosen, exportMode: "cloud" });
    expect((await load(onDisk())).store.getSettings().exportSettings.exportMode).toBe("cloud");
    await store.updateSettings({ cloudRenderingEnabled: false });
    expect(store.getSettings().exportSettings).toEqual(unchosen);
  });

  test.each([
    [undefined, 120, 30, 15, 5],
    [1, 120, 20, 120, 20],
    [2, 120, 30, 120, 30],
  ])(
    "version %s with pre-roll %i and post-roll %i",
    async (schemaVersion, preRollSeconds, postRollSeconds, pre, post) => {
      const { store } = await load({ schemaVersion, settings: { preRollSeconds, postRollSeconds } });
      expect(store.getSettings()).toMatchObject({ preRollSeconds: pre, postRollSeconds: post });
    },
  );

  test("half an open-trade snapshot is never used", async () => {
    const whole = await load({ schemaVersion: 4, clips: [], openTrade });
    expect(whole.store.getOpenTrade()).toEqual(openTrade);
    const { entryPrice: _, ...half } = openTrade;
    const { store } = await load({ schemaVersion: 4, clips: [], openTrade: half });
    expect(store.getOpenTrade()).toBeUndefined();
  });

  test("an open trade is kept until it is cleared, and its position until somebody has looked for it", async () => {
    const { store } = await load({ schemaVersion: 4, clips: [], openTrade });
    const reopen = async () => {
      const next = openStore();
      await next.load();
      return [next.getOpenTrade(), next.getOpenPosition()];
    };
    const position = {
      ...{ clipId: "a", symbol: "ES1!", position: -5, price: 5000, entryPriceTolerance: 1 },
      heldSince: openTrade.openedAt,
    };
    const state = statSync(path);
    await store.setOpenTrade({ ...openTrade, quantity: 5 }, position);
    // The state file was not written again, which takes long after years: it has the ids of all deleted clips.
    expect(statSync(path).ino).toBe(state.ino);
    expect(await reopen()).toEqual([{ ...openTrade, quantity: 5 }, position]);
    await store.clearOpenTrade();
    expect(await reopen()).toEqual([undefined, position]);
    store.forgetOpenPosition();
    await store.flush();
    expect(await reopen()).toEqual([undefined, undefined]);
  });

  test("an export cut off by the last exit has failed, also where an earlier video is there, and is written so", async () => {
    const exportPath = join(dirname(dirname(path)), "export.mp4");
    writeFileSync(exportPath, "12345678");
    const clip = rawClip({ id: "a", status: "rendering", exportPath, verified, failureReason: "old" });
    const { store, report } = await load({ schemaVersion: 4, clips: [clip] });
    expect(report.interruptedRenderCount).toBe(1);
    expect(store.getClip("a")).toMatchObject({
      status: "failed",
      failureReason: expect.stringContaining("The export was interrupted when Velmora closed."),
      exportPath,
    });
    expect(await clipsOnDisk()).toMatchObject([{ status: "failed" }]);
  });
});

describe("ids that tell the session", () => {
  const legacyId = "clip-session-1700000000000-1";
  const newId = "94792a7a-8688-576e-956a-be1455d57c79";

  function legacyClip() {
    const clips = join(dirname(dirname(path)), "Clips");
    const directory = join(clips, legacyId);
    const clip = rawClip({
      id: legacyId,
      rawPath: join(directory, "preview.mp4"),
      webcamPath: "/elsewhere/camera.webm",
      vault: { directory, adoptedAt: "2026-01-01", fileCount: 1, sourceBytes: 1, cameraCopied: false },
    });
    return { clip, directory, moved: join(clips, newId) };
  }

  test("a clip moves with its folder and paths", async () => {
    const { clip, directory, moved } = legacyClip();
    mkdirSync(directory, { recursive: true });
    const { store, report } = await load({
      schemaVersion: 3,
      clips: [clip],
      deletedClipIds: ["clip-session-2"],
    });
    expect(report).toMatchObject({
      migratedFrom: 3,
      clipIdMigration: { migrated: 1, directoriesRenamed: 1 },
    });
    expect(store.getClip(newId)).toEqual({
      ...clip,
      id: newId,
      rawPath: join(moved, "preview.mp4"),
      vault: { ...clip.vault, directory: moved },
    });
    expect(existsSync(moved)).toBe(true);
    expect(store.isClipDeleted(clipIdForSession("session-2"))).toBe(true);
    expect(await clipsOnDisk()).toMatchObject([{ id: newId }]);
  });

  test("a folder moved by a start that ended before it could write so is found", async () => {
    const { clip, moved } = legacyClip();
    mkdirSync(moved, { recursive: true });
    await writeSidecar(moved, clip);
    const { store } = await load({ clips: [clip] });
    await followFoundFolders(store, dirname(moved), { isStart: true });
    expect(store.getClip(newId)?.vault?.directory).toBe(moved);
  });

  test("a folder that cannot be moved keeps its clip playing", async () => {
    const { clip, directory, moved } = legacyClip();
    mkdirSync(directory, { recursive: true });
    mkdirSync(join(moved, "occupied"), { recursive: true });
    const { store, report } = await load({ clips: [clip] });
    expect(report.clipIdMigration?.directoryFailures).toEqual([expect.stringContaining(`${directory}: `)]);
    expect(store.getClip(newId)).toEqual({ ...clip, id: newId });
  });

  test("of two records of one trade the first stays", async () => {
    const { store, report } = await load({
      clips: [rawClip({ id: newId, symbol: "first" }), rawClip({ id: legacyId, symbol: "second" })],
    });
    expect(report.clipIdMigration).toMatchObject({ migrated: 0, superseded: 1 });
    expect(store.getClips()).toMatchObject([{ id: newId, symbol: "first" }]);
  });
});

describe("changing", () => {
  test("a change is seen at once, and every write holds all changes made before it", async () => {
    const store = openStore();
    const writes = [store.upsertClip(rawClip({ id: "a" })), store.upsertClip(rawClip({ id: "b" }))];
    expect(store.getClip("b")).toBeDefined();
    await Promise.all(writes);
    await store.upsertClip(rawClip({ id: "a", symbol: "NQ" }));
    expect(await clipsOnDisk()).toMatchObject([{ id: "a", symbol: "NQ" }, { id: "b" }]);
    expect(namesBeside()).toEqual([]);
  });

  test("changes made together are answered once they are on the disk", async () => {
    const store = openStore();
    const ids = Array.from({ length: 50 }, (_, index) => `clip-${index}`);
    const idsOnDisk = async () => (await clipsOnDisk()).map(({ id }) => id);
    await Promise.all(
      ids.map(async (id) => {
        await store.upsertClip(rawClip({ id }));
        expect(await idsOnDisk()).toContain(id);
      }),
    );
  });

  test("a deleted clip never comes back", async () => {
    const store = openStore();
    await store.upsertClip(rawClip({ id: "a" }));
    expect(await store.removeClip("unknown")).toBe(false);
    expect(await store.removeClip("a")).toBe(true);
    await store.upsertClip(rawClip({ id: "a" }));
    expect(store.getClips()).toEqual([]);
    expect([await clipsOnDisk(), onDisk().deletedClipIds]).toEqual([[], ["a"]]);
  });

  test("callers hold copies only", async () => {
    const store = openStore();
    const clip = rawClip({ id: "a" });
    await store.upsertClip(clip);
    clip.symbol = "changed";
    store.getClip("a")!.symbol = "changed";
    store.getClips()[0]!.symbol = "changed";
    expect(store.getClip("a")?.symbol).toBe("ES1!");
  });

  test("clips are listed newest first, a merged one by when it was made", async () => {
    const store = openStore();
    const merge = { mergedAt: "2026-03-05", parts: [], join: "copy" as const };
    await store.upsertClip(rawClip({ id: "merged", closedAt: "2026-03-01", merge }));
    await store.upsertClip(rawClip({ id: "older", closedAt: "2026-03-02" }));
    await store.upsertClip(rawClip({ id: "newer", closedAt: "2026-03-03" }));
    expect(store.getClips().map(({ id }) => id)).toEqual(["merged", "newer", "older"]);
  });

  test("settings that cannot be written are said to be unsaved, and a dismissed guide stays", async () => {
    const store = openStore();
    occupy();
    const reason = `Velmora could not write ${path}: `;
    await expect(
      store.updateSettings({ cameraEnabled: true, guides: { welcomeCompleted: true } }),
    ).rejects.toThrow(`Velmora could not save your settings: ${reason}`);
    expect(store.getLastWriteError()).toContain(reason);
    expect(store.getSettings()).toMatchObject({ cameraEnabled: true, guides: { welcomeCompleted: false } });
    expect(namesBeside()).toEqual([]);

    rmSync(path, { recursive: true });
    await store.updateSettings({ exportSettings: { quality: "high" } });
    const { ino } = statSync(path);
    await store.updateSettings({ exportSettings: { quality: "high" } });
    // It was not written again, which takes long after years: it has the ids of all deleted clips.
    expect(statSync(path).ino).toBe(ino);
    expect(store.getLastWriteError()).toBeUndefined();
    expect(onDisk().settings).toMatchObject({
      cameraEnabled: true,
      guides: { welcomeCompleted: true },
      exportSettings: { quality: "high", resolution: 1080 },
    });
  });
});

test("what could not be written is tried once more when the application ends", async () => {
  const store = openStore();
  occupy(clipsPath());
  await expect(store.upsertClip(rawClip({ id: "a" }))).rejects.toThrow("could not write");
  rmSync(clipsPath(), { recursive: true });
  await store.close();
  expect(await clipsOnDisk()).toMatchObject([{ id: "a" }]);
});

describe("a library that cannot be read for a while", () => {
  const stored = { schemaVersion: 4, clips: [rawClip({ id: "old", symbol: "edited" })] };

  /** A folder stands in the file's place: reading that fails even for an administrator. */
  async function startBlind() {
    occupy();
    const store = openStore();
    const report = await store.load();
    expect(report).toMatchObject({ status: "recovered", clipCount: 0 });
    expect(report.error).toContain(`Velmora could not read ${path}: `);
    return store;
  }

  test("is waited for at the start", async () => {
    // A link to a folder cannot be read either, and a file can take its place in one step.
    const [readable, folder] = [`${path} readable`, `${path} folder`];
    mkdirSync(folder, { recursive: true });
    symlinkSync(folder, path, "file");
    const loading = new ClipStore(path, { logger: silentLogger }).load();
    await pause(300);
    writeFileSync(readable, JSON.stringify(stored));
    renameSync(readable, path);
    expect(await loading).toMatchObject({ status: "loaded", clipCount: 1 });
  });

  test("stays as it is when it turns up later, and a change says that it was not saved", async () => {
    const store = await startBlind();
    rmSync(path, { recursive: true });
    put(stored);
    await store.upsertClip(rawClip({ id: "new" }));
    await expect(store.updateSettings({})).rejects.toThrow("Restart Velmora to get your clips back.");
    expect(onDisk()).toEqual(stored);
    expect((await clipsOnDisk()).map(({ id }) => id).sort()).toEqual(["new", "old"]);
  });

  test("is moved aside when it stays unreadable", async () => {
    const store = await startBlind();
    await store.updateSettings({ overlayEnabled: false });
    expect(onDisk().settings.overlayEnabled).toBe(false);
    const [aside] = namesBeside();
    expect(existsSync(join(dirname(path), aside!, "occupied"))).toBe(true);
  });

  test("is never written over when it cannot be moved either", async () => {
    // With so long a name a temporary file can still be made beside it, but no copy of the damaged file.
    path = join(dirname(path), `${"long".repeat(57)}.json`);
    const { store, report } = await load("damaged");
    expect(report.error).toContain(" The file could not be moved aside, so nothing was written over it.");
    await expect(store.updateSettings({})).rejects.toThrow("nothing was written over it");
    expect(readFileSync(path, "utf8")).toBe("damaged");
  });
});

describe("a library that grows", () => {
  const trade = (n: number, readings = 1000) =>
    rawClip({
      id: `clip-${n}`,
      closedAt: new Date(Date.UTC(2026, 0, 1) + n * 60_000).toISOString(),
      pnlTimeline: Array.from({ length: readings }, (_, at) => ({
        atSeconds: at,
        pnl: (at * n) % 997,
        unit: "USD",
      })),
    });
  const sizes = () =>
    readdirSync(dirname(path)).reduce((sum, name) => sum + statSync(join(dirname(path), name)).size, 0);

  test("writes an edit without what grows with the trade, and reads all of it again", async () => {
    const store = openStore();
    await Promise.all(Array.from({ length: 50 }, (_, n) => store.upsertClip(trade(n))));
    const before = sizes();
    await store.upsertClip({ ...store.getClip("clip-7")!, symbol: "NQ" });
    expect(sizes() - before).toBeLessThan(1000);
    expect((await clipsOnDisk()).find(({ id }) => id === "clip-7")).toEqual({ ...trade(7), symbol: "NQ" });
  });

  test("gives back the room of what is outdated, and loses nothing by that", async () => {
    const store = openStore();
    await store.upsertClip(trade(1));
    const note = "x".repeat(2_000_000);
    for (let n = 0; n < 30; n += 1)
      await store.upsertClip({ ...trade(2, 1000 + n), failureReason: note + n });
    expect(sizes()).toBeLessThan(45_000_000);
    await store.upsertClip(trade(3));
    expect(store.getClip("clip-1")).toEqual(trade(1));
    expect((await clipsOnDisk()).map(({ id, failureReason }) => [id, failureReason?.slice(-2)])).toEqual([
      ["clip-3", undefined],
      ["clip-2", "29"],
      ["clip-1", undefined],
    ]);
    expect((await clipsOnDisk())[1]!.pnlTimeline).toHaveLength(1029);
  });

  test("shows its newest clips before the others are read, and knows every clip that is asked for", async () => {
    const store = openStore();
    const count = 600;
    const closedAt = (n: number) => new Date(Date.parse("2026-01-01") + n * 60_000).toISOString();
    const cutOff = { status: "rendering" as const };
    const clip = (n: number) => ({
      ...trade(n, 1),
      closedAt: closedAt(n),
      ...([1, 597].includes(n) && cutOff),
    });
    // An upload of old clips has written them again, the oldest last.
    for (const n of Array.from({ length: count }, (_, n) => count - 1 - n)) void store.upsertClip(clip(n));
    await store.close();
    const opened = openStore();
    expect(await opened.load()).toMatchObject({ clipCount: count });
    expect(opened.isWhole).toBe(false);
    const isEven = ({ id }: ListedClip) => Number(id.slice(5)) % 2 === 0;
    expect(opened.newestClips(2, isEven).map(({ id }) => id)).toEqual(["clip-598", "clip-596"]);
    expect(opened.getClip("clip-0")).toEqual(clip(0));
    opened.readRest();
    await opened.whole;
    expect(opened.listClips()).toHaveLength(count);
    expect(opened.getLoadReport().interruptedRenderCount).toBe(2);
  });
});
