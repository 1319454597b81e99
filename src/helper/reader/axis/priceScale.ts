import { classifyInstrument } from "#model/instruments.ts";
import { heightOf, type Surface } from "../picture/surface.ts";
import { parseNumber } from "../rows/amounts.ts";
import { isTouched, type Phrase, shareGround } from "../text/phrases.ts";
import type { Text, TextReader } from "../text/textReader.ts";

export const MIN_LABELS = 3;
export const SURE_LABELS = 4;
export const MAX_LABELS = 24;
/** When no three of this many prices rise evenly, the column is a list of quotes. */
const MANY_QUOTES = 8;
/** Low, since a price counts only where it agrees with others. */
const MIN_CONFIDENCE = 0.5;
/** A label is centred with the room for descenders, so its digits stand above their price. */
const RISE = 0.07;

export type Tick = Phrase & Text & { price: number };

export interface Scale {
  priceAt(y: number): number;
  yOf(price: number): number;
  /** The prices that agree with it. */
  ticks: Tick[];
}

/** A picture with its texts, and what reads them. */
export interface Page {
  surface: Surface;
  phrases: Phrase[];
  reader: TextReader;
  priceOf: PriceReader;
}

/** The scale that most prices of a column, and of the tags beside it, agree with. */
export function readScale(column: Phrase[], tags: Phrase[], page: Page, play: number): Scale | undefined {
  const { surface, reader, priceOf } = page;
  // What touches a label may hide a digit. Where most labels are touched, it is only by the marks of the axis.
  const touched = new Set(column.filter((phrase) => isTouched(surface, phrase)));
  const isLegible = (phrase: Phrase) => !touched.has(phrase) || touched.size > column.length / 2;
  const ticks: Tick[] = [];
  // Tags, which are prices on a ground of their own, cover some of the labels and tell the scale in their place.
  for (const [index, phrase] of [...endsFirst(column), ...tags].entries()) {
    const text = reader.read(surface, phrase);
    const price = priceOf(text);
    if (text && price !== undefined && isLegible(phrase))
      ticks.push({ ...phrase, ...text, price, middle: text.middle + heightOf(phrase) * RISE });
    if (index >= 3 && ticks.length === 0) return undefined;
    if (ticks.length === MANY_QUOTES && !scaleOf(ticks, play)) return undefined;
    // When the first labels, taken from both ends and the middle, agree, the others need not be read.
    const agreeing = ticks.length === SURE_LABELS && index < SURE_LABELS ? scaleOf(ticks, play) : undefined;
    if (agreeing?.ticks.length === SURE_LABELS) return agreeing;
  }
  const found = scaleOf(ticks, play);
  if (!found || (column.length < MIN_LABELS && found.ticks.length < SURE_LABELS)) return undefined;
  // In a list of quotes, which is no axis, a few prices may fall evenly by chance, but hardly one below the other. The
  // labels of another chart may follow above or below.
  const count = found.ticks.length;
  const middles = found.ticks.map(({ middle }) => middle);
  const isBetween = ({ middle }: Tick) => middle >= Math.min(...middles) && middle <= Math.max(...middles);
  const among = count > MIN_LABELS ? ticks.filter(isBetween) : ticks;
  return count > MIN_LABELS + 1 || count > among.length / 2 ? found : undefined;
}

export type PriceReader = (read: Text | undefined) => number | undefined;

/** Reads a price, also with its tick mark before it. The symbol tells whether "18.724" is 18,724 or has decimals. */
export function priceReader(symbol: string | undefined): PriceReader {
  const instrument = symbol ? classifyInstrument(symbol) : undefined;
  const hasThousandths =
    instrument?.kind === "forex" || (instrument?.kind === "futures" && instrument.contract.tickSize < 0.01);
  const written = hasThousandths ? "$1." : instrument?.kind === "futures" ? "$1," : "$&";
  return (read) => {
    const [, sign, digits] = /^(?:- |(-))?[$€£]?(\d[\d.,' ]*)$/.exec(read?.text ?? "") ?? [];
    if (!read || !digits || read.confidence <= MIN_CONFIDENCE) return undefined;
    const price = parseNumber(digits.replace(/^(\d{1,3})[.,](?=\d{3}$)/, written));
    return price !== undefined && sign ? -price : price;
  };
}

function endsFirst(column: Phrase[]): Phrase[] {
  const ends = [column[0]!, column.at(-1)!, column[column.length >> 1]!];
  return [...new Set([...ends, ...column])].slice(0, MAX_LABELS);
}

/** An axis's mark may cling to its price and be read as a minus, so all prices are also tried without signs. */
const scaleOf = (ticks: Tick[], play: number) =>
  [ticks, ticks.map((tick) => ({ ...tick, price: Math.abs(tick.price) }))]
    .flatMap((each) => bestScale(each, play) ?? [])
    .sort((a, b) => b.ticks.length - a.ticks.length)[0];

/** The even or logarithmic scale that most labels agree with, over most of the height: an indicator's pane is low. */
function bestScale(ticks: Tick[], play: number): Scale | undefined {
  let best: Scale | undefined;
  let highest = 0;
  // Tags that crowd each other are pushed off their prices.
  const trustIn = (tick: Tick) => (shareGround(tick, ticks[0]!) ? 1 : 0.5);
  for (const upper of ticks)
    for (const lower of ticks) {
      if (upper.middle >= lower.middle || upper.price <= lower.price) continue;
      for (const scale of scalesThrough(upper, lower)) {
        const miss = (tick: Tick) => Math.abs(scale.yOf(tick.price) - tick.middle) / play;
        const agreeing = ticks.filter((tick) => miss(tick) <= 1);
        const middles = agreeing.map(({ middle }) => middle);
        const closeness = agreeing.reduce((sum, tick) => sum + trustIn(tick) - miss(tick) / ticks.length, 0);
        const merit = closeness * (Math.max(...middles) - Math.min(...middles));
        if (agreeing.length >= MIN_LABELS && merit > highest)
          [best, highest] = [{ ...scale, ticks: agreeing }, merit];
      }
    }
  return best;
}

function scalesThrough(upper: Tick, lower: Tick): Omit<Scale, "ticks">[] {
  const through = (to: (price: number) => number, from: (value: number) => number) => {
    const perPixel = (to(lower.price) - to(upper.price)) / (lower.middle - upper.middle);
    return {
      priceAt: (y: number) => from(to(upper.price) + (y - upper.middle) * perPixel),
      yOf: (price: number) => upper.middle + (to(price) - to(upper.price)) / perPixel,
    };
  };
  return [through(Number, Number), ...(lower.price > 0 ? [through(Math.log, Math.exp)] : [])];
}
