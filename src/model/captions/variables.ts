import type { ClipRecord } from "../clip.ts";
import { roundSeconds } from "../editing/outputTime.ts";
import { inReadingOrder, setApart } from "../readingOrder.ts";
import { EM_DASH, formatNumberPlain, formatPnlValue, formatShortTimecode } from "../tradeFigures.ts";
import {
  entrySeconds,
  momentOf,
  nextPnlReading,
  nextSecondSince,
  nextTrade,
  openPnl,
  type ShownMoment,
} from "./shownMoment.ts";

interface CaptionVariable {
  /** What the editor's menu says of it. One without is not offered, and resolves where it is typed. */
  hint?: string;
  /** An em dash where it was never read. */
  read(moment: ShownMoment): string;
  /** The next second of the recording at which it may read differently. One without reads the same for a whole trade. */
  changesAt?(moment: ShownMoment): number;
}

const clockStart = (moment: ShownMoment) => entrySeconds(moment) ?? moment.trade.shown[0]!.start;

/** What a caption can say, in braces. The editor's menu, the stage and the export's cues all follow from this table. */
export const CAPTION_VARIABLES: Readonly<Record<string, CaptionVariable>> = {
  symbol: { hint: "Symbol", read: ({ trade }) => trade.symbol.trim() || EM_DASH },
  upnl: {
    read(moment) {
      const sample = openPnl(moment);
      return formatPnlValue(sample?.pnl, sample?.unit);
    },
    changesAt: nextPnlReading,
  },
  side: { hint: "Long or short", read: ({ trade }) => (trade.side === "long" ? "Long" : "Short") },
  quantity: {
    hint: "Position size",
    read: ({ trade }) => (trade.quantity > 0 ? formatNumberPlain(trade.quantity) : EM_DASH),
  },
  pnl: { hint: "Final P&L", read: ({ trade }) => formatPnlValue(trade.pnl, trade.pnlUnit) },
  tp: { hint: "Take-profit level", read: ({ trade }) => formatNumberPlain(trade.takeProfit?.value) },
  sl: { hint: "Stop-loss level", read: ({ trade }) => formatNumberPlain(trade.stopLoss?.value) },
  elapsed: {
    hint: "Time since entry",
    read: (moment) => formatShortTimecode(roundSeconds(moment.at - clockStart(moment))),
    // It is told to the nearest second.
    changesAt: (moment) => nextSecondSince(clockStart(moment) + 0.5, moment.at),
  },
};

const IN_BRACES = /\{([A-Za-z]+)\}/g;

const variableOf = (name: string): CaptionVariable | undefined =>
  Object.hasOwn(CAPTION_VARIABLES, name.toLowerCase()) ? CAPTION_VARIABLES[name.toLowerCase()] : undefined;

const changingVariables = (content: string): CaptionVariable[] =>
  [...content.matchAll(IN_BRACES)]
    .flatMap(([, name]) => variableOf(name!) ?? [])
    .filter((each) => each.changesAt);

/** A caption that does not change tells of the trade that it begins in. */
export const changesOverTime = (content: string): boolean => changingVariables(content).length > 0;

/** Puts in the variables' values. Any other word in braces stays as it was typed. */
const fill = (content: string, moment: ShownMoment, isMeant = (_: CaptionVariable) => true): string =>
  content.replace(IN_BRACES, (typed, name: string) => {
    const variable = variableOf(name);
    return variable && isMeant(variable) ? setApart(variable.read(moment), content) : typed;
  });

export const readCaption = (content: string, clip: ClipRecord, at: number): string =>
  inReadingOrder(fill(content, momentOf(clip, at)));

/** The next second of the recording at which a changing caption may read differently. */
export const captionChangesAt = (content: string, clip: ClipRecord, at: number): number =>
  Math.min(
    nextTrade(clip, at),
    ...changingVariables(content).map((variable) => variable.changesAt!(momentOf(clip, at))),
  );

/** For another clip, to which this one's facts do not go along: only what changes over time is left to be read there. */
export const withFactsOf = (content: string, clip: ClipRecord, at: number): string =>
  fill(content, momentOf(clip, at), ({ changesAt }) => !changesAt);
