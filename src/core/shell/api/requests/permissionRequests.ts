import type { PermissionKind } from "#contract/capture.ts";
import type { ScreenPermissionOutcome } from "#contract/desktopApi.ts";
import type { Handlers } from "../answering.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

const MAC_PANES = "x-apple.systempreferences:com.apple.preference.security?Privacy_";
const SETTINGS_PAGES: Partial<Record<string, Partial<Record<PermissionKind, string>>>> = {
  darwin: {
    screen: `${MAC_PANES}ScreenCapture`,
    accessibility: `${MAC_PANES}Accessibility`,
    microphone: `${MAC_PANES}Microphone`,
    camera: `${MAC_PANES}Camera`,
  },
  win32: { microphone: "ms-settings:privacy-microphone", camera: "ms-settings:privacy-webcam" },
};
const isKind = (kind: string): kind is PermissionKind =>
  ["screen", "accessibility", "microphone", "camera"].includes(kind);

/** What the operating system lets the application see and hear. */
export function permissionRequests(
  { shell, backend, permissions }: Services,
  events: PageEvents,
): Handlers<"refreshPermissions" | "requestScreenPermission" | "openPermissionSettings"> {
  const { platform } = shell.info;

  async function requestScreenPermission(): Promise<ScreenPermissionOutcome> {
    if (platform !== "darwin") {
      const snapshot = await permissions.snapshot();
      return {
        granted: snapshot.screen === "granted",
        requiresRestart: false,
        helperRestarted: false,
        permissions: snapshot,
      };
    }
    const { screen, requiresRestart } = await backend.requestScreenPermission();
    const snapshot = await permissions.snapshot();
    const granted = screen || snapshot.screen === "granted";
    const refused = snapshot.screen === "restricted" ? "restricted" : "denied";
    const outcome: ScreenPermissionOutcome = {
      granted,
      requiresRestart: !granted,
      // The helper restarts itself when macOS asks for it.
      helperRestarted: granted && requiresRestart,
      permissions: { ...snapshot, screen: granted ? "granted" : refused },
    };
    events.send({ type: "permissions", payload: outcome.permissions });
    if (outcome.helperRestarted)
      events.notify({
        level: "success",
        title: "Screen Recording enabled",
        message:
          "The signed capture helper restarted so macOS can apply the new permission. Refresh the source list.",
      });
    if (!granted) {
      const name = backend.getIdentity()?.responsibleName ?? "Velmora Capture";
      events.notify({
        level: "warning",
        title: "Screen Recording is still off",
        message: `Enable "${name}" in System Settings → Privacy & Security → Screen & System Audio Recording, then quit and reopen Velmora.`,
      });
    }
    return outcome;
  }

  /** macOS shows its own question as long as the user has not answered it. True when that has granted access. */
  async function grantedInPlace(kind: PermissionKind): Promise<boolean> {
    if (kind === "screen")
      return requestScreenPermission().then(
        ({ granted }) => granted,
        () => false,
      );
    if (kind === "accessibility") return false;
    const granted = await shell.askForMediaAccess(kind).catch(() => false);
    if (granted) events.send({ type: "permissions", payload: await permissions.snapshot() });
    return granted;
  }

  return {
    refreshPermissions: () => permissions.snapshot(),
    requestScreenPermission,
    async openPermissionSettings(kind) {
      if (!isKind(kind)) return;
      if (platform === "darwin" && (await grantedInPlace(kind))) return;
      const page = SETTINGS_PAGES[platform]?.[kind];
      if (page) await shell.openExternal(page);
    },
  };
}
