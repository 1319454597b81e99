import { clamp } from "#model/clamp.ts";
import type { ListedClip } from "#model/clip.ts";

export interface RemoteDownloadPresentation {
  failed: boolean;
  /** The recording is on this computer. Velmora only looks whether another device has saved a newer edit. */
  checking: boolean;
  updating: boolean;
  /** 0..1, when the size is known. */
  ratio?: number;
  title: string;
  label: string;
  message: string;
}

export const DOWNLOAD_FAILED = "The recording could not be downloaded. Check your connection and try again.";

/** What is said about a clip while its recording or its newest edit is fetched. */
export function remoteClipDownloadPresentation(clip: ListedClip): RemoteDownloadPresentation {
  const source = clip.cloudSource;
  const updating = source?.versionUpdate === true;
  const checking = !source || (clip.rawPath !== undefined && !updating && !source.downloadedBytes);
  const ratio = downloadRatio(source?.downloadedBytes, source?.totalBytes);
  if (source?.downloadState === "failed") {
    return {
      failed: true,
      checking: false,
      updating,
      ratio,
      title: "Recording download paused",
      label: "Download paused",
      message: source.error || DOWNLOAD_FAILED,
    };
  }
  if (checking)
    return {
      failed: false,
      checking,
      updating,
      title: "Checking for newer edits",
      label: "Checking for newer edits",
      message: "Velmora looks for edits of this clip that you saved on another device.",
    };
  const downloading = updating ? "Downloading latest version" : "Downloading recording";
  return {
    failed: false,
    checking,
    updating,
    ratio,
    title: updating ? "Downloading latest version" : "Preparing your editor",
    label: source.downloadState === "downloading" ? downloading : "Available in cloud",
    message: updating
      ? "Your edits were updated on another device. We are loading the latest saved version."
      : "Its recording is in your cloud library. We are downloading it now.",
  };
}

function downloadRatio(done: number | undefined, total: number | undefined): number | undefined {
  if (!Number.isFinite(done) || !Number.isFinite(total) || total! <= 0) return;
  return clamp(done! / total!, 0, 1);
}
