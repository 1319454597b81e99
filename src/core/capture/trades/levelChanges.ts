import type { ProtectiveLevel } from "#model/clip.ts";
import { LEVEL_NAMES, type LevelChange, type LevelName } from "#model/trade.ts";
import { type ChartLevels, sameProtectiveLevel } from "./levelStabiliser.ts";

const REPORT_SPACING_MS = 2000;

interface Reported {
  level?: ProtectiveLevel;
  atMs: number;
}

/** Turns the steady levels of an open trade into moves, at most one per level every two seconds. */
export class LevelChangeReporter {
  private readonly reported: Record<LevelName, Reported>;

  /** The opening levels belong to the trade's start; only what differs from them later is a change. */
  constructor(opening: ChartLevels, atMs: number) {
    this.reported = {
      take_profit: { level: opening.takeProfit, atMs },
      stop_loss: { level: opening.stopLoss, atMs },
    };
  }

  observe(levels: ChartLevels, atMs: number): LevelChange[] {
    const changes: LevelChange[] = [];
    for (const name of LEVEL_NAMES) {
      const last = this.reported[name];
      const level = name === "take_profit" ? levels.takeProfit : levels.stopLoss;
      if (sameProtectiveLevel(last.level, level) || atMs - last.atMs < REPORT_SPACING_MS) continue;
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
}
