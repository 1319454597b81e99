import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ClipRecord } from "#model/clip.ts";

/** A folder that is gone when the test ends. */
export function temporaryFolder(onTestFinished: (clean: () => Promise<void>) => void): string {
  const folder = mkdtempSync(join(tmpdir(), "velmora-library-"));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

/** It counts as a new one for whoever is signed in: it is recorded long after all that a test does. */
export const rawClip = (fields: Partial<ClipRecord> & { id: string }): ClipRecord => ({
  symbol: "ES1!",
  side: "long",
  quantity: 1,
  openedAt: "2126-03-02T14:30:00.000Z",
  closedAt: "2126-03-02T14:31:00.000Z",
  durationSeconds: 60,
  segments: [],
  hasGaps: false,
  template: "clean",
  markers: [],
  status: "raw",
  ...fields,
});
