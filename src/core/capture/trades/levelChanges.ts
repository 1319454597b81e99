import type { ProtectiveLevel } from "#model/clip.ts";
import { sameProtectiveLevel } from "./levelStabiliser.ts";

const REPORT_SPACING_MS = 2000;
const LEVEL_NAMES = ["take_profit", "stop_loss"] as const;

export type LevelName = (typeof LEVEL_NAMES)[number];

/** One move of a protective level that has stood long enough to be worth recording. */
export interface LevelChange {
  level: LevelName;
  kind: `${LevelName}_${"set" | "moved" | "cleared"}`;
  from?: ProtectiveLevel;
  to?: ProtectiveLevel;
  /** Epoch milliseconds of the scan that showed it. */
  atMs: number;
}

export interface ChartLevels {
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
}

interface Reported {
  level?: ProtectiveLevel;
  atMs: number;
}

/** Turns the steady levels of an open trade into moves, at most one per level every two seconds. */
export class LevelChangeReporter {
  private reported: Record<LevelName, Reported> | null = null;

  constructor(private readonly spacingMs = REPORT_SPACING_MS) {}

  get active(): boolean {
    return this.reported !== null;
  }

  /** The opening levels belong to the trade's start; only what differs from them later is a change. */
  begin(levels: ChartLevels, atMs: number): void {
    this.reported = {
      take_profit: { level: levels.takeProfit, atMs },
      stop_loss: { level: levels.stopLoss, atMs },
    };
  }

  observe(levels: ChartLevels, atMs: number): LevelChange[] {
    if (!this.reported) return [];
    const changes: LevelChange[] = [];
    for (const name of LEVEL_NAMES) {
      const last = this.reported[name];
      const level = name === "take_profit" ? levels.takeProfit : levels.stopLoss;
      if (sameProtectiveLevel(last.level, level) || atMs - last.atMs < this.spacingMs) continue;
      const verb = !last.level ? "set" : level ? "moved" : "cleared";
      changes.push({
        level: name,
        kind: `${name}_${verb}`,
        ...(last.level && { from: last.level }),
        ...(level && { to: level }),
        atMs,
      });
      this.reported[name] = { level, atMs };
    }
    return changes;
  }

  reset(): void {
    this.reported = null;
  }
}
