import type { ChartObservation } from "#contract/capture.ts";
import { newness, shareOf } from "#model/positionResult.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import type { Scan } from "../reader/readChart.ts";
import type { Anchor } from "../reader/roles/heldPosition.ts";
import { wasAddedTo } from "./addedContracts.ts";
import type { Held } from "./held.ts";

export const CONFIRMATIONS = { open: 2, change: 2, close: 4 };
/** The scans must also agree for this long, as some follow each other closely. */
const STANDS_MS = { open: 250, change: 250, close: 2000 };
/** A position that came together with its chart's name has to stand for longer, as two scans may misread that alike. */
const FOUND_MS = 500;
/**
 * When another chart or another position follows, the trade is over if the position's place was empty for this long. A
 * shorter gap may also come from a line that moves, for example when the position is added to, or from the next chart,
 * which may be drawn before the window's title names it.
 */
const EMPTY_MS = 700;
/** A chart that has just come into view may draw its position this much later. */
const LOADING_MS = 5000;
/** The same where its page is loaded again, and first signs in to the broker. */
const RELOADING_MS = 12_000;
/** Something may lie over a position's row for some seconds, as a notice does, and not be known for what it is. */
const MISSING_MS = 12_000;

/** The "position" event. */
export interface PositionReading
  extends Pick<
    ChartObservation,
    "entryPriceTolerance" | "pnl" | "currency" | "confidence" | "takeProfit" | "stopLoss"
  > {
  symbol: string;
  position: number;
  /** When the chart first showed it. */
  occurredAt: number;
  price?: number;
  /** The chart was seen without it before. */
  isNew?: boolean;
  /** Nobody saw what became of the position that was followed before: it was last seen then. */
  leftAt?: number;
}

/** A size that too few scans have agreed on yet; 0 for the trade's end. */
interface Pending {
  size: number;
  symbol?: string;
  since: number;
  until: number;
  scans: number;
  first: ChartObservation;
  /** See `Confirmation.gap`. */
  gap?: Pending;
  /** Of a gap: when a scan no longer showed the position's place empty. */
  endedAt?: number;
  /** All of the scans showed it elsewhere, and the first one with a new P&L. */
  isNext?: boolean;
}

interface View {
  symbol?: string;
  since: number;
  until: number;
}

/** What speaks for another position in place of the held one. */
interface News {
  hasMoved: boolean;
  /** See `newnessOfPnl`. */
  newness?: number;
}
const NO_NEWS: News = { hasMoved: false };

export interface Verdict {
  /** What the scan saw, without the figures of a position that is not believed yet. */
  observation: ChartObservation;
  reading?: PositionReading;
}

/** Believes a position, a change of its size or its end only once enough scans agree. */
export class Confirmation {
  held: Held | undefined;
  private pending: Pending | undefined;
  /** The chart, while it is in sight. */
  private view: View | undefined;
  /** Since when nothing can be read as the held position's row, although its place is in view. */
  private missingSince: number | undefined;

  /** A size waits for the scan that agrees with it. */
  get isInDoubt(): boolean {
    return this.pending !== undefined && this.pending.size !== 0;
  }

  /** The chart shows no position, believed or not. */
  get isFlat(): boolean {
    return (this.pending ?? this.held ?? { size: 0 }).size === 0;
  }

  /** The held position's place was empty, but not for long enough yet. */
  get isLeaving(): boolean {
    return this.gap !== undefined;
  }

  /** Whether the scan of this moment was the first to show what may be the next trade. */
  isNews(at: number): boolean {
    return !this.held && this.pending?.since === at;
  }

  /** The chart is out of sight from now on. The trader may have gone before enough scans agreed that the trade is over. */
  lookAway(worthOfPoint?: number): PositionReading | undefined {
    const { held, gap, view } = this;
    this.pending = this.view = this.missingSince = undefined;
    if (!held || held.lost || !view) return undefined;
    if (gap && lengthOf(gap) >= EMPTY_MS) return this.end(held, gap.since);
    this.held = { ...held, lost: { seenAt: view.until, worthOfPoint }, loadingMs: LOADING_MS };
    return undefined;
  }

  /** The held position, with what it was last seen to be worth. */
  tell(occurredAt: number): PositionReading {
    return this.describe(this.held!.seen, occurredAt);
  }

