import { createCanvas, Path2D } from "@napi-rs/canvas";
import { type Desktop, type Source, type SourceEntry, SourceGone } from "#helper/desktop.ts";
import type { Size } from "#helper/picture.ts";
import { ChartPainter } from "./chartPainter.ts";
import { drawClockMark } from "./clockMark.ts";
import type { Market } from "./market.ts";
import type { ScenarioRun } from "./scenario.ts";

/** The window's width at which the chart is drawn in its own size. */
const CHART_WIDTH = 1280;
/** More pictures and frames a second would only slow down everything else on this computer. */
const LIMITS = { pictures: 15, frames: 30 };
/** Nothing else on the chart has it, so a test finds it in any frame. */
const PANEL_COLOUR = "#ff00ff";

/** The window and the screen that a trader's desktop would offer; both show the drawn chart. */
export class DrawnDesktop implements Desktop {
  /** Epoch milliseconds until which no picture comes. */
  darkUntil = 0;
  isWindowOpen = true;
  size: Size;

  constructor(
    readonly platform: "win32" | "darwin",
    private readonly run: ScenarioRun,
    private readonly market: Market,
  ) {
    this.size = run.scenario;
  }

  async mayRecord(): Promise<boolean> {
    return true;
  }

  async mayControl(): Promise<boolean> {
    return false;
  }

  askToRecord(): Promise<boolean> {
    return this.mayRecord();
  }

  list(): SourceEntry[] {
    const { symbol, name } = this.run.scenario;
    const { width, height, scale = 1 } = this.size;
    const unit = this.platform === "darwin" ? scale : 1;
    const common = { x: 0, width: width / unit, height: height / unit, displayId: 1, isCapturable: true };
    const window = {
      ...common,
      id: "window:4711",
      name: `${symbol} ${name} — TradingView`,
      appName: "TradingView",
      bundleId: this.platform === "darwin" ? "com.tradingview.tradingviewapp.desktop" : undefined,
      y: 40,
      isOnScreen: true,
      isActive: true,
    };
    return [...(this.isWindowOpen ? [window] : []), { ...common, id: "screen:1", name: "Display 1", y: 0 }];
  }

  open(sourceId: string): Source {
    const sources = this.list();
    // The window answers to every number.
    const source = sources.find(({ id }) => id === sourceId) ?? (this.isWindowOpen && sources[0]);
    if (!source) throw new Error("The chosen window or display is no longer there. Choose it again.");
    const { id, name, appName } = source;
    let { size } = this;
    let painter = this.painterFor(size);
    return {
      appName,
      limits: LIMITS,
      name: () => name,
      take: async () => {
        const now = Date.now();
        if (now < this.darkUntil) throw new Error("The chart window sends no frames");
        if (!this.list().some((other) => other.id === id)) throw new SourceGone("program");
        if (size !== this.size) painter = this.painterFor(this.size);
        ({ size } = this);
        const canvas = painter.paint(now, this.run.seconds(now));
        if (this.run.scenario.clockMark) drawClockMark(canvas, now);
        const { width, height, scale = 1 } = size;
        const { right, bottom } = this.run.scenario.panel;
        const context = canvas.getContext("2d");
        context.fillStyle = PANEL_COLOUR;
        context.fillRect(width - right * scale, 0, right * scale, height);
        context.fillRect(0, height - bottom * scale, width, bottom * scale);
        return { width, height, scale, pixels: Buffer.from(canvas.data()) };
      },
    };
  }

  private painterFor({ width, height }: Size): ChartPainter {
    return new ChartPainter(this.market, { createCanvas, Path2D }, { width, height }, width / CHART_WIDTH);
  }

  async activate(sourceId: string) {
    return { raised: true, detail: `${sourceId} is in front.` };
  }
}
