export { BarsCache, type BarsQuery, barsWindow, type MarketBar, type MarketBars } from "./barsCache.ts";
export { combinePartPlans, partAutoEditInput, partBarsWindow, splitAutoEditBudget } from "./mergedPlan.ts";
export { type AutoEditInput, planAutoEdit } from "./planner.ts";
export { resolveTradeLevels, type TradeLevels } from "./tradeLevels.ts";
