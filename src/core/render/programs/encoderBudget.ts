import { availableParallelism, totalmem } from "node:os";

/** Shares the computer among all that encode: exports, merges and the previews of fast segments. */

const MEMORY_SHARE = 1 / 3;

/** Several processes with few threads each use a machine better than one with many. */
export const usefulEncoders = (cores = availableParallelism()): number =>
  Math.min(4, Math.max(2, Math.round(cores / 3)));

export const encoderBytes = (memoryBytes = totalmem()): number => MEMORY_SHARE * memoryBytes;

export interface EncoderJob {
  /** What it holds in memory. */
  bytes: number;
  /** Someone waits for it in front of the screen. It goes before all others, and beside one more than may run otherwise. */
  isWatched?: boolean;
  signal?: AbortSignal;
}

interface WaitingJob extends EncoderJob {
  start: () => void;
}

export class EncoderBudget {
  private readonly running = new Set<EncoderJob>();
  private readonly waiting: WaitingJob[] = [];

  constructor(private readonly limit: { processes: number; bytes: number }) {}

  async run<T>(job: EncoderJob, work: () => Promise<T>): Promise<T> {
    await this.turnOf(job);
    try {
      return await work();
    } finally {
      this.running.delete(job);
      this.startWaiting();
    }
  }

  private turnOf(job: EncoderJob): Promise<void> {
    const { signal, isWatched } = job;
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const giveUp = () => {
        this.waiting.splice(this.waiting.indexOf(entry), 1);
        reject(signal?.reason);
        this.startWaiting();
      };
      const start = () => {
        signal?.removeEventListener("abort", giveUp);
        this.running.add(job);
        resolve();
      };
      const entry = { ...job, start };
      const behind = isWatched ? this.waiting.findIndex((other) => !other.isWatched) : -1;
      this.waiting.splice(behind < 0 ? this.waiting.length : behind, 0, entry);
      signal?.addEventListener("abort", giveUp, { once: true });
      this.startWaiting();
    });
  }

  private startWaiting(): void {
    while (this.waiting[0] && this.hasRoomFor(this.waiting[0])) this.waiting.shift()!.start();
  }

  private hasRoomFor({ bytes, isWatched }: EncoderJob): boolean {
    if (this.running.size === 0) return true;
    const held = [...this.running].reduce((sum, job) => sum + job.bytes, 0);
    const processes = this.limit.processes + (isWatched ? 1 : 0);
    return this.running.size < processes && held + bytes <= this.limit.bytes;
  }
}
