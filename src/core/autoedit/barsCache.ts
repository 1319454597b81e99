import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { MarketBars } from "#contract/service/account.ts";
import { consoleLogger, describeError, writeFileAtomic } from "#core/common/index.ts";
import { ownFolder } from "#core/library/index.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";

/** Price bars of a clip's recorded window, asked for once and kept in the clip's own folder. */

export interface BarsQuery {
  symbol: string;
  from: Date;
  to: Date;
  timespan: "second" | "minute";
}

export type { MarketBars };
export type MarketBar = MarketBars["bars"][number];

export const MARKET_FOLDER = "market";
const SECOND_BARS_MAX_WINDOW_SECONDS = 10_800;
const BAR_MS = { second: 1000, minute: 60_000 };
/** The service gets bars late. When the newest is this much older than the recording's end, too many are missing. */
const LARGEST_LACK_MS = 60_000;

const chooseTimespan = (windowSeconds: number): BarsQuery["timespan"] =>
  windowSeconds <= SECOND_BARS_MAX_WINDOW_SECONDS ? "second" : "minute";

/** Asks for the bars of the whole time in which a recording was made. */
export const barsWindow = (
  symbol: string,
  { firstStartedAt, lastEndedAt }: Pick<MediaTimeline, "firstStartedAt" | "lastEndedAt">,
): BarsQuery => ({
  symbol,
  from: new Date(Math.round(firstStartedAt * 1000)),
  to: new Date(Math.round(lastEndedAt * 1000)),
  timespan: chooseTimespan(lastEndedAt - firstStartedAt),
});

const symbolSlug = (symbol: string): string =>
  symbol
    .trim()
    .toUpperCase()
    .replace(/[^A-Z0-9._-]+/g, "_") || "SYMBOL";

const barsFileName = ({ symbol, timespan, from, to }: BarsQuery): string =>
  `${symbolSlug(symbol)}-${timespan}-${from.getTime()}-${to.getTime()}.json`;

function looksLikeBars(value: unknown): value is MarketBars {
  if (typeof value !== "object" || value === null) return false;
  const { symbol, ticker, timespan, kind, bars } = value as Record<string, unknown>;
  return (
    typeof symbol === "string" &&
    typeof ticker === "string" &&
    (timespan === "second" || timespan === "minute") &&
    typeof kind === "string" &&
    Array.isArray(bars) &&
    bars.every((bar) => typeof bar === "object" && bar !== null)
  );
}

const reachTheEnd = ({ bars, timespan }: MarketBars, { to }: BarsQuery): boolean =>
  bars.some(({ t }) => t + BAR_MS[timespan] >= to.getTime() - LARGEST_LACK_MS);

export class BarsCache {
  private readonly documents = new Map<string, MarketBars>();
  private readonly pending = new Map<string, Promise<MarketBars>>();
  private readonly logger = consoleLogger("clips");

  constructor(
    private readonly options: {
      directoryFor: (clipId: string) => string;
      fetch: (query: BarsQuery) => Promise<unknown>;
    },
  ) {}

  bars(clipId: string, query: BarsQuery): Promise<MarketBars> {
    const key = `${clipId}|${barsFileName(query)}`;
    const known = this.documents.get(key);
    if (known) return Promise.resolve(known);
    const running = this.pending.get(key);
    if (running) return running;
    const resolution = this.resolve(clipId, query)
      .then((document) => {
        this.documents.set(key, document);
        return document;
      })
      .finally(() => this.pending.delete(key));
    this.pending.set(key, resolution);
    return resolution;
  }

  private async resolve(clipId: string, query: BarsQuery): Promise<MarketBars> {
    const folder = join(this.options.directoryFor(clipId), MARKET_FOLDER);
    const path = join(folder, barsFileName(query));
    const stored = await readBars(path);
    if (stored && reachTheEnd(stored, query)) return stored;
    const document = await this.options.fetch(query);
    // A malformed answer is refused here: remembered, it would spoil every later Auto Edit of the clip.
    if (!looksLikeBars(document))
      throw new Error("The market data service sent an answer that Velmora cannot read.");
    if (!reachTheEnd(document, query)) throw new Error("The market data ends before the recording does.");
    try {
      await ownFolder(folder);
      await writeFileAtomic(path, `${JSON.stringify(document, null, 2)}\n`);
    } catch (error) {
      this.logger.warn("auto_edit_bars_cache_write_failed", { path, error: describeError(error) });
    }
    return document;
  }
}

async function readBars(path: string): Promise<MarketBars | undefined> {
  try {
    const document: unknown = JSON.parse(await readFile(path, "utf8"));
    return looksLikeBars(document) ? document : undefined;
  } catch {
    return undefined;
  }
}
