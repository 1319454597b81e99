import { totalmem } from "node:os";

/** Exports, merges and the previews of fast segments all encode, and share this part of the computer's memory. */

const MEMORY_SHARE = 1 / 3;

export const encoderBytes = (memoryBytes = totalmem()): number => MEMORY_SHARE * memoryBytes;

interface Job {
  bytes: number;
  /** Nobody waits for it. */
  isUnasked: boolean;
  start: () => void;
}

/**
 * Runs jobs in the order in which they came, as many at once as the memory holds. What the trader has asked for comes before
 * the exports that begin by themselves: a day of them may be waiting.
 */
export class EncoderMemory {
  private held = 0;
  private readonly waiting: Job[] = [];

  constructor(private readonly bytes = encoderBytes()) {}

  async run<T>(bytes: number, work: () => Promise<T>, isUnasked = false): Promise<T> {
    await new Promise<void>((start) => {
      const firstUnasked = isUnasked ? -1 : this.waiting.findIndex((job) => job.isUnasked);
      const place = firstUnasked < 0 ? this.waiting.length : firstUnasked;
      this.waiting.splice(place, 0, { bytes, isUnasked, start });
      this.startWaiting();
    });
    try {
      return await work();
    } finally {
      this.held -= bytes;
      this.startWaiting();
    }
  }

  private startWaiting(): void {
    for (let next = this.waiting[0]; next && this.hasRoomFor(next.bytes); next = this.waiting[0]) {
      this.waiting.shift();
      this.held += next.bytes;
      next.start();
    }
  }

  private hasRoomFor(bytes: number): boolean {
    return this.held === 0 || this.held + bytes <= this.bytes;
  }
}
