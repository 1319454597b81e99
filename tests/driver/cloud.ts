import { randomBytes } from "node:crypto";
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CloudClipView } from "#contract/account/section.ts";
import type { ClipRecord } from "#model/clip.ts";
import { editableClip, segment } from "./editor.ts";
import type { OnlineComputer } from "./onlineComputer.ts";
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

/** To the chart alone, and to no upload that is not asked for, unless the choices say more. */
export const giveConsent = (
  computer: OnlineComputer,
  choices: { media_tracks_enabled?: boolean; auto_upload?: boolean; upload_existing?: boolean } = {},
) =>
  computer.send({
    type: "account.cloud.enable",
    ...{ copy_version: 1, media_tracks_enabled: false, auto_upload: false, upload_existing: false },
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

/** The journal as it stands on disk, by clip id. */
export const journalOf = ({ home }: OnlineComputer): Record<string, Record<string, unknown>> =>
  JSON.parse(readFileSync(join(home, "user-data/account/cloud-sync-journal.json"), "utf8")).clips;
