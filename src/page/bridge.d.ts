import type { AccountApi, DesktopApi } from "#contract/desktopApi.ts";

declare global {
  interface Window {
    /** Handed to the page before it loads; absent when the page is opened in an ordinary browser. */
    velmora?: DesktopApi;
    velmoraAccount?: AccountApi;
    /** The core calls this before it quits, and waits for it. */
    velmoraSaveEdits?(): Promise<void>;
    /** The ids of the clips whose recordings are on the screen: the core deletes their previews for no other work. */
    velmoraShownClips?: string[];
  }
}
