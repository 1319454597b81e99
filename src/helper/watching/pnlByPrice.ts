import type { PnlUnit } from "#model/pnlUnits.ts";
import { isPerContract } from "#model/positionResult.ts";
import type { Tag } from "../reader/axis/priceAxis.ts";
import { alike, hueOf } from "../reader/picture/surface.ts";
import type { Scan } from "../reader/readChart.ts";
import type { Sighting } from "../reader/roles/entries.ts";
import type { Held } from "./held.ts";

const LOOKS = 12;

interface Look {
  pnl: number;
  tags: Tag[];
}

/** How the P&L follows one of the tags: what the position makes when its price rises by one. */
interface Course {
  from: Tag;
  to: Tag;
  pnl: number;
  perPoint: number;
}

/**
 * Prices are rounded. So a course may miss the entry price by this share of the way there, and the P&L of the looks by this
 * share of how far that has moved.
 */
const LEEWAY = 0.1;
/** The P&L may move by this share of its way while the last price's tag, which may be rounded more, stands still. */
const STILL = 0.4;

/**
 * Tells what a position is worth while something covers its row. Its P&L follows the last price, whose tag on the axis is
 * the one that moves with it; earlier looks tell how far.
 */
export class PnlByPrice {
  /** The position that the looks have shown. */
  private held: Held | undefined;
  private looks: Look[] = [];
  /** What its row and those of its levels tell. */
  private sizes: number[] = [];
  /** How the P&L of a single contract of this instrument has followed the price. */
  private ofOne: { course: Course; symbol?: string; currency?: PnlUnit } | undefined;

  learn({ observation, tags = [], isCovered, sightings }: Scan, held: Held | undefined): void {
    const { position, currency, pnl } = observation;
    if (!held) this.forget();
    if (!held || pnl === undefined || isCovered || position !== held.size) return;
    if (position !== this.held?.size || currency !== this.held.seen.currency) this.forget();
    this.held = held;
    this.sizes = sizesIn(sightings);
    if (tags.length > 0)
      this.looks = [...this.looks.filter((look) => look.pnl !== pnl), { pnl, tags }].slice(-LOOKS);
  }

  /** What a single contract makes when its price rises by one. */
  get worthOfPoint(): number | undefined {
    const course = this.held && this.courseFrom(this.held.anchor);
    return course && course.perPoint / contractsOf(this.held!);
  }

  /** Another size or position: only what one contract makes stays known. */
  private forget(): void {
    const { held } = this;
    const course = held && this.courseFrom(held.anchor);
    if (course) {
      const { anchor, seen } = held;
      const perPoint = course.perPoint / contractsOf(held);
      this.ofOne = { course: { ...course, perPoint }, symbol: anchor.symbol, currency: seen.currency };
    }
    this.held = undefined;
    this.looks = [];
  }

  /** The scan with the held position and its P&L, where its line is there and its row could not be read. */
  uncover(scan: Scan, { size, anchor, seen }: Held): Scan {
    const { observation, tags = [], sightings } = scan;
    const isThere = !scan.anchor && !scan.elsewhere && observation.positionLinePresent === true;
    // After an add or a partial close, the levels beside the covered row tell another size.
    const isWhole = size === this.held?.size && sizesIn(sightings).every((each) => this.sizes.includes(each));
    const pnl = isThere && isWhole ? this.worthAt(tags, anchor) : undefined;
    if (pnl === undefined) return scan;
    const { currency, takeProfit, stopLoss } = seen;
    const figures = { position: size, pnl, currency, takeProfit, stopLoss };
    return { ...scan, isCovered: true, anchor, observation: { ...observation, ...figures } };
  }

  private worthAt(tags: Tag[], entry: Held["anchor"]): number | undefined {
    const course = this.courseFrom(entry);
    if (!course) return undefined;
    const price = this.lastPriceIn(tags, course, entry);
    return price === undefined ? undefined : Math.round(pnlAt(price, course) * 100) / 100;
  }

  /** The price of the one tag that moves as the last price's did in the looks. */
  private lastPriceIn(
    tags: Tag[],
    course: Course,
    { entryPrice = Number.NaN, tolerance = 0 }: Held["anchor"],
  ): number | undefined {
    const hasColourOf = (some: Tag[], { ground }: Tag) => some.some((tag) => alike(tag.ground, ground));
    // At the entry price, it may as well be the position's own that was hidden in a look or has turned, or that of a stop
    // which was moved there.
    const moving = tags.filter(
      (tag) =>
        Math.abs(tag.price - entryPrice) > tolerance &&
        this.isMoving(tag, { pnl: pnlAt(tag.price, course), tags }),
    );
    const known = moving.filter((tag) => hasColourOf([course.from, course.to], tag));
    // It turns with its candle to a colour that the looks may not have shown. A crosshair's is grey, and indicators move.
    const ofIndicators = this.movingLooks.flatMap((look) =>
      look.tags.filter((tag) => tag.price !== lastPriceOf(look, course)),
    );
    const turned = moving.filter((tag) => hueOf(tag.ground) !== undefined && !hasColourOf(ofIndicators, tag));
    const [price, ...others] = new Set((known.length > 0 ? known : turned).map((tag) => tag.price));
    return others.length === 0 ? price : undefined;
  }

