/*
 * Turns the state of capture, of the source list and of screen access into the title, description
 * and tone of the source card. The cases are tried in order: a running session first, then a
 * listing error, then the live source, and last the saved one. Everything is computed from the
 * input, so the tests need no store.
 */
import type { CaptureSource } from "#contract/capture.ts";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { type AppStoreState, isCaptureActive, permissionStateLabel } from "../../store/index.ts";
import type { ScreenAccess } from "../sources/sourceChoice.ts";

/** What the trading-window card says about the source that the next session would record. */
export interface SourceCardText {
  title: string;
  description: string;
  /** "metadata": listed, but not to be recorded yet; "stale": the saved source is gone. */
  tone: "available" | "metadata" | "stale" | "empty";
}

export interface SourceCardInput
  extends Pick<AppStoreState, "sourcesLoaded" | "sourcesLoading" | "sourcesError"> {
  boot: DesktopBootstrap;
  live: CaptureSource | undefined;
  access: ScreenAccess;
}

export function sourceCard(input: SourceCardInput): SourceCardText {
  const { boot, live, access, sourcesLoaded, sourcesLoading, sourcesError } = input;
  // A running session answers for itself: its own source name is shown, and list errors or missing
  // access do not matter here.
  if (isCaptureActive(boot)) {
    const title = boot.capture.sourceName ?? "Native capture active";
    return { title, description: "Currently recording this source", tone: "available" };
  }
  const saved = boot.settings.selectedSource;
  // Until the list has loaded, a missing live source proves nothing, so the saved one counts as
  // "being checked" and not as gone.
  const stale = saved !== undefined && sourcesLoaded;
  // `live` is asked before `stale`, because `stale` is also true for a saved source that was found
  // in the loaded list.
  const tone = live ? (access === "ready" ? "available" : "metadata") : stale ? "stale" : "empty";
  const title = sourcesLoading
    ? "Checking current capture sources…"
    : (live?.name ?? "Choose a window or display");
  // An error replaces the description but keeps title and tone, so a source that is still known
  // keeps its name.
  if (sourcesError) {
    return { title, tone, description: "Source status unavailable — open the picker for details" };
  }
  return { title, tone, description: live ? liveText(boot, access) : savedText(saved?.name, stale) };
}

function liveText({ permissions }: DesktopBootstrap, access: ScreenAccess): string {
  if (access === "ready") return "Available now · click to review or change";
  if (access === "restart-pending") {
    return "Live source found · quit and reopen Velmora to apply Screen Recording access";
  }
  return `Live source metadata found · Screen Recording is ${permissionStateLabel(permissions.screen)}`;
}

function savedText(name: string | undefined, stale: boolean): string {
  if (name === undefined) return "No capture source selected";
  return stale ? `Previously used source is no longer available: ${name}` : "Saved source is being checked";
}
