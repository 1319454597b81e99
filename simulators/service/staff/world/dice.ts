/** Chance that falls the same way every time for the same seed. */
export class Dice {
  constructor(private seed: number) {}

  /** From 0 up to 1. */
  next(): number {
    this.seed = (this.seed + 0x9e3779b9) | 0;
    let mixed = Math.imul(this.seed ^ (this.seed >>> 16), 0x21f0aaad);
    mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
    return ((mixed ^ (mixed >>> 15)) >>> 0) / 2 ** 32;
  }

  between(low: number, high: number): number {
    return Math.floor(low + this.next() * (high - low));
  }

  chance(share: number): boolean {
    return this.next() < share;
  }

  pick<T>(items: readonly T[]): T {
    return items[this.between(0, items.length)]!;
  }

  /** The earlier an item stands, the more often it comes. */
  favour<T>(items: readonly T[]): T {
    return items[Math.floor(this.next() ** 2.2 * items.length)]!;
  }

  hex(digits: number): string {
    return Array.from({ length: digits }, () => this.between(0, 16).toString(16)).join("");
  }

  id(prefix: string): string {
    return `${prefix}_${this.hex(16)}`;
  }

  /** From a range that is kept for examples. */
  address(): string {
    return `${this.pick(["192.0.2", "198.51.100", "203.0.113"])}.${this.between(1, 255)}`;
  }
}