  judge(scan: Scan, at: number): Verdict {
    const { held } = this;
    const { observation, anchor } = scan;
    this.view = this.viewOf(scan, at);
    const news = held && anchor ? newsOf(held, observation, anchor) : NO_NEWS;
    const { gap } = this;
    if (gap && !scan.isGone) gap.endedAt ??= at;
    if (held && gap && isNextAfter(gap, news))
      return { observation: withoutPosition(observation), reading: this.endBefore(scan, held, gap, at) };

    const { missingSince = at } = this;
    this.missingSince = scan.isMissing ? missingSince : undefined;
    if (held && scan.isMissing && at - missingSince >= MISSING_MS) {
      this.pending = undefined;
      return { observation, reading: this.end(held, missingSince) };
    }

    const size = anchor ? observation.position : scan.isGone ? 0 : undefined;
    if (size === undefined || (size === (held?.size ?? 0) && !news.hasMoved)) {
      // An unclear scan interrupts the count of scans towards an open or a change, but not the one towards an end.
      this.pending = size === undefined ? gap : undefined;
      const showsNoChart = !anchor && !scan.hasChart && observation.priceAxisReadable === false;
      if (held && !gap && showsNoChart) this.held = { ...held, loadingMs: RELOADING_MS };
      if (!held || !anchor) return { observation };
      this.hold(held.size, anchor, observation);
      // A trade that began before its symbol could be read is told again, with the symbol.
      const isNamed = !held.anchor.symbol && anchor.symbol;
      return { observation, reading: isNamed ? this.describe(observation, at) : undefined };
    }

    this.pending = this.count(size, scan, at, news);
    const { scans, since, first, symbol, isNext } = this.pending;
    // Its price may have been misread, so one scan alone does not move the held position.
    const isHeld = size === held?.size && !beginsAnew(news.newness) && !isNext;
    if (isHeld) this.held = { ...held, seen: observation };
    const doubtful = held && size !== 0 && !isHeld ? withoutPosition(observation) : observation;
    const change = size === 0 ? "close" : held ? "change" : "open";
    const loadingMs = size === 0 ? held?.loadingMs : undefined;
    const isMisread = change === "change" && !news.hasMoved && isSizeAlone(held!, observation);
    const isFound = !held && since === this.view.since;
    const usual = isFound ? FOUND_MS : STANDS_MS[change];
    const stands = loadingMs ?? (isMisread ? STANDS_MS.close : usual);
    if (scans < CONFIRMATIONS[change] || at - since < stands) {
      const mayBeThere = loadingMs !== undefined || (size === 0 && at - since < EMPTY_MS);
      return { observation: mayBeThere ? { ...doubtful, positionLinePresent: undefined } : doubtful };
    }
    if (held && isNext) return { observation: doubtful, reading: this.end(held, since) };

    this.pending = undefined;
    if (!anchor) return { observation, reading: held && this.end(held, since) };
    if (size === held?.size) {
      this.held = { size, seen: observation, anchor: { ...anchor, symbol: held.anchor.symbol } };
      return { observation };
    }
    this.hold(size, { ...anchor, symbol }, observation);
    // The reading is dated to the first scan that showed the size, so its P&L is that scan's, too.
    const { pnl, currency } = first;
    const isNew = !held && since - this.view.since >= STANDS_MS.close;
    return {
      observation,
      reading: { ...this.describe({ ...observation, pnl, currency }, since), ...(isNew && { isNew }) },
    };
  }

  /** While no position is held, another instrument's chart may come in place of this one. */
  private viewOf({ symbol }: Scan, at: number): View {
    const { held, view } = this;
    const isSame = view && (held || mayBeOne(view, { symbol }));
    return isSame ? { ...view, symbol: symbol ?? view.symbol, until: at } : { symbol, since: at, until: at };
  }

  /** The scans that found the held position's place empty, also when another size has shown since. */
  private get gap(): Pending | undefined {
    const { pending } = this;
    return pending?.size === 0 ? pending : pending?.gap;
  }

  /** Counts the scans in a row that agree on a size that is not believed yet. */
  private count(size: number, { observation, anchor }: Scan, at: number, news: News): Pending {
    const { held, pending, gap } = this;
    const before = pending?.size === size && mayBeOne(pending, anchor) ? pending : undefined;
    // Contracts that were added move the line, too.
    const mayBeNext = held && news.hasMoved && Math.abs(size) <= Math.abs(held.size);
    return {
      size,
      symbol: held?.anchor.symbol ?? anchor?.symbol ?? before?.symbol,
      since: before?.since ?? at,
      until: at,
      scans: (before?.scans ?? 0) + 1,
      first: before?.first ?? observation,
      isNext: held?.loadingMs ? news.hasMoved : mayBeNext && (before?.isNext ?? beginsAnew(news.newness)),
      gap: held && size !== 0 ? gap : undefined,
    };
  }

  /** The held position as it is seen now. */
  private describe(seen: ChartObservation, occurredAt: number): PositionReading {
    const { size: position, anchor } = this.held!;
    const { entryPrice: price, entryPriceTolerance, pnl, currency, confidence, takeProfit, stopLoss } = seen;
    const figures = { price, entryPriceTolerance, pnl, currency, confidence, takeProfit, stopLoss };
    return { symbol: anchor.symbol ?? NO_SYMBOL, position, occurredAt, ...figures };
  }

