/*
 * Draws a simulated market on a canvas that fills the window, and writes its price into the title.
 * showMarket creates the market and starts the timer that paints it; trade hands orders to that
 * same market through a shared variable, so showMarket has to run first. Both end up on the global
 * object, where a script evaluated in the page can call them.
 */
import { ChartPainter, type Drawing } from "#simulators/capture-helper/chartPainter.ts";
import { Market } from "#simulators/capture-helper/market.ts";
import type { Scenario, ScenarioStep } from "#simulators/capture-helper/scenario.ts";

/** Runs in the chart's window: the market of the drawn chart, moving on its own. */

/** As often as a trading platform's prices change. */
const PICTURES_PER_SECOND = 12;

const drawing = {
  createCanvas: (width: number, height: number) =>
    Object.assign(document.createElement("canvas"), { width, height }),
  Path2D,
} as unknown as Drawing;

export interface ChartPage {
  showMarket(scenario: Scenario): void;
  trade(order: Omit<Extract<ScenarioStep, { do: "trade" }>, "at" | "do">): void;
}

let market: Market;
const seconds = () => performance.now() / 1000;

const page: ChartPage = {
  showMarket(scenario) {
    market = new Market(scenario);
    let painter: ChartPainter;
    // A resize replaces the painter alone, so the trades stay in the market.
    const layOut = () => {
      const scale = devicePixelRatio;
      const size = { width: Math.round(innerWidth * scale), height: Math.round(innerHeight * scale) };
      painter = new ChartPainter(market, drawing, size, scale);
    };
    // With a start price of 100 and a price of 99.5 the title ends in "▼ −0.50%": the sign comes
    // with the arrow, so the number is made absolute.
    const paint = () => {
      const picture = painter.paint(Date.now(), seconds()) as unknown as HTMLCanvasElement;
      if (!picture.isConnected) document.body.replaceChildren(picture);
      const price = market.priceAt(seconds());
      const isDown = price < scenario.startPrice;
      const change = Math.abs((price / scenario.startPrice - 1) * 100).toFixed(2);
      const written = price.toLocaleString("en-US", { minimumFractionDigits: 2 });
      document.title = `${scenario.symbol} ${written} ${isDown ? "▼ −" : "▲ +"}${change}%`;
    };
    layOut();
    addEventListener("resize", layOut);
    setInterval(paint, 1000 / PICTURES_PER_SECOND);
  },
  trade: (order) => market.apply({ ...order, do: "trade", at: seconds() }),
};
Object.assign(globalThis, page);
