import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, extname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { laterThan } from "#model/laterTime.ts";
import { SharedComputer } from "./testing/sharedComputer.ts";

/**
 * A trader works on the same clips at two computers for a month, and a friend cuts videos in their folders. The program that
 * keeps "Videos" the same brings some files late, some only in part, and keeps both where both have changed. In the end
 * each clip has the last word of either computer and its whole footage, and the friend's work is all there. What
 * was posted is what the stage showed. `SEEDS=100` lives a hundred months.
 */

const DEEDS = 90;
const HOUR_MS = 3_600_000;
const CLIPS = ["a", "b"].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`);

/** When the file was changed last; 0 where there is none. */
const timeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Keeps two folders the same, late and not always at once. Where both have another file, the older one gets another name. */
class SyncProgram {
  /** The times that a file had in the two places when it was brought last. */
  private readonly known = new Map<string, [number, number]>();

  constructor(
    private readonly places: readonly [string, string],
    private readonly random: () => number,
  ) {}

  run({ isReliable = false } = {}): void {
    const files = this.places.flatMap((place) =>
      readdirSync(place, { recursive: true, encoding: "utf8" }).filter((name) =>
        statSync(join(place, name)).isFile(),
      ),
    );
    for (const name of [...new Set(files)].sort())
      if (isReliable || this.random() < 0.6) this.bring(name, !isReliable && this.random() < 0.15);
  }

  private bring(name: string, isCutOff: boolean): void {
    const paths = this.places.map((place) => join(place, name)) as [string, string];
    const times = () => paths.map(timeOf) as [number, number];
    const known = this.known.get(name) ?? [0, 0];
    const isChanged = times().map((time, place) => time !== known[place]);
    if (!isChanged.includes(true)) return;
    const [first, second] = times();
    const isBoth = !isChanged.includes(false);
    const from = (isBoth ? first > second : isChanged[0]) ? 0 : 1;
    const [newer, older] = [paths[from], paths[1 - from]!];
    if (isBoth && first && second) {
      const ending = extname(name);
      renameSync(
        older,
        `${older.slice(0, older.length - ending.length)} (copy of ${timeOf(older)})${ending}`,
      );
    }
    rmSync(older, { force: true });
    mkdirSync(dirname(older), { recursive: true });
    if (existsSync(newer)) cpSync(newer, older, { preserveTimestamps: true });
    if (isCutOff && existsSync(newer)) truncateSync(older, Math.floor(statSync(newer).size / 2));
    const after = times();
    // The rest follows.
    if (isCutOff) after[from] = -1;
    this.known.set(name, after);
  }
}

/** The last word on a clip, of whichever computer. */
interface Word {
  edit?: string;
  symbol?: string;
  isVoiced?: boolean;
}

async function live(seed: number): Promise<void> {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });
  const random = seededRandom(seed);
  const pick = <Item>(list: readonly Item[]): Item => list[Math.floor(random() * list.length)]!;
  const folder = temporaryFolder(onTestFinished);
  const [desk, laptop] = ["desk", "laptop"].map((name) => new SharedComputer(join(folder, name)));
  const both = [desk!, laptop!] as const;
  const sync = new SyncProgram([desk!.videos, laptop!.videos], random);
  await desk!.start();
  for (const id of CLIPS) await desk!.record(id);
  sync.run({ isReliable: true });
  await laptop!.start();

  const words = new Map<string, Word>(CLIPS.map((id) => [id, {}]));
  const cuts: string[] = [];
  const history: string[] = [];

  const change = async (
    at: SharedComputer,
    id: string,
    word: Word,
    fields: (clip: ClipRecord) => Partial<ClipRecord>,
  ) => {
    await at.open(id);
    await at.change(id, fields);
    Object.assign(words.get(id)!, word);
  };

  const isCut = (path: string) => existsSync(path) && cuts.includes(readFileSync(path, "utf8"));

  const deeds: Record<string, (at: SharedComputer, id: string) => Promise<unknown>> = {
    open: (at, id) => at.open(id),
    async cut(at, id) {
      const { userEdit } = await at.open(id);
      const updatedAt = laterThan(userEdit?.updatedAt);
      const [start, end] = pick([
        [0, 1],
        [0, 3],
        [1, 3],
      ] as const);
      const segments = [{ start, end, speed: 1, kind: "context" as const }];
      const whole = { startSeconds: 0, endSeconds: 3, position: "top" as const };
      const overlays = [{ id: "caption", text: `${history.length}`, ...whole }];
      const lengths = { sourceDurationSeconds: 3, estimatedDurationSeconds: end - start };
      await change(at, id, { edit: updatedAt }, () => ({
        userEdit: { ...lengths, segments, overlays, updatedAt },
      }));
    },
    async name(at, id) {
      const symbol = pick(["NQ", "ES", "GC"]);
      await change(at, id, { symbol }, (latest) => ({
        symbol,
        symbolEditedAt: laterThan(latest.symbolEditedAt),
      }));
    },
    async voice(at, id) {
      const isVoiced = (await at.open(id)).autoEdit?.isVoiced === false;
      await change(at, id, { isVoiced }, (latest) => ({ autoEdit: withVoice(latest, isVoiced) }));
    },
    export: (at, id) => at.export(id),
    async post(at, id) {
      const { userEdit, autoEdit, lostFootage } = await at.open(id);
      await at.post(id);
      const { start, end } = userEdit?.segments[0] ?? { start: 0, end: 3 };
      const seconds = [0, 1, 2].filter((second) => start <= second && second < end);
      expect(at.sent.at(-1)).toEqual({
        caption: userEdit?.overlays[0]?.text,
        isVoiced: autoEdit?.isVoiced !== false,
        seconds: seconds.filter((second) => !lostFootage?.some((lost) => lost.start === second)),
      });
    },
    async "friend cuts"(at, id) {
      const exports = join(at.clipsRoot, id, "exports");
      const names = existsSync(exports) ? readdirSync(exports) : [];
      const path = pick([...names.map((name) => join(exports, name)), join(at.clipsRoot, id, "preview.mp4")]);
      if (isCut(path)) return;
      cuts.push(`cut ${cuts.length} of a friend, who has seen it`);
      writeFileSync(path, cuts.at(-1)!);
    },
    async "throw away a preview"(at, id) {
      const path = join(at.clipsRoot, id, "preview.mp4");
      if (!isCut(path)) rmSync(path, { force: true });
    },
    restart: (at) => at.start(),
    "back up": async (at) => at.backUp(),
    restore: (at) => at.restore(),
  };

  try {
    for (let count = 0; count < DEEDS; count++) {
      vi.setSystemTime(Date.now() + 8 * HOUR_MS);
      const [at, id, name] = [pick(both), pick(CLIPS), pick(Object.keys(deeds))];
      history.push(`${at === desk ? "desk" : "laptop"} ${name} ${id[0]}`);
      await deeds[name]!(at, id);
      if (random() < 0.6) {
        sync.run();
        history.push("sync");
      }
    }
    for (const at of [...both, ...both, ...both]) {
      sync.run({ isReliable: true });
      await at.start();
      for (const id of CLIPS) await deeds.post!(at, id);
    }
    for (const at of both)
      for (const id of CLIPS) {
        const { edit, symbol = "ES1!", isVoiced } = words.get(id)!;
        const { userEdit, autoEdit, lostFootage, hasGaps, ...clip } = at.read(id);
        expect(
          {
            edit: userEdit?.updatedAt,
            symbol: clip.symbol,
            isVoiced: autoEdit?.isVoiced,
            lostFootage,
            hasGaps,
          },
          `${at === desk ? "desk" : "laptop"} ${id[0]}`,
        ).toEqual({ edit, symbol, isVoiced, lostFootage: undefined, hasGaps: false });
      }
    for (const { videos } of both) {
      const texts = readdirSync(videos, { recursive: true, encoding: "utf8" }).flatMap((name) =>
        name.endsWith(".mp4") ? readFileSync(join(videos, name), "utf8") : [],
      );
      expect(texts).toEqual(expect.arrayContaining(cuts));
    }
  } catch (error) {
    throw new Error(`Month ${seed}: ${history.join(", ")}`, { cause: error });
  }
}

test.each(Array.from({ length: Number(process.env.SEEDS ?? 3) }, (_, seed) => seed))(
  "two computers and a friend share the clips for month %i, and nobody's work is lost",
  live,
);
