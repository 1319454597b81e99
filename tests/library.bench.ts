/*
 * Starts the real application on a throwaway home folder filled with generated clips and turns
 * what it costs into figures with a limit. Each figure is a function that measures only when
 * called, and all of them draw on one shared run per clip count. Such a run fills the home, starts
 * the application several times for its first page, and in the last start goes on to the complete
 * library, the memory and one edit. Memory and writes are read from `/proc`, so those parts need
 * Linux.
 */
import { linkSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { silentLogger } from "#core/common/index.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ClipStore, defaultClipsRoot } from "#core/library/index.ts";
import { likelyClip, TRADES_A_YEAR } from "#core/library/testing/likelyClips.ts";
import { ask } from "./driver/bridge.ts";
import { type DrivenApplication, startApplication } from "./driver/index.ts";

/**
 * A figure holds as long as `value` is at most `baseline * most`: with a baseline of 800 ms and a
 * `most` of 1.5, up to 1200 ms will do.
 */
interface Figure {
  value: number;
  unit: string;
  baseline: number;
  /** The largest share of the baseline that will do. */
  most: number;
}

interface Use {
  firstPageMs: number;
  /**
   * Counted from before the application was launched, so it includes the first page and the two
   * clicks that lead to the library.
   */
  completeMs: number;
  /** Of the core and the pages. */
  megabytes: number;
  /**
   * In units of 1000 bytes, while the megabytes above are 1024 * 1024 bytes.
   */
  editKilobytes: number;
}

const FEW = 50;
/**
 * The number of first pages that count. It is odd, so that the sorted times have a true middle.
 */
const STARTS = 5;
const PATIENCE_MS = 120_000;
const MEGABYTE = 1024 ** 2;

/** A start with the trades of one year and of ten, and an edit there, beside a library of 50 clips. */
export const figures: Record<string, () => Promise<Figure>> = Object.fromEntries(
  [
    { name: "year", clips: TRADES_A_YEAR, completeMs: 3000 },
    { name: "decade", clips: 10 * TRADES_A_YEAR, completeMs: 20_000 },
  ].flatMap(({ name, clips, completeMs }) => [
    [
      `library-${name}-first-page`,
      async () => ({
        value: (await useOf(clips)).firstPageMs,
        unit: "ms",
        baseline: (await useOf(FEW)).firstPageMs,
        most: 1.5,
      }),
    ],
    [
      `library-${name}-complete`,
      async () => ({ value: (await useOf(clips)).completeMs, unit: "ms", baseline: completeMs, most: 1 }),
    ],
    [
      `library-${name}-memory`,
      async () => ({
        value: (await useOf(clips)).megabytes,
        unit: "MB",
        baseline: (await useOf(FEW)).megabytes + 300,
        most: 1,
      }),
    ],
    [
      `library-${name}-edit`,
      async () => ({ value: (await useOf(clips)).editKilobytes, unit: "kB", baseline: 200, most: 1 }),
    ],
  ]),
);

/**
 * Holds the promises and not their results, so that a second figure asking while a run is still
 * going joins it. A failed run stays here too, and fails each figure of that clip count in the
 * same way.
 */
const known = new Map<number, Promise<Use>>();
function useOf(clips: number): Promise<Use> {
  const use = known.get(clips) ?? measure(clips);
  known.set(clips, use);
  return use;
}

async function measure(count: number): Promise<Use> {
  const home = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  try {
    // The library has to be complete on disk before the first start reads it.
    await fill(home, count);
    const times: number[] = [];
    // The first start notes the clips' folders, and does not count.
    for (let start = 0; start < STARTS; start += 1) {
      const { application, firstPageMs } = await openedPage(home);
      await application.quit();
      // Starts 1 to 4 give four times, and the start below gives the fifth.
      if (start > 0) times.push(firstPageMs);
    }
    const { application, page, began, firstPageMs: last } = await openedPage(home);
    // The median: of five sorted times the one at index 2, so one slow start does not move the
    // figure.
    const firstPageMs = [...times, last].sort((a, b) => a - b)[Math.floor(STARTS / 2)]!;
    await page.click("Continue without an account");
    await page.click("Clip library");
    await page.waitForText(`${count} of ${count} clips`, PATIENCE_MS);
    // The predicate reads `document`, so it runs in the page. The count alone can be right while
    // clips are still being read.
    await page.waitFor("the last clip", () => !document.body.textContent?.includes("still reading"));
    const completeMs = performance.now() - began;
    // What was only needed for the start is given back: by the page once it has been left alone for a while.
    await pause(40_000);
    const megabytes = memoryOf(application);

    // The list from the start serves only for the id; the edit is built on the clip as it is read
    // singly.
    const clip = await ask(page, "readClip", (await ask(page, "bootstrap")).clips[0]!.id);
    // Taken after the clip has been read, because the counter runs from the start of the process
    // and only the saving should be in the difference.
    const before = writtenBy(application);
    await ask(page, "saveClipEdit", clip.id, {
      ...clip.autoEdit!,
      overlays: [],
      updatedAt: new Date().toISOString(),
    });
    const editKilobytes = (writtenBy(application) - before) / 1000;
    await application.quit();
    return { firstPageMs, completeMs, megabytes, editKilobytes };
  } finally {
    await removeFolder(home);
  }
}

async function fill(home: string, count: number): Promise<void> {
  const clipsRoot = defaultClipsRoot(join(home, "Videos"));
  const store = new ClipStore(join(home, "user-data/velmora-state.json"), { logger: silentLogger });
  // Marks the guides as skipped, so that no tour lies over the pages that are clicked through.
  const seen = { status: "skipped" as const, step: "seen" };
  const tutorials = { "local-device": { home: seen, library: seen } };
  await store.updateSettings({ guides: { welcomeCompleted: true, tutorials } });
  // What is missing would be made anew, which takes longer than all that is measured here.
  const file = join(home, "still or video");
  // One byte long, which is what `fileBytes: 1` says of each export below.
  writeFileSync(file, "x");
  const stills = join(home, "Pictures/Velmora/Thumbnails");
  mkdirSync(stills, { recursive: true });
  let writes: Promise<void>[] = [];
  // Counts down, so that index 0 comes last and its remainder of 0 flushes the final batch
  // whatever the count. With 1200 clips the batches are awaited at 1000, 500 and 0, holding 200,
  // 500 and 500 writes.
  for (let index = count - 1; index >= 0; index -= 1) {
    const recorded = likelyClip(index, clipsRoot);
    const lastExport = { ...recorded.lastExport!, fileBytes: 1 };
    const clip = { ...recorded, lastExport, thumbnailPath: join(stills, `${recorded.id}.jpg`) };
    mkdirSync(dirname(clip.exportPath!), { recursive: true });
    // Hard links give each clip its own paths without writing content again. They work only within
    // one file system, which is why the shared file lies in the same home.
    for (const path of [clip.thumbnailPath, clip.exportPath!]) linkSync(file, path);
    writes.push(store.upsertClip(clip));
    if (index % 500 === 0) {
      await Promise.all(writes);
      writes = [];
    }
  }
}

async function openedPage(home: string) {
  const began = performance.now();
  const application = await startApplication({ home });
  const page = await application.window("Velmora", PATIENCE_MS);
  await page.waitForText("Continue without an account", PATIENCE_MS);
  return { application, page, began, firstPageMs: performance.now() - began };
}

/**
 * Reads a line such as `write_bytes: 4096` and gives 4096. A name that is not there gives NaN,
 * which carries on into the figure.
 */
const numberIn = (path: string, name: string): number =>
  Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(readFileSync(path, "utf8"))?.[1]);

