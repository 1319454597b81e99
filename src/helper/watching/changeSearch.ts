import type { ChartObservation } from "#contract/capture.ts";
import type { Frame } from "../feed.ts";
import type { Scan } from "../reader/readChart.ts";

const KEEP_EVERY_MS = 100;
const MAX_BYTES = 80e6;

/** Keeps a few pictures between two scans. */
export class RecentFrames {
  private frames: Frame[] = [];
  private readonly timer: NodeJS.Timeout;

  constructor(latest: () => Frame | undefined) {
    this.timer = setInterval(() => this.keep(latest()), KEEP_EVERY_MS);
  }

  /** Those before this moment, oldest first. They are kept no longer. */
  takeBefore(moment: number): Frame[] {
    const frames = this.frames.filter(({ takenAt }) => takenAt < moment);
    this.frames = [];
    return frames;
  }

  stop(): void {
    clearInterval(this.timer);
    this.frames = [];
  }

  private keep(frame: Frame | undefined): void {
    if (!frame || frame === this.frames.at(-1)) return;
    this.frames.push(frame);
    if (this.frames.length * frame.picture.pixels.length > MAX_BYTES) this.frames.shift();
  }
}

/** Halves its way to the first picture that shows the new size, and to one before it that still shows the old. */
export async function findChange(
  frames: Frame[],
  [before, after]: [number, number],
  look: (frame: Frame) => Promise<Scan>,
): Promise<{ last?: ChartObservation; changedAt?: number }> {
  let [from, to] = [0, frames.length];
  let last: ChartObservation | undefined;
  while (from < to) {
    const middle = (from + to) >> 1;
    const { isGone, observation } = await look(frames[middle]!);
    const { position = isGone ? 0 : before } = observation;
    if (position === after) to = middle;
    else from = middle + 1;
    if (observation.position === before) last = { ...observation, observedAt: frames[middle]!.takenAt };
  }
  return { last, changedAt: frames[to]?.takenAt };
}
