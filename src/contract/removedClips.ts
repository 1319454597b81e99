/** What core and page say when clips have gone with their folders. */

export const CLIPS_REMOVED_NOTICE_TITLE = "Clips no longer on disk were removed from the library";

export const clipsRemovedNoticeMessage = (count: number, clipsFolder: string): string =>
  `${count} clip${count === 1 ? "" : "s"} whose folder is gone from ${clipsFolder} were taken out of the library. Put back there, they return when Velmora starts again.`;
