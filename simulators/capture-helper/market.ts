import type { Scenario, ScenarioStep } from "./scenario.ts";

export interface Position {
  /** Signed: negative for a short. */
  quantity: number;
  /** The average over all fills. */
  entryPrice: number;
  takeProfit?: number;
  stopLoss?: number;
}

/** A trade as a broker books it: from the first contract until none is held any more. */
export interface BookedTrade {
  /** What the contracts that are closed have made. */
  result: number;
}

/** Contracts that were bought, or sold when negative. */
export interface Fill {
  at: number;
  quantity: number;
}

export interface Candle {
  /** Seconds of the scenario's clock. */
  at: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
}

export const CANDLE_SECONDS = 5;
const SAMPLES_PER_CANDLE = 10;

/** Swing in points and length in seconds of the waves that make up the price, for a price near 20,000. */
const WAVES = [
  { swing: 34, seconds: 310 },
  { swing: 22, seconds: 83 },
  { swing: 13, seconds: 27 },
  { swing: 7, seconds: 7.3 },
  { swing: 3.6, seconds: 1.9 },
];

/** An amount as the chart writes it. */
export const dollars = (amount: number): string =>
  `${amount < 0 ? "−" : "+"}$${Math.abs(amount).toLocaleString("en-US", { minimumFractionDigits: 2 })}`;

/** A repeatable number from 0 to 1 for every whole number. */
export function chance(seed: number, n: number): number {
  let x = Math.imul(n ^ Math.imul(seed, 0x9e3779b1), 0x85ebca6b);
  x = Math.imul(x ^ (x >>> 13), 0xc2b2ae35);
  return ((x ^ (x >>> 16)) >>> 0) / 2 ** 32;
}

function smoothNoise(seed: number, t: number): number {
  const whole = Math.floor(t);
  const part = t - whole;
  const blend = part * part * (3 - 2 * part);
  return (chance(seed, whole) * (1 - blend) + chance(seed, whole + 1) * blend) * 2 - 1;
}

/** The market and the trader's position on it, as a scenario tells them. */
export class Market {
  position: Position | null = null;
  positionHidden = false;
  readonly book: BookedTrade[] = [];
  readonly fills: Fill[] = [];
  private passedUntil = Number.NEGATIVE_INFINITY;
  private readonly candles = new Map<number, Candle>();

  constructor(readonly scenario: Scenario) {}

  priceAt(seconds: number): number {
    const { seed, startPrice, tickSize } = this.scenario;
    const scale = startPrice / 20_000;
    let price = startPrice;
    for (const [index, wave] of WAVES.entries())
      price += smoothNoise(seed * 31 + index, seconds / wave.seconds) * wave.swing * scale;
    return Math.round(price / tickSize) * tickSize;
  }

  /** Moves the position on to this moment and answers the steps that were passed, oldest first. */
  advance(seconds: number): ScenarioStep[] {
    const passed = this.stepsBetween(this.passedUntil, seconds);
    this.passedUntil = Math.max(this.passedUntil, seconds);
    for (const step of passed) this.apply(step);
    return passed;
  }

  /** Begins anew and goes to this moment, for a helper that takes up a scenario under way: past faults stay past. */
  skipTo(seconds: number): void {
    this.position = null;
    this.positionHidden = false;
    this.book.length = 0;
    this.fills.length = 0;
    this.passedUntil = Number.NEGATIVE_INFINITY;
    this.advance(seconds);
  }

  profit(seconds: number): number {
    return this.position ? this.worthOf(this.position, this.priceAt(seconds)) : 0;
  }

  private worthOf({ quantity, entryPrice }: Position, price: number): number {
    return Math.round((price - entryPrice) * quantity * this.scenario.pointValue * 100) / 100;
  }

  /** The last `count` candles; the newest is still moving. */
  candlesUntil(seconds: number, count: number): Candle[] {
    const newest = Math.floor(seconds / CANDLE_SECONDS);
    const visible: Candle[] = [];
    for (let index = newest - count + 1; index < newest; index++) {
      const known = this.candles.get(index) ?? this.drawCandle(index, (index + 1) * CANDLE_SECONDS);
      this.candles.set(index, known);
      visible.push(known);
    }
    this.candles.delete(newest - count);
    visible.push(this.drawCandle(newest, seconds));
    return visible;
  }

  private drawCandle(index: number, until: number): Candle {
    const at = index * CANDLE_SECONDS;
    const prices: number[] = [];
    for (let sample = 0; sample < SAMPLES_PER_CANDLE; sample++) {
      const moment = at + (sample * CANDLE_SECONDS) / SAMPLES_PER_CANDLE;
      if (moment < until) prices.push(this.priceAt(moment));
    }
    prices.push(this.priceAt(until));
    const high = Math.max(...prices);
    const low = Math.min(...prices);
    const whole = (until - at) / CANDLE_SECONDS;
    return {
      at,
      open: prices[0]!,
      high,
      low,
      close: prices.at(-1)!,
      volume: whole * (0.35 + 0.65 * chance(this.scenario.seed, index)) * (40 + (high - low) * 14),
    };
  }

  private stepsBetween(after: number, until: number): ScenarioStep[] {
    const { steps, repeatSeconds } = this.scenario;
    if (until < 0) return [];
    if (repeatSeconds <= 0) return steps.filter((step) => step.at > after && step.at <= until);
    const passed: ScenarioStep[] = [];
    const firstRound = Math.max(0, Math.floor(after / repeatSeconds));
    for (let round = firstRound; round * repeatSeconds <= until; round++)
      for (const step of steps) {
        const at = step.at + round * repeatSeconds;
        if (at > after && at <= until) passed.push({ ...step, at });
      }
    return passed;
  }

  apply(step: ScenarioStep): void {
    if (step.do === "hide-position") this.positionHidden = true;
    if (step.do === "show-position") this.positionHidden = false;
    if (step.do === "levels" && this.position) {
      if (step.takeProfit !== undefined) this.position.takeProfit = step.takeProfit ?? undefined;
      if (step.stopLoss !== undefined) this.position.stopLoss = step.stopLoss ?? undefined;
    }
    if (step.do !== "trade") return;
    const { at, do: _do, quantity, price = this.priceAt(at), ...levels } = step;
    this.fills.push({ at, quantity: quantity - (this.position?.quantity ?? 0) });
    this.enter(quantity, price);
    if (quantity === 0) {
      this.position = null;
      this.positionHidden = false;
    } else
      this.position = {
        ...this.position,
        ...levels,
        quantity,
        entryPrice: this.averageEntry(quantity, price),
      };
  }

  private enter(quantity: number, price: number): void {
    const held = this.position;
    if (!held) {
      if (quantity !== 0) this.book.push({ result: 0 });
      return;
    }
    const kept = held.quantity * quantity > 0 ? Math.min(Math.abs(quantity), Math.abs(held.quantity)) : 0;
    const closed = held.quantity - Math.sign(held.quantity) * kept;
    this.book.at(-1)!.result += this.worthOf({ ...held, quantity: closed }, price);
  }

  private averageEntry(quantity: number, price: number): number {
    const held = this.position;
    if (!held || Math.sign(held.quantity) !== Math.sign(quantity)) return price;
    const added = Math.abs(quantity) - Math.abs(held.quantity);
    if (added <= 0) return held.entryPrice;
    return (held.entryPrice * Math.abs(held.quantity) + price * added) / Math.abs(quantity);
  }
}
