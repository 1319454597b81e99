import { type DesktopApiError, toDesktopApiError } from "#core/account/index.ts";
import { type Clock, doubling } from "#core/common/index.ts";
import { UploadError } from "../storage/uploadError.ts";

const pauseMs = doubling(2000, 5 * 60_000);
const LONGEST_REST_MS = 24 * 3_600_000;
/** A gateway says so on behalf of a service that it cannot reach, or that has too much to do. */
const AWAY = [408, 429, 502, 503, 504];

/** That the service is away is a fact of the queue: while it lasts all clips wait, and none is charged for it. */
export class Outage {
  private pause: { since: number; ms: number; why: "asked" | "unreachable" | "failing" } | undefined;
  private met = 0;
  /** The clips at which it was met go last: one that the connection breaks on must not hold up the others. */
  readonly metBy = new Set<string>();

  constructor(private readonly clock: Clock) {}

  /** False when the failure is that of the request, or of the clip that it was made for. */
  begins(thrown: unknown, clipId?: string): boolean {
    const outage = outageOf(thrown);
    if (!outage) return false;
    const { retryAfterSeconds: asked, status } = outage;
    // Also a service that asks for no rest at all gets some.
    const ms = Math.min(Math.max((asked ?? 0) * 1000, pauseMs(++this.met)), LONGEST_REST_MS);
    const why =
      asked !== null ? "asked" : outage instanceof UploadError || status ? "failing" : "unreachable";
    this.pause = { since: this.clock.now(), ms, why };
    if (clipId) this.metBy.add(clipId);
    return true;
  }

  /** Also when the clock was set back since. */
  get isOver(): boolean {
    const { since, ms } = this.pause ?? { since: 0, ms: 0 };
    const now = this.clock.now();
    return now >= since + ms || now < since;
  }

  get leftMs(): number {
    return this.pause && !this.isOver ? this.pause.since + this.pause.ms - this.clock.now() : 0;
  }

  /** The trader will not wait for a guess, but for a time that the service has named. */
  hurry(): void {
    if (this.pause?.why !== "asked") this.pause = undefined;
  }

  /** Something else has had its answer. */
  reached(): void {
    if (this.pause?.why === "unreachable") this.pause = undefined;
  }

  /** The service has done what the clip asked. */
  ends(clipId: string): void {
    this.met = 0;
    this.metBy.delete(clipId);
  }
}

function outageOf(thrown: unknown): UploadError | DesktopApiError | null {
  if (thrown instanceof UploadError) {
    const { kind, status } = thrown;
    const away = kind === "transient" && (status === null || status === 500 || AWAY.includes(status));
    return away ? thrown : null;
  }
  const error = toDesktopApiError(thrown);
  return (error.status === 0 && error.verdict === "away") || AWAY.includes(error.status) ? error : null;
}
