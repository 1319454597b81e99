export { BarsCache, type BarsQuery, barsWindow, type MarketBars } from "./barsCache.ts";
export { combinePartPlans, partAutoEditInput, partBarsWindow, splitAutoEditBudget } from "./mergedPlan.ts";
export { planAutoEdit } from "./planner.ts";
export { profitLevelsAt, resolveTradeLevels } from "./tradeLevels.ts";
