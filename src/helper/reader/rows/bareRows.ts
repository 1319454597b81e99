import type { Panes } from "../axis/panes.ts";
import { isVeiled } from "../picture/crosshair.ts";
import type { Line } from "../picture/lines.ts";
import { isInside } from "../picture/panels.ts";
import { alike, type Box, heightOf, meet, middleOf, type Surface, widthOf } from "../picture/surface.ts";
import { type BareText, bareTextAt } from "../text/bareText.ts";
import { boxAround, frameAbove } from "../text/boxAround.ts";
import { partSize } from "../text/cells.ts";
import { type Phrase, wordsOf } from "../text/phrases.ts";
import type { Text, TextReader } from "../text/textReader.ts";
import { findTextSpots } from "../text/textSpots.ts";
import { writtenFor } from "../vocabulary.ts";
import { type Chart, type Label, mayBeCutShort, parseLabel } from "./labels.ts";
import { COVERED, chartAt, isCutShort, isWithin, type Row, type Setting } from "./rowReader.ts";

/** In heights of the text. */
const MAX_LINE_DISTANCE = 1.6;
const MIN_WIDTH = 3;
const BEGINS_WITH_WORD = /^([a-z]{2}|p:)/i;
const TRADED = writtenFor("buy", "sell").join("|");
const BEGINS_WITH_SIDE = new RegExp(`^(${TRADED}) `, "i");
/** "#48214932 BUY": the number that a terminal gives to a trade. */
const BEGINS_WITH_TICKET = new RegExp(`^\\W{0,2}\\d{6,} (${TRADED}) `, "i");

/** The texts without a box that stand on, above or below these lines. The plainest line comes first. */
export function readBareRows(
  surface: Surface,
  known: { lines: Line[]; panes: Panes; size: number; boxed: Row[]; phrases: Phrase[] },
  reader: TextReader,
  setting: Setting,
): Row[] {
  const { lines, panes, size, boxed, phrases } = known;
  const seen: Box[] = [];
  const rows: Row[] = [];
  const reach = size * (MAX_LINE_DISTANCE + 1);
  const stripAlong = (line: Line): Box => ({
    ...panes.of(line)!,
    top: Math.max(1, Math.round(line.y - reach)),
    bottom: Math.min(surface.height - 1, Math.round(line.y + reach)),
  });
  const strips = new Map(lines.map((line) => [line, stripAlong(line)]));
  for (const strip of strips.values())
    for (const spot of spotsIn(surface, strip, size, phrases)) {
      const centre = (spot.left + spot.right) / 2;
      const isInPaneOf = (line: Line) => isWithin({ left: centre, right: centre }, strips.get(line)!);
      const near = lines.filter(
        (line) => Math.abs(line.y - middleOf(spot)) < size * (MAX_LINE_DISTANCE + 0.3) && isInPaneOf(line),
      );
      if (near.length === 0 || isInside(spot, setting.panels ?? []) || seen.some((box) => meet(box, spot)))
        continue;
      const bare = bareTextAt(surface, spot, strip, near);
      if (!bare) continue;
      seen.push(spot);
      const { place, colours } = bare;
      if (bare.isHidden.within || boxed.some((row) => meet(row, place))) continue;
      seen.push(place);
      const distance = (line: Line) => Math.abs(line.y - middleOf(place));
      const alikes = near.filter(({ colour }) => colours.some((own) => alike(colour, own)));
      const mayBeItsOwn = alikes.length > 0 ? alikes : near;
      const nearest = Math.min(...mayBeItsOwn.map(distance));
      const line = mayBeItsOwn.find((each) => distance(each) <= nearest + size * 0.5)!;
      const read = readBare(bare, reader);
      if (!read) continue;
      const cell = { ...read, ...place, middle: middleOf(place), ground: line.ground, isFilled: false };
      const label = labelOf(bare, read, chartAt(line, setting));
      const isCovered = () =>
        isCutShort(surface, cell, setting) || (setting.veil && isVeiled(setting.veil, surface, cell, read));
      rows.push({
        ...place,
        line,
        inks: colours,
        // Lines close by may have kept the box around it from being seen.
        frame: boxAround(surface, place) && frameAbove(surface, place, line.ground),
        cells: [cell],
        label: typeof label !== "string" && label.amount && isCovered() ? COVERED : label,
      });
    }
  return rows;
}

/** Where a text may stand: one that is not smoothed has no soft edges, and was found as a phrase. */
function spotsIn(surface: Surface, strip: Box, size: number, phrases: Phrase[]): Box[] {
  const isText = (phrase: Phrase) =>
    heightOf(phrase) < size * 2 && widthOf(phrase) >= heightOf(phrase) * MIN_WIDTH;
  return [
    ...findTextSpots(surface, strip, size),
    ...phrases.filter((phrase) => meet(phrase, strip) && isWithin(phrase, strip) && isText(phrase)),
  ];
}

/** Reads a bare text. A mark before a word is no sign but the end of a line, and is left out. */
function readBare({ surface, phrase, unmarked }: BareText, reader: TextReader): Text | undefined {
  const words = phrase.left < unmarked.left ? reader.read(surface, unmarked) : undefined;
  const text = words && BEGINS_WITH_WORD.test(words.text) ? words : reader.read(surface, phrase);
  if (!text || !BEGINS_WITH_TICKET.test(text.text)) return text;
  for (const { left } of wordsOf(surface, phrase, 0.2).slice(1)) {
    const behind = reader.read(surface, { ...phrase, left });
    if (behind && BEGINS_WITH_SIDE.test(behind.text)) return behind;
  }
  return text;
}

function labelOf(bare: BareText, { text, isSure }: Text, chart: Chart): Label | string {
  const { isHidden, isSigned } = bare;
  if (!isSure || (isSigned && /^\d/.test(text))) return "a part of it is not legible";
  if (mayBeCutShort(text, isHidden) || (isHidden.below && /\.\d{3}(?!\d)/.test(text))) return COVERED;
  const label = parseLabel([partSize(bare.surface, bare.phrase, text)], chart);
  if (typeof label === "string" || !label.size || !label.amount) return label;
  const isDoubtful = label.size.isDoubtful || !/\d/.test(text.split(label.amount.text)[0]!);
  return { ...label, size: { ...label.size, isDoubtful } };
}
