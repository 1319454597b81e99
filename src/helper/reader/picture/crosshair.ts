import type { Phrase } from "../text/phrases.ts";
import type { Text } from "../text/textReader.ts";
import { type Colour, commonest, contrast, heightOf, hueOf, mixed, Surface } from "./surface.ts";

/** Chart grids stay below this. */
const LINE_CONTRAST = 40;
const SOFT_EDGE_CONTRAST = 10;
/** Steps of this length meet the dashes of any pattern. */
const STEP = 5;
const MIN_SHARE = 0.15;
const MIN_COUNT = 20;
const MAX_LINES = 3;
const MAX_DASH_GAP = 14;
const MAX_WIDTH = 4;
/** A zero with the crosshair's line through it looks much like a nine. */
const MIN_CONFIDENCE = 0.99;

/** A crosshair's line: its columns, or its rows, and the places along it where it is seen. */
interface Stroke {
  from: number;
  to: number;
  colour: Colour;
  hidden: boolean[];
}

/** Where a crosshair was. Nobody knows what it hid, so its pixels have the colours of either side. */
export interface Veil {
  upright: Stroke[];
  level: Stroke[];
}

/** The picture without its crosshair. */
export function liftCrosshair(surface: Surface): { surface: Surface; veil?: Veil } {
  const { width, height, scale, colours } = surface;
  const down = { length: height, along: width, breadth: width, across: 1 };
  const right = { length: width, along: 1, breadth: height, across: width };
  const upright = findStrokes(colours, down, () => true);
  if (upright.length === 0) return { surface };
  // Only a grey line in the upright one's colour is the crosshair's: a position and its levels have coloured lines.
  const isLevels = (colour: Colour) =>
    hueOf(colour) === undefined && upright.some((stroke) => contrast(colour, stroke.colour) < 24);
  const isLong = (part: boolean[]) => part.filter(Boolean).length > MIN_COUNT;
  // The two cross each other. The lines of a chart end at its frame, and before a column of digits beside it.
  const crosses = ({ hidden }: Stroke) =>
    upright.some(({ from }) => isLong(hidden.slice(0, from)) && isLong(hidden.slice(from)));
  const standingOut = findStrokes(colours, right, isLevels).filter(crosses);
  const level = standingOut.length > 0 ? standingOut : findRows(colours, right, isLevels).filter(crosses);
  const lifted = new Surface({ width, height, scale, pixels: new Uint8Array(colours.slice().buffer) });
  for (const stroke of upright) cover(lifted.colours, stroke, down);
  for (const stroke of level) cover(lifted.colours, stroke, right);
  return { surface: lifted, veil: { upright, level } };
}

/** Whether a text on the lifted picture may as well say something else. */
export function isVeiled({ upright, level }: Veil, surface: Surface, phrase: Phrase, read: Text): boolean {
  const { text, confidence } = read;
  const { left, right, top, bottom, ground } = phrase;
  const size = heightOf(phrase);
  const before = /^[+\-a-z]/i.test(text) ? 0 : size * 0.7;
  const after = /\d$/.test(text) ? size * 0.3 : 0;
  // A candle's long wick in the label's own colour is no crosshair that hides something of it.
  const over = upright.filter(
    ({ from, to, colour }) =>
      to > left - before && from < right + after && contrast(colour, ground) > SOFT_EDGE_CONTRAST,
  );
  // Behind a row of its own ground it hides nothing, and is not seen on the row's other texts either.
  const isBefore = ({ hidden }: Stroke) =>
    hidden.slice(Math.max(0, left - size * 0.7), right + size * 4).some(Boolean);
  const through = level.filter((stroke) => stroke.to > top && stroke.from < bottom && isBefore(stroke));
  if (over.length + through.length === 0) return false;
  if (confidence < MIN_CONFIDENCE) return true;

  // A point, a minus or the stem of a plus may be hidden whole, and leaves no trace.
  const isBare = (x: number) => surface.covered(x, top, bottom - 1, ground, LINE_CONTRAST) < 0.3;
  const mayHideThin = over.some(({ from, to, hidden }) => {
    let [start, end] = [from, to];
    while (from - start < size && isBare(start - 1)) start--;
    while (end - to < size && isBare(end)) end++;
    const isHidden = (first: number, last: number) => hidden.slice(first, last + 1).every(Boolean);
    const hidesPoint = isHidden(bottom - 1 - Math.ceil(size * 0.12), bottom - 2);
    const stem = Math.floor(size * 0.45);
    const hidesStem = Array.from({ length: size - stem }, (_, step) => top + step).some((y) =>
      isHidden(y, y + stem),
    );
    return end - start > size * 0.33 && (hidesPoint || hidesStem);
  });
  const mayHideMinus =
    /(^| )[^+\-a-z]/i.test(text) &&
    through.some(({ from, to }) => to > top + size * 0.25 && from < bottom - size * 0.2);
  return mayHideThin || mayHideMinus;
}

/** Steps from one pixel of a line to the next, and from one line to the next. */
interface Direction {
  length: number;
  along: number;
  breadth: number;
  across: number;
}

type ColourTest = (colour: Colour) => boolean;

