import type { ProtectiveLevel } from "#model/clip.ts";

export interface ChartLevels {
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
}

const AGREEING_SCANS = 3;
const SAME_VALUE_WITHIN = 0.005;

export function sameProtectiveLevel(a: ProtectiveLevel | undefined, b: ProtectiveLevel | undefined): boolean {
  if (!a || !b) return a === b;
  return a.unit === b.unit && Math.abs(a.value - b.value) < SAME_VALUE_WITHIN;
}

interface LevelState {
  confirmed?: ProtectiveLevel;
  pending?: ProtectiveLevel;
  pendingCount: number;
  missingCount: number;
}

const unseen = (): LevelState => ({ pendingCount: 0, missingCount: 0 });

/** A new level shows at once; a move or a removal is believed only when three scans in a row agree. */
function settle(state: LevelState, seen: ProtectiveLevel | undefined): LevelState {
  if (!seen) {
    const missingCount = state.missingCount + 1;
    return {
      confirmed: missingCount >= AGREEING_SCANS ? undefined : state.confirmed,
      pendingCount: 0,
      missingCount,
    };
  }
  if (!state.confirmed || sameProtectiveLevel(state.confirmed, seen)) {
    return { ...unseen(), confirmed: seen };
  }
  const agrees = state.pending && sameProtectiveLevel(state.pending, seen);
  const pending = agrees ? state.pending : seen;
  const pendingCount = agrees ? state.pendingCount + 1 : 1;
  if (pendingCount >= AGREEING_SCANS) return { ...unseen(), confirmed: pending };
  return { confirmed: state.confirmed, pending, pendingCount, missingCount: 0 };
}

/** Keeps take-profit and stop-loss steady while the chart reader misses or misreads an order row. */
export class LevelStabiliser {
  private takeProfit = unseen();
  private stopLoss = unseen();

  observe(levels: ChartLevels): ChartLevels {
    this.takeProfit = settle(this.takeProfit, levels.takeProfit);
    this.stopLoss = settle(this.stopLoss, levels.stopLoss);
    return this.current();
  }

  current(): ChartLevels {
    return { takeProfit: this.takeProfit.confirmed, stopLoss: this.stopLoss.confirmed };
  }
}