  /** How far the P&L has moved. */
  private get reach(): number {
    const amounts = this.looks.map(({ pnl }) => pnl);
    return Math.max(...amounts) - Math.min(...amounts);
  }

  /** The looks that may show the last price, without the tags of what stands still. */
  private get movingLooks(): Look[] {
    return this.looks
      .map((look) => ({ ...look, tags: look.tags.filter((tag) => this.isMoving(tag, look)) }))
      .filter(({ tags }) => tags.length > 0);
  }

  /** An order's tag is there at quite another P&L, too. When the last price comes to it, there are two. */
  private isMoving({ price }: Tag, { pnl, tags }: Look): boolean {
    const { looks, reach } = this;
    const timesIn = (some: Tag[]) => some.filter((tag) => tag.price === price).length;
    return looks.every(
      (look) => Math.abs(look.pnl - pnl) <= reach * STILL || timesIn(look.tags) < timesIn(tags),
    );
  }

  /** The course that all looks agree with best, among those by which the position was worth nothing at its entry price. */
  private courseFrom({ entryPrice = Number.NaN, tolerance = 0 }: Held["anchor"]): Course | undefined {
    const looks = this.movingLooks;
    if (looks.length < 2) return this.courseByOne(entryPrice, tolerance);
    const side = Math.sign(this.held?.size ?? 0);
    const courses = looks.flatMap((before, index) =>
      looks
        .slice(index + 1)
        .flatMap(({ pnl, tags }) =>
          before.tags.flatMap((from) =>
            tags.map(
              (to): Course => ({ from, to, pnl, perPoint: (pnl - before.pnl) / (to.price - from.price) }),
            ),
          ),
        ),
    );
    const isLikely = ({ to, pnl, perPoint }: Course) => {
      const miss = Math.abs(to.price - pnl / perPoint - entryPrice);
      return miss <= tolerance + Math.abs(to.price - entryPrice) * LEEWAY;
    };
    // The crosshair's tag may have hidden the last price's in some of the looks, so the better half of them decides.
    const telling = (looks.length >> 1) + 1;
    const missOf = (course: Course) =>
      looks
        .map((look) => Math.abs(pnlAt(lastPriceOf(look, course), course) - look.pnl))
        .sort((a, b) => a - b)
        .slice(0, telling)
        .reduce((sum, miss) => sum + miss / telling, 0);
    const [best] = courses
      .filter((course) => Number.isFinite(course.perPoint) && course.perPoint * side > 0 && isLikely(course))
      .map((course) => ({ course, miss: missOf(course) }))
      .sort((a, b) => a.miss - b.miss);
    return best && best.miss <= this.reach * LEEWAY ? best.course : undefined;
  }

  /** Right after an add, a partial close or an entry. */
  private courseByOne(entryPrice: number, tolerance: number): Course | undefined {
    const { held, looks, ofOne } = this;
    const isKnown = ofOne?.symbol === held?.anchor.symbol && ofOne?.currency === held?.seen.currency;
    const last = looks.at(-1);
    if (!held || !ofOne || !isKnown || !last) return undefined;
    const perPoint = ofOne.course.perPoint * contractsOf(held);
    const course = { ...ofOne.course, to: { ...ofOne.course.to, price: entryPrice }, pnl: 0, perPoint };
    const isTold = ({ pnl, tags }: Look) =>
      tags.some(({ price }) => Math.abs(price - entryPrice - pnl / perPoint) <= tolerance);
    // The entry price may be known less exactly than the last one.
    const to = { ...course.to, price: lastPriceOf(last, course) };
    return looks.every(isTold) ? { ...course, to, pnl: last.pnl } : undefined;
  }
}

/** How many times the P&L of one contract is told; signed. */
const contractsOf = ({ size, seen }: Held): number => (isPerContract(seen.currency) ? Math.sign(size) : size);

const sizesIn = (rows: Sighting[]): number[] => rows.flatMap(({ size }) => (size ? Math.abs(size) : []));

const pnlAt = (price: number, { to, pnl, perPoint }: Course): number => pnl + (price - to.price) * perPoint;

/** The tag whose price fits the look's P&L best. */
function lastPriceOf({ pnl, tags }: Look, course: Course): number {
  const missOf = ({ price }: Tag) => Math.abs(pnlAt(price, course) - pnl);
  return tags.toSorted((a, b) => missOf(a) - missOf(b))[0]!.price;
}
