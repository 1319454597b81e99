import type { ClipRecord } from "../clip.ts";
import { roundSeconds } from "../editing/outputTime.ts";
import { inReadingOrder, setApart } from "../readingOrder.ts";
import {
  EM_DASH,
  formatNumberPlain,
  formatPnlValue,
  formatQuantity,
  formatShortTimecode,
} from "../tradeFigures.ts";
import { knownTicker, tradesOf } from "../trades.ts";
import {
  entrySeconds,
  levelsInForce,
  momentOf,
  nextHole,
  nextLevels,
  nextPnlReading,
  nextSecondSince,
  nextTrade,
  openPnl,
  runUntil,
  type ShownMoment,
  showingOf,
  unrecordedSeconds,
} from "./shownMoment.ts";

interface Variable {
  /** What the editor's menu says of it. A variable without a hint is not in the menu, but works where it is typed. */
  hint?: string;
}

/** Reads the same for a whole trade; an em dash where it was never read. */
interface SteadyVariable extends Variable {
  read(trade: ShownMoment["trade"]): string;
}

interface ChangingVariable extends Variable {
  readAt(moment: ShownMoment): string;
  /** The next second of the recording at which it may read differently. */
  changesAt(moment: ShownMoment): number;
}

type CaptionVariable = SteadyVariable | ChangingVariable;

const clockStart = (moment: ShownMoment) => entrySeconds(moment) ?? showingOf(moment).start;

/** What a caption can say, in braces. The editor's menu, the stage and the export's cues all follow from this table. */
export const CAPTION_VARIABLES: Readonly<Record<string, CaptionVariable>> = {
  symbol: { hint: "Symbol", read: (trade) => knownTicker(trade) || EM_DASH },
  upnl: {
    readAt(moment) {
      const sample = openPnl(moment);
      return formatPnlValue(sample?.pnl, sample?.unit);
    },
    changesAt: nextPnlReading,
  },
  side: { hint: "Long or short", read: ({ side }) => (side === "long" ? "Long" : "Short") },
  quantity: {
    hint: "Position size",
    read: ({ quantity }) => (quantity > 0 ? formatQuantity(quantity) : EM_DASH),
  },
  pnl: { hint: "Final P&L", read: ({ pnl, pnlUnit }) => formatPnlValue(pnl, pnlUnit) },
  tp: {
    hint: "Take-profit level",
    readAt: (moment) => formatNumberPlain(levelsInForce(moment).takeProfit?.value),
    changesAt: nextLevels,
  },
  sl: {
    hint: "Stop-loss level",
    readAt: (moment) => formatNumberPlain(levelsInForce(moment).stopLoss?.value),
    changesAt: nextLevels,
  },
  elapsed: {
    hint: "Time since entry",
    // The clock moves on only at whole seconds of the recording, so it tells how long the trade had run at the last one.
    readAt(moment) {
      const recorded = roundSeconds(nextSecondSince(0, runUntil(moment)) - 1 - clockStart(moment));
      return formatShortTimecode(Math.max(0, recorded) + unrecordedSeconds(moment));
    },
    changesAt: (moment) => Math.min(nextSecondSince(0, moment.at), nextHole(moment)),
  },
};

const IN_BRACES = /\{([A-Za-z]+)\}/g;

const IN_ANY_CASE = new Map(
  Object.entries(CAPTION_VARIABLES).map(([name, variable]) => [name.toLowerCase(), variable]),
);
const variableOf = (name: string) => IN_ANY_CASE.get(name.toLowerCase());

const isChanging = (variable: CaptionVariable): variable is ChangingVariable => "changesAt" in variable;

const variablesIn = (content: string): CaptionVariable[] =>
  [...content.matchAll(IN_BRACES)].flatMap(([, name]) => variableOf(name!) ?? []);

/** Whether a caption may read differently as the clip plays. Where that shows several trades, every variable does. */
export const changesOverTime = (content: string, clip: ClipRecord): boolean =>
  variablesIn(content).some((variable) => isChanging(variable) || tradesOf(clip).length > 1);

/** Puts in the variables' values. Any other word in braces stays as it was typed. */
const fill = (content: string, moment: ShownMoment): string =>
  content.replace(IN_BRACES, (typed, name: string) => {
    const variable = variableOf(name);
    if (!variable) return typed;
    return setApart(isChanging(variable) ? variable.readAt(moment) : variable.read(moment.trade), content);
  });

export const readCaption = (content: string, clip: ClipRecord, at: number): string =>
  inReadingOrder(fill(content, momentOf(clip, at)));

/** The next second of the recording at which a changing caption may read differently. */
export const captionChangesAt = (content: string, clip: ClipRecord, at: number): number =>
  Math.min(
    nextTrade(clip, at),
    ...variablesIn(content)
      .filter(isChanging)
      .map((variable) => variable.changesAt(momentOf(clip, at))),
  );
