import { totalmem } from "node:os";

/** Exports, merges and the previews of fast segments all encode, and share this part of the computer's memory. */

const MEMORY_SHARE = 1 / 3;

export const encoderBytes = (memoryBytes = totalmem()): number => MEMORY_SHARE * memoryBytes;

/** Runs jobs in the order in which they came, as many at once as the memory holds. */
export class EncoderMemory {
  private held = 0;
  private readonly waiting: { bytes: number; start: () => void }[] = [];

  constructor(private readonly bytes = encoderBytes()) {}

  async run<T>(bytes: number, work: () => Promise<T>): Promise<T> {
    await new Promise<void>((start) => {
      this.waiting.push({ bytes, start });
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
