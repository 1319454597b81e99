/*
 * Lists the windows and displays that can be recorded, and fetches a still of one, by sending
 * requests to the capture helper through the backend. A listing first checks platform support and
 * the helper's health, then cleans and sorts the reply. An unsupported platform gives an empty
 * list with a reason, whereas a helper that is not ready, a failed request or an empty result
 * throws `CaptureSourceUnavailableError`. Nothing is cached between calls.
 */
import type { CaptureSourceList } from "#contract/capture.ts";
import { type CaptureBackend, describeMissingBackend, platformLabel } from "#core/capture/index.ts";
import { describeError } from "#core/common/index.ts";
import { parseNativeSources, SOURCE_ID, sortSources } from "./nativeSources.ts";

const LIST_TIMEOUT_MS = 20_000;
const THUMBNAIL_TIMEOUT_MS = 15_000;
const THUMBNAIL_WIDTH = 480;

/** The page shows the message as it stands. */
export class CaptureSourceUnavailableError extends Error {
  override readonly name = "CaptureSourceUnavailableError";
  readonly code = "CAPTURE_SOURCES_UNAVAILABLE";
}

/** What can be recorded now, asked of the capture helper each time. */
export class CaptureSourceService {
  constructor(private readonly backend: Pick<CaptureBackend, "descriptor" | "getStatus" | "request">) {}

  async listSources(): Promise<CaptureSourceList> {
    const { supportsCapture, platform, unavailableReason } = this.backend.descriptor;
    if (!supportsCapture)
      return {
        sources: [],
        discovery: "unsupported",
        screenPermission: false,
        warning: unavailableReason,
        unavailable: describeMissingBackend(platform),
      };
    const { health, message, identity } = this.backend.getStatus();
    if (health !== "ready") throw this.unavailable(message ?? "The native capture helper is not ready.");
    // The original error is kept as the cause, while its description becomes part of the message
    // the page shows.
    const answer = await this.backend.request("listSources", {}, LIST_TIMEOUT_MS).catch((error) => {
      throw this.unavailable(describeError(error), error);
    });
    // The reply is untyped, so a warning that is not a string, or is only blanks, counts as none.
    // Otherwise "  " would replace the fallback sentence below.
    const warning = typeof answer.warning === "string" && answer.warning.trim() ? answer.warning : undefined;
    const sources = sortSources(parseNativeSources(answer.sources, platform), platform);
    if (sources.length === 0)
      throw this.unavailable(
        warning ?? "The native capture helper returned no capturable windows or displays.",
      );
    // An unrecognised or absent value is reported as "screencapturekit", so the answer stays
    // within three known names.
    const { discovery } = answer;
    return {
      sources,
      discovery:
        discovery === "win32" || discovery === "coregraphics-fallback" ? discovery : "screencapturekit",
      screenPermission: answer.screenPermission === true,
      warning,
      helperIdentity: identity,
    };
  }

  /** A still of the source, as the address of a JPEG. */
  async thumbnail(sourceId: string, maxWidth = THUMBNAIL_WIDTH): Promise<string> {
    const { supportsCapture, platform } = this.backend.descriptor;
    if (!supportsCapture) throw new CaptureSourceUnavailableError(describeMissingBackend(platform).message);
    // "window:7" splits into the type "window" and the number "7", which stays a string. An ID
    // that does not match leaves both undefined and is refused before the helper is asked.
    const [, sourceType, number] = SOURCE_ID.exec(sourceId) ?? [];
    if (!sourceType) throw new TypeError(`"${sourceId}" is not a capture source ID.`);
    const { jpegBase64 } = await this.backend.request(
      "sourceThumbnail",
      { sourceType, sourceId: number, maxWidth },
      THUMBNAIL_TIMEOUT_MS,
    );
    if (typeof jpegBase64 !== "string" || !jpegBase64)
      throw new Error(`The capture helper returned no preview for ${sourceId}.`);
    return `data:image/jpeg;base64,${jpegBase64}`;
  }

  private unavailable(detail: string, cause?: unknown): CaptureSourceUnavailableError {
    return new CaptureSourceUnavailableError(this.explainUnavailable(detail), { cause });
  }

  /** Names the helper and, where the system guards the screen, whose grant decides. */
  private explainUnavailable(detail: string): string {
    // The advice depends on the gate: with "none" there is nothing to grant, with an unknown gate
    // only the lead is given, and with the macOS gate the user is sent to System Settings.
    const { platform, screenRecordingGate } = this.backend.descriptor;
    const { identity } = this.backend.getStatus();
    const helper = identity
      ? `${identity.bundleId || "the capture helper"} at ${identity.bundlePath}`
      : "the capture helper";
    const lead = `Velmora could not list capture sources through ${helper}: ${detail}`;
    if (screenRecordingGate === "none")
      return `${lead} ${platformLabel(platform)} has no screen-recording permission, so this is a fault in the capture helper rather than something to grant.`;
    if (screenRecordingGate !== "tcc-responsible-process") return lead;
    // A helper not started through LaunchServices is judged by the grant of the process
    // responsible for it. With the mode "direct-spawn" and the name "Terminal", the sentence names
    // Terminal.
    const borrowed =
      identity && identity.launchMode !== "launch-services"
        ? ` macOS is applying "${identity.responsibleName ?? "the launching process"}"'s Screen Recording grant to it, not its own.`
        : "";
    return `${lead}${borrowed} Grant Screen Recording to "Velmora Capture" in System Settings > Privacy & Security > Screen & System Audio Recording, then quit and reopen Velmora.`;
  }
}
