import type { DesktopEvent } from "#contract/desktopApi.ts";
import { desktop } from "./desktop.ts";
import { isRemoteClip } from "./stateHelpers.ts";

const GATHER_MS = 50;

/**
 * Passes on the core's events until the returned function is called. After a sign-in the core sends an event for every
 * clip of the cloud library, which can be thousands. Those of one moment are passed on together, so that the page is
 * drawn once for all of them.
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
