import type { SourceRange } from "#model/effectiveEdit.ts";
import { type ExportQuality, qualityProfile } from "#model/exporting/exportSettings.ts";
import type { Media } from "../playing/media.ts";
import {
  outputEnd,
  outputWindowOf,
  type Piece,
  type PlayedStretch,
  pieceSeconds,
  playsAnyOf,
  throughHoles,
} from "../playing/pieces.ts";
import { heardBetween, playSound, runsOf } from "../playing/sound.ts";
import { buildConcatManifest, CONCAT_INPUT_ARGUMENTS, type ConcatEntry } from "../programs/concatList.ts";
import { aacArguments } from "../programs/encodeArguments.ts";
import { FilterGraph, type WorkFiles } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import { type MediaTools, type ProgressListener, progressBetween } from "../programs/mediaTools.ts";
import type { CameraFootage } from "../recording/cameraFootage.ts";
import { cameraCutOut, type ExportScene } from "./exportScene.ts";

/** The camera's sound, the only sound of an export. */
export interface CameraSound extends Pick<CameraFootage, "startSeconds" | "holes"> {
  media: Media;
  heard: readonly SourceRange[];
}

/** Nothing when no sound is wanted or was recorded; a warning when the edit or the file leaves none to be heard. */
export function cameraSound(
  scene: ExportScene,
  heard: readonly SourceRange[],
): CameraSound | string | undefined {
  const { includeCameraAudio, camera, edit } = scene;
  if (!includeCameraAudio || !camera || heard.length === 0) return undefined;
  const { path, media, startSeconds, holes } = camera;
  if (!playsAnyOf(edit, heard)) return cameraCutOut(scene, "the export carries no sound from it");
  return media?.hasAudio
    ? { media, startSeconds, holes, heard }
    : `The camera recording at ${path} carries no sound, so this export is silent.`;
}

export const SOUND_BYTES = 100 * 1024 * 1024;
/** Each stretch is a branch of the graph through which ffmpeg sends all the sound of its run, so many are slow. */
const STRETCHES_PER_RUN = 32;
/** Share of the progress that the runs make up where there are several; encoding what they wrote takes longer. */
const RUNS_PROGRESS_SHARE = 0.2;

/** Writes the finished sound track and answers its path. The camera is read once, in as many runs as the edit needs. */
export async function renderSound(
  tools: MediaTools,
  camera: CameraSound,
  { edit, quality, files }: { edit: Piece; quality: ExportQuality; files: WorkFiles },
  onProgress?: ProgressListener,
): Promise<string> {
  const { media, startSeconds, holes, heard } = camera;
  const runs = runsOf(throughHoles(edit, holes).stretches);
  const graph = new FilterGraph(files);
  const inOneRun = runs.length <= STRETCHES_PER_RUN;
  const playing = progressBetween(0, RUNS_PROGRESS_SHARE, onProgress);
  const played = inOneRun
    ? playSound(graph, media, startSeconds, runs)
    : `${graph.input(await playInRuns(tools, camera, runs, files, playing), CONCAT_INPUT_ARGUMENTS)}:a:0`;
  // A merged track is silent between its stretches, so only the outer ends are faded.
  const { startSeconds: from, endSeconds: to } = outputWindowOf(edit, {
    start: heard[0]!.start,
    end: heard.at(-1)!.end,
  });
  const sound = graph.chain(
    [played],
    [`apad=whole_dur=${filterNumber(pieceSeconds(edit))}`, "asetpts=N/SR/TB", ...heardBetween(from, to)],
  );
  const path = files.pathOf("sound.mp4");
  const encode = aacArguments(sound, qualityProfile(quality).audioBitrate);
  const args = [...(await graph.arguments()), ...encode, path];
  const encoding = progressBetween(inOneRun ? 0 : RUNS_PROGRESS_SHARE, 1, onProgress);
  await tools.encode(SOUND_BYTES, args, "chunk", pieceSeconds(edit), encoding);
  return path;
}

/** Plays the sound in several runs, and answers the path of a list of their files. */
async function playInRuns(
  tools: MediaTools,
  { media, startSeconds }: CameraSound,
  stretches: readonly PlayedStretch[],
  files: WorkFiles,
  onProgress: ProgressListener,
): Promise<string> {
  const runs: ConcatEntry[] = [];
  for (let first = 0; first < stretches.length; first += STRETCHES_PER_RUN) {
    const graph = new FilterGraph(files);
    const played = stretches.slice(first, first + STRETCHES_PER_RUN);
    const sound = playSound(graph, media, startSeconds, played);
    const seconds = outputEnd(played.at(-1)!) - played[0]!.outputStart;
    const end = first + played.length;
    const playing = progressBetween(first / stretches.length, end / stretches.length, onProgress);
    // Uncompressed, because an encoder's delay would come between the runs.
    const path = files.pathOf(`sound-${runs.length}.wav`);
    const args = [...(await graph.arguments()), "-map", `[${sound}]`, "-rf64", "auto", path];
    await tools.encode(SOUND_BYTES, args, "chunk", seconds, playing);
    runs.push({ path });
  }
  return files.addNumbered("sound", ".ffconcat", buildConcatManifest(runs, "wav"));
}
