import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  ClipChanges,
  ClipReconciler,
  ClipStore,
  ClipVault,
  defaultClipsRoot,
  followFoundFolders,
} from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { likelyClip } from "#core/library/testing/likelyClips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { ClipMedia } from "./clipMedia.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** Two computers of one trader, each with a library of its own. A sync program keeps their "Videos" the same. */

const [A, B] = ["a", "b"].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`) as [
  string,
  string,
];

class Computer {
  readonly videos: string;
  private readonly clipsRoot: string;
  private store!: ClipStore;
  private clips!: ClipChanges;
  private media!: ClipMedia;

  constructor(private readonly home: string) {
    this.videos = join(home, "Videos");
    this.clipsRoot = defaultClipsRoot(this.videos);
    mkdirSync(this.clipsRoot, { recursive: true });
  }

  async start(): Promise<void> {
    vi.stubEnv("VELMORA_HOME", this.home);
    const store = new ClipStore(join(this.home, "velmora-state.json"));
    await store.load();
    const vault = new ClipVault(this.clipsRoot, { libraryTime: () => store.writtenAt });
    await followFoundFolders(store, this.clipsRoot, { isStart: true });
    expect(await new ClipReconciler(store, this.clipsRoot).run()).toEqual({ removedIds: [] });
    const clips = new ClipChanges(store, vault);
    const services = {
      ...{ store, clips, vault },
      previews: { pathOf: (id: string) => join(vault.directoryFor(id), "preview.mp4") },
      room: {
        forCopy: (_clip: ClipRecord, _path: string, _signal: AbortSignal, work: () => unknown) => work(),
      },
      renderer: { materializeClipPreview: joinFragments },
    };
    const events = { send() {}, notify() {} } as unknown as PageEvents;
    this.media = new ClipMedia(services as unknown as Services, events);
    Object.assign(this, { store, clips });
  }

  async record(id: string): Promise<void> {
    vi.stubEnv("VELMORA_HOME", this.home);
    const segments = [0, 1, 2].map((second) => {
      const path = join(this.home, `${id}-${second}.m4s`);
      writeFileSync(path, "media");
      return { path, initializationPath: path, startedAt: second, endedAt: second + 1, durationSeconds: 1 };
    });
    const clip = rawClip({ id, segments, durationSeconds: 3, webcamHasAudio: true });
    await this.store.upsertClip(clip);
    await this.media.adopt(clip);
  }

  /** As the editor does. */
  async open(id: string): Promise<ClipRecord> {
    vi.stubEnv("VELMORA_HOME", this.home);
    const clip = await this.media.latest(id);
    return clip.rawPath ? clip : this.media.ensurePreview(clip);
  }

  change(id: string, change: (latest: ClipRecord) => Partial<ClipRecord>): Promise<ClipRecord> {
    vi.stubEnv("VELMORA_HOME", this.home);
    return this.clips.apply(id, change);
  }

  read = (id: string): ClipRecord => this.store.getClip(id)!;
}

/** A fragment that is not there is lost, as in a real preview. */
async function joinFragments({ segments }: ClipRecord, path: string) {
  const here = segments.map((segment) => existsSync(segment.path));
  writeFileSync(path, `${here.filter(Boolean).length} fragments`);
  const lostFootage = here.flatMap((isHere, second) => (isHere ? [] : { start: second, end: second + 1 }));
  return { path, lostFootage };
}

/** Brings each file to where it is missing or older, but for those that are still on their way. */
function sync(computers: readonly Computer[], onTheirWay = /^$/): void {
  const places = computers.map(({ videos }) => videos);
  const files = places.flatMap((videos) =>
    readdirSync(videos, { recursive: true, encoding: "utf8" }).filter((name) =>
      statSync(join(videos, name)).isFile(),
    ),
  );
  const timeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  for (const name of new Set(files)) {
    if (onTheirWay.test(name)) continue;
    const [older, newer] = places.map((videos) => join(videos, name)).sort((a, b) => timeOf(a) - timeOf(b));
    if (timeOf(older!) === timeOf(newer!)) continue;
    mkdirSync(dirname(older!), { recursive: true });
    rmSync(older!, { force: true });
    cpSync(newer!, older!, { preserveTimestamps: true });
  }
}

async function twoComputers() {
  const folder = temporaryFolder(onTestFinished);
  onTestFinished(() => void vi.unstubAllEnvs());
  const [desk, laptop] = ["desk", "laptop"].map((name) => new Computer(join(folder, name)));
  const both = [desk!, laptop!];
  await desk!.start();
  for (const id of [A, B]) await desk!.record(id);
  return { desk: desk!, laptop: laptop!, both };
}

const editedAt = (updatedAt: string) => ({
  userEdit: {
    ...{ sourceDurationSeconds: 3, estimatedDurationSeconds: 1, overlays: [], updatedAt },
    segments: [{ start: 0, end: 1, speed: 1, kind: "context" as const }],
  },
});

/** What the trader does with a clip: cuts it, names it, leaves the voice out, exports it. */
const finished = (latest: ClipRecord): Partial<ClipRecord> => {
  const { lastExport } = likelyClip(0, dirname(latest.vault!.directory));
  const exportPath = join(latest.vault!.directory, "exports", "a.mp4");
  return {
    ...editedAt("2026-02-01T10:00:00.000Z"),
    ...{ symbol: "NQ", symbolEditedAt: "2026-02-01T10:00:00.000Z", status: "ready", exportPath },
    lastExport: { ...lastExport!, outputPath: exportPath, completedAt: "2026-02-01T10:01:00.000Z" },
    autoEdit: withVoice(latest, false),
  };
};

const isFinished = {
  symbol: "NQ",
  status: "ready",
  exportPath: expect.stringMatching(/a\.mp4$/),
  lastExport: { completedAt: "2026-02-01T10:01:00.000Z" },
  userEdit: { updatedAt: "2026-02-01T10:00:00.000Z" },
  autoEdit: { isVoiced: false },
};

test.each([
  ["after", false],
  ["before", true],
])(
  "a look at a clip on the one computer, %s the other one's work on it arrives, undoes nothing of that",
  async (_, isEarly) => {
    const { desk, laptop, both } = await twoComputers();
    sync(both);
    await laptop.start();
    await desk.change(A, finished);
    if (!isEarly) sync(both);
    const opened = await laptop.open(A);
    if (!isEarly) expect(opened).toMatchObject(isFinished);
    for (const computer of [desk, laptop, desk]) {
      sync(both);
      await computer.start();
      expect(computer.read(A)).toMatchObject(isFinished);
    }

    // Whoever knows of a choice may change it.
    await laptop.change(A, (latest) => ({ autoEdit: withVoice(latest, true) }));
    sync(both);
    expect(await desk.open(A)).toMatchObject({ ...isFinished, autoEdit: { isVoiced: true } });
  },
);

test("seconds whose fragments come after a clip was opened are lost on neither computer", async () => {
  const { desk, laptop, both } = await twoComputers();
  await desk.open(A);
  sync(both, /-[12]\.m4s$|preview/);
  await laptop.start();
  const lostFootage = [1, 2].map((start) => ({ start, end: start + 1 }));
  expect(await laptop.open(A)).toMatchObject({ lostFootage, hasGaps: true });
  sync(both);
  await desk.start();
  expect(desk.read(A)).toMatchObject({ hasGaps: false });
  for (const computer of [desk, laptop]) {
    const opened = await computer.open(A);
    expect([opened.lostFootage, opened.hasGaps]).toEqual([undefined, false]);
  }
});

test("an edit that was made offline counts, though the other computer has changed another clip since", async () => {
  const { desk, laptop, both } = await twoComputers();
  sync(both);
  await laptop.start();
  await laptop.change(A, () => editedAt("2026-02-01T10:00:00.000Z"));
  await desk.change(B, () => editedAt("2026-02-01T11:00:00.000Z"));
  sync(both);
  for (const computer of [desk, laptop]) {
    await computer.start();
    expect([A, B].map((id) => computer.read(id).userEdit?.updatedAt)).toEqual([
      "2026-02-01T10:00:00.000Z",
      "2026-02-01T11:00:00.000Z",
    ]);
  }
});
