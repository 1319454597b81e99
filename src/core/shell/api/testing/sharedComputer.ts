import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, vi } from "vitest";
import { LibrarySources } from "#core/cloud/sources/librarySources.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import {
  ClipChanges,
  ClipReconciler,
  ClipStore,
  ClipVault,
  defaultClipsRoot,
  fileFacts,
  followExports,
  followFoundFolders,
} from "#core/library/index.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import type { RenderResult, RenderService } from "#core/render/index.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { SparePreviews } from "../../sparePreviews.ts";
import { ampleRoom } from "../../testing/ampleRoom.ts";
import { ClipExporter } from "../clipExporter.ts";
import { ClipMedia } from "../clipMedia.ts";
import { cloudRequests } from "../cloud/cloudRequests.ts";
import type { LatestEdits } from "../cloud/latestEdits.ts";
import type { ProjectStates } from "../cloud/projectStates.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

const FRAGMENT = "a second of the recording";
const SIZE = { width: 1920, height: 1080 };
const ME = "me";

/** What a video shows, in place of pictures and sound. */
export interface Shown {
  caption: string | undefined;
  seconds: number[];
  isVoiced: boolean;
}

/** A computer of a trader who has several, with a library of its own and a "Videos" that they share. */
export class SharedComputer {
  readonly videos: string;
  readonly clipsRoot: string;
  /** The videos that have left it. */
  readonly sent: Shown[] = [];
  private store!: ClipStore;
  private clips!: ClipChanges;
  private media!: ClipMedia;
  private exporter!: ClipExporter;

  constructor(private readonly home: string) {
    this.videos = join(home, "Videos");
    this.clipsRoot = defaultClipsRoot(this.videos);
    mkdirSync(this.clipsRoot, { recursive: true });
  }

  async start(): Promise<void> {
    this.use();
    const store = new ClipStore(join(this.home, "velmora-state.json"));
    await store.load();
    const vault = new ClipVault(this.clipsRoot, { libraryTime: () => store.writtenAt });
    await followFoundFolders(store, this.clipsRoot, { isStart: true });
    expect(await new ClipReconciler(store, this.clipsRoot).run()).toEqual({ removedIds: [] });
    const clips = new ClipChanges(store, vault);
    const renderer = {
      materializeClipPreview: joinFragments,
      renderClip,
      isIntact: async () => true,
      probeClipSource: async () => SIZE,
    } as unknown as RenderService;
    const services = {
      ...{ store, clips, vault, renderer, room: ampleRoom },
      previews: new SparePreviews({ store, clips, vault, renderer, shownClips: async () => [] }),
      layouts: { getLayout() {}, getLayouts: () => [] },
      shell: { info: { platform: "linux" }, revealInFolder() {} },
      account: this.account(store, clips),
    } as unknown as Services;
    const events = { send() {}, notify() {} } as unknown as PageEvents;
    const media = new ClipMedia(services, events);
    Object.assign(this, { store, clips, media, exporter: new ClipExporter({ services, media, events }) });
    await followExports(store, { stillOf: async () => undefined, apply: clips.apply.bind(clips) });
  }

  /** Copies the library away, without the clips' folders. */
  backUp(): void {
    for (const name of this.libraryFiles()) cpSync(join(this.home, name), join(this.home, "backup", name));
  }

  /** Starts with the library as it was then. */
  async restore(): Promise<void> {
    const backup = join(this.home, "backup");
    if (!existsSync(backup)) return;
    // What had not reached the folders is lost.
    await this.start();
    for (const name of this.libraryFiles()) rmSync(join(this.home, name));
    cpSync(backup, this.home, { recursive: true });
    await this.start();
  }

  private libraryFiles = (): string[] => readdirSync(this.home).filter((name) => name.startsWith("velmora"));

  async record(id: string): Promise<void> {
    this.use();
    const segments = [0, 1, 2].map((second) => {
      const path = join(this.home, `${id}-${second}.m4s`);
      writeFileSync(path, FRAGMENT);
      return { path, initializationPath: path, startedAt: second, endedAt: second + 1, durationSeconds: 1 };
    });
    const clip = rawClip({
      id,
      segments,
      durationSeconds: 3,
      webcamPath: segments[0]!.path,
      webcamHasAudio: true,
    });
    await this.store.upsertClip(clip);
    await this.media.adopt(clip);
  }

  /** As the editor does. */
  async open(id: string): Promise<ClipRecord> {
    this.use();
    const clip = await this.media.latest(id);
    return clip.rawPath ? clip : this.media.ensurePreview(clip);
  }

