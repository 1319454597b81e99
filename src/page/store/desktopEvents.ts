import type { DesktopEvent } from "#contract/desktopApi.ts";
import { desktop } from "./desktop.ts";
import { isRemoteClip } from "./stateHelpers.ts";

const GATHER_MS = 50;

/**
 * Hears the core until the returned function is called. A sign-in names every clip of a cloud library by itself, by
 * the thousand: those of a moment are handed over together, so that the page is drawn once for all of them.
 */
export function hearDesktop(apply: (events: DesktopEvent[]) => void): () => void {
  let gathered: DesktopEvent[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const handOver = () => {
    clearTimeout(timer);
    timer = undefined;
    const events = gathered;
    gathered = [];
    apply(events);
  };
  const unsubscribe = desktop().onEvent((event) => {
    gathered.push(event);
    const mayWait =
      (event.type === "clip-created" || event.type === "clip-updated") && isRemoteClip(event.payload);
    if (mayWait) timer ??= setTimeout(handOver, GATHER_MS);
    else handOver();
  });
  return () => {
    clearTimeout(timer);
    unsubscribe();
  };
}
