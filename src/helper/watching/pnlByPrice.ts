import type { ChartObservation } from "#contract/capture.ts";
import type { Tag } from "../reader/axis/priceAxis.ts";
import { alike } from "../reader/picture/surface.ts";
import type { Scan } from "../reader/readChart.ts";
import type { Held } from "./confirmation.ts";

const LOOKS = 12;

interface Look {
  pnl: number;
  tags: Tag[];
}

/** Two looks' tags of the last price, and what the position makes when it rises by one. */
interface Course {
  from: Tag;
  to: Tag;
  pnl: number;
  perPoint: number;
}

/**
 * Tells what a position is worth while something covers its row. Its P&L follows the last price, whose tag on the axis is
 * the one that moves with it; earlier looks tell how far.
 */
export class PnlByPrice {
  private position: Pick<ChartObservation, "position" | "currency"> = {};
  private looks: Look[] = [];

  learn({ observation, tags = [], isCovered }: Scan, held: Held | undefined): void {
    const { position, currency, pnl } = observation;
    if (pnl === undefined || isCovered || position !== held?.size) return;
    if (position !== this.position.position || currency !== this.position.currency) this.looks = [];
    this.position = { position, currency };
    if (pnl !== this.looks.at(-1)?.pnl) this.looks = [...this.looks, { pnl, tags }].slice(-LOOKS);
  }

  /** The scan with the held position and its P&L, where its line is there and its row could not be read. */
  uncover(scan: Scan, { size, anchor, seen }: Held): Scan {
    const { observation, tags = [] } = scan;
    const isThere = !scan.anchor && !scan.elsewhere && observation.positionLinePresent === true;
    const pnl = isThere && size === this.position.position ? this.worthAt(tags, anchor) : undefined;
    if (pnl === undefined) return scan;
    const { currency, takeProfit, stopLoss } = seen;
    const figures = { position: size, pnl, currency, takeProfit, stopLoss };
    return { ...scan, isCovered: true, anchor, observation: { ...observation, ...figures } };
  }

  private worthAt(tags: Tag[], entry: Held["anchor"]): number | undefined {
    const course = this.course(entry);
    if (!course) return undefined;
    const { from, to, pnl, perPoint } = course;
    const isStill = ({ price }: Tag) =>
      this.looks.every((look) => look.tags.some((tag) => tag.price === price));
    const prices = tags.filter(
      (tag) => [from, to].some(({ ground }) => alike(ground, tag.ground)) && !isStill(tag),
    );
    return prices.length === 1
      ? Math.round((pnl + perPoint * (prices[0]!.price - to.price)) * 100) / 100
      : undefined;
  }

  /**
   * The move of a tag that all looks agree with best, among those by which the position was worth nothing at its entry
   * price.
   */
  private course({ entryPrice = Number.NaN, tolerance = 0 }: Held["anchor"]): Course | undefined {
    const { looks, position } = this;
    const courses = looks.flatMap((before, index) =>
      looks.slice(index + 1).flatMap((after) =>
        before.tags.flatMap((from) =>
          after.tags.map((to): Course => {
            const perPoint = (after.pnl - before.pnl) / (to.price - from.price);
            return { from, to, pnl: after.pnl, perPoint };
          }),
        ),
      ),
    );
    return courses
      .filter(({ perPoint }) => perPoint * position.position! > 0 && Number.isFinite(perPoint))
      .filter(({ to, pnl, perPoint }) => Math.abs(to.price - pnl / perPoint - entryPrice) <= tolerance)
      .map((course) => ({ course, miss: this.missOf(course) }))
      .sort((a, b) => a.miss - b.miss)[0]?.course;
  }

  /** How far the looks' tags are in all from where their P&L would have the last price. */
  private missOf({ to, pnl, perPoint }: Course): number {
    return this.looks.reduce((sum, look) => {
      const price = to.price + (look.pnl - pnl) / perPoint;
      return sum + Math.min(...look.tags.map((tag) => Math.abs(tag.price - price)));
    }, 0);
  }
}
