/** What core and page say when clips have gone with their folders, or come back with them. */

/** Of several deletions in a row the last is told, and of clips that are back no deletion. */
export const DELETION_TOPIC = "deletion";

export const CLIPS_REMOVED_NOTICE_TITLE = "Clips no longer on disk were removed from the library";

export const clipsRemovedNoticeMessage = (count: number, clipsFolder: string): string =>
  `${count} clip${count === 1 ? "" : "s"} whose folder is gone from ${clipsFolder} were taken out of the library.`;

export const clipsFoundNotice = (count: number, clipsFolder: string) =>
  ({
    level: "success",
    title: count === 1 ? "A clip is back in your library" : `${count} clips are back in your library`,
    message: `Velmora found ${count === 1 ? "its folder" : "their folders"} in ${clipsFolder}.`,
    topic: DELETION_TOPIC,
  }) as const;
