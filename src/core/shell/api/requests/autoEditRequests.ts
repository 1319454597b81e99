import type { AutoEditOptions, AutoEditResult, DesktopEvent } from "#contract/desktopApi.ts";
import {
  BarsCache,
  type BarsQuery,
  barsWindow,
  combinePartPlans,
  type MarketBars,
  partAutoEditInput,
  partBarsWindow,
  planAutoEdit,
  profitLevelsAt,
  resolveTradeLevels,
  splitAutoEditBudget,
} from "#core/autoedit/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { ClipRecord, MergePart } from "#model/clip.ts";
import { buildMediaTimeline, type MediaTimeline, recordedStretches } from "#model/editing/mediaTimeline.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { parseFuturesSymbol } from "#model/instruments.ts";
import { knownTicker, tickerOf } from "#model/trades.ts";
import type { Handlers } from "../answering.ts";
import { clipFolderOf } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/** Plans a shorter cut of a clip. Nothing is saved: the editor applies the plan and saves it as the user's edit. */
export function autoEditRequests(services: Services, events: PageEvents): Handlers<"autoEdit"> {
  const { clips, account } = services;
  const cache =
    account &&
    new BarsCache({
      directoryFor: (clipId) => clipFolderOf(services, clips.current(clipId)),
      fetch: (query) => fetchMarketBars(account, query),
    });
  const report = (
    clip: ClipRecord,
    phase: Extract<DesktopEvent, { type: "auto-edit-progress" }>["payload"]["phase"],
  ) => events.send({ type: "auto-edit-progress", payload: { clipId: clip.id, phase } });

  /** Price bars are optional: without them the plan is measured from the recording itself. */
  async function barsFor(clip: ClipRecord, query: BarsQuery): Promise<MarketBars | undefined> {
    if (!cache) return undefined;
    report(clip, "market");
    if (!knownTicker(query)) return undefined;
    return cache.bars(clip.id, query).catch(() => undefined);
  }

  async function planMerged(clip: ClipRecord, parts: MergePart[], options: AutoEditOptions) {
    const targets = splitAutoEditBudget(parts, options.targetSeconds);
    const results = [];
    for (const [index, part] of parts.entries()) {
      const bars = part.timeline.length > 0 ? await barsFor(clip, partBarsWindow(part)) : undefined;
      const share = { ...options, targetSeconds: targets[index] ?? options.targetSeconds };
      const planned = planAutoEdit(partAutoEditInput(clip, part, share, bars?.bars));
      results.push({ part, planned, dataSource: describeAutoEditSource(planned.source, part.symbol, bars) });
    }
    report(clip, "planning");
    return combinePartPlans(clip, results);
  }

  async function planSingle(clip: ClipRecord, options: AutoEditOptions): Promise<AutoEditResult> {
    const timeline = timelineOf(clip);
    const bars =
      timeline.entries.length > 0 ? await barsFor(clip, barsWindow(clip.symbol, timeline)) : undefined;
    report(clip, "planning");
    const planned = planAutoEdit({
      sourceDurationSeconds: timeline.totalMediaSeconds,
      timeline,
      trade: resolveTradeLevels(clip, bars?.bars),
      markers: clip.markers,
      bars: bars?.bars,
      pnlSamples: clip.pnlTimeline,
      levelsAt: (second) => profitLevelsAt(clip, second),
      lostFootage: clip.lostFootage,
      options,
    });
    return { ...planned, dataSource: describeAutoEditSource(planned.source, clip.symbol, bars) };
  }

  return {
    async autoEdit(id, options) {
      const clip = clips.current(id);
      return clip.merge ? planMerged(clip, mergePartsOf(clip), options) : planSingle(clip, options);
    },
  };
}

/** The service answers only accounts, so it hears nothing of the trades of someone who is signed out. */
async function fetchMarketBars(
  { api, session }: AccountGraph,
  { symbol, from, to, timespan }: BarsQuery,
): Promise<MarketBars> {
  if (session.currentStatus !== "active") throw new Error("Velmora is not signed in on this computer.");
  return api.call((client) =>
    client.getMarketBars({ symbol, from: from.toISOString(), to: to.toISOString(), timespan }),
  );
}

function timelineOf(clip: ClipRecord): MediaTimeline {
  if (clip.segments.length > 0 || !clip.rawPath) return buildMediaTimeline(clip.segments);
  const durationSeconds =
    clip.userEdit?.sourceDurationSeconds ?? clip.autoEdit?.sourceDurationSeconds ?? clip.durationSeconds;
  if (!(durationSeconds > 0)) return buildMediaTimeline([]);
  return buildMediaTimeline(recordedStretches(clip, durationSeconds));
}

function describeAutoEditSource(
  source: AutoEditResult["source"],
  symbol: string,
  bars: MarketBars | undefined,
): string {
  if (source === "bars" && bars) return `Market data · ${marketDataName(bars)} 1-${bars.timespan} bars`;
  if (source === "pnl") return "P&L readings from the recording";
  return `Timing only - no market data for ${tickerOf({ symbol })}`;
}

/** `ticker` may name several contracts; people know the root that these share. */
function marketDataName({ ticker, symbol }: MarketBars): string {
  const first = ticker.split(",")[0]?.trim();
  return first ? (parseFuturesSymbol(first)?.root ?? first) : symbol;
}