/** Thin lines of one colour through most of the chart, solid or dashed; the plainest first. */
function findStrokes(colours: Int32Array, direction: Direction, mayBeIts: ColourTest): Stroke[] {
  const { length, along, breadth, across } = direction;
  /** The colours in which a line stands out from both of its sides. */
  const metAt = (line: number, least: number, reach = 3) => {
    const met: Colour[] = [];
    for (let step = 0, at = line * across; step < length; step += STEP, at += STEP * along) {
      const colour = colours[at]!;
      const before = colours[at - reach * across]!;
      if (colour === before) continue;
      const after = colours[at + reach * across]!;
      if (contrast(before, after) < 8 && contrast(colour, before) > least) met.push(colour & 0xffffff);
    }
    return met;
  };
  const strokes: (Stroke & { count: number })[] = [];
  const least = Math.max(MIN_COUNT, (length / STEP) * MIN_SHARE);
  for (let line = 4; line < breadth - 6; line++) {
    if (metAt(line, LINE_CONTRAST).length < least) continue;
    // Where a line falls between two rows of pixels, the stronger one has its colour.
    const strengthOf = (place: number) => metAt(place, LINE_CONTRAST * 2).length;
    const core = [line + 1, line - 1].find((beside) => strengthOf(beside) > strengthOf(line)) ?? line;
    const met = metAt(core, LINE_CONTRAST);
    const colour = commonest(met)!;
    const same = met.filter((each) => contrast(each, colour) < 12).length;
    if (!mayBeIts(colour) || same < met.length * 0.7) continue;
    const at = (step: number, place = core) => colours[place * across + step * along] ?? 0;
    // Between candles that stand close, the ground looks like a line.
    const side = Array.from({ length: Math.floor(length / STEP) }, (_, step) => at(step * STEP, core - 3));
    if (contrast(commonest(side)!, colour) < LINE_CONTRAST) continue;
    const isEdge = (beside: number) => metAt(beside, SOFT_EDGE_CONTRAST, 4).length > met.length * 0.7;
    let [from, to] = [core, core + 1];
    while (isEdge(from - 1) && to - from < MAX_WIDTH) from--;
    while (isEdge(to) && to - from < MAX_WIDTH) to++;
    line = to;
    if (to - from >= MAX_WIDTH) continue;
    const isSeen = (step: number) => contrast(at(step), colour) < 24;
    // The soft end of a dash.
    const isEnd = (step: number) =>
      (isSeen(step - 1) || isSeen(step + 1)) &&
      [from - 1, to].every((beside) => contrast(at(step), at(step, beside)) > SOFT_EDGE_CONTRAST);
    const hidden = Array.from({ length }, (_, step) => isSeen(step) || isEnd(step));
    if (isUnbroken(hidden)) strokes.push({ from, to, colour, hidden, count: met.length });
  }
  return strokes.sort((a, b) => b.count - a.count).slice(0, MAX_LINES);
}

/**
 * Finds a crosshair's rows by their colour alone. When the trader is about to close a position with the mouse, the
 * crosshair runs so close beside the position's line that it does not stand out.
 */
function findRows(colours: Int32Array, direction: Direction, isIts: ColourTest): Stroke[] {
  const { length, along, breadth, across } = direction;
  const strokes: Stroke[] = [];
  const least = Math.max(MIN_COUNT, (length / STEP) * MIN_SHARE);
  for (let line = 4; line < breadth - 6; line++) {
    const at = (step: number) => colours[line * across + step * along]!;
    let [count, seen, isSeen] = [0, 0, false];
    for (let step = 0; step < length; step += STEP) {
      if (at(step) !== seen) [seen, isSeen] = [at(step), isIts(at(step) & 0xffffff)];
      if (isSeen) count++;
    }
    if (count < least) continue;
    const hidden = Array.from({ length }, (_, step) => isIts(at(step) & 0xffffff));
    const colour = at(hidden.indexOf(true));
    const last = strokes.at(-1);
    if (last?.to === line) last.to += 1;
    else if (isUnbroken(hidden)) strokes.push({ from: line, to: line + 1, colour, hidden });
  }
  return strokes.filter(({ from, to }) => to - from < MAX_WIDTH).slice(0, MAX_LINES);
}

/** The digits of an axis stand in columns too, but further apart than dashes. */
function isUnbroken(hidden: boolean[]): boolean {
  const [start, end] = [hidden.indexOf(true), hidden.lastIndexOf(true)];
  let [gap, gaps] = [0, 0];
  for (let step = start; step <= end; step++) {
    if (hidden[step] && gap > MAX_DASH_GAP) gaps += gap;
    gap = hidden[step] ? 0 : gap + 1;
  }
  return end - start > hidden.length * 0.4 && gaps < (end - start) * 0.3;
}

function cover(colours: Int32Array, { from, to, hidden }: Stroke, { along, across }: Direction): void {
  for (const [step, isHidden] of hidden.entries()) {
    if (!isHidden) continue;
    const at = (line: number) => line * across + step * along;
    const between = mixed(colours[at(from - 1)]!, colours[at(to)]!);
    for (let line = from; line < to; line++) colours[at(line)] = between;
  }
}