  /** As the profile page does before it posts what the cloud has of the clip. */
  async readBeforePost(id: string): Promise<ClipRecord> {
    this.use();
    const [projects, latest] = [{} as ProjectStates, { bring: async () => {} } as unknown as LatestEdits];
    const requests = cloudRequests({ clips: this.clips } as Services, projects, latest, undefined);
    return requests.ensureCloudClipSource(id, { beforeSharing: true });
  }

  change(id: string, change: (latest: ClipRecord) => Partial<ClipRecord>): Promise<ClipRecord> {
    this.use();
    return this.clips.apply(id, change);
  }

  async export(id: string): Promise<void> {
    this.use();
    await this.sends(() => this.exporter.export(id, {}));
  }

  /** "Post" in the editor, which names the edit on the stage. */
  async post(id: string): Promise<void> {
    this.use();
    const edit = this.read(id).userEdit?.updatedAt ?? null;
    await this.sends(() => this.exporter.export(id, { share: "post", edit }));
  }

  read = (id: string): ClipRecord => this.store.getClip(id)!;

  /** Each video goes to the cloud, too, for which nobody waits. */
  private async sends(work: () => Promise<unknown>): Promise<void> {
    const before = this.sent.length;
    await work();
    await eventually(() => expect(this.sent).toHaveLength(before + 1));
  }

  /** What it writes bears its own mark, the same in every run. */
  private use(): void {
    vi.stubEnv("VELMORA_HOME", basename(this.home));
  }

  private account(store: ClipStore, clips: ClipChanges) {
    const sources = new LibrarySources({
      cloudAccountId: () => ME,
      changeClip: (id: string, change: Parameters<ClipChanges["apply"]>[1]) => clips.apply(id, change),
    } as unknown as ConstructorParameters<typeof LibrarySources>[0]);
    const enqueue = async (id: string) => {
      const request = { source: "export", includeMediaTracks: true } as const;
      const { path } = await sources.source(store.getClip(id)!, request);
      this.sent.push(JSON.parse(readFileSync(path, "utf8")));
    };
    const state = {
      ...{ hydrate: async () => {}, refusalOfClips: () => null, ownerOfClips: ME },
      ...{ isNewClip: () => true, mediaTracksConsented: () => true },
    };
    const cloud = {
      ...{ awaitExport: async () => {}, awaitedExports: async () => [], giveUpExport: async () => {} },
      ...{ journal: { load: async () => {} }, takesUnasked: () => true, view: () => ({}), enqueue },
    };
    return { state, cloud, session: { accountId: ME }, activity: { recordExport: async () => {} } };
  }
}

const isWhole = ({ path }: SegmentRef): boolean =>
  existsSync(path) && readFileSync(path, "utf8") === FRAGMENT;

/** A fragment that is not there, or only in part, is lost. */
const lostFrom = (segments: readonly SegmentRef[]) =>
  segments.flatMap((segment, second) => (isWhole(segment) ? [] : { start: second, end: second + 1 }));

const previewOf = (segments: readonly SegmentRef[]): string => `preview ${FRAGMENT.repeat(segments.length)}`;

async function joinFragments({ segments }: ClipRecord, path: string) {
  writeFileSync(path, previewOf(segments.filter(isWhole)));
  return { path, lostFootage: lostFrom(segments) };
}

async function renderClip(
  ...[clip, , outputPath, , settings]: Parameters<RenderService["renderClip"]>
): Promise<RenderResult> {
  const { rawPath = "" } = clip;
  // A whole preview is as good as the fragments.
  const hasCopy = existsSync(rawPath) && readFileSync(rawPath, "utf8") === previewOf(clip.segments);
  const lostFootage = hasCopy ? [] : lostFrom(clip.segments);
  const { segments = [{ start: 0, end: 3 }] } = effectiveEdit(clip).plan ?? {};
  const played = [0, 1, 2].filter((second) =>
    segments.some(({ start, end }) => start <= second && second < end),
  );
  const shown: Shown = {
    caption: clip.userEdit?.overlays[0]?.text,
    seconds: played.filter((second) => !lostFootage.some(({ start }) => start === second)),
    isVoiced: settings?.includeCameraAudio !== false,
  };
  mkdirSync(dirname(outputPath), { recursive: true });
  writeFileSync(outputPath, JSON.stringify(shown));
  return {
    outputPath,
    estimatedDurationSeconds: 1,
    verified: { durationSeconds: 1, ...SIZE, codec: "h264" },
    resolution: {
      ...{ requested: 1080, applied: 1080, ...SIZE, sourceWidth: SIZE.width, sourceHeight: SIZE.height },
      upscaled: false,
    },
    settings: { ...DEFAULT_EXPORT_SETTINGS, ...settings },
    ...(await fileFacts(outputPath)),
    pipeline: "legacy",
    lostFootage: lostFootage.filter(({ start }) => played.includes(start)),
  };
}
