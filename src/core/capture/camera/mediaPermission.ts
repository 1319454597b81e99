import { describeError } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";

export type MediaKind = "camera" | "microphone";

const NAME = { camera: "Camera", microphone: "Microphone" };
const CONSEQUENCE = {
  camera: "this session records the chart without your camera",
  microphone: "your camera is recorded without sound",
};
const isRefused = (status: string | undefined) => status === "denied" || status === "restricted";

/** Why Windows keeps desktop applications from the device, and where to change that; nothing when it does not. */
export function describeWindowsMediaPermission(kind: MediaKind, status?: string): string | undefined {
  if (!isRefused(status)) return undefined;
  return `${NAME[kind]} access is turned off for desktop apps on this PC, so ${CONSEQUENCE[kind]}. Turn it on in Settings → Privacy & security → ${NAME[kind]} - both "${NAME[kind]} access" and "Let desktop apps access your ${kind}" - then start capture again.`;
}

/** Asks the system for the device where it can be asked; resolves to the refusal, or to nothing when allowed. */
export async function askForMedia(
  shell: Pick<Shell, "info" | "mediaAccessStatus" | "askForMediaAccess">,
  kind: MediaKind,
): Promise<string | undefined> {
  if (shell.info.platform === "darwin") return askOnMac(shell, kind);
  if (shell.info.platform !== "win32") return undefined;
  try {
    return describeWindowsMediaPermission(kind, shell.mediaAccessStatus(kind));
  } catch {
    return undefined;
  }
}

async function askOnMac(
  shell: Pick<Shell, "mediaAccessStatus" | "askForMediaAccess">,
  kind: MediaKind,
): Promise<string | undefined> {
  const settings = `System Settings → Privacy & Security → ${NAME[kind]}`;
  let status: string;
  try {
    status = shell.mediaAccessStatus(kind);
  } catch (error) {
    return `Velmora could not read the macOS ${kind} permission: ${describeError(error)}`;
  }
  if (status === "granted") return undefined;
  if (isRefused(status))
    return `${NAME[kind]} access is turned off for Velmora, so ${CONSEQUENCE[kind]}. Enable it in ${settings}, then start capture again.`;
  try {
    if (await shell.askForMediaAccess(kind)) return undefined;
  } catch (error) {
    return `Velmora could not request ${kind} access: ${describeError(error)}`;
  }
  return `${NAME[kind]} access was declined, so ${CONSEQUENCE[kind]}. You can allow it in ${settings}.`;
}
