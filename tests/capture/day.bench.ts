/*
 * Measures how truthfully the results of a crowded trading day are told. `live` plays generated
 * positions in a real chart while a helper watches the display, then feeds the helper's events
 * through `replay` to get clips. The figure matches these clips with the book of positions by time
 * and compares the money. Both sides use seconds since the start of the play, so `startedAt` ties
 * the clips' dates to the book.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { replay } from "#core/capture/controller/testing/tradingDay.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { busyDay } from "#helper/watching/testing/busyDay.ts";
import type { ClipRecord } from "#model/clip.ts";
import { isEstimated } from "#model/positionResult.ts";
import { watchChart } from "../driver/helperProcess.ts";
import { openRealChart } from "../driver/realChart.ts";
import { waitUntil } from "../driver/waiting.ts";

/**
 * How many positions the day has; the variable allows a shorter or longer run.
 */
const POSITIONS = Number(process.env.VELMORA_POSITIONS ?? 60);
/**
 * Feeds the random numbers of the day, so another seed plays another one.
 */
const SEED = Number(process.env.VELMORA_SEEDS ?? 1);
/**
 * Turns a result in the book into the money a clip states: 2.5 becomes 125.
 */
const POINT_VALUE = 50;

/** Runs in the window. The crosshair and the notices of a platform lie over its rows. */
const PLAY = `(async (moments) => {
  const startedAt = performance.now();
  const add = (style) => Object.assign(document.body.appendChild(document.createElement("div")), { style: "position: fixed; z-index: 8; " + style });
  const across = add("border-left: 1px dashed #9598a1; top: 0; bottom: 0");
  const along = add("border-top: 1px dashed #9598a1; left: 0; right: 60px");
  const label = add("right: 0; width: 58px; padding-left: 7px; line-height: 18px; background: #4c525e; color: white");
  const notice = add("padding: 14px 20px; background: #2a2e39; border: 1px solid #50535e; color: white");
  notice.textContent = "Order executed on ES1!";
  for (const { at, price, position, cover } of moments) {
    await new Promise((done) => setTimeout(done, startedAt + at * 1000 - performance.now()));
    const { quantity: size, entryPrice: entry } = position ?? {};
    const reach = Math.sign(size) * 14;
    await show(price, position && { size, entry, takeProfit: entry + reach, stopLoss: entry - reach });
    const row = document.querySelector(".row span + span")?.getBoundingClientRect();
    if (row) {
      across.style.left = row.left + row.width * 0.45 + "px";
      along.style.top = row.top + 5 + "px";
      label.style.top = row.top - 4 + "px";
      label.textContent = (entry + 0.5).toFixed(2);
      notice.style.left = row.left - 60 + "px";
      notice.style.top = row.top - 14 + "px";
    }
    across.hidden = along.hidden = label.hidden = cover !== "pointer";
    notice.hidden = cover !== "notice";
  }
})`;

/**
 * Watches one day from start to end. Chart, helper and folder are released in `finally`, also
 * after a failure, with the helper first because it uses the other two.
 */
async function live() {
  const folder = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  const chart = await openRealChart({ width: 1000, height: 640 });
  const helper = await watchChart(chart.display, folder, "on-trade");
  const { moments, book, seconds, asleep } = busyDay(POSITIONS, 6000, seededRandom(SEED));
  try {
    const scans = () => helper.latest["chart-watcher-status"]?.scansCompleted ?? 0;
    // The day begins only after five scans, so the time the helper needs to start does not cost it
    // the first positions.
    await waitUntil("the first scans", () => scans() >= 5, 60_000);
    const startedAt = Date.now();
    // Not awaited yet: the chart must go on moving while the helper is put to sleep below.
    const playing = chart.page.evaluate(`${PLAY}(${JSON.stringify(moments)})`);
    await pause(asleep[0] * 1000);
    // The helper misses whatever the chart shows until it is continued. With `asleep` at [100,
    // 130] it is stopped 100 s after the start, for 30 s.
    process.kill(helper.pid, "SIGSTOP");
    await pause((asleep[1] - asleep[0]) * 1000);
    process.kill(helper.pid, "SIGCONT");
    await playing;
    // The last moment may come before the end of the day. If 590 of 600 s have passed, this waits
    // 10 s more, and no time if the day is already over.
    await pause(Math.max(0, startedAt + seconds * 1000 - Date.now()));
    const { clips } = await replay([{ events: helper.events }], helper.startedAt);
    return { clips: clips.reverse(), book, startedAt };
  } finally {
    await helper.stop();
    await chart.close();
    await removeFolder(folder);
  }
}

/**
 * The order of the tests matters: an amount within half a unit of the book is "right" even if it
 * was estimated. Against 125 booked, 125.4 is right, while 130 is "estimated" or "wrong",
 * depending on whether the clip admits to an estimate.
 */
function verdictOn(clip: ClipRecord, booked: number) {
  if (clip.pnl === undefined) return "unknown";
  if (Math.abs(clip.pnl - booked) < 0.5) return "right";
  return isEstimated(clip) ? "estimated" : "wrong";
}

export const figures = {
  "busy-day": async () => {
    const { clips, book, startedAt } = await live();
    const told = { right: 0, estimated: 0, unknown: 0, wrong: 0 };
    const secondOf = (time: string) => (Date.parse(time) - startedAt) / 1000;
    // Starts with the whole book. What no clip has shown is left at the end and listed.
    const unrecorded = new Set(book);
    for (const clip of clips) {
      const { openedAt, closedAt, pnl } = clip;
      const [from, to] = [secondOf(openedAt), secondOf(closedAt)];
      // A position belongs to a clip if they overlap by more than a sliver at the edges. For a
      // clip from 10 to 20 s, one that closes at 10.2 or opens at 19.8 is left out.
      const shown = book.filter((each) => each.openedAt < to - 0.3 && each.closedAt > from + 0.3);
      for (const each of shown) unrecorded.delete(each);
      // A clip can cover several positions, so its amount is held against the sum of them.
      const booked = shown.reduce((sum, { result }) => sum + result * POINT_VALUE, 0);
      const verdict = verdictOn(clip, booked);
      // Counts positions, not clips: a wrong amount over three positions weighs three.
      told[verdict] += shown.length;
      if (verdict !== "right")
        console.log(
          `${from.toFixed(1)}–${to.toFixed(1)} s: ${verdict}, ${pnl} for ${booked.toFixed(2)} in ${shown.length}`,
        );
    }
    for (const { openedAt, closedAt } of unrecorded)
      console.log(`${openedAt.toFixed(1)}–${closedAt.toFixed(1)} s: not recorded`);
    console.log({ positions: book.length, clips: clips.length, ...told, unrecorded: unrecorded.size });
    // Only "wrong" and unrecorded positions lower the value. With 60 positions, of which 57 are
    // right, 1 estimated, 1 unknown and 1 wrong, it is 59 / 60, or 98.3 %.
    return {
      value: ((told.right + told.estimated + told.unknown) / book.length) * 100,
      unit: "% booked right, or told as unknown or estimated",
      baseline: 100,
    };
  },
};
