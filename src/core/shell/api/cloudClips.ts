import type { ClipRecord } from "#model/clip.ts";

/** A clip of the cloud library belongs to an account; while no account layer runs nobody may see or use it. */

export const isCloudClip = (clip: ClipRecord | undefined): boolean => clip?.cloudSource !== undefined;

export function assertMayUse(clip: ClipRecord | undefined): void {
  if (isCloudClip(clip)) throw new Error("Sign in to open this cloud clip.");
}
