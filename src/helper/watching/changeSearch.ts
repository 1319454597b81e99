import type { FedFrame } from "../feed.ts";
import type { Scan } from "../reader/readChart.ts";
import { hasNewPnl, standsElsewhere } from "./confirmation.ts";

const KEEP_EVERY_MS = 100;
const MAX_BYTES = 80e6;
/** What a position made is what it was worth right before it was closed, so that moment is always searched for. */
const RIGHT_BEFORE_MS = 300;

/** Keeps a few pictures, evenly spread over the time since the last look that was clear (see `Look`). */
export class RecentFrames {
  private frames: FedFrame[] = [];
  private start = 0;
  private readonly timer: NodeJS.Timeout;

  constructor(latest: () => FedFrame | undefined) {
    this.timer = setInterval(() => this.keep(latest()), KEEP_EVERY_MS);
  }

  /** The oldest first. */
  before(moment: number): FedFrame[] {
    return this.frames.filter(({ takenAt }) => takenAt < moment);
  }

  after(moment: number): FedFrame[] {
    return this.frames.filter(({ takenAt }) => takenAt > moment);
  }

  keepFrom(moment: number): void {
    this.start = moment;
    this.frames = this.after(moment);
  }

  stop(): void {
    clearInterval(this.timer);
    this.frames = [];
  }

  private keep(frame: FedFrame | undefined): void {
    const { frames } = this;
    if (!frame || frame.takenAt <= (frames.at(-1)?.takenAt ?? this.start)) return;
    frames.push(frame);
    if (frames.length * frame.picture.pixels.length <= MAX_BYTES) return;
    const roomOf = (_: FedFrame, index: number) =>
      (frames[index + 1]?.takenAt ?? Infinity) - (frames[index - 1]?.takenAt ?? 0);
    const rooms = frames.map(roomOf);
    frames.splice(rooms.indexOf(Math.min(...rooms)), 1);
  }
}

/** One picture, and what was read there. */
export interface Look {
  frame: FedFrame;
  scan: Scan;
  /** Nothing hides whether the position is still there. */
  isClear: boolean;
}

/**
 * Answers the looks between two others that show each change between them, the oldest first, also of what was there only
 * for a moment. It stops searching where two looks are no more than `finest` milliseconds apart.
 */
export async function looksBetween(
  [before, after]: [Look, Look],
  frames: FedFrame[],
  finest: number,
  look: (frame: FedFrame) => Promise<Look>,
): Promise<Look[]> {
  const enough = before.scan.anchor ? Math.min(finest, RIGHT_BEFORE_MS) : finest;
  const isFine = after.frame.takenAt - before.frame.takenAt < enough;
  if (frames.length === 0 || isFine || !after.isClear || isAlike(before.scan, after.scan)) return [];
  const middle = frames.length >> 1;
  const found = await look(frames[middle]!);
  const known = found.isClear ? found : { ...before, frame: found.frame };
  return [
    ...(await looksBetween([before, known], frames.slice(0, middle), finest, look)),
    found,
    ...(await looksBetween([known, after], frames.slice(middle + 1), finest, look)),
  ];
}

function isAlike(one: Scan, other: Scan): boolean {
  if (!one.anchor || !other.anchor) return one.anchor === other.anchor && one.elsewhere === other.elsewhere;
  return (
    one.observation.position === other.observation.position &&
    !standsElsewhere(other.anchor, one.anchor) &&
    !hasNewPnl(one.observation, other.observation)
  );
}
