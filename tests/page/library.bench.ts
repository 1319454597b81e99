/*
 * Measures how fast the clip library opens, scrolls and searches in the real application. A figure
 * writes a library into a temporary home, starts the application on it, measures inside the page
 * and cleans up. What it returns is a value and a baseline to hold it against, taken from a
 * smaller library, an idle search or the length of a frame. Nothing runs until a figure's function
 * is called.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCanvas } from "@napi-rs/canvas";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { devClip } from "#page/testing/clips.ts";
import { type DrivenWindow, startApplication } from "../driver/index.ts";

/**
 * Both numbers are in `unit`, so they can be compared directly.
 */
interface Figure {
  value: number;
  unit: string;
  baseline: number;
}

const CLIPS = 5_000;
const STILLS = 24;
const FRAME_MS = 1000 / 60;

/** The library page of the real window with 5,000 clips and their stills. */
export const figures: Record<string, () => Promise<Figure>> = {
  /** From the press in the sidebar to the first picture of the page, beside a library of 50 clips. */
  "library-page-open": async () => ({
    value: await withLibrary(CLIPS, openingTime),
    unit: "ms",
    baseline: await withLibrary(50, openingTime),
  }),

  /** The work of the page's thread for a frame while the list runs past at 5,400 pixels a second, beside a frame's time. */
  "library-page-scroll": () =>
    withLibrary(CLIPS, async (page) => {
      // Called for its effect: it leaves the library page open and drawn. Its time is dropped.
      await openingTime(page);
      return { value: await workPerFrame(page, 90), unit: "ms", baseline: FRAME_MS };
    }),

  /** From a key to the first picture of what was found, beside a picture without any change. */
  "library-page-search": () =>
    withLibrary(CLIPS, async (page) => {
      await openingTime(page);
      // The field is empty already, so these five rounds cost the event and the picture but search
      // for nothing new.
      const baseline = await page.evaluate(searchTime, ["", "", "", "", ""]);
      return { value: await page.evaluate(searchTime, ["n", "nq", "nq1", "nq1!", ""]), unit: "ms", baseline };
    }),
};

async function withLibrary<Result>(
  count: number,
  measure: (page: DrivenWindow) => Promise<Result>,
): Promise<Result> {
  const home = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  writeLibrary(home, count);
  const application = await startApplication({ home });
  try {
    const page = await application.window("Velmora");
    await page.click("Continue without an account");
    // The first opening loads the page's code.
    await page.click("Clip library");
    // Waits until the page knows the whole library, so that loading it is not part of the
    // measurement.
    await page.waitForText(`${count} of ${count} clips`);
    return await measure(page);
  } finally {
    await application.quit();
    await removeFolder(home);
  }
}

function writeLibrary(home: string, count: number): void {
  const stills = join(home, "Pictures/Velmora/Thumbnails");
  mkdirSync(stills, { recursive: true });
  for (let index = 0; index < STILLS; index++) {
    const canvas = createCanvas(640, 360);
    const picture = canvas.getContext("2d");
    // 24 stills at steps of 15 degrees go once round the colour circle, so no two share a hue.
    // Clips take them in turn: clip 25 shows `1.jpg`.
    picture.fillStyle = `hsl(${index * 15} 40% 20%)`;
    picture.fillRect(0, 0, canvas.width, canvas.height);
    writeFileSync(join(stills, `${index}.jpg`), canvas.toBuffer("image/jpeg"));
  }
  const clips = Array.from({ length: count }, (_, index) =>
    devClip(index, { thumbnailPath: join(stills, `${index % STILLS}.jpg`) }),
  );
  // With the welcome done and both tours skipped, no panel lies over the page that is measured.
  const seen = { status: "skipped", step: "seen" };
  const tutorials = { "local-device": { home: seen, library: seen } };
  const settings = { guides: { welcomeCompleted: true, tutorials } };
  mkdirSync(join(home, "user-data"), { recursive: true });
  writeFileSync(
    join(home, "user-data/velmora-state.json"),
    JSON.stringify({ schemaVersion: 4, clips, settings }),
  );
}

/** The fastest of five openings. */
const openingTime = (page: DrivenWindow) =>
  page.evaluate(async () => {
    // A frame callback runs before the frame is painted. The timer set inside it fires in a later
    // task, so the time includes the work of drawing.
    const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    const row = (name: string) =>
      [...document.querySelectorAll<HTMLElement>("nav button")].find((button) =>
        button.textContent?.startsWith(name),
      )!;
    let fastest = Number.POSITIVE_INFINITY;
    for (let run = 0; run < 5; run++) {
      row("Overview").click();
      await painted();
      const start = performance.now();
      row("Clip library").click();
      await painted();
      // A page that shows no clip yet must not count as a fast opening.
      if (!document.querySelector(".clip-card")) throw new Error("The library shows no clip.");
      fastest = Math.min(fastest, performance.now() - start);
    }
    return fastest;
  });

async function workPerFrame(page: DrivenWindow, pixels: number): Promise<number> {
  // At 90 pixels a frame this scrolls 27,000 pixels. The list has to be longer than that, or the
  // last frames would have nothing to move and lower the average.
  const FRAMES = 300;
  const before = await page.workMs();
  await page.evaluate(
    async (distance: number, frames: number) => {
      const view = document.querySelector(".app-view")!;
      for (let frame = 0; frame < frames; frame++) {
        view.scrollTop += distance;
        await new Promise(requestAnimationFrame);
      }
    },
    pixels,
    FRAMES,
  );
  return ((await page.workMs()) - before) / FRAMES;
}

async function searchTime(texts: string[]): Promise<number> {
  const field = document.querySelector<HTMLInputElement>("input[type=search]")!;
  // A framework may put its own `value` setter on the field and would then take the event for no
  // change. The prototype's setter goes round it, as real typing does.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!;
  let slowest = 0;
  for (const text of texts) {
    const start = performance.now();
    setValue.call(field, text);
    field.dispatchEvent(new Event("input", { bubbles: true }));
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    // The slowest text counts, since one late answer is what a person typing notices.
    slowest = Math.max(slowest, performance.now() - start);
  }
  return slowest;
}
