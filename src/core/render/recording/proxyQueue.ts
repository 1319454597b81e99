export interface ProxyQueueReport {
  clipId: string;
  pending: number;
  done: number;
  total: number;
}

interface ProxyQueueOptions {
  concurrency: number;
  onChange?: (report: ProxyQueueReport) => void;
}

/** Makes the previews of fast segments in the order they were asked for, a few at a time, and never one twice at once. */
export class ProxyQueue {
  private readonly concurrency: number;
  private readonly onChange: ProxyQueueOptions["onChange"];
  private readonly waiting: (() => void)[] = [];
  private readonly inFlight = new Map<string, Promise<unknown>>();
  /** Per clip, from its first request until all it asked for is made. */
  private readonly counts = new Map<string, { done: number; total: number }>();
  private running = 0;

  constructor({ concurrency, onChange }: ProxyQueueOptions) {
    this.concurrency = Math.max(1, Math.floor(concurrency) || 1);
    this.onChange = onChange;
  }

  /** The job's result; the very same promise for everyone who asks while it is queued or running. */
  enqueue<T>(clipId: string, key: string, work: () => Promise<T>): Promise<T> {
    const id = `${clipId}|${key}`;
    const pending = this.inFlight.get(id);
    if (pending) return pending as Promise<T>;
    const result = new Promise<T>((resolve, reject) => {
      this.waiting.push(async () => {
        const settle = await Promise.resolve()
          .then(work)
          .then(
            (value) => () => resolve(value),
            (error: unknown) => () => reject(error),
          );
        // The report comes first: whoever hears of the result must find it counted.
        this.running -= 1;
        this.inFlight.delete(id);
        this.count(clipId, { done: 1, total: 0 });
        this.startWaiting();
        settle();
      });
    });
    this.inFlight.set(id, result);
    this.count(clipId, { done: 0, total: 1 });
    this.startWaiting();
    return result;
  }

  private startWaiting(): void {
    while (this.running < this.concurrency) {
      const start = this.waiting.shift();
      if (!start) return;
      this.running += 1;
      start();
    }
  }

  private count(clipId: string, change: { done: number; total: number }): void {
    const before = this.counts.get(clipId) ?? { done: 0, total: 0 };
    const done = before.done + change.done;
    const total = before.total + change.total;
    if (done < total) this.counts.set(clipId, { done, total });
    else this.counts.delete(clipId);
    try {
      this.onChange?.({ clipId, pending: total - done, done, total });
    } catch (error) {
      console.error("[proxy-queue] a progress listener threw", error);
    }
  }
}
