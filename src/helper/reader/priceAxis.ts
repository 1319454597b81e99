import { parseNumber } from "./labels.ts";
import type { Line } from "./lines.ts";
import { alike, type Box, contrast, heightOf, median, middleOf, type Surface, widthOf } from "./surface.ts";
import { isTouched, type Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

const MIN_LABELS = 3;
const MAX_LABELS = 24;
const MAX_COLUMNS = 6;
/** How far a label, or a line, may stand from its price's true place, in heights of the labels' text. */
const PLAY = 0.17;

type Tick = Phrase & Text & { price: number };

interface Scale {
  priceAt(y: number): number;
  yOf(price: number): number;
}

export interface PriceAxis extends Scale, Box {
  ticks: Tick[];
  textHeight: number;
  /** How far a price that is told by its place may be off. */
  toleranceAt(y: number): number;
}

/** A column of numbers that rise evenly upwards; of several, the nearest to the right of `near`. */
export function readPriceAxis(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  near?: { x: number; y: number },
): PriceAxis | undefined {
  const distance = ([first]: Phrase[]) =>
    near && first!.left >= near.x ? first!.left - near.x : 2 * surface.width - first!.left;
  const columns = findColumns(phrases)
    .sort((a, b) => b.length - a.length)
    .slice(0, MAX_COLUMNS);
  for (const column of columns.sort((a, b) => distance(a) - distance(b))) {
    const ticks: Tick[] = [];
    const textHeight = median(column.map(heightOf));
    const play = Math.max(1.5, textHeight * PLAY);
    for (const [index, phrase] of endsFirst(column).entries()) {
      const text = reader.read(surface, phrase, 1);
      const price = text && priceOf(text);
      if (text && price !== undefined && !isTouched(surface, phrase))
        ticks.push({ ...phrase, ...text, price });
      if (index >= 3 && ticks.length === 0) break;
      // Three that agree from one end to the other speak for those between.
      if (
        ticks.length === MIN_LABELS &&
        index < MIN_LABELS &&
        bestScale(ticks, play)?.ticks.length === MIN_LABELS
      )
        break;
    }
    const found = bestScale(ticks, play);
    if (!found || found.ticks.length * 3 < ticks.length) continue;
    const { scale } = found;
    const top = Math.min(...found.ticks.map(({ middle }) => middle));
    const bottom = Math.max(...found.ticks.map(({ middle }) => middle));
    const step = median(column.slice(1).map((phrase, index) => phrase.top - column[index]!.top));
    const strip = { left: Math.min(...column.map(({ left }) => left)), right: column[0]!.right };
    const axis = {
      ...scale,
      ...strip,
      ticks: found.ticks,
      textHeight,
      top: paneEdge(surface, strip, top, -1, step + textHeight),
      bottom: paneEdge(surface, strip, bottom, 1, step + textHeight),
      toleranceAt: (y: number) => scale.priceAt(y - play * 1.5) - scale.priceAt(y),
    };
    if (!near || (near.y > axis.top - step && near.y < axis.bottom + step)) return axis;
  }
  return undefined;
}

/** The price at a line: exactly, where the axis tags it, else as near as its place tells. */
export function priceOfLine(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  axis: PriceAxis,
  { line: { y, colour }, cells }: { line: Line; cells: (Phrase & { isFilled: boolean })[] },
): number | undefined {
  const estimate = axis.priceAt(y);
  const tolerance = axis.toleranceAt(y);
  const tag = phrases.find(
    (phrase) =>
      phrase.left < axis.right &&
      phrase.right > axis.left &&
      [y, middleOf(cells[0]!)].some((level) => Math.abs(middleOf(phrase) - level) < axis.textHeight * 0.4),
  );
  const colours = [colour, ...cells.filter(({ isFilled }) => isFilled).map(({ ground }) => ground)];
  const text =
    tag && colours.some((each) => alike(tag.ground, each)) ? reader.read(surface, tag, 2) : undefined;
  const tagged = text && priceOf(text);
  // Tags that crowd each other are pushed off their prices, and their rows with them.
  if (tagged !== undefined) return Math.abs(tagged - estimate) <= tolerance ? tagged : undefined;
  return Number(estimate.toFixed(Math.min(12, Math.max(0, Math.ceil(-Math.log10(tolerance)) + 1))));
}

function priceOf({ text, isSure }: Text): number | undefined {
  const [, sign, digits] = /^(-?)[$€£]?([\d.,' ]+)$/.exec(text) ?? [];
  const price = isSure && digits ? parseNumber(digits) : undefined;
  return price !== undefined && sign ? -price : price;
}

/** Phrases of one size, one below the other, flush on one side; top first. */
function findColumns(phrases: Phrase[]): Phrase[][] {
  const columns: Phrase[][] = [];
  for (const phrase of phrases.toSorted((a, b) => a.top - b.top)) {
    const size = heightOf(phrase);
    if (widthOf(phrase) < size * 1.1 || widthOf(phrase) > size * 10) continue;
    const column = columns.find((others) => {
      const last = others.at(-1)!;
      return (
        Math.min(Math.abs(last.left - phrase.left), Math.abs(last.right - phrase.right)) <= size * 0.35 &&
        Math.abs(widthOf(last) - widthOf(phrase)) <= size * 1.6 &&
        Math.abs(heightOf(last) - size) <= size * 0.25 &&
        contrast(last.ground, phrase.ground) < 24
      );
    });
    if (column) column.push(phrase);
    else columns.push([phrase]);
  }
  return columns.filter(({ length }) => length >= MIN_LABELS);
}

function endsFirst(column: Phrase[]): Phrase[] {
  const ends = [column[0]!, column.at(-1)!, column[column.length >> 1]!];
  return [...new Set([...ends, ...column])].slice(0, MAX_LABELS);
}

/** The even or logarithmic scale that most labels agree with. */
function bestScale(ticks: Tick[], play: number): { scale: Scale; ticks: Tick[] } | undefined {
  let best: { scale: Scale; ticks: Tick[]; merit: number } | undefined;
  for (const upper of ticks)
    for (const lower of ticks) {
      if (upper.middle >= lower.middle || upper.price <= lower.price) continue;
      for (const scale of scalesThrough(upper, lower)) {
        const miss = (tick: Tick) => Math.abs(scale.yOf(tick.price) - tick.middle);
        const agreeing = ticks.filter((tick) => miss(tick) <= play);
        const merit = agreeing.reduce((sum, tick) => sum + 1 - miss(tick) / play / ticks.length, 0);
        if (agreeing.length >= MIN_LABELS && merit > (best?.merit ?? 0))
          best = { scale, ticks: agreeing, merit };
      }
    }
  return best;
}

function scalesThrough(upper: Tick, lower: Tick): Scale[] {
  const through = (to: (price: number) => number, from: (value: number) => number): Scale => {
    const perPixel = (to(lower.price) - to(upper.price)) / (lower.middle - upper.middle);
    return {
      priceAt: (y) => from(to(upper.price) + (y - upper.middle) * perPixel),
      yOf: (price) => upper.middle + (to(price) - to(upper.price)) / perPixel,
    };
  };
  return [through(Number, Number), ...(lower.price > 0 ? [through(Math.log, Math.exp)] : [])];
}

/** Where a border crosses both the axis and the chart beside it; at most `reach` beyond the outermost label. */
function paneEdge(
  surface: Surface,
  strip: Pick<Box, "left" | "right">,
  from: number,
  direction: number,
  reach: number,
): number {
  const outwards = strip.left > surface.width / 2 ? -1 : 1;
  const columns = [
    strip.left + 2,
    strip.right - 2,
    ...[60, 110, 170, 230].map((offset) => strip.left + (offset + 60) * outwards),
  ];
  let y = Math.round(from);
  for (; Math.abs(y - from) < reach && y > 0 && y < surface.height; y += direction) {
    const changes = (x: number) => contrast(surface.at(x, y), surface.at(x, y + direction)) > 4;
    const isOneColour = columns.every(
      (x) => contrast(surface.at(x, y + direction), surface.at(strip.left, y + direction)) < 8,
    );
    if (isOneColour && columns.every(changes)) break;
  }
  return y;
}
