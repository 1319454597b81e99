import { join } from "node:path";
import { type Scenario, ScenarioRun } from "#simulators/capture-helper/scenario.ts";
import { openChartWindow } from "../driver/chartWindow.ts";
import { playStep, recordedSeconds, simulatedChart } from "../driver/simulatedChart.ts";
import type { ChartPage } from "./chartPage.ts";
import chartPage from "./chartPage.ts?script";

/** A chart with somebody who trades on it. */
export interface DemoChart {
  /** The name of the program whose window shows it, which tells that window from others. */
  program: string;
  trade(order: Parameters<ChartPage["trade"]>[0]): unknown;
  /** Resolves when somebody closes its window. */
  closed: Promise<unknown>;
  close(): Promise<void>;
}

/** A market that rises through its first minute: the first trade wins. */
const MARKET: Partial<Scenario> = { seed: 54752, steps: [] };

/** Makes the application record real windows. On Linux it does so only when it pretends to run on another system. */
export const RECORDS_WINDOWS = { VELMORA_SIMULATED_CAPTURE: "darwin" };
/** Makes the application's capture helper draw the chart that it records, and repeat the trades made there. */
export const recordsDrawing = (home: string, repeatSeconds: number) =>
  simulatedChart(home, "win32", { ...MARKET, repeatSeconds, width: 1920, height: 1080, readings: "read" });

export const drawChart = async (home: string): Promise<DemoChart> => ({
  program: "TradingView",
  trade: (order) => playStep(home, { do: "trade", ...order }, recordedSeconds(home)),
  closed: new Promise(() => {}),
  close: async () => {},
});

/** The free space around the chart's window. */
const MARGIN = 18;
/** The free space above it, for the pill and the window's own title. */
const ROOM_ABOVE = 112;
const LARGEST_WIDTH = 1600;
const PAGE = `<!doctype html><title>Chart</title>
  <style>body { margin: 0; overflow: hidden; background: #131722 } canvas { display: block; width: 100vw; height: 100vh }</style>`;

/** Opens the chart in a window of its own, which is recorded and read as a trading platform's. */
export async function openChart(home: string, display: string): Promise<DemoChart> {
  const profile = join(home, "chart");
  const program = `Chart ${home.slice(-6)}`;
  const { page, setBounds, close } = await openChartWindow({ display, profile, program });
  const { x, y, width, height } = await page.evaluate(() => {
    const {
      availWidth,
      availHeight,
      availLeft = 0,
      availTop = 0,
    } = screen as Screen & { availLeft?: number; availTop?: number };
    return { x: availLeft, y: availTop, width: availWidth, height: availHeight };
  });
  // As wide as a video is, so that nothing has to fill its edges.
  const chartWidth = Math.round(
    Math.min(LARGEST_WIDTH, width - 2 * MARGIN, ((height - ROOM_ABOVE - MARGIN) * 16) / 9),
  );
  const bounds = {
    left: x + Math.round((width - chartWidth) / 2),
    top: y + ROOM_ABOVE,
    width: chartWidth,
    height: Math.round((chartWidth * 9) / 16),
  };
  await setBounds(bounds);
  await page.setContent(PAGE);
  await page.addScriptTag({ content: chartPage });
  const scenario = { ...new ScenarioRun(undefined).scenario, ...MARKET };
  await page.evaluate((market) => (globalThis as unknown as ChartPage).showMarket(market), scenario);
  return {
    program,
    trade: (order) => page.evaluate((placed) => (globalThis as unknown as ChartPage).trade(placed), order),
    closed: page.waitForEvent("close", { timeout: 0 }),
    close,
  };
}
