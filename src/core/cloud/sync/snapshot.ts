import { type ClipRecord, shortReceipts } from "#model/clip.ts";

/**
 * The clip as it was exported, to be saved as its project. The journal writes it with each step of the upload, so it lacks
 * what grows with the trade: no edit changes that, and `withRecording` takes it from the clip.
 */
export function snapshotOf(exported: ClipRecord): ClipRecord {
  const { pnlTimeline: _pnl, levelTimeline: _levels, ...snapshot } = exported;
  return structuredClone({ ...snapshot, segments: [], ...shortReceipts(exported) });
}

/** The recording may have moved into the clip's folder since. */
export function withRecording(snapshot: ClipRecord, clip: ClipRecord): ClipRecord {
  const { segments, pnlTimeline, levelTimeline, webcamPath, webcamOffsetSeconds, vault } = clip;
  return { ...snapshot, segments, pnlTimeline, levelTimeline, webcamPath, webcamOffsetSeconds, vault };
}
