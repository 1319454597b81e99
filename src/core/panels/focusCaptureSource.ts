/*
 * Turns a chosen source into at most one activation attempt and reports the result as an outcome.
 * Screens, other platforms and sources without a usable identifier end early with `attempted:
 * false`. Otherwise Windows goes through the supplied helper and macOS through the `open` program,
 * and a rejection of either becomes the outcome's sentence.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { CaptureSource } from "#contract/capture.ts";
import { describeError } from "#core/common/index.ts";

/** What an attempt to bring a source forward did. */
export interface FocusOutcome {
  /**
   * False when nothing was tried; `method` is then absent. True with `raised: false` means tried
   * without confirmed success.
   */
  attempted: boolean;
  raised: boolean;
  method?: "win32" | "launch-services";
  /** A whole sentence. */
  detail: string;
}

export interface FocusOptions {
  platform: string;
  /** Windows: activates the window with this source id. */
  activateWindow?: (sourceId: string) => Promise<{ raised?: unknown; detail?: unknown }>;
  run?: (program: string, args: string[]) => Promise<unknown>;
}

const untouched = (detail: string): FocusOutcome => ({ attempted: false, raised: false, detail });

/** Brings a window forward before it is framed. Never fails: the outcome says what happened. */
export async function focusCaptureSource(
  source: Pick<CaptureSource, "id" | "kind" | "nativeWindowId" | "bundleId" | "appName">,
  { platform, activateWindow, run = promisify(execFile) }: FocusOptions,
): Promise<FocusOutcome> {
  if (source.kind === "screen")
    return untouched("Display sources are recorded as they are; nothing was brought forward.");
  if (platform === "win32") return activateWindowsWindow(source, activateWindow);
  if (platform !== "darwin")
    return untouched(
      `Bringing the source window forward is macOS-only, so nothing was raised on ${platform}. Click the window you are recording before framing it if something is covering it.`,
    );

  const { bundleId, appName } = source;
  // The bundle id wins, and an empty one falls through to the app name. A source with only the
  // name "Chart" gives `open -a Chart`. Both forms address an application, not one particular
  // window.
  const args = bundleId ? ["-b", bundleId] : appName ? ["-a", appName] : undefined;
  if (!args)
    return untouched(
      "macOS reported no bundle id or app name for this window, so Velmora could not bring it forward.",
    );
  const attempt = { attempted: true, method: "launch-services" } as const;
  try {
    // `execFile` starts no shell, so a name with spaces stays one argument. It rejects on a
    // non-zero exit, which leads to the catch below.
    await run("/usr/bin/open", args);
    return { ...attempt, raised: true, detail: `Activated ${bundleId || appName} through LaunchServices.` };
  } catch (error) {
    return { ...attempt, raised: false, detail: `open ${args.join(" ")} failed: ${describeError(error)}` };
  }
}

async function activateWindowsWindow(
  { id, nativeWindowId }: Pick<CaptureSource, "id" | "nativeWindowId">,
  activateWindow: FocusOptions["activateWindow"],
): Promise<FocusOutcome> {
  // Without a native number, "window:42" gives 42, while "screen:1" gives NaN, which the next
  // check turns away.
  const number = nativeWindowId ?? Number(/^window:(\d+)$/.exec(id)?.[1]);
  if (!(Number.isSafeInteger(number) && number > 0) || !activateWindow)
    return untouched(
      "The selected Windows window could not be activated because its native handle or activation helper is unavailable.",
    );
  const attempt = { attempted: true, method: "win32" } as const;
  try {
    const { raised, detail } = await activateWindow(`window:${number}`);
    // The helper's answer is untyped, so only a literal `true` counts as raised.
    return {
      ...attempt,
      raised: raised === true,
      detail: typeof detail === "string" ? detail : "Windows did not confirm source activation.",
    };
  } catch (error) {
    return {
      ...attempt,
      raised: false,
      detail: `Could not activate the selected Windows window: ${describeError(error)}`,
    };
  }
}
