import { randomBytes } from "node:crypto";
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CloudClipView } from "#contract/account/section.ts";
import type { ClipRecord } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask, wholeClips } from "./bridge.ts";
import { editableClip } from "./clips.ts";
import type { OnlineComputer } from "./onlineComputer.ts";
import { playStep, simulatedCamera, simulatedChart, startSession } from "./simulatedChart.ts";
import { waitUntil } from "./waiting.ts";

export const MIB = 1024 * 1024;
export const STORAGE = "PUT /storage/uploads/:token";

/** A clip whose recording is so many random bytes: all that an upload needs. */
export function clipOfSize(home: string, bytes: number): ClipRecord {
  const clip = editableClip(home, "ES1!", 30, [segment(0, 30)]);
  for (let left = bytes; left > 0; left -= 16 * MIB)
    appendFileSync(clip.rawPath!, randomBytes(Math.min(left, 16 * MIB)));
  const thumbnailPath = join(clip.vault!.directory, "still.jpg");
  writeFileSync(thumbnailPath, randomBytes(500));
  return { ...clip, thumbnailPath };
}

/** The environment of an application with a simulated chart and camera. */
export const tradingDesk = ({ home }: OnlineComputer) => ({
  ...simulatedCamera(home),
  ...simulatedChart(home, "darwin", {
    steps: [],
    legibility: 1,
  }),
});

/** Starts a session at the `tradingDesk`, opens a trade and waits until both are being recorded. */
export async function filmTrade({ page, home }: OnlineComputer): Promise<void> {
  const camera = { cameraEnabled: true, microphoneEnabled: true };
  await ask(page, "updateSettings", { ...camera, autoExportEnabled: false, postRollSeconds: 3 });
  await startSession(page, undefined);
  playStep(home, { do: "trade", quantity: 2, takeProfit: 900 });
  const isFilmed = async () => {
    const { phase, retainedSeconds, webcam } = (await ask(page, "bootstrap")).capture;
    return phase === "in-trade" && retainedSeconds > 0 && Boolean(webcam?.bytesWritten);
  };
  await waitUntil("the trade and the camera", isFilmed, 90_000);
}

export async function endTrade({ page, home }: OnlineComputer): Promise<ClipRecord> {
  playStep(home, { do: "trade", quantity: 0 });
  const recorded = async () => (await wholeClips(page)).find(({ vault }) => vault);
  const clip = await waitUntil("the clip", recorded, 90_000);
  await ask(page, "stopCapture");
  return clip;
}

/** Consents to uploads of the chart alone, each only when it is asked for, unless the choices say more. */
export const giveConsent = (
  computer: Pick<OnlineComputer, "send">,
  choices: { media_tracks_enabled?: boolean; auto_upload?: boolean; upload_existing?: boolean } = {},
) =>
  computer.send({
    type: "account.cloud.enable",
    copy_version: 1,
    media_tracks_enabled: false,
    auto_upload: false,
    upload_existing: false,
    ...choices,
  });

export async function cloudViews(computer: OnlineComputer): Promise<CloudClipView[]> {
  const answer = await computer.send({ type: "account.cloud.list" });
  if (answer.type !== "cloud-list")
    throw new Error(`The cloud list was answered with ${JSON.stringify(answer)}`);
  return answer.clips;
}

export const untilState = (
  computer: OnlineComputer,
  id: string,
  state: CloudClipView["state"],
): Promise<CloudClipView> =>
  waitUntil(
    `the clip to be ${state}`,
    async () => (await cloudViews(computer)).find((view) => view.clip_id === id && view.state === state),
    90_000,
  );

const journalPathOf = ({ home }: OnlineComputer): string =>
  join(home, "user-data/account/cloud-sync-journal.json");

/** The trader's journal as it stands on disk, by clip id. */
export const journalOf = (computer: OnlineComputer): Record<string, Record<string, unknown>> =>
  JSON.parse(readFileSync(journalPathOf(computer), "utf8")).clips;

/** Chooses from the cloud menu of the library's clip. */
export async function steerCloudCopy({ page }: OnlineComputer, { symbol }: ClipRecord, choice: string) {
  await page.click({ role: "button", name: /^Clip library/ });
  await page.hover({ role: "button", name: `Open the ${symbol} clip` });
  await page.click({ role: "button", name: `Cloud copy of ${symbol}` });
  await page.click({ role: "menuitem", name: choice });
}
