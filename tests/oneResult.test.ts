/*
 * Records two trades on a simulated chart, merges their clips and checks that every place tells
 * the same profit or loss. The amounts are followed through the status window, journal, library,
 * editor, public pages, the service's records, a second computer and captions in exported video.
 * The journal's text is kept early on as `ofAll` and later compared with the second computer and
 * with the state after the single clips are deleted. The recordings must therefore come first and
 * the deletion last.
 */
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { formatPnlValue } from "#model/tradeFigures.ts";
import { DEFAULT_TEXT_STYLE } from "#page/editor/model/limits.ts";
import { createEditorState, toUserEdit } from "#page/editor/model/savedEdit.ts";
import { formatPnl } from "#page/logic/formats.ts";
import { startService } from "#simulators/service/index.ts";
import { ask } from "./driver/bridge.ts";
import { ffmpeg } from "./driver/clips.ts";
import { giveConsent, untilState } from "./driver/cloud.ts";
import { openInEditor, storedClip } from "./driver/editor.ts";
import { skipGuides } from "./driver/guides.ts";
import { type DrivenWindow, waitUntil } from "./driver/index.ts";
import { OnlineComputer } from "./driver/onlineComputer.ts";
import { CHART, playStep, simulatedChart } from "./driver/simulatedChart.ts";

/**
 * Four bought at 19,988.25 and worth 20,000 gain 11.75 points each. At 20 USD a point that is 4 *
 * 235 = 940, however the position is closed.
 */
const SCALED_OUT = 940;
/**
 * The two bought at 20,236 lose 9440, the one then sold at 20,029.25 gains 585: -9440 + 585 =
 * -8855.
 */
const TURNED = -8855;
/**
 * 940 - 8855 = -7915.
 */
const MERGED = SCALED_OUT + TURNED;

/** What the journal says of all trades. */
const journal = (page: DrivenWindow) =>
  page.evaluate<string[]>(
    "[...document.querySelectorAll('.journal-metric, .journal-omissions')].map((said) => said.innerText)",
  );

/** The last picture of an export with this caption from the exit of the merged clip's last trade on. */
async function captioned(page: DrivenWindow, { id }: ClipRecord, content: string): Promise<Buffer> {
  // Read anew, since each call saves another edit on the same clip.
  const clip = await storedClip(page, { id });
  const caption = {
    kind: "text" as const,
    id: "caption",
    trackId: "row",
    startSeconds: clip.markers.findLast(({ type }) => type === "exit")!.offsetSeconds,
    endSeconds: clip.durationSeconds,
    content,
    style: DEFAULT_TEXT_STYLE,
    position: { x: 0.5, y: 0.5 },
  };
  const tracks = [{ id: "row", kind: "element" as const, name: "Row 1" }];
  // The caption is the edit's only element, so two exports made this way differ just by its text.
  const edit = toUserEdit({ ...createEditorState(clip), tracks, elements: [caption] })!;
  await ask(page, "saveClipEdit", id, edit);
  const { exportPath } = await ask(page, "renderClip", id, "clean");
  // Seeks to half a second before the end and takes one frame as raw pixels, so that comparing
  // buffers compares pictures and nothing of a container.
  return ffmpeg("-sseof", "-0.5", "-i", exportPath!, "-frames:v", "1", "-f", "rawvideo", "-");
}

