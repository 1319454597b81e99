import { heightOf, median, type Surface, widthOf } from "./surface.ts";
import { wholeText } from "./text/bareText.ts";
import type { Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

const TICKER = /^(?:[A-Z_]+:)?((?=[^ ,]*[A-Z])[A-Z0-9][A-Z0-9./]{0,14}(?:-[A-Z]{3,4})?!?)(?=$|[ ,:]|-$)/;
/** Capitals that name an account, a program, a time frame, a candle's prices or an indicator. */
const NO_TICKER =
  /^(DEMO|LIVE|PAPER|SIM\d*|REAL|PRO|MT[45]|TWS|USD|EUR|GBP|UTC|BUY|SELL|TP|SL|\d+[SMHDW]|[MHDW]\d+|[OHLC]\d[\d.]*|[SEW]?MA\d*|VWAP|RSI|MACD|ATR|VOL|BB)$/;
/** A name has no grammar that would show a misreading. */
const MIN_CONFIDENCE = 0.5;
/** For one that does not fit its shapes, often only for the comma or dash behind it. */
const MIN_LONE_CONFIDENCE = 0.75;
const LEGEND_PHRASES = 10;

/** "NQ1! 21,450.25 ▲ +0.4%", "Chart - ES 03-26", "1234: Demo - EURUSD,H1" */
export function symbolInTitle(title: string): string | undefined {
  for (const part of title.replace(/^\(\d+\) /, "").split(/ [-–—|·•] |: |\[/)) {
    const symbol = leadingTicker(part.trim());
    if (symbol && (symbol.length > 1 || /^. \d[\d,]*\.\d/.test(part))) return symbol;
  }
  return undefined;
}

/** The first ticker that begins a text in the picture's upper left corner. */
export function symbolInLegend(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
): (Phrase & Text) | undefined {
  const corner = phrases
    .filter((phrase) => phrase.top < surface.height / 4 && phrase.left < surface.width / 5)
    .filter((phrase) => widthOf(phrase) > heightOf(phrase) * 1.3)
    .sort((a, b) => a.left + a.top * 2 - (b.left + b.top * 2));
  for (const phrase of corner.slice(0, LEGEND_PHRASES)) {
    // A grid line may have cut the phrase short; a candle that touches the word may hide its end.
    const word = firstWord(surface, {
      ...phrase,
      right: Math.max(phrase.right, wholeText(surface, phrase, 0)?.right ?? 0),
    });
    const isCut = [0, 1].some(
      (step) => surface.covered(word.right - 1 + step, word.top, word.bottom, word.ground, 60) > 0.3,
    );
    const read = isCut ? undefined : reader.read(surface, word, 2);
    // The "1" of a continuous future has no twin among letters there.
    const symbol =
      read && read.confidence >= (read.isSure ? MIN_CONFIDENCE : MIN_LONE_CONFIDENCE)
        ? leadingTicker(read.text.replace(/(?:[Il]?1[Il]?|[IlT]|(?<=\w\w)L|(?<=[A-Z])) ?!/, "1!"))
        : undefined;
    if (read && symbol && symbol.length > 1) return { ...phrase, ...read, text: symbol };
  }
  return undefined;
}

function leadingTicker(text: string): string | undefined {
  const symbol = TICKER.exec(text)?.[1];
  return symbol && !NO_TICKER.test(symbol) ? symbol : undefined;
}

/** The prices behind it change with every scan. */
function firstWord(surface: Surface, phrase: Phrase): Phrase {
  const size = heightOf(phrase);
  if (widthOf(phrase) < size * 7) return phrase;
  const blanks: { from: number; width: number }[] = [];
  for (let x = phrase.left + size; x < Math.min(phrase.right, phrase.left + size * 12); x++) {
    if (surface.covered(x, phrase.top, phrase.bottom, phrase.ground, 60) > 0) continue;
    const last = blanks.at(-1);
    if (last && last.from + last.width === x) last.width += 1;
    else blanks.push({ from: x, width: 1 });
  }
  // In a toolbar of short words, most blanks lie between words.
  const usual = Math.min(size * 0.5, median(blanks.map(({ width }) => width)));
  const least = Math.max(size * 0.27, usual * 1.5 + 1.5);
  // A face with fixed widths sets a "!" far apart.
  const isBeforeMark = (index: number) =>
    blanks[index + 1] !== undefined &&
    blanks[index + 1]!.from - blanks[index]!.from - blanks[index]!.width < size * 0.3 &&
    blanks[index + 1]!.width >= least;
  const blank = blanks.find(({ width }, index) => width >= least && !isBeforeMark(index));
  return blank ? { ...phrase, right: blank.from + 1 } : phrase;
}
