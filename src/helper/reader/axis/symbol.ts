import { findFuturesContract } from "#model/futuresContracts.ts";
import { classifyInstrument } from "#model/instruments.ts";
import { type Box, contrast, grow, heightOf, meet, type Surface, widthOf } from "../picture/surface.ts";
import { isTouched, type Phrase, wordsOf } from "../text/phrases.ts";
import { EDGE_CONTRAST } from "../text/pieces.ts";
import type { Text, TextReader } from "../text/textReader.ts";

/**
 * A ticker in a window's title. Before it may stand an exchange, or the "/" or "@" of a future, and behind it whatever
 * a broker hangs on to its symbols, as in "EURUSDm".
 */
const TITLE_TICKER =
  /(?<![^\s[(])([A-Z_]+:(?=\w)|[/@])?((?=\d*[A-Z])[A-Z\d]+(?:\/[A-Z]{3,4}|-USD[TC]?)?(?:!|\.[A-Z]\b)?)(?![A-Z\d*]|[a-z]+(?![a-z]*,))/g;
/**
 * A price, a time frame, a contract's month or "Chart". A whole number is a price only with its change, as in "228 +0.4%": it
 * may be part of "CAC 40".
 */
const BEHIND_TICKER =
  /^(?:(?:@\w+|\))?(?: [-–])? \(?(?:[$€£]\d|\d+(?:,\d+|\s\d{3})*[.,]\d+(?![.\d])|\d+ *(?:[▲▼]|\(?[-−+]?\d+(?:[.,]\d+)?%|[smhDW]\b|[Mm]in)|Charts?\b)|[a-z.#]*, ?(?:[MH]\d|\d+[smhDW]\b|Daily|Weekly|Monthly)| (?:[MHmh]\d\d?|[A-Z]{3}\d\d|\d\d-\d\d)\b)/;
const BEFORE_TICKER = /(?:\d[.,]\d+ (?:[|·] )?|Chart - )$/;
const ONLY_A_BROWSER = /^(?: [-–—] .*(?:Chrom|Firefox|Edge|Safari|Brave|Opera).*)?$/;
/** "03-26" or "MAR26" behind a future. */
const CONTRACT =
  /^ ?(?:(0[1-9]|1[0-2])-|(JAN|FEB|MAR|APR|MAY|JUN|JUL|AUG|SEP|OCT|NOV|DEC) ?'?)\d?(\d)\b(?!-)/i;
/** "FDXM0326" */
const JOINED_CONTRACT = /\b([A-Z]{3,4})(0[1-9]|1[0-2])(2\d)\b/;
const MONTHS = "JAN FEB MAR APR MAY JUN JUL AUG SEP OCT NOV DEC".split(" ");
const MONTH_CODES = "FGHJKMNQUVXZ";
/** Capitals that name an account, a program, an order or a time frame, or begin an index's name. */
const NO_TICKER =
  /^(US|UK|CAC|FTSE|IBEX|DEMO|LIVE|PAPER|SIM\d*|MT[45]|TWS|USD|EUR|GBP|UTC|BUY|SELL|TP|SL|\d+[SMHDW]|[MHDW]\d+)$/;
/** In a chart's corner, capitals may also be a button, a price, an indicator, an order, an exchange or half a name. */
const NO_LEGEND =
  /^(REAL|PRO|DOM|CHARTS?|TRADER?|LOGIN|MENU|NEWS|HOME|[OHLC]\d[\d.]*|([SEW]?MA|VWAP|RSI|MACD|ATR|ADX|CCI|OBV|VOL|BB|NASDAQ)\d*|LMT|STP|MKT|NYSE|CME|EU)$/;
/** A continuous or dated future, an index, or a name in letters. Any other digit was misread, or lost its "!". */
const READ_TICKER =
  /^(?:[A-Z_-]+: ?)?((?:[A-Z\d]{1,4}[1-4]!|[A-Z\d]{1,4}[FGHJKMNQUVXZ](?:[2-9]|(?:20)?[23]\d)|[A-Z]{2,5}\d{1,3}[05]|(?:10+)?[A-Z]{2,}(?:[/-][A-Z]{3,4})?|[A-Z\d]{2,4}(?= \d\d-\d\d))(?:\.[A-Z]{1,3})?)(?=$|[ ,·()]|-(?![A-Z])|\.( |[MHDW]\d))/;
/** The number of a chart, whose "#" is read as "?", or an instrument's name, as in "Airbus (AIR) 5 minutes". */
const BEFORE_READ_TICKER = /^(?:\?\d+ |[A-Z][^()]*[a-z][^()]*\((?=[^()]+\) (?:\d+ )?[Mm]in))/;
/** "US 500", and "NAS1 00" in a face with a narrow "1". */
const SPACED_INDEX = /^((?:US|UK|EU|GER|FRA|AUS|JP|HK|NAS)\d?) (?=\d{2,4}(?![.,]?\d))/;
/** A time frame, as in "XAUUSD,M15", "NVDA, 5m" and "SPY 5 D 5m", or a candle's first price, as in "O21.5". */
const OF_CHART = /[, ](?:[MHmh]\d|\d+[smhDW]\b)| [O0]\d[\d,]*\.\d/;
/** A misreading seldom makes an instrument that is known. */
const [MIN_CONFIDENCE, MIN_KNOWN_CONFIDENCE] = [0.75, 0.5];
const LEGEND_WORDS = 24;
/** In heights of the text: a face with fixed widths sets a point further apart than letters. */
const MIN_BLANK = 0.6;
/** A narrow face sets its words closer together, and a long line of them is hard to read as one. */
const [NARROW_BLANK, LONG_WORD] = [0.25, 8];
const MAX_MARK_WIDTH = 0.3;
const MIN_COLUMN = 3;
/** In heights of the text: between a ticker and the next word of its legend, a short time frame may not be found. */
const LEGEND_REACH = 16;

/** The ticker at its place. */
export type Legend = Phrase & Text;

/**
 * "NQ1! 21,450.25 ▲ +0.4%", "Chart - ES 03-26", "1234: Demo - EURUSD,H1". Brokers and programs have names in capitals
 * too, so a ticker needs the shape of one, or a neighbour that only a ticker has.
 */
export function symbolInTitle(title: string): string | undefined {
  const text = splitContract(title);
  for (const { 0: whole, 1: prefix, 2: written = "", index } of text.matchAll(TITLE_TICKER)) {
    const ticker = bare(written);
    const [before, behind] = [text.slice(0, index), text.slice(index + whole.length)];
    const hasShape = ticker.endsWith("!") || isKnown(ticker) || classifyInstrument(ticker).kind === "crypto";
    const isAlone = before === "" && ticker.length > 1 && ONLY_A_BROWSER.test(behind);
    const hasNeighbour = prefix || BEFORE_TICKER.test(before) || BEHIND_TICKER.test(behind);
    if ((hasShape || isAlone || hasNeighbour) && !NO_TICKER.test(ticker)) return withContract(ticker, behind);
  }
  return undefined;
}

/** The ticker that begins a line in the upper left corner, or beside a list of quotes there, unless several may be meant. */
export function symbolInLegend(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  place: Box = { left: 0, top: 0, right: surface.width, bottom: surface.height },
): Legend | undefined {
  const width = widthOf(place);
  const corner = { ...place, right: place.left + width * (2 / 3), bottom: place.top + heightOf(place) / 4 };
  const words = phrases
    .filter((phrase) => meet(phrase, corner) && phrase.top >= corner.top && phrase.bottom < corner.bottom)
    .flatMap((phrase) =>
      wordsOf(surface, phrase, MIN_BLANK)
        .flatMap((word) => (isHardToRead(surface, reader, word) ? narrowWordsOf(surface, word) : word))
        .map((word) => ({ ...word, phrase })),
    )
    .filter((word) => word.left >= place.left && widthOf(word) > heightOf(word) * 1.35);
  const legendAt = (word: (typeof words)[number]) => {
    const reads = [word, word.phrase].flatMap((part) => reader.read(surface, part) ?? []);
    const read = reads.find(({ confidence }) => confidence > MIN_CONFIDENCE) ?? reads[0];
    const next = words.filter((other) => isOnLineOf(other, word)).sort((a, b) => a.left - b.left);
    const behind = next.map((other) => reader.read(surface, other)?.text);
    const line = [read?.text, ...behind].join(" ");
    const ticker = read && tickerIn({ ...read, text: line });
    if (!ticker) return [];
    const isCertain = isKnown(ticker) || words.some((other) => isNameUnder(other, word));
    const isLone = !isCertain && !line.includes(" ");
    return [{ ...word, ...read, text: ticker, isCertain, isLone, isOfChart: OF_CHART.test(line) }];
  };
  // The words that others may belong to. The labels of a price axis on the left stand before a legend only by chance.
  const leaders = words.filter((word) => words.filter((other) => isAsWide(word, other)).length < MIN_COLUMN);
  const all = words
    .filter(({ left }) => left < place.left + width / 3)
    // What touches a word may hide a letter. Only its upper part is looked at, as a comma may follow it.
    .filter((word) => !isTouched(surface, word, word.bottom - Math.ceil(heightOf(word) * 0.35)))
    .filter((word) => !isBesideCandle(surface, word))
    .filter((word) => !leaders.some((other) => follows(word, other)))
    .sort((a, b) => a.left + a.top * 2 - (b.left + b.top * 2))
    .slice(0, LEGEND_WORDS)
    .flatMap(legendAt);
  // Behind its ticker a legend mostly has more words, or the instrument's name below. Where one such ticker is found, a
  // lone word in capitals may be anything, and does not count.
  const isTold = all.some(({ isLone }) => !isLone);
  const tickers = all.filter(({ isLone }) => !isTold || !isLone);
  const listOf = (one: Phrase) => words.filter((other) => isListedWith(one, other));
  const quotes = tickers.filter((one) => listOf(one).flatMap(legendAt).length > 1);
  const beside = Math.max(width / 5, ...quotes.map(() => width / 3));
  const single = tickers.filter((word) => !quotes.includes(word));
  const found = single.filter(({ isOfChart, left }) => isOfChart || left - place.left < beside);
  // Tickers in a list of quotes have neither a time frame nor a name.
  const charted = found.filter(({ isOfChart }) => isOfChart);
  const known = found.filter(({ isCertain }) => isCertain);
  const [first, ...others] = [charted, known].find(({ length }) => length > 0) ?? found;
  return others.every(({ text }) => text === first?.text) ? first : undefined;
}

/** Whether a candle stands beside the text, which may hide one of its letters. */
function isBesideCandle(surface: Surface, { left, right, top, bottom, ground }: Phrase): boolean {
  const size = bottom - top;
  const rim = Math.ceil(size / 4);
  const isWall = (x: number) => surface.covered(x, top - rim, bottom + rim, ground, EDGE_CONTRAST) === 1;
  return [-1, 1].some((direction) => {
    const from = direction < 0 ? left - 1 : right;
    const walls = Array.from({ length: size * 2 }, (_, step) => isWall(from + step * direction));
    const start = walls.indexOf(true);
    const width = walls.indexOf(false, start) - start;
    return start >= 0 && start < size && width > 2 && width <= size;
  });
}

/** "FDXM0327" is "FDXM 03-27". */
const splitContract = (text: string): string => text.replace(JOINED_CONTRACT, "$1 $2-$3");

/** "ES" with "03-27" behind it is "ESH7". */
function withContract(root: string, behind: string): string {
  const [, number, name = "", year] = CONTRACT.exec(behind) ?? [];
  if (!year || !(number || findFuturesContract(root))) return root;
  const month = number ? Number(number) - 1 : MONTHS.indexOf(name.toUpperCase());
  return `${root}${MONTH_CODES[month]}${year}`;
}

const isListedWith = (one: Phrase, other: Phrase): boolean =>
  Math.abs(one.left - other.left) < heightOf(one) * 0.3 &&
  Math.abs(one.bottom - other.bottom) > heightOf(one) * 0.5;

const isAsWide = (word: Phrase, other: Phrase): boolean =>
  Math.abs(word.left - other.left) + Math.abs(word.right - other.right) < heightOf(word) * 0.4;

const isHardToRead = (surface: Surface, reader: TextReader, word: Phrase): boolean =>
  widthOf(word) > heightOf(word) * LONG_WORD &&
  (reader.read(surface, word)?.confidence ?? 0) < MIN_CONFIDENCE;

/** The words of a narrow face. Its "!" stands as far from the letters as another word, and is put back. */
function narrowWordsOf(surface: Surface, line: Phrase): Phrase[] {
  const words: Phrase[] = [];
  for (const part of wordsOf(surface, line, NARROW_BLANK))
    if (words.length > 0 && widthOf(part) < heightOf(line) * MAX_MARK_WIDTH) grow(words.at(-1)!, part);
    else words.push(part);
  return words;
}

/** Whether a word belongs to the legend that another begins: a time frame or exchange behind it, indicators below. */
function follows(word: Phrase, other: Phrase): boolean {
  const size = Math.max(heightOf(word), heightOf(other));
  const [across, down] = [word.left - other.left, word.bottom - other.bottom];
  const isBehind =
    across > 0 &&
    word.left - other.right < size * 6 &&
    (Math.abs(down) < size * 0.3 || (word.top > other.top && word.bottom < other.bottom)) &&
    contrast(word.ground, other.ground) < 8;
  // The buttons above a chart, with their borders, are larger than its legend.
  const isBelow =
    heightOf(other) < heightOf(word) * 1.7 &&
    down > heightOf(word) &&
    down < heightOf(word) + size * 1.3 &&
    Math.abs(across) < size * 0.4;
  return isBehind || isBelow;
}

const isOnLineOf = (word: Phrase, other: Phrase): boolean =>
  word.left > other.right &&
  word.left - other.right < heightOf(other) * LEGEND_REACH &&
  Math.abs(word.bottom - other.bottom) < heightOf(other) * 0.3;

const isNameUnder = (word: Phrase, heading: Phrase): boolean =>
  heightOf(heading) > heightOf(word) * 1.1 &&
  word.bottom > heading.bottom + heightOf(word) &&
  word.bottom < heading.bottom + heightOf(heading) * 1.8 &&
  Math.abs(word.left - heading.left) < heightOf(heading) * 0.4;

function tickerIn({ text, confidence }: Text): string | undefined {
  const lettered = splitContract(text)
    .replace(BEFORE_READ_TICKER, "")
    .replace(SPACED_INDEX, "$1")
    .replace(/(?<=[A-Z])0+(?![\d!])/g, (zeros) => "O".repeat(zeros.length));
  const [whole, written = ""] = READ_TICKER.exec(lettered) ?? [];
  const root = bare(written);
  if (!whole || NO_TICKER.test(root) || NO_LEGEND.test(root)) return undefined;
  const ticker = withContract(root, lettered.slice(whole.length));
  return confidence > (isKnown(ticker) ? MIN_KNOWN_CONFIDENCE : MIN_CONFIDENCE) ? ticker : undefined;
}

/** "BTC/USD" and "BTC-USD" are "BTCUSD". */
const bare = (symbol: string): string => symbol.replace(/[/-]/, "");
const isKnown = (symbol: string): boolean => ["futures", "forex"].includes(classifyInstrument(symbol).kind);
