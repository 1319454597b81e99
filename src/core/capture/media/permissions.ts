import type { AccessState, HelperIdentity, PermissionSnapshot } from "#contract/capture.ts";
import { describeError } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { platformLabel } from "../backend/descriptors.ts";
import type { CaptureBackend } from "../backend/types.ts";

const REQUEST_TIMEOUT_MS = 8_000;
const ACCESS_STATES = new Set<string>(["granted", "denied", "restricted", "unknown", "not-determined"]);

const grantedOrNot = (granted: boolean): AccessState => (granted ? "granted" : "not-determined");

/** Reports what the operating system lets Velmora record, and who vouches for each answer. */
export class PermissionService {
  constructor(
    private readonly backend: Pick<CaptureBackend, "descriptor" | "getStatus" | "getIdentity" | "request">,
    private readonly shell: Pick<Shell, "mediaAccessStatus">,
  ) {}

  private get platform(): string {
    return this.backend.descriptor.platform;
  }

  /** Whether this build can record here, as one sentence. */
  backendSentence(): string {
    const { supportsCapture, label, unavailableReason } = this.backend.descriptor;
    if (supportsCapture) return `Capture runs through ${label}.`;
    return (
      unavailableReason ?? "Velmora has no capture backend on this platform, so recording is unavailable."
    );
  }

  async snapshot(): Promise<PermissionSnapshot> {
    const unknown: PermissionSnapshot = {
      platform: this.platform,
      screen: "unknown",
      accessibility: "unknown",
      microphone: "unknown",
      camera: "unknown",
      screenAuthority: "unknown",
      mediaAuthority: "unknown",
    };
    if (this.platform === "darwin") return { ...unknown, ...(await this.readMac()) };
    const fromHelper = await this.askHelper();
    if (this.platform === "win32") return { ...unknown, ...this.readWindows(), ...fromHelper };
    const system = platformLabel(this.platform);
    return {
      ...unknown,
      screenDetail: `Velmora has not established how ${system} gates screen recording, so no permission state is reported for it. ${this.backendSentence()}`,
      mediaDetail: `Microphone and camera state is only available on macOS and Windows, so nothing is known about them on ${system}.`,
      ...fromHelper,
    };
  }

  private shellMediaStatus(kind: "screen" | "microphone" | "camera"): AccessState {
    try {
      const status = this.shell.mediaAccessStatus(kind);
      return ACCESS_STATES.has(status) ? (status as AccessState) : "unknown";
    } catch {
      return "unknown";
    }
  }

  private async readMac(): Promise<Partial<PermissionSnapshot>> {
    const media = {
      microphone: this.shellMediaStatus("microphone"),
      camera: this.shellMediaStatus("camera"),
      mediaAuthority: "macos-tcc",
    } as const;
    const status = this.backend.getStatus();
    let reason =
      status.message ?? "The capture helper is not running, so its Screen Recording state is unknown.";
    if (status.health === "ready" && this.backend.descriptor.reportsPermissions)
      try {
        const answer = await this.backend.request("permissions", {}, REQUEST_TIMEOUT_MS);
        return {
          ...media,
          accessibility: grantedOrNot(answer.accessibility === true),
          screen: grantedOrNot(answer.screen === true),
          screenAuthority: "helper",
          screenDetail: describeGrantHolder(this.backend.getIdentity()),
        };
      } catch (error) {
        reason = `Could not read the capture helper's Screen Recording state: ${describeError(error)}`;
      }
    const shellState = this.shellMediaStatus("screen");
    return {
      ...media,
      // The shell answers for the application. It cannot confirm that the helper may record.
      screen: shellState === "granted" ? "unknown" : shellState,
      screenAuthority: "desktop-shell",
      screenDetail: `${reason} The desktop shell's own Screen Recording status ("${shellState}") is shown because the helper could not be queried; capture may still fail.`,
    };
  }

  private readWindows(): Partial<PermissionSnapshot> {
    return {
      notApplicable: ["screen", "accessibility"],
      screenDetail: `Windows has no screen-recording permission, so there is nothing to grant and no per-app state to read. (The desktop shell reports "granted" for the screen on every Windows build whatever the machine is doing, so that value is not used.) ${this.backendSentence()}`,
      mediaAuthority: "windows-global",
      microphone: this.shellMediaStatus("microphone"),
      camera: this.shellMediaStatus("camera"),
      mediaDetail:
        'Windows exposes one machine-wide switch for microphone and camera access by desktop apps, rather than a per-app consent like macOS. "Granted" therefore means desktop apps on this PC may use the device - which is the only gate there is - not that Velmora was allowed individually.',
    };
  }

  /** What a helper outside macOS says about itself; nothing when it does not report permissions. */
  private async askHelper(): Promise<Partial<PermissionSnapshot>> {
    const { supportsCapture, reportsPermissions } = this.backend.descriptor;
    if (!supportsCapture || !reportsPermissions || this.backend.getStatus().health !== "ready") return {};
    const answer = await this.backend.request("permissions", {}, REQUEST_TIMEOUT_MS).catch(() => null);
    if (typeof answer?.screen !== "boolean") return {};
    return {
      screen: grantedOrNot(answer.screen),
      screenAuthority: "helper",
      screenDetail: undefined,
      ...(this.platform === "win32" ? { notApplicable: ["accessibility"] } : {}),
      ...(typeof answer.accessibility === "boolean"
        ? { accessibility: grantedOrNot(answer.accessibility) }
        : {}),
    };
  }
}

function describeGrantHolder(identity: HelperIdentity | undefined): string | undefined {
  if (!identity) return undefined;
  const { launchMode, responsibleName, responsibleBundleId, bundleId } = identity;
  if (launchMode === "launch-services")
    return `Screen Recording is evaluated against "${responsibleName ?? "Velmora Capture"}" (${bundleId}). Grant it to that entry in System Settings.`;
  const holder = responsibleBundleId ? ` (${responsibleBundleId})` : "";
  return `The capture helper is running as a child of "${responsibleName ?? "another process"}"${holder}, so macOS is applying that process's Screen Recording grant rather than Velmora Capture's own.`;
}
