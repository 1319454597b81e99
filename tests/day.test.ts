/*
 * Plays a trader's whole first day against a simulated service and chart: the introduction, a
 * watched trade, an edited and exported clip, its upload and its public post, then a staff sign-in
 * that finds the post. The steps form one chain in a single test, each resting on the state left
 * by those before it. The length promised in the editor is carried along and compared with the
 * video fetched from the public page, whose pixels are examined for the caption.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type Account, startService } from "#simulators/service/index.ts";
import { ffmpeg } from "./driver/clips.ts";
import { type DrivenWindow, waitUntil } from "./driver/index.ts";
import { OnlineComputer } from "./driver/onlineComputer.ts";
import { simulatedChart } from "./driver/simulatedChart.ts";

/** Nothing here asks the core for anything: all is done by pointer and keyboard, and read where a person reads it. */

const PATIENCE_MS = 120_000;

/** Tours open by themselves on a first day; whichever is in the way is skipped. */
async function press(window: DrivenWindow, name: string | RegExp, role = "button", nth = 0): Promise<void> {
  // The tour is looked for again on each attempt, and a click gets only a second, so a tour that
  // opens in the meantime holds up one attempt and not the whole wait. Returning true is what ends
  // the waiting.
  const attempt = async () => {
    if (await window.has("Skip tutorial")) await window.click("Skip tutorial", 1000);
    await window.click({ role, name, nth }, 1000);
    return true;
  };
  await waitUntil(`the ${role} ${name}`, attempt, PATIENCE_MS);
}

async function signIn(page: DrivenWindow, { email, password }: Account): Promise<void> {
  await page.fill({ role: "textbox", name: "Email" }, email);
  await page.fill({ role: "textbox", name: "Password" }, password);
  await page.press("Enter");
}

/** For each second of the video, whether white writing stands where a new caption does. The chart has none there. */
function captioned(video: string): boolean[] {
  // The bytes of one picture: 100 by 20 pixels, one grey byte each, so 2000.
  const strip = 100 * 20;
  // One picture per second is scaled to 320 by 180 and cut to columns 110 to 209 and rows 148 to
  // 167, near the bottom centre. Raw output has no headers, so the pictures follow each other
  // without gaps.
  const pixels = ffmpeg(
    "-i",
    video,
    "-vf",
    "fps=1,scale=320:180,crop=100:20:110:148,format=gray",
    "-f",
    "rawvideo",
    "-",
  );
  // 16000 bytes would be eight pictures and so eight answers. A second counts as captioned when
  // more than 50 of its 2000 pixels are brighter than 220.
  return Array.from(
    { length: pixels.length / strip },
    (_, second) =>
      pixels.subarray(second * strip, (second + 1) * strip).filter((grey) => grey > 220).length > 50,
  );
}

