import { createCanvas, Path2D } from "@napi-rs/canvas";
import type { Desktop, Source, SourceEntry } from "#helper/desktop.ts";
import { ChartPainter } from "./chartPainter.ts";
import { drawClockMark } from "./clockMark.ts";
import type { Market } from "./market.ts";
import type { ScenarioRun } from "./scenario.ts";

/** The window's width at which the chart is drawn in its own size. */
const CHART_WIDTH = 1280;
/** More pictures and frames a second would only slow down everything else on this computer. */
const LIMITS = { pictures: 15, frames: 30 };

/** The window and the screen that a trader's desktop would offer; both show the drawn chart. */
export class DrawnDesktop implements Desktop {
  /** Epoch milliseconds until which no picture comes. */
  darkUntil = 0;

  constructor(
    readonly platform: "win32" | "darwin",
    private readonly run: ScenarioRun,
    private readonly market: Market,
  ) {}

  async mayRecord(): Promise<boolean> {
    return this.run.scenario.screenPermission;
  }

  async mayControl(): Promise<boolean> {
    return false;
  }

  askToRecord(): Promise<boolean> {
    return this.mayRecord();
  }

  list(): SourceEntry[] {
    const { symbol, name, width, height } = this.run.scenario;
    const common = { x: 0, width, height, displayId: 1, isCapturable: true };
    return [
      {
        ...common,
        id: "window:4711",
        name: `${symbol} ${name} — TradingView`,
        appName: "TradingView",
        bundleId: this.platform === "darwin" ? "com.tradingview.tradingviewapp.desktop" : undefined,
        y: 40,
        isOnScreen: true,
        isActive: true,
      },
      { ...common, id: "screen:1", name: "Display 1", y: 0 },
    ];
  }

  open(sourceId: string): Source {
    const sources = this.list();
    const { name, appName, width, height } = sources.find(({ id }) => id === sourceId) ?? sources[0]!;
    const painter = new ChartPainter(
      this.market,
      { createCanvas, Path2D },
      { width, height },
      width / CHART_WIDTH,
    );
    return {
      appName,
      limits: LIMITS,
      name: () => name,
      take: async () => {
        const now = Date.now();
        if (now < this.darkUntil) throw new Error("The chart window sends no frames");
        const canvas = painter.paint(now, this.run.seconds(now));
        if (this.run.scenario.clockMark) drawClockMark(canvas, now);
        return { width, height, pixels: Buffer.from(canvas.data()) };
      },
    };
  }

  async activate(sourceId: string) {
    return { raised: true, detail: `${sourceId} is in front.` };
  }
}
