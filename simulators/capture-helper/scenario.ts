import { existsSync, readFileSync, writeFileSync } from "node:fs";

/** Something that happens on the chart, or goes wrong; `at` counts the seconds since the recording began. */
export type ScenarioStep = { at: number } & (
  | {
      do: "trade";
      /** The signed size held from now on; 0 is flat. */
      quantity: number;
      /** What this step's contracts were filled at; the market's price when absent. */
      price?: number;
      takeProfit?: number;
      stopLoss?: number;
    }
  /** Moves the levels. They are in money, and null takes one off the chart. */
  | { do: "levels"; takeProfit?: number | null; stopLoss?: number | null }
  /** The position's line scrolls out of the visible prices, and back. */
  | { do: "hide-position" }
  | { do: "show-position" }
  /** One scan reads this size, whatever the chart shows. */
  | { do: "misread"; quantity: number }
  /** No frame arrives for so long; the footage has a hole. */
  | { do: "gap"; seconds: number }
  /** `scale` is that of the screen which the window is on from now on. */
  | { do: "resize-window"; width: number; height: number; scale?: number }
  /** The chart's program is closed. */
  | { do: "close-window" }
);

export interface Scenario {
  symbol: string;
  name: string;
  startPrice: number;
  tickSize: number;
  /** Money per whole point. */
  pointValue: number;
  /** The same seed draws the same market. */
  seed: number;
  /** The recording's size in pixels. */
  width: number;
  height: number;
  /** Points that the platform's account panel takes from the chart's right and lower edge, in a window of any size. */
  panel: { right: number; bottom: number };
  /** "read" has the helper's own reader look at the drawn chart, which must then be 1280 pixels wide or more. */
  readings: "scripted" | "read";
  /** The share of scripted scans that can read the position's label. */
  legibility: number;
  /** Every frame bears the moment it was drawn, for a test to read. */
  clockMark: boolean;
  steps: ScenarioStep[];
  /** The steps begin again after so many seconds; 0 plays them once. */
  repeatSeconds: number;
  /** Command → the sentence with which it is refused. */
  refuse: Record<string, string>;
  /** The helper starts, and never says who it is. */
  isSilent: boolean;
}

const DEFAULT_SCENARIO: Scenario = {
  symbol: "NQ1!",
  name: "E-mini Nasdaq-100 Futures",
  startPrice: 21_450,
  tickSize: 0.25,
  pointValue: 20,
  seed: 27,
  width: 1280,
  height: 720,
  panel: { right: 0, bottom: 0 },
  readings: "scripted",
  legibility: 0.8,
  clockMark: false,
  steps: [
    { at: 6, do: "trade", quantity: 2, takeProfit: 1600, stopLoss: -600 },
    { at: 16, do: "trade", quantity: 3 },
    { at: 27, do: "trade", quantity: 1, takeProfit: 600, stopLoss: -200 },
    { at: 36, do: "trade", quantity: 0 },
  ],
  repeatSeconds: 80,
  refuse: {},
  isSilent: false,
};

/**
 * The scenario and how far it has come. The market goes on while a helper is dead, so the progress lies in a file
 * beside the scenario and the next helper takes it up; without a scenario file it ends with the process.
 */
export class ScenarioRun {
  readonly scenario: Scenario;
  /** Epoch milliseconds at which the steps began; null between two recordings. */
  private readonly progress: { startedAt: number | null } = { startedAt: null };

  constructor(private readonly path = process.env.VELMORA_SCENARIO) {
    const own = this.read();
    this.scenario = { ...DEFAULT_SCENARIO, ...(own.steps ? { repeatSeconds: 0 } : {}), ...own };
    try {
      if (path) Object.assign(this.progress, JSON.parse(readFileSync(`${path}.progress`, "utf8")));
    } catch {
      // The first helper of this scenario.
    }
  }

  begin(now: number): void {
    this.progress.startedAt ??= now;
    this.save();
  }

  end(): void {
    this.progress.startedAt = null;
    this.save();
  }

  /** Seconds since the recording began; below zero before. */
  seconds(now: number): number {
    if (this.progress.startedAt !== null) return (now - this.progress.startedAt) / 1000;
    return -600 + ((now / 1000) % 590);
  }

  /** Steps whose time is past when they are added to the file happen at once: a test need not race with the clock. */
  takeAddedSteps(): ScenarioStep[] {
    const added = this.read().steps?.slice(this.scenario.steps.length) ?? [];
    this.scenario.steps.push(...added);
    return added;
  }

  private read(): Partial<Scenario> {
    return this.path && existsSync(this.path) ? JSON.parse(readFileSync(this.path, "utf8")) : {};
  }

  private save(): void {
    if (this.path) writeFileSync(`${this.path}.progress`, JSON.stringify(this.progress));
  }
}