  /** Ends the trade at once. The position that the scan shows, if any, counts as the first sight of the next one. */
  private endBefore(scan: Scan, held: Held, { since }: Pending, at: number): PositionReading {
    const reading = this.end(held, since);
    this.pending = scan.anchor && this.count(scan.observation.position!, scan, at, NO_NEWS);
    return reading;
  }

  private end({ anchor, seen, lost }: Held, occurredAt: number): PositionReading {
    this.held = undefined;
    const { pnl, currency } = seen;
    const exit = { symbol: anchor.symbol ?? NO_SYMBOL, position: 0, occurredAt, pnl, currency };
    return lost ? { ...exit, leftAt: lost.seenAt } : exit;
  }

  private hold(size: number, anchor: Anchor, seen: ChartObservation): void {
    const before = this.held?.anchor;
    const entryPrice = anchor.entryPrice ?? (size === this.held?.size ? before?.entryPrice : undefined);
    this.held = { size, seen, anchor: { ...anchor, entryPrice, symbol: before?.symbol ?? anchor.symbol } };
  }
}

const lengthOf = ({ since, until }: Pending): number => until - since;

/**
 * Whether a position that shows after a gap is another one. Its P&L decides: the shorter the gap, and the more so in its
 * old place, the nearer to zero it must be. In doubt the trade goes on.
 */
function isNextAfter({ since, endedAt = since }: Pending, { hasMoved, newness }: News): boolean {
  const emptyMs = endedAt - since;
  if (newness === undefined) return hasMoved && emptyMs >= EMPTY_MS;
  return newness > (EMPTY_MS / emptyMs) * (hasMoved ? 1 : 2);
}

function newsOf(held: Held, now: ChartObservation, anchor: Anchor): News {
  const { seen, size, loadingMs } = held;
  const hasMoved = standsElsewhere(anchor, held.anchor);
  return loadingMs
    ? { hasMoved: now.position! * size < 0 || (hasMoved && !wasAddedTo(held, now)) }
    : { hasMoved, newness: newnessOfPnl(seen, now) };
}

/**
 * Whether nothing but its size speaks for a change, which may be misread for a while: contracts that are added move the entry
 * price, and those that are closed take their share of the P&L with them.
 */
function isSizeAlone({ size, seen }: Held, now: ChartObservation): boolean {
  const [held, kept] = [Math.abs(size), Math.abs(now.position!)];
  if (now.position! * size < 0 || seen.pnl === undefined || now.pnl === undefined) return false;
  const whole = { pnl: seen.pnl, unit: seen.currency, quantity: held };
  return kept > held || Math.abs(now.pnl - whole.pnl) < Math.abs(now.pnl - shareOf(whole, kept).pnl);
}

const beginsAnew = (newness = 0): boolean => newness > 1;

/** Whether the P&L begins anew, and does not go on from what the contracts that are left were worth. */
export const hasNewPnl = (before: ChartObservation, now: ChartObservation): boolean =>
  beginsAnew(newnessOfPnl(before, now));

/** How many times nearer the P&L is to zero than to what the contracts that are left were worth. */
function newnessOfPnl(before: ChartObservation, now: ChartObservation): number | undefined {
  const [held, size] = [before.position ?? 0, now.position ?? 0];
  const kept = held * size > 0 ? Math.min(Math.abs(held), Math.abs(size)) : 0;
  if (before.pnl === undefined || now.pnl === undefined || before.currency !== now.currency || kept === 0)
    return undefined;
  // Both are at their entry prices.
  if (before.pnl === 0 && now.pnl === 0) return undefined;
  const whole = { pnl: before.pnl, unit: before.currency, quantity: Math.abs(held) };
  return newness(shareOf(whole, kept), now.pnl);
}

/** Scans of different symbols do not confirm each other: under a misread one, the trade's end would not be seen. */
const mayBeOne = (a: { symbol?: string }, b?: { symbol?: string }): boolean =>
  !a.symbol || !b?.symbol || a.symbol === b.symbol;

export function standsElsewhere(now: Anchor, before: Anchor): boolean {
  const tolerance = Math.max(now.tolerance ?? 0, before.tolerance ?? 0);
  const distance = (one = Number.NaN, other = Number.NaN) => Math.abs(one - other);
  // The last price's line may have been taken for its own, while its row is where it was.
  const hasStayed = distance(now.rowPrice, before.rowPrice) <= tolerance;
  return distance(now.entryPrice, before.entryPrice) > tolerance && !hasStayed;
}

/** Leaves out the figures of a size that is not believed yet: the core would take them for those of the open trade. */
function withoutPosition(observation: ChartObservation): ChartObservation {
  const {
    pnl: _pnl,
    currency: _currency,
    entryPrice: _price,
    takeProfit: _target,
    stopLoss: _stop,
    ...rest
  } = observation;
  return { ...rest, detected: false };
}
