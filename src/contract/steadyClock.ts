/**
 * Tells the time of one capture session, in epoch milliseconds. It asks the system's clock only where to begin: that may
 * be set back or forward meanwhile, but what happens in a trade must keep its order and its length. Core and helper have one
 * each, and the helper's begins with the core's time.
 */
export class SteadyClock {
  private offset: number;

  /** `running`: milliseconds that nobody sets, and that count on while the computer sleeps. */
  constructor(
    private readonly running: () => number,
    private readonly system: () => number = Date.now,
    startsAt = system(),
  ) {
    this.offset = startsAt - running();
  }

  readonly now = (): number => Math.floor(this.offset + this.running());

  restart(): void {
    this.offset = this.system() - this.running();
  }
}
