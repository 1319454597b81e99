import type { ChartObservation } from "#contract/capture.ts";
import type { Scan } from "../reader/readChart.ts";
import { Confirmation, type PositionReading, type Verdict } from "./confirmation.ts";
import type { Held } from "./held.ts";
import { PnlByPrice } from "./pnlByPrice.ts";

/** One instrument's chart, and what it says of a position. */
export class WatchedChart {
  readonly confirmation = new Confirmation();
  private readonly pnlByPrice = new PnlByPrice();

  get held(): Held | undefined {
    return this.confirmation.held;
  }

  uncover(scan: Scan): Scan {
    const { held, isLeaving } = this.confirmation;
    return held && !isLeaving ? this.pnlByPrice.uncover(scan, held) : scan;
  }

  lookAway(): PositionReading | undefined {
    return this.confirmation.lookAway(this.pnlByPrice.worthOfPoint);
  }

  judge(scan: Scan, at: number): Verdict {
    const verdict = this.confirmation.judge(scan, at);
    this.pnlByPrice.learn(scan, this.held);
    return verdict;
  }
}

/** The chart of another instrument, which shows in place of the followed position's. */
interface Visit {
  /** What the window shows. */
  charts: string;
  chart: WatchedChart;
  /** When it first showed the position that was there as it came. */
  foundAt?: number;
}

export interface Judgement {
  /** What is known of the followed position. */
  observation: ChartObservation;
  readings: PositionReading[];
}

/**
 * One position is followed at a time: the last one that was seen to open, to change or to close. A mere look at another
 * one changes nothing.
 */
export class SeveralCharts {
  followed = new WatchedChart();
  private visit: Visit | undefined;

  /** The chart whose position the next scan has to look for. */
  get sought(): WatchedChart {
    return this.visit?.chart.held ? this.visit.chart : this.followed;
  }

  /** Nobody looks at any chart for a while. */
  lookAway(): PositionReading[] {
    const { visit } = this;
    this.visit = undefined;
    if (visit) return this.turnTo(visit, (chart) => chart.lookAway());
    const exit = this.followed.lookAway();
    return exit ? [exit] : [];
  }

  /** Judges a scan that has looked for the position of the chart `sought`. */
  judge(scan: Scan, at: number, sought: WatchedChart): Judgement {
    const { followed, visit } = this;
    const isOfVisit = sought === visit?.chart;
    if (sought !== followed && (!isOfVisit || scan.elsewhere)) {
      // The window shows yet other charts, or the followed position's again. The next scan looks for that.
      return { observation: { detected: false }, readings: isOfVisit ? this.lookAway() : [] };
    }
    const charts = isOfVisit ? visit.charts : scan.elsewhere;
    if (followed.held && charts) return this.look(followed.held, scan, at, charts);
    this.visit = undefined;
    const { observation, reading } = followed.judge(scan, at);
    return { observation, readings: reading ? [reading] : [] };
  }

  /** Looks at the chart of another instrument, while the followed position may still be open. */
  private look({ anchor }: Held, scan: Scan, at: number, charts: string): Judgement {
    const selectionLog = [`The chart shows ${charts}, while the open position is in ${anchor.symbol}.`];
    const observation = { detected: false, selectionLog };
    const exit = this.followed.lookAway();
    if (exit) {
      // What shows now may be the next trade.
      this.followed.judge(scan, at);
      return { observation, readings: [exit] };
    }
    if (this.visit?.charts !== charts) this.visit = { charts, chart: new WatchedChart() };
    return { observation, readings: this.turnTo(this.visit, (chart) => chart.judge(scan, at).reading) };
  }

  /** Follows the position of a visited chart from now on, if this has shown something happen to it. */
  private turnTo(
    visit: Visit,
    look: (chart: WatchedChart) => PositionReading | undefined,
  ): PositionReading[] {
    const { chart, foundAt } = visit;
    const found = foundAt === undefined ? undefined : chart.confirmation.tell(foundAt);
    const reading = look(chart);
    if (!reading) return [];
    if (!found && !reading.isNew) {
      visit.foundAt = reading.occurredAt;
      return [];
    }
    const leftAt = this.followed.held?.lost?.seenAt;
    this.followed = chart;
    this.visit = undefined;
    return found ? [{ ...found, leftAt }, reading] : [{ ...reading, leftAt }];
  }
}