const writtenBy = ({ pid }: DrivenApplication): number => numberIn(`/proc/${pid}/io`, "write_bytes");

function memoryOf({ pid }: DrivenApplication): number {
  // Maps each process to its parent, so that the application's descendants can be found by
  // climbing upwards.
  const parents = new Map<string, string>();
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      // The line reads like `812 (some app) S 790 …`. The name may itself hold spaces and
      // brackets, so the fields are counted from behind the last `) `: index 0 is the state, index
      // 1 the parent.
      parents.set(id, readFileSync(`/proc/${id}/stat`, "utf8").split(") ").at(-1)!.split(" ")[1]!);
    } catch {
      // It has ended.
    }
  }
  // Climbs until it meets the application, or a parent that is not in the map, which ends the
  // recursion with false.
  const belongs = (id: string | undefined): boolean =>
    id === String(pid) || (id !== undefined && belongs(parents.get(id)));
  // Keeps the main process and the renderers; other helpers of the application are left out of the
  // sum.
  const isMeant = (id: string) =>
    id === String(pid) || readFileSync(`/proc/${id}/cmdline`, "utf8").includes("--type=renderer");
  // The order of the two checks matters: command lines are read only for processes that belong to
  // the application.
  const own = [...parents.keys()].filter((id) => belongs(id) && isMeant(id));
  // Without the programs' files, of which other applications that run meanwhile bear a part.
  return own.reduce((sum, id) => sum + numberIn(`/proc/${id}/smaps_rollup`, "Pss_Anon") * 1024, 0) / MEGABYTE;
}