test("a trade has one result wherever it is told, scaled out of, turned, or merged", async () => {
  const service = await startService();
  const [desk, laptop] = [new OnlineComputer(service), new OnlineComputer(service)];
  onTestFinished(async () => {
    await Promise.all([desk.remove(), laptop.remove()]);
    await service.stop();
  });
  // The price stands still, so that each scan reads the same.
  const market = { startPrice: 20_000, tickSize: 1000, legibility: 1 };
  // No steps are planned ahead; the trades are played one by one from `record`.
  await desk.open(simulatedChart(desk.home, "win32", { ...market, steps: [], repeatSeconds: 0 }));
  const { page } = desk;
  await page.resize(1180, 1200);
  await skipGuides(page, service.trader);
  await desk.signIn(service.trader);
  await giveConsent(desk);
  // Exports should be made only where the test asks for them.
  await ask(page, "updateSettings", { autoExportEnabled: false });
  await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
  const pill = await desk.window("Velmora Status");

  /** Records a trade with this result. After each fill the chart shows what the rest of the position is worth. */
  const record = async (
    result: number,
    ...fills: [quantity: number, price: number | undefined, worth: number][]
  ) => {
    // The clips from before, so that the new one can be told apart below.
    const known = (await ask(page, "bootstrap")).clips.map(({ id }) => id);
    // The quantity is the position after the fill, not the amount traded: `4` then `1` means that
    // three were closed, and `2` then `-1` that a long turned into a short.
    for (const [quantity, price, worth] of fills) {
      playStep(desk.home, { do: "trade", quantity, price });
      // Each value must be on display before the next step, so that no fill passes unread.
      await pill.waitForText(formatPnlValue(worth, "USD"), 60_000);
    }
    // A position of 0 closes the trade. From here on the whole result must show, not just the
    // value of the last remainder.
    playStep(desk.home, { do: "trade", quantity: 0 });
    await pill.waitForText(formatPnlValue(result, "USD"), 60_000);
    // The new clip is taken only once it also has its `vault`.
    const landed = async () =>
      (await ask(page, "bootstrap")).clips.find(({ id, vault }) => vault && !known.includes(id));
    return waitUntil("the clip", landed, 60_000);
  };
  // After three of the four are closed, the remaining one is worth 11.75 * 20 = 235, yet the trade
  // ends at 940.
  const scaledOut = await record(SCALED_OUT, [4, 19_988.25, 940], [1, undefined, 235]);
  // The remaining short is worth 585, while the result still bears the loss of the first leg.
  const turned = await record(TURNED, [2, 20_236, -9440], [-1, 20_029.25, 585]);
  await ask(page, "stopCapture");
  const { clipId } = await ask(page, "mergeClips", [scaledOut.id, turned.id]);
  const isMerged = async () => {
    const clip = await storedClip(page, { id: clipId });
    return clip.status === "raw" && clip;
  };
  const merged = await waitUntil("the merge", isMerged, 120_000);

  const ofAll = await journal(page);
  expect(ofAll.join(" ")).toContain(formatPnl(MERGED));
  // One win and one loss although there are three clips: the merged one must not count as a
  // further trade.
  expect(ofAll.join(" ")).toContain("1W · 1L · 0 flat");
  await page.click({ role: "button", name: /^Clip library/ });
  for (const result of [SCALED_OUT, TURNED, MERGED]) await page.waitForText(formatPnl(result));
  await openInEditor(page, merged);
  await page.waitForText(formatPnl(MERGED));
  await page.click({ role: "button", name: "Clip library" });

  const clips = { [scaledOut.id]: SCALED_OUT, [turned.id]: TURNED, [merged.id]: MERGED };
  // All three uploads are asked for first and then awaited one after another.
  for (const clip_id of Object.keys(clips))
    await desk.send({ type: "account.cloud.upload", clip_id, source: "raw" });
  for (const [clip_id, amount] of Object.entries(clips)) {
    await untilState(desk, clip_id, "synced");
    await desk.send({ type: "account.profile.post", clip_id });
    const { public_url } = await untilState(desk, clip_id, "synced");
    // Within this loop `page` is the text of the public page, not the application's window.
    const page = await (await fetch(public_url!)).text();
    expect(page).toContain(` · ${amount} USD`);
    // The merged clip holds more than one trade and names no single side. The turned trade goes by
    // the side on which it began.
    expect(page).toContain(clip_id === merged.id ? "NQ1! unknown" : "NQ1! long");
    const observed = () => service.state.clips.find(service.trader, clip_id)?.metadata?.observed;
    await expect.poll(observed, { timeout: 60_000 }).toMatchObject({ realised_pnl: { amount } });
  }

  await laptop.open();
  await skipGuides(laptop.page, service.trader);
  await laptop.signIn(service.trader);
  // The second computer has recorded nothing, so its journal can only come from the account.
  await expect.poll(() => journal(laptop.page), { timeout: 60_000 }).toEqual(ofAll);

  // The plain text that the placeholders must turn into. It has the result of the last trade, not
  // the -7915 of the whole merged clip.
  const written = await captioned(page, merged, `Long ${formatPnlValue(TURNED, "USD")}`);
  expect(written.equals(await captioned(page, merged, "{side} {pnl}"))).toBe(true);
  // The caption starts at the last exit, where the open result must read the same as the final
  // one.
  expect(written.equals(await captioned(page, merged, "{side} {upnl}")), "once it was closed").toBe(true);
  // The counter-check: if captions were not drawn at all, the comparisons above would hold as
  // well, but this one would fail.
  expect(written.equals(await captioned(page, merged, "Long"))).toBe(false);

  // The merged clip stays, and must now stand in for both trades without changing the journal.
  for (const { id } of [scaledOut, turned]) await ask(page, "deleteClip", id);
  await page.click({ role: "button", name: "Overview" });
  await expect.poll(() => journal(page)).toEqual(ofAll);
}, 420_000);
