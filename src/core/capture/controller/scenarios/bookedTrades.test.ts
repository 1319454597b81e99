import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { tradesAcross } from "#model/trades.ts";
import { Market } from "#simulators/capture-helper/market.ts";
import { ScenarioRun } from "#simulators/capture-helper/scenario.ts";
import { ScriptedWatcher } from "#simulators/capture-helper/watcher.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";

const SEEDS = Number(process.env.VELMORA_SEEDS ?? 4);
const TRADES = 5;
const SCAN_SECONDS = 0.75;
const FLAT_SECONDS = 20;

/** A chart whose trades are read scan by scan, and what the scans cannot have seen of each trade's result. */
class BookedDay {
  readonly market: Market;
  readonly unseen: number[] = [];
  private watcher!: ScriptedWatcher;
  private seconds = 1;
  private readAt = 0;

  constructor(
    private readonly rig: CaptureRig,
    private readonly random: () => number,
  ) {
    const { scenario } = new ScenarioRun(undefined);
    this.market = new Market({ ...scenario, seed: this.between(1, 1e6), legibility: 0.7 });
    this.watch();
  }

  async trade(): Promise<void> {
    this.unseen.push(0);
    for (let left = this.between(1, 6); left > 0; left--) {
      this.fill(this.between(1, 5) * (this.random() < 0.8 ? this.side : -this.side));
      if (this.random() < 0.2) await this.restartHelper();
      await this.pass(this.between(1, 20));
      while (!this.isKnown) await this.pass(SCAN_SECONDS);
      if (this.random() < 0.1) await this.restartSession();
    }
    this.fill(0);
    await this.pass(FLAT_SECONDS);
  }

  private fill(quantity: number): void {
    const { market, seconds } = this;
    const held = market.position?.quantity ?? 0;
    const closed = held * quantity > 0 ? Math.max(0, Math.abs(held) - Math.abs(quantity)) : Math.abs(held);
    const moved = Math.abs(market.priceAt(seconds) - market.priceAt(this.readAt));
    this.unseen[this.unseen.length - 1]! += moved * closed * market.scenario.pointValue + 0.01;
    market.apply({ do: "trade", at: seconds, quantity });
  }

  private async pass(seconds: number): Promise<void> {
    for (const until = this.seconds + seconds; this.seconds < until; this.seconds += SCAN_SECONDS) {
      const { rig, market } = this;
      const { status, position } = this.watcher.scan(rig.at(this.seconds).now, this.seconds);
      if (position) rig.helper.see("position", position);
      rig.helper.see("chart-watcher-status", status);
      await rig.handled();
      if (market.position && (status.lastObservation as { detected: boolean }).detected)
        this.readAt = this.seconds;
    }
  }

  private async restartHelper(): Promise<void> {
    const { rig } = this;
    rig.helper.die();
    this.seconds += this.between(1, 6);
    const reopened = new Promise((done) =>
      rig.controller.on("session", (now) => now === "recording" && done(now)),
    );
    rig.at(this.seconds).helper.comeBack();
    await reopened;
    rig.controller.removeAllListeners("session");
    this.watch();
  }

  private async restartSession(): Promise<void> {
    await this.rig.controller.stop();
    this.seconds += this.between(1, 60);
    const held = this.market.position!.quantity;
    this.fill(Math.sign(held) * this.between(1, Math.abs(held)));
    await this.rig.at(this.seconds).controller.start(SOURCE);
    this.watch();
    // The chart may be scrolled away, or still draw its lines.
    this.market.apply({ at: this.seconds, do: "hide-position" });
    await this.pass(this.between(0, 15));
    this.market.apply({ at: this.seconds, do: "show-position" });
    while (!this.isKnown) await this.pass(SCAN_SECONDS);
  }

  private watch(): void {
    this.watcher = new ScriptedWatcher(this.market, SOURCE.source.id, SCAN_SECONDS * 1000);
  }

  private get isKnown(): boolean {
    return this.watcher.status(0).currentPosition === this.market.position?.quantity;
  }

  private get side(): number {
    return Math.sign(this.market.position?.quantity ?? this.random() - 0.5);
  }

  private between(least: number, most: number): number {
    return least + Math.floor(this.random() * (most - least + 1));
  }
}

test.for(Array.from({ length: SEEDS }, (_, seed) => seed))(
  "the trades of day %i made what the broker has booked, but for what no scan saw",
  async (seed, { onTestFinished }) => {
    const rig = new CaptureRig();
    onTestFinished(() => rig.dispose());
    const day = new BookedDay(rig, seededRandom(seed));
    await rig.controller.start(SOURCE);
    for (let index = 0; index < TRADES; index++) await day.trade();

    const trades = tradesAcross(rig.store.getClips().reverse());
    const { book } = day.market;
    expect(trades).toHaveLength(book.length);
    for (const [index, { pnl, clip }] of trades.entries()) {
      const told = rig.store
        .getClip(clip.id)!
        .markers.map(({ type }) => type)
        .join(" ");
      expect(Math.abs(pnl! - book[index]!.result), told).toBeLessThanOrEqual(day.unseen[index]!);
    }
  },
);
