/** The service's time; a test moves it forward instead of waiting. */
export class ServiceClock {
  private aheadMs = 0;

  now(): number {
    return Date.now() + this.aheadMs;
  }

  iso(): string {
    return new Date(this.now()).toISOString();
  }

  advance(milliseconds: number): void {
    this.aheadMs += milliseconds;
  }
}
