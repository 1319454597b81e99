import { cpus, totalmem } from "node:os";
import type { DesktopNotice } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { assessRenderRequirements } from "#model/exporting/renderRequirements.ts";
import { clipName } from "#model/trades.ts";
import type { ExportResult } from "./exportResult.ts";

/** What the user is told of an export. */

const MIB = 1024 * 1024;

export function localRenderingNotice(platform: string, clip: ClipRecord): DesktopNotice {
  const { status, reasons } = assessRenderRequirements(platform, cpus().length, totalmem());
  const working = `${clipName(clip)} is being processed locally.`;
  const about = { level: "info", clipId: clip.id } as const;
  return status === "ready"
    ? { ...about, title: "Rendering on this PC", message: `${working} You can keep using Velmora.` }
    : {
        ...about,
        title: "Local rendering · SLOW",
        message: `${working} ${reasons.join(". ")}. Enable Cloud Rendering to take processing off this PC.`,
      };
}

/** First that it is done, then what the video lacks: the corner of the screen shows only the latest notice. */
export function exportedNotices(
  completed: ClipRecord,
  { resolution, lostFootage, outputPath }: ExportResult,
  fromCloud: { synced: boolean } | undefined,
  isSizeChosen: boolean,
): DesktopNotice[] {
  const place = fromCloud
    ? `locally${fromCloud.synced ? " and in your cloud library" : ""}`
    : `to ${outputPath}`;
  const notices: DesktopNotice[] = [
    {
      level: "success",
      title: fromCloud ? "Cloud video saved" : "Clip saved",
      message: `${clipName(completed)} saved ${place}${describeFile(completed)}.`,
      clipId: completed.id,
    },
  ];
  const { note: message, upscaled, width, height } = resolution;
  // Who has chosen no size need not hear that it became another.
  if (message && isSizeChosen)
    notices.push(
      upscaled
        ? { level: "warning", title: "This export was scaled up", message }
        : { level: "info", title: `Exported at ${width}x${height}`, message },
    );
  const flaws = completed.lastExport?.warnings;
  if (flaws)
    notices.push({
      level: "warning",
      title: lostFootage?.length ? "Some footage is missing" : "Some of the layout could not be drawn",
      message: flaws.join(" "),
    });
  return notices;
}

function describeFile({ verified, lastExport }: ClipRecord): string {
  if (!verified || !lastExport) return "";
  const { durationSeconds, width, height, codec } = verified;
  const megabytes = (lastExport.fileBytes / MIB).toFixed(1);
  return ` (${durationSeconds.toFixed(1)}s, ${width}x${height} ${codec}, ${megabytes} MB in ${lastExport.encodeSeconds.toFixed(1)}s)`;
}
