import type { Video } from "../playing/media.ts";
import { framesShowing, type Piece, type SourceRange, shotsOf } from "../playing/pieces.ts";
import { playVideo, STAMP_SLACK } from "../playing/playback.ts";
import { FilterGraph, type WorkFiles } from "../programs/filterGraph.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { processBytes } from "./chunkProcesses.ts";

/**
 * A picture may be damaged in a file whose structure is intact. Only a decoder notices, and it goes on with a wrong
 * picture. When an export's decoder complained, the damaged stretches are looked for here.
 */

/** The damaged stretches in source seconds, each up to the next key frame: the pictures until there depend on it. */
export async function findBrokenPictures(
  tools: MediaTools,
  files: WorkFiles,
  video: Video,
  pieces: readonly Piece[],
): Promise<SourceRange[]> {
  const bytes = processBytes({ canvas: video.picture, quality: "fast" });
  const search = async (piece: Piece | undefined, groups: SourceRange[]): Promise<SourceRange[]> => {
    if (!piece) return [];
    const graph = new FilterGraph(files);
    const picture = playVideo(graph, video, piece);
    const decode = [...(await graph.arguments()), "-map", `[${picture}]`, "-f", "null", "-"];
    const { metBrokenPictures } = await tools.encode(bytes, decode, "verify");
    if (!metBrokenPictures) return [];
    if (groups.length < 2) return groups;
    const half = groups.length >> 1;
    const among = (part: SourceRange[]) =>
      search(framesShowing(piece, { start: part[0]!.start, end: part.at(-1)!.end }), part);
    return [...(await among(groups.slice(0, half))), ...(await among(groups.slice(half)))];
  };
  return (await Promise.all(pieces.map((piece) => search(piece, shownGroups(video, piece))))).flat();
}

/** From each key frame to the next, as far as the piece shows something of it. */
function shownGroups({ origin, picture: { keyFrames } }: Video, piece: Piece): SourceRange[] {
  const shots = shotsOf(piece);
  return keyFrames.flatMap(({ shown }, index) => {
    const start = shown - origin;
    const end = (keyFrames[index + 1]?.shown ?? Infinity) - origin;
    const isShown = shots.some(({ first, last }) => last + STAMP_SLACK >= start && first + STAMP_SLACK < end);
    return isShown ? { start, end } : [];
  });
}
