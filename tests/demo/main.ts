import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { describeAccounts, startService } from "#simulators/service/index.ts";
import { pictureAt } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { type DrivenWindow, startApplication } from "../driver/index.ts";
import { type DemoChart, drawChart, openChart, RECORDS_WINDOWS, recordsDrawing } from "./charts.ts";
import { keepTrading, recordTrade } from "./trade.ts";

/**
 * The application beside a chart that trades, and a service of its own. Somebody at a display sees a trade become a
 * video, and goes on from there; with `--once`, or without a display, the demonstration ends with the video.
 */

const onLinux = process.platform === "linux";
const once = process.argv.includes("--once");
/** The display on which the chart has a window of its own. Without one the capture helper draws the chart. */
const display = onLinux && !once ? process.env.DISPLAY : undefined;
const isWatched = !once && (!onLinux || Boolean(display));

const home = mkdtempSync(join(tmpdir(), "velmora-demo-"));
/** The files that stay when the demonstration's folder is deleted. */
const kept = { video: `${home}.mp4`, picture: `${home}.png` };

/** How long a program may take to end after its last output. */
const ENDING_MS = 2_000;

const interrupted = new Promise<"interrupted">((resolve) => {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => resolve("interrupted"));
});

console.log(
  isWatched
    ? "Velmora opens beside a chart that trades by itself. Keep your hands off for half a minute, and watch."
    : "Velmora starts without a window, and records a trade on a drawn chart. This takes about half a minute.",
);

const chart = display ? openChart(home, display) : drawChart(home);
// On a display that does not answer the application fails, too, and says what to do.
chart.catch(() => {});
const service = await startService();
// The tours of the pill and of the region picker would hang over the chart.
mkdirSync(join(home, "user-data"), { mode: 0o700 });
const skipped = { step: 0, status: "skipped" };
const tours = { "local-device": skipped, [service.trader.id]: skipped, [service.staff.id]: skipped };
for (const panel of ["overlay", "region"])
  writeFileSync(join(home, `user-data/velmora-${panel}-tutorials.json`), JSON.stringify(tours));
const application = await startApplication({
  home,
  environment: {
    ...service.environment,
    ...(display ? RECORDS_WINDOWS : recordsDrawing(home, isWatched ? 80 : 0)),
  },
  display,
});
const ended = application.ended.then((code) => {
  if (code === 0) return "closed";
  console.error(application.output.trim());
  return "failed";
});

const end = await Promise.race([demonstrate().catch(explain), interrupted, ended]);
if (end === "closed" && !existsSync(kept.video))
  console.log("A window was closed before the trade had become a video.");
if (end === "failed") process.exitCode = 1;
await application.quit();
await chart.then(({ close }) => close()).catch(() => {});
await service.stop();
await removeFolder(home);
if (existsSync(kept.video)) console.log(`The trade's video stays at ${kept.video}`);
process.exit();

async function demonstrate() {
  const page = await application.window("Velmora");
  await skipGuides(page, service.trader, service.staff);
  await page.click("Continue without an account");
  const trading = await chart;
  const isClosed = trading.closed.then(() => true);
  if (await Promise.race([showVideo(page, trading), isClosed])) return "closed";
  if (!isWatched) return "shown";
  console.log(`
Now it is yours:
- Press "Start session" and choose the chart's window: it goes on trading, and each trade becomes a clip.
  A menu that lies open over the chart meanwhile leaves a black box in the clip.
- ${describeAccounts(service)}
- Close Velmora's window or press Ctrl+C to end the demonstration.`);
  if (display) keepTrading(trading).catch(() => {});
  return ended;
}

/** Tells why the demonstration failed. An application that has ended has done so itself. */
async function explain(error: unknown) {
  const end = await Promise.race([ended, pause(ENDING_MS)]);
  if (!end) console.error((error as Error).message);
  return end ?? "failed";
}

async function showVideo(page: DrivenWindow, chart: DemoChart): Promise<void> {
  const clip = await recordTrade(page, chart);
  await copyFile(clip.exportPath!, kept.video);
  if (!isWatched) await page.resize(1440, 900);
  await page.waitFor("the clip in the editor", () => {
    if (document.querySelector(".ce-video")) return true;
    // Not by the pointer: a note may lie over the picture's middle.
    document.querySelector<HTMLElement>(".clip-thumbnail")?.click();
    return false;
  });
  await pictureAt(page, 0);
  if (isWatched) {
    await page.press("Space");
    console.log("The video is ready, and plays in Velmora.");
  } else {
    // A slow computer draws a picture long after it has read it, and tells only of those that are new.
    await page.waitFor("the picture to be drawn", () => {
      const video = document.querySelector<HTMLVideoElement>(".ce-video[data-active=true]")!;
      if (!video.seeking) {
        video.requestVideoFrameCallback(() => {
          video.dataset.drawn = "true";
        });
        video.currentTime += 0.001;
      }
      return video.dataset.drawn;
    });
    await page.screenshot(kept.picture);
    console.log(`The video is ready. Velmora shows it like this: ${kept.picture}`);
  }
}
