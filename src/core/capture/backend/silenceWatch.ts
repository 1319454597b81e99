import { availableParallelism, loadavg } from "node:os";

/** While it records, a helper tells what it sees of the chart every 0.75 s. */
const PATIENCE_SECONDS = 6;
/** Allowed while the helper starts or finishes its recording, when it may be silent for longer. */
const FIRST_PATIENCE_SECONDS = 20;
const MOST_STRETCH = 5;

/**
 * Notices a helper that hangs. It counts ticks, not time: while this process stood still, or the computer slept, it
 * could not have heard a word.
 */
export class SilenceWatch {
  private timer: NodeJS.Timeout | undefined;
  private secondsLeft = 0;

  constructor(
    private readonly onSilence: () => void,
    /** How many processes want to run, for each processor. */
    private readonly crowding = () => loadavg()[0]! / availableParallelism(),
  ) {}

  begin(): void {
    this.end();
    this.secondsLeft = FIRST_PATIENCE_SECONDS;
    this.timer = setInterval(() => this.tick(), 1000).unref();
  }

  heard(): void {
    // A message never shortens the time that is left: a helper has more of it to finish its recording, and may have sent
    // this message before it was told to.
    this.secondsLeft = Math.max(this.secondsLeft, PATIENCE_SECONDS);
  }

  end(): void {
    clearInterval(this.timer);
  }

  private tick(): void {
    // On an overloaded computer a sound helper waits for its turn, and ending it would only cost footage.
    this.secondsLeft -= 1 / Math.min(MOST_STRETCH, Math.max(1, this.crowding()));
    if (this.secondsLeft > 0) return;
    this.end();
    this.onSilence();
  }
}
