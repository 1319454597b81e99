/**
 * Tells the time of one capture session, in epoch milliseconds. The system's clock may be set back meanwhile, as by a
 * time server, but what happens in a trade must stay in its order: time then goes on from where it was. Core and helper
 * have one each, and the helper's takes over the core's time.
 */
export class SteadyClock {
  private ahead = 0;

  /** `told`: a moment that has passed already. */
  constructor(
    private readonly system: () => number = Date.now,
    private told = Number.NEGATIVE_INFINITY,
  ) {}

  readonly now = (): number => {
    const now = this.system() + this.ahead;
    if (now < this.told) this.ahead += this.told - now;
    this.told = Math.max(this.told, now);
    return this.told;
  };

  restart(): void {
    this.told = Number.NEGATIVE_INFINITY;
    this.ahead = 0;
  }
}
