/*
 * Orders the sources for the picker and words the reasons why one cannot be recorded yet.
 * `screenAccess` reduces the permission snapshot to one of five states, and `noSourcesText` builds
 * on that state, so it has to be worked out first. Sorting returns a new array and leaves the
 * caller's list as it was.
 */
import type { CaptureSource, PermissionSnapshot } from "#contract/capture.ts";
import { isTradingViewWindow } from "#model/captureSource.ts";
import { permissionStateLabel, screenCapturePermissionReady } from "../../store/index.ts";

/** What the source picker offers, and why a source cannot be recorded yet. */

/** Charts first, then what can be captured, then by name. */
export const sortSources = (sources: readonly CaptureSource[]): CaptureSource[] =>
  sources.toSorted(
    (a, b) =>
      Number(isTradingViewWindow(b)) - Number(isTradingViewWindow(a)) ||
      Number(b.isCapturable) - Number(a.isCapturable) ||
      (a.appName ?? a.name).localeCompare(b.appName ?? b.name),
  );

export function sizeLabel(source: Partial<Pick<CaptureSource, "bounds">>): string | undefined {
  const { width, height } = source.bounds ?? {};
  // `Number.isFinite` also rejects undefined, so absent bounds end here too. It does not narrow
  // the type, which is why the next line needs its assertions.
  if (!Number.isFinite(width) || !Number.isFinite(height)) return;
  return `${Math.round(width!)}×${Math.round(height!)}`;
}

/**
 * "restart-pending": granted while Velmora was running, which macOS applies only at the next start.
 * "refused": asked for and not given; the system has not said why.
 */
export type ScreenAccess = "ready" | "restart-pending" | "blocked" | "requestable" | "refused";

/**
 * `asked` tells whether access was already requested. It separates the last two states and has no
 * effect on a granted or denied permission.
 */
export function screenAccess(
  permissions: PermissionSnapshot,
  requiresRestart: boolean,
  asked: boolean,
): ScreenAccess {
  // `requiresRestart` is looked at only after the permission is ready, so a denied permission is
  // never reported as waiting for a restart.
  if (screenCapturePermissionReady(permissions)) return requiresRestart ? "restart-pending" : "ready";
  const { screen } = permissions;
  if (screen === "denied" || screen === "restricted") return "blocked";
  return asked ? "refused" : "requestable";
}

export interface NoSourcesInput {
  kind: CaptureSource["kind"];
  /**
   * Counts listed sources of either kind. Above zero while this tab is empty, it means that the
   * other tab has them.
   */
  listed: number;
  permissions: PermissionSnapshot;
  access: ScreenAccess;
  error?: string;
}

/**
 * Access problems come first, because they explain an empty list better than the list itself can.
 * "ready" and "refused" have no text of their own here and go on to the wording about the list.
 */
export function noSourcesText({ kind, listed, permissions, access, error }: NoSourcesInput): {
  title: string;
  message: string;
} {
  if (access === "restart-pending") {
    return {
      title: "Quit and reopen Velmora",
      message:
        "macOS granted Screen Recording, but the running app must be reopened before live capture can start.",
    };
  }
  if (access === "blocked") {
    return {
      title: `Screen Recording is ${permissionStateLabel(permissions.screen)}`,
      message: "macOS will not return usable capture sources until access changes.",
    };
  }
  if (access === "requestable") {
    return {
      title: "Screen Recording access is not granted",
      message:
        "Request access from this button; macOS may require Velmora to be quit and reopened afterwards.",
    };
  }
  // The second name is the label of the other tab, so an empty "window" tab says "No windows were
  // returned" and sends the user to Displays.
  const [here, elsewhere] = kind === "window" ? ["windows", "Displays"] : ["displays", "Windows"];
  const title = `No ${here} were returned`;
  // This comes before `error`: while the other tab has sources to offer, the error text is not
  // used.
  if (listed > 0) return { title, message: `Switch to ${elsewhere} to see the available sources.` };
  return {
    title,
    message:
      error ??
      "The capture helper returned an empty live source list. Refresh after opening a capturable window.",
  };
}
