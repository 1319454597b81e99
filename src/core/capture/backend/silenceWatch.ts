/**
 * While it records, a sound helper says something every second. It may be silent for longer while a drive wakes, on an
 * overloaded computer, and where it starts or finishes its recording; ending it then would only cost footage.
 */
const PATIENCE_SECONDS = 25;

/**
 * Notices a helper that hangs. It counts ticks, not time: while this process stood still, or the computer slept, it
 * could not have heard a word.
 */
export class SilenceWatch {
  private timer: NodeJS.Timeout | undefined;
  private secondsLeft = 0;

  constructor(private readonly onSilence: () => void) {}

  begin(): void {
    this.end();
    this.heard();
    this.timer = setInterval(() => this.tick(), 1000).unref();
  }

  heard(): void {
    this.secondsLeft = PATIENCE_SECONDS;
  }

  end(): void {
    clearInterval(this.timer);
  }

  private tick(): void {
    this.secondsLeft -= 1;
    if (this.secondsLeft > 0) return;
    this.end();
    this.onSilence();
  }
}
