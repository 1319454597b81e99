import { classifyInstrument } from "#model/instruments.ts";
import { parseNumber } from "./labels.ts";
import { findHints, findLines, type Line } from "./lines.ts";
import {
  alike,
  type Box,
  type Colour,
  contrast,
  heightOf,
  median,
  middleOf,
  type Surface,
  widthOf,
} from "./surface.ts";
import { findLargePhrases, isTouched, type Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

const MIN_LABELS = 3;
const SURE_LABELS = 4;
const LARGE_TEXT_HEIGHT = 13;
const MAX_LABELS = 24;
const MAX_COLUMNS = 6;
/** So many prices of which no three rise evenly are a list of quotes. */
const MANY_QUOTES = 8;
/** Low, since a price counts only where it agrees with others. */
const MIN_CONFIDENCE = 0.5;
/** How far a label, or a line, may stand from its price's true place, in heights of the labels' text. */
const PLAY = 0.17;
/** A label is centred with the room for descenders, so its digits stand above their price. */
const RISE = 0.07;
/** How far tags that crowd each other are pushed off their prices. */
const TAG_REACH = 3;
const TIME = /^(\d\d? )?(\d\d?:\d\d|20\d\d$|(Jan|Feb|Mar|Apr|May|Ju[nl]|Aug|Sep|Oct|Nov|Dec)\b)/;

type Tick = Phrase & Text & { price: number };

interface Scale {
  priceAt(y: number): number;
  yOf(price: number): number;
}

/** A price on a ground of its own; other tags may have pushed it off its place. */
interface Tag {
  price: number;
  y: number;
  ground: Colour;
}

export interface PriceAxis extends Scale, Box {
  ticks: Tick[];
  tags: Tag[];
  textHeight: number;
  /** From one label to the next. */
  step: number;
  /** How far a price that is told by its place may be off. */
  toleranceAt(y: number): number;
}

/** Columns of numbers that rise evenly upwards: one for each chart, the rightmost first. */
export function readPriceAxes(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  symbol?: string,
): PriceAxis[] {
  const priceOf = priceReader(symbol);
  const axes: PriceAxis[] = [];
  for (const find of [() => phrases, () => findLargePhrases(surface)]) {
    // Where one chart's labels are small, so are the others'.
    if (axes.some(({ textHeight }) => textHeight < LARGE_TEXT_HEIGHT)) break;
    const found = find();
    const columns = findColumns(found)
      .filter(
        (column) =>
          column.length >= MIN_LABELS || column.length + tagsBeside(column, found).length >= SURE_LABELS,
      )
      .filter((column) => isOnOneGround(surface, column))
      .sort((a, b) => reachOf(b) - reachOf(a))
      .slice(0, MAX_COLUMNS);
    for (const column of columns) {
      const isFree = axes.every(({ left, right }) => column[0]!.right < left || column[0]!.left > right);
      const axis = isFree && readAxis(column, found, surface, reader, priceOf);
      if (axis) axes.push(axis);
    }
  }
  return axes.sort((a, b) => b.left - a.left);
}

/** The axis that tags a row, whose text ends at `x`, or else the nearest to its right. */
export function axisOfRow(axes: PriceAxis[], { x, line }: { x: number; line: Line }): PriceAxis | undefined {
  // Also just beyond its ends, where a label would begin to be cut off.
  const level = axes.filter(({ top, bottom, step }) => line.y > top - step && line.y < bottom + step);
  const isTagged = (axis: PriceAxis) =>
    tagsNear(axis, line.y, [line.colour]).some(
      ({ price }) => Math.abs(price - axis.priceAt(line.y)) <= axis.toleranceAt(line.y),
    );
  return level.find(isTagged) ?? level.findLast(({ left }) => left >= x) ?? level[0];
}

function readAxis(
  column: Phrase[],
  phrases: Phrase[],
  surface: Surface,
  reader: TextReader,
  priceOf: PriceReader,
): PriceAxis | undefined {
  const textHeight = median(column.map(heightOf));
  const play = Math.max(1.5, textHeight * PLAY);
  const found = readScale(column, tagsBeside(column, phrases), surface, reader, priceOf, play);
  if (!found) return undefined;
  const { scale, ticks } = found;
  const step = median(column.slice(1).map((phrase, index) => phrase.top - column[index]!.top));
  const { right, ground } = column[0]!;
  // The next label is a whole step away from the last one, but not from a tag.
  const labels = ticks.filter((tick) => contrast(tick.ground, ground) < 24);
  const middles = (labels.length > 0 ? labels : ticks).map(({ middle }) => middle);
  const [top, bottom] = [Math.min(...middles), Math.max(...middles)];
  const strip = { left: Math.min(...column.map(({ left }) => left)), right, ground };
  // Beyond the labels that were read, others may be cut short or lie under a tag.
  const inStrip = phrases.filter(({ left, right }) => left < strip.right && right > strip.left);
  const goesOnAt = (y: number) => {
    const phrase = inStrip.find((each) => Math.abs(middleOf(each) - y) < textHeight * 1.5);
    const price = phrase && priceOf(reader.read(surface, phrase));
    return phrase && (price === undefined || Math.abs(scale.yOf(price) - y) < textHeight * TAG_REACH);
  };
  const edge = (from: number, direction: number) => {
    let steps = 1;
    while (steps < MAX_LABELS && goesOnAt(from + direction * steps * step)) steps++;
    return paneEdge(surface, strip, from, direction, steps * step + textHeight);
  };
  const end = edge(bottom, 1);
  const below = { ...strip, top: bottom, bottom: end + textHeight };
  const axis = {
    ...scale,
    ...strip,
    ticks,
    textHeight,
    step,
    top: edge(top, -1),
    bottom: Math.min(end, timeAxisTop(surface, phrases, reader, below, textHeight) ?? end),
    toleranceAt: (y: number) => scale.priceAt(y - play * 1.5) - scale.priceAt(y),
  };
  return { ...axis, tags: readTags(surface, inStrip, reader, axis, priceOf) };
}

function readScale(
  column: Phrase[],
  tags: Phrase[],
  surface: Surface,
  reader: TextReader,
  priceOf: PriceReader,
  play: number,
): { scale: Scale; ticks: Tick[] } | undefined {
  // A digit may be lost under what touches a label, but not under the marks that touch them all.
  const touched = new Set(column.filter((phrase) => isTouched(surface, phrase)));
  const isLegible = (phrase: Phrase) => !touched.has(phrase) || touched.size > column.length / 2;
  const ticks: Tick[] = [];
  // Tags cover labels, and tell the scale too. An indicator's pane has next to none.
  for (const [index, phrase] of [...endsFirst(column), ...tags].entries()) {
    const text = reader.read(surface, phrase);
    const price = priceOf(text);
    if (text && price !== undefined && isLegible(phrase))
      ticks.push({ ...phrase, ...text, price, middle: text.middle + heightOf(phrase) * RISE });
    if (index >= 3 && ticks.length === 0) return undefined;
    if (ticks.length === MANY_QUOTES && !scaleOf(ticks, play)) return undefined;
    // Those that agree from one end to the other speak for those between.
    const agreeing = ticks.length === SURE_LABELS && index < SURE_LABELS ? scaleOf(ticks, play) : undefined;
    if (agreeing?.ticks.length === SURE_LABELS) return agreeing;
  }
  const found = scaleOf(ticks, play);
  if (!found || (column.length < MIN_LABELS && found.ticks.length < SURE_LABELS)) return undefined;
  // In a list of quotes a few may fall evenly by chance; on an axis, the others are those of an indicator's pane.
  const middles = found.ticks.map(({ middle }) => middle);
  const [top, bottom] = [Math.min(...middles), Math.max(...middles)];
  const among = ticks.filter(({ middle }) => middle >= top && middle <= bottom).length;
  const count = found.ticks.length;
  const isAxis =
    count > MIN_LABELS + 1 || count > ticks.length / 2 || (count > MIN_LABELS && count === among);
  return isAxis ? found : undefined;
}

/** The price of a row: exactly, where the axis tags it, else as near as the place of its line tells. */
export function priceOfRow(
  surface: Surface,
  axis: PriceAxis,
  { line, cells }: { line: Line; cells: (Phrase & { isFilled: boolean })[] },
): { price: number; tolerance: number } | undefined {
  const estimate = axis.priceAt(line.y);
  const play = axis.toleranceAt(line.y);
  const middle = middleOf(cells[0]!);
  const colours = [line.colour, ...cells.filter(({ isFilled }) => isFilled).map(({ ground }) => ground)];
  const tags = tagsNear(axis, line.y, colours);
  const [tag, otherTag] = tags.filter(({ price }) => Math.abs(price - estimate) <= play);
  // A row that is pushed off its price together with its tag may have come to lie on another line.
  if (!tag && tags.some(({ y }) => Math.abs(y - middle) < axis.textHeight * 0.4)) return undefined;

  const digits = Math.min(12, Math.max(0, Math.ceil(-Math.log10(play)) + 1));
  const price = tag && !otherTag ? tag.price : Number(estimate.toFixed(digits));
  const doubts = rivalsOf(surface, line, middle, axis.textHeight).map((y) =>
    Math.abs(axis.priceAt(y) - price),
  );
  return { price, tolerance: play + Math.max(0, ...doubts) };
}

function readTags(
  surface: Surface,
  inStrip: Phrase[],
  reader: TextReader,
  { top, bottom, ground }: Box & Pick<Phrase, "ground">,
  priceOf: PriceReader,
): Tag[] {
  return inStrip
    .filter((phrase) => middleOf(phrase) > top && middleOf(phrase) < bottom)
    .filter((phrase) => contrast(phrase.ground, ground) > 24)
    .flatMap((phrase) => {
      const price = priceOf(reader.read(surface, phrase));
      return price === undefined ? [] : [{ price, y: middleOf(phrase), ground: phrase.ground }];
    });
}

/** Those in these colours. */
export const tagsNear = ({ tags, textHeight }: PriceAxis, y: number, colours: Colour[]): Tag[] =>
  tags
    .filter((tag) => Math.abs(tag.y - y) < textHeight * TAG_REACH)
    .filter(({ ground }) => colours.some((each) => alike(ground, each)));

/** Where other lines run that may be the row's own: the last price's is never far from a fresh entry. */
function rivalsOf(surface: Surface, line: Line, middle: number, size: number): number[] {
  if (line.isSolid && Math.abs(line.y - middle) < size * 0.25) return [];
  const reach = Math.ceil(size * 1.4) + 4;
  const band = {
    top: Math.round(middle) - reach,
    bottom: Math.round(middle) + reach,
  };
  return findLines(surface, findHints(surface, band), size)
    .map(({ y }) => y)
    .filter((y) => Math.abs(y - line.y) > 2);
}

type PriceReader = (read: Text | undefined) => number | undefined;

/** Before a price may stand the mark of its tick. "18.724" is in whole points or in thousandths: the symbol tells. */
function priceReader(symbol: string | undefined): PriceReader {
  const instrument = symbol ? classifyInstrument(symbol) : undefined;
  const hasThousandths =
    instrument?.kind === "forex" || (instrument?.kind === "futures" && instrument.contract.tickSize < 0.01);
  const isTold = instrument?.kind === "forex" || instrument?.kind === "futures";
  return (read) => {
    const [, sign, digits] = /^(?:- |(-))?[$€£]?(\d[\d.,' ]*)$/.exec(read?.text ?? "") ?? [];
    if (!read || !digits || read.confidence <= MIN_CONFIDENCE) return undefined;
    const plain = isTold
      ? digits.replace(/^(\d{1,3})[.,](?=\d{3}$)/, hasThousandths ? "$1." : "$1,")
      : digits;
    const price = parseNumber(plain);
    return price !== undefined && sign ? -price : price;
  };
}

/** Phrases of one size, one below the other, flush on one side; top first. */
function findColumns(phrases: Phrase[]): Phrase[][] {
  const columns: Phrase[][] = [];
  for (const phrase of phrases.toSorted((a, b) => a.top - b.top)) {
    const size = heightOf(phrase);
    if (widthOf(phrase) < size * 1.1 || widthOf(phrase) > size * 10) continue;
    // A label that is cut off at the top begins a column of its own.
    const column = columns.findLast((others) => {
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
  return columns.filter(({ length }) => length > 1);
}

/** Flush with the labels, each on a ground of its own. */
function tagsBeside([label]: Phrase[], phrases: Phrase[]): Phrase[] {
  const { left, right, ground } = label!;
  const size = heightOf(label!);
  return phrases.filter(
    (phrase) =>
      Math.min(Math.abs(phrase.left - left), Math.abs(phrase.right - right)) <= size * 0.35 &&
      Math.abs(heightOf(phrase) - size) <= size * 0.25 &&
      contrast(phrase.ground, ground) >= 24,
  );
}

/** An indicator's pane may have more labels than its chart, but is lower. */
const reachOf = (column: Phrase[]): number => column.at(-1)!.top - column[0]!.top;

/** Tags of one colour make a column too, but each has a ground of its own. */
function isOnOneGround(surface: Surface, column: Phrase[]): boolean {
  const joined = column.slice(1).filter(({ left, right, top, ground }, index) => {
    const above = column[index]!.bottom;
    const between = [0.25, 0.5, 0.75].map((share) => Math.round(above + (top - above) * share));
    return between.some((y) => contrast(surface.at((left + right) >> 1, y), ground) < 24);
  });
  return joined.length * 2 > column.length - 1;
}

function endsFirst(column: Phrase[]): Phrase[] {
  const ends = [column[0]!, column.at(-1)!, column[column.length >> 1]!];
  return [...new Set([...ends, ...column])].slice(0, MAX_LABELS);
}

/** The mark of a tick may cling to its price, and looks like a minus. */
const scaleOf = (ticks: Tick[], play: number) =>
  bestScale(ticks, play) ??
  bestScale(
    ticks.map((tick) => ({ ...tick, price: Math.abs(tick.price) })),
    play,
  );

/** The even or logarithmic scale that most labels agree with, over most of the height: an indicator's pane is low. */
function bestScale(ticks: Tick[], play: number): { scale: Scale; ticks: Tick[] } | undefined {
  let best: { scale: Scale; ticks: Tick[]; merit: number } | undefined;
  for (const upper of ticks)
    for (const lower of ticks) {
      if (upper.middle >= lower.middle || upper.price <= lower.price) continue;
      for (const scale of scalesThrough(upper, lower)) {
        const miss = (tick: Tick) => Math.abs(scale.yOf(tick.price) - tick.middle);
        const agreeing = ticks.filter((tick) => miss(tick) <= play);
        const middles = agreeing.map(({ middle }) => middle);
        const closeness = agreeing.reduce((sum, tick) => sum + 1 - miss(tick) / play / ticks.length, 0);
        const merit = closeness * (Math.max(...middles) - Math.min(...middles));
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
  strip: Pick<Phrase, "left" | "right" | "ground">,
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
    // The end of a tag may be level with a line of the grid.
    const isInTag = contrast(surface.at(strip.left + 2, y), strip.ground) > 24;
    if (isOneColour && !isInTag && columns.every(changes)) break;
  }
  return y;
}

/** The border above the times seldom crosses the price axis, and looks like a line of the grid. */
function timeAxisTop(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  below: Box,
  size: number,
): number | undefined {
  const isOnRight = below.left > surface.width / 2;
  const labels = phrases
    .filter(({ top }) => top > below.top && top < below.bottom)
    .filter(({ left, right }) => (isOnRight ? right < below.left : left > below.right))
    .filter((phrase) => Math.abs(heightOf(phrase) - size) < size * 0.4 && widthOf(phrase) > size);
  const time = labels.find((label) => {
    const row = labels.filter(({ top }) => Math.abs(top - label.top) <= 1);
    const isSpread = row.length >= MIN_LABELS && row.at(-1)!.left - row[0]!.right > size * 15;
    return isSpread && TIME.test(reader.read(surface, label)?.text ?? "");
  });
  return time && Math.round(time.top - size * 0.8);
}