test("one day of a trader, from the first start to a post that staff see", async () => {
  const service = await startService();
  const computer = new OnlineComputer(service);
  // Registered before anything is opened, so the clean-up also runs when a later step fails.
  onTestFinished(async () => {
    await computer.remove();
    await service.stop();
  });
  // One trade only: two contracts sold at 4 and closed at 16, with no repeat. The negative
  // quantity is why the clip is later described as short.
  await computer.open(
    simulatedChart(computer.home, "win32", {
      steps: [
        { at: 4, do: "trade", quantity: -2, takeProfit: 900, stopLoss: -400 },
        { at: 16, do: "trade", quantity: 0 },
      ],
      repeatSeconds: 0,
    }),
  );
  const { page } = computer;
  await page.resize(1180, 780);

  await press(page, /^5 of 5/, "tab");
  await press(page, "Take me to Velmora");
  await signIn(page, service.trader);
  await page.waitForText("No clips yet");

  await press(page, "Start session");
  await press(page, /TradingView/);
  await press(page, "Start watching");
  await press(await computer.window("Velmora capture region"), "Use this region");
  await page.waitForText("1 new", PATIENCE_MS);
  await press(page, /^Clip library/);
  await page.waitForText("Ready", PATIENCE_MS);
  // naturalWidth stays 0 until the picture has loaded, so an image element that is merely present
  // does not end the wait.
  await page.waitFor(
    "the clip's still",
    'document.querySelector(`img[alt="Frame from the NQ1! clip"]`)?.naturalWidth',
  );
  await press(page, "End session");

  await press(page, "Open the NQ1! clip");
  await press(page, "Play");
  await page.waitFor("the moving video", () =>
    [...document.querySelectorAll("video")].some((video) => video.currentTime > 0.2),
  );
  await press(page, "Pause");
  // Back to the start before the text is added, as the published video must show the caption in
  // its first second.
  await page.press("Home");
  await press(page, "Auto Edit");
  await press(page, /^Custom/);
  await page.fill({ role: "spinbutton", name: "Seconds" }, "10");
  await press(page, "Auto Edit", "button", 1);
  await page.waitForText("Auto Edit · 0:");
  await press(page, /^Text/);
  await page.type("Shorted {symbol}");
  await press(page, "OK");
  await page.waitForText("Shorted NQ1!");
  // "exports as 0:08.5" would give 8.5. The pattern accepts only lengths under a minute, and the
  // bounds allow the edit to miss the ten seconds asked for.
  const promisedSeconds = Number(/exports as 0:([\d.]+)/.exec(await page.text())![1]);
  expect(promisedSeconds).toBeGreaterThan(6);
  expect(promisedSeconds).toBeLessThan(11);

  await press(page, "Export");
  await press(page, "Export clip");
  // An export is under way while no header button reads exactly "Export". Its beginning is awaited
  // first, since the test for its end would already be true before it starts.
  const isExporting =
    "[...document.querySelectorAll('.ce-header button')].every((it) => it.textContent !== 'Export')";
  await page.waitFor("the export to begin", isExporting);
  await page.waitFor("the export to end", `!(${isExporting})`, PATIENCE_MS);
  await press(page, "Information", "tab");
  await page.waitForText("1920×1080 h264", PATIENCE_MS);
  await press(page, "Sync");
  await press(page, "Turn on cloud sync");
  await press(page, "Upload");
  await page.locate({ role: "button", name: "Synced" }, PATIENCE_MS);
  await press(page, "Post");
  await press(page, "Posted");
  await press(page, "View in browser", "menuitem");

  const address = await waitUntil("the browser", () => computer.browser.opened().at(-1));
  const publicPage = await (await fetch(address)).text();
  expect(publicPage).toMatch(/NQ1! short.*@trader.*Take profit set at \+\$900\.00/s);
  const published = await fetch(/<video src="([^"]+)"/.exec(publicPage)![1]!);
  const video = join(computer.home, "published.mp4");
  writeFileSync(video, Buffer.from(await published.arrayBuffer()));
  const seconds = captioned(video);
  // One picture stands for one second, so the count is whole: a promise of 8.4 is met by 8 or 9.
  expect(Math.abs(seconds.length - promisedSeconds)).toBeLessThan(1);
  // The caption stands at the start and must be gone from the fifth picture on; the ones between
  // may go either way.
  expect([seconds[0], seconds.slice(4).includes(true)]).toEqual([true, false]);

  await press(page, "Clip library");
  await press(page, "Sign out");
  await signIn(page, service.staff);
  await press(page, "Clips posted");
  // Runs in the page, so the address is handed over as an argument. While the row is missing the
  // result is undefined and the wait continues.
  const rowOfTrader = (email: string) =>
    [...document.querySelectorAll("tr")].find((row) => row.textContent.includes(email))?.textContent;
  expect(await page.waitFor("the trader's row", rowOfTrader, service.trader.email)).toMatch(/NQ1!.*short/is);
}, 420_000);
