import { FASTEST_HEARD_SPEED } from "#model/editing/outputTime.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { decomposeAtempo, filterNumber } from "../programs/filterText.ts";
import type { Media } from "./media.ts";
import { outputEnd, type PlayedStretch } from "./pieces.ts";

/** Plays a recording's sound on the output's clock. */

const SAMPLE_RATE = 48_000;
const FORMAT = `aformat=sample_fmts=s16:sample_rates=${SAMPLE_RATE}:channel_layouts=stereo`;
/** A decoder's first moments sound wrong, so it begins earlier. */
const LEAD_IN_SECONDS = 0.5;
/** Holes and overlaps in the recorded sound beyond this are closed, or they would shift all that follows. */
const LARGEST_DRIFT_SECONDS = 0.015;

/**
 * The stretch that "atempo" mixes at a time. It drops up to this much at the end of its input, and a slowed sound may
 * come this much too early or too late. Early sound is noticed more, so slowed sound is played this much later.
 */
const TEMPO_WINDOW_SECONDS = 2048 / SAMPLE_RATE;
/** At a cut the sound jumps, which would be heard as a click without a short fade. */
const FADE_SECONDS = 0.004;

/** Sound that fades in and out at two moments, and is silent outside them. */
export function heardBetween(start: number, end: number): string[] {
  const fade = Math.min(FADE_SECONDS, (end - start) / 2);
  return [
    `afade=t=in:st=${filterNumber(start)}:d=${filterNumber(fade)}`,
    `afade=t=out:st=${filterNumber(end - fade)}:d=${filterNumber(fade)}`,
  ];
}

const sampleAt = (seconds: number) => Math.round(seconds * SAMPLE_RATE);

/** Cuts the sound short or fills it up with silence. */
const lasting = (samples: number) => [
  `apad=whole_len=${samples}`,
  `atrim=end_sample=${samples}`,
  "asetpts=N/SR/TB",
];

export const silence = (graph: FilterGraph, seconds: number): string =>
  graph.chain([], [`anullsrc=r=${SAMPLE_RATE}:cl=stereo`, FORMAT, ...lasting(sampleAt(seconds))]);

/** Joins stretches that follow one another without a cut at the same speed, as their sound runs on. */
export function runsOf(stretches: readonly PlayedStretch[]): PlayedStretch[] {
  const runs: PlayedStretch[] = [];
  for (const stretch of stretches) {
    const last = runs.at(-1);
    if (last?.end === stretch.start && last.speed === stretch.speed) last.end = stretch.end;
    else runs.push({ ...stretch });
  }
  return runs;
}

/**
 * The stretches of a recording that began at `startSeconds`, silent where it did not run or plays too fast. Each has
 * exactly the length of its picture, which a change of tempo alone misses. Every stretch is a branch of the graph: pass
 * few.
 */
export function playSound(
  graph: FilterGraph,
  { path, origin }: Media,
  startSeconds: number,
  stretches: readonly PlayedStretch[],
): string {
  const samplesOf = (stretch: PlayedStretch) => sampleAt(outputEnd(stretch)) - sampleAt(stretch.outputStart);
  const heard = stretches.filter(({ speed }) => speed <= FASTEST_HEARD_SPEED);
  const last = heard.at(-1);
  if (!last) return silence(graph, outputEnd(stretches.at(-1)!) - stretches[0]!.outputStart);
  const from = heard[0]!.start - LEAD_IN_SECONDS;
  const tailOf = ({ speed }: PlayedStretch) => (speed === 1 ? 0 : TEMPO_WINDOW_SECONDS * speed);
  const input = graph.input(path, from > startSeconds ? ["-ss", filterNumber(from - startSeconds)] : []);
  const read = graph.chain(
    [`${input}:a:0`],
    [
      `asetpts=PTS-(${filterNumber(origin + Math.max(0, from - startSeconds))})/TB`,
      `aresample=${SAMPLE_RATE}:async=1:min_hard_comp=${LARGEST_DRIFT_SECONDS}:first_pts=0`,
      FORMAT,
      ...(from < startSeconds ? [`adelay=${sampleAt(startSeconds - from)}S:all=1`] : []),
      ...lasting(sampleAt(last.end + tailOf(last) - from)),
      // Every branch handles each frame of sound, so a few large ones are faster.
      `asetnsamples=n=${SAMPLE_RATE}`,
    ],
  );
  const copies = graph.copies(read, heard.length, "asplit");
  const parts = stretches.map((stretch) => {
    const { start, end, speed } = stretch;
    const samples = samplesOf(stretch);
    const copy = copies[heard.indexOf(stretch)];
    if (!copy) return silence(graph, samples / SAMPLE_RATE);
    const early = TEMPO_WINDOW_SECONDS * Math.max(0, 1 - speed);
    return graph.chain(
      [copy],
      [
        `atrim=start_sample=${sampleAt(start - early - from)}:end_sample=${sampleAt(end + tailOf(stretch) - from)}`,
        "asetpts=N/SR/TB",
        ...decomposeAtempo(speed).map((factor) => `atempo=${filterNumber(factor)}`),
        ...lasting(samples),
        ...heardBetween(0, samples / SAMPLE_RATE),
      ],
    );
  });
  return graph.chain(parts, [`concat=n=${parts.length}:v=0:a=1`, "asetpts=N/SR/TB"]);
}
