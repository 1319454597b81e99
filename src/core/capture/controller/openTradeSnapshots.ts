import type { OpenTradeSnapshot } from "#model/clip.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";

const SAMPLED_WRITE_SPACING_MS = 5000;

/**
 * Keeps on disk what the open trade is, so that a crash or a power cut does not turn it into an anonymous recording.
 * Nobody waits for it, and a failed write costs durability only.
 */
export class OpenTradeSnapshots {
  private lastWriteMs = 0;
  /** Of trades whose footage has not landed, while the library has the next one's. */
  private readonly earlier = new Map<string, OpenTradeSnapshot>();

  constructor(
    private readonly library: Pick<CaptureLibrary, "getOpenTrade" | "setOpenTrade" | "clearOpenTrade">,
    private readonly announcer: Announcer,
  ) {}

  /** "sampled" writes keep their distance from the last one. */
  write(snapshot: OpenTradeSnapshot, cadence: "immediate" | "sampled"): void {
    const now = Date.parse(snapshot.updatedAt);
    if (cadence === "sampled" && now - this.lastWriteMs < SAMPLED_WRITE_SPACING_MS) return;
    this.lastWriteMs = now;
    const last = this.library.getOpenTrade();
    if (last && last.sessionId !== snapshot.sessionId) this.earlier.set(last.sessionId, last);
    this.library.setOpenTrade(snapshot).catch((error) => this.announcer.recordError(error));
  }

  get sessionIds(): string[] {
    const last = this.library.getOpenTrade();
    return [...this.earlier.keys(), ...(last ? [last.sessionId] : [])];
  }

  find(sessionId: string): OpenTradeSnapshot | undefined {
    const last = this.library.getOpenTrade();
    return last?.sessionId === sessionId ? last : this.earlier.get(sessionId);
  }

  /** Once it is settled what became of the trade: a stale snapshot would rebuild a trade that has its clip. */
  async clear(sessionId: string): Promise<void> {
    if (!this.earlier.delete(sessionId) && this.find(sessionId))
      await this.library.clearOpenTrade().catch((error) => this.announcer.recordError(error));
  }
}
