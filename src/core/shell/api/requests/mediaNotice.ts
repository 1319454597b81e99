import { describeWindowsMediaPermission } from "#core/capture/index.ts";

/** What to tell a user who switched on a camera or microphone that the system keeps shut. */
export function mediaEnableNotice(
  kind: "camera" | "microphone",
  platform: string,
  { granted, windowsStatus }: { granted?: boolean; windowsStatus?: string },
): { title: string; message: string } | undefined {
  const name = kind === "camera" ? "Camera" : "Microphone";
  const title = `${name} access is off`;
  if (platform === "win32") {
    const message = describeWindowsMediaPermission(kind, windowsStatus);
    return message ? { title, message } : undefined;
  }
  if (platform !== "darwin" || granted) return undefined;
  return {
    title,
    message: `macOS declined ${kind} access for Velmora. Enable it in System Settings → Privacy & Security → ${name}, then reopen Velmora. Recording the chart is unaffected.`,
  };
}
