import type { ChartObservation, ChartTextCandidate } from "#contract/capture.ts";
import type { ProtectiveLevel } from "#model/clip.ts";
import type { Picture } from "../picture.ts";
import { liftCrosshair } from "./crosshair.ts";
import { findHints, hasLineLike, type Line } from "./lines.ts";
import { type Pane, panesAround } from "./panes.ts";
import { axisOfRow, type PriceAxis, priceOfRow, readPriceAxes, tagsNear } from "./priceAxis.ts";
import { assignRoles, type Entry, type Roles, type Sighting } from "./roles.ts";
import type { Row } from "./rowReader.ts";
import { readRows } from "./rows.ts";
import { alike, type Box, type Colour, commonest, contrast, heightOf, Surface, widthOf } from "./surface.ts";
import { type Legend, symbolInLegend, symbolInTitle } from "./symbol.ts";
import { findPhrases } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

/** Where a position was last seen. */
export interface Anchor {
  symbol?: string;
  line: Line;
  x: number;
  textHeight: number;
  entryPrice?: number;
  /** What showed beside the line, and far above and below it. */
  grounds?: Colour[];
  axisGround?: Colour;
}

export interface ScanRequest {
  picture: Picture;
  /** Of the window; a screen has none. */
  title?: string;
  /** The position that is held to be open. */
  held?: Anchor;
  /** The rows of the scan before. */
  earlier?: Sighting[];
}

export interface Scan {
  observation: ChartObservation;
  symbol?: string;
  /** With a position that was read. */
  anchor?: Anchor;
  /** The place of the held position is in plain view, and empty. */
  isGone: boolean;
  sightings: Sighting[];
}

/** One look at a chart. What cannot be read is absent. */
export function readChart({ picture, title, held, earlier = [] }: ScanRequest, reader: TextReader): Scan {
  const surface = new Surface(picture);
  const { surface: lifted, veil } = liftCrosshair(surface);
  const phrases = findPhrases(lifted);
  const titled = title === undefined ? undefined : symbolInTitle(title);
  const legend = titled ? undefined : symbolInLegend(surface, reader);
  const axes = readPriceAxes(surface, phrases, reader, titled ?? legend?.text);
  const charts = chartsOf(surface, axes, reader, titled, legend);
  const shown = charts.filter(({ symbol }) => !held?.symbol || !symbol || symbol === held.symbol);
  if (shown.length === 0) {
    const { symbol } = charts[0]!;
    const selectionLog = [`The chart shows ${symbol}, while the open position is in ${held?.symbol}.`];
    return { observation: { detected: false, selectionLog }, symbol, isGone: false, sightings: earlier };
  }

  const hints = findHints(lifted, { top: 0, bottom: surface.height });
  const look = (chart: (typeof charts)[number]) => {
    const setting = { ...chart, veil };
    const rows = readRows(lifted, phrases, reader, setting, chart.panes, hints).filter(
      ({ right, line }) => axisOfRow(axes, { x: right, line }) === chart.axis,
    );
    return { ...chart, rows, roles: assignRoles(rows, earlier, setting) };
  };
  // Of several charts side by side, any may hold the position.
  const heldAxis = held && axisOfRow(axes, held);
  const looks = [look(shown.find(({ axis }) => axis === heldAxis) ?? shown[0]!)];
  for (const chart of held ? [] : shown.slice(1)) {
    if (looks.at(-1)!.roles.position) break;
    looks.push(look(chart));
  }
  const chart = looks.find(({ roles }) => roles.position) ?? looks[0]!;
  const { axis, symbol, rows, roles } = chart;
  const { position } = roles;

  const candidates = [
    ...rows.flatMap((row) => candidatesOf(surface, row, roles)),
    ...(chart.legend ? [candidateOf(surface, chart.legend, "symbol")] : []),
    ...(axis?.ticks ?? []).map((tick) => candidateOf(surface, tick, "price-axis")),
  ];
  const seen: ChartObservation = {
    detected: position !== undefined,
    priceAxisReadable: axis !== undefined,
    visiblePriceLow: axis?.priceAt(axis.bottom),
    visiblePriceHigh: axis?.priceAt(axis.top),
    candidates,
    textSnippets: candidates.map(({ text }) => text),
    recognizedTextCount: candidates.length,
    selectionLog: roles.log,
  };
  // Without a position, a row of any chart may turn out to be one when its amount has moved.
  const sightings = (position ? [chart] : looks)
    .flatMap(({ roles }) => roles.entries)
    .map(({ row: _row, label: _label, ...sighting }) => sighting);
  if (!position) {
    const { isGone, ...whereabouts } = held ? lookFor(held, surface, rows, axis) : { isGone: false };
    return {
      observation: { ...seen, ...whereabouts },
      symbol,
      isGone: isGone && phrases.length > 0,
      sightings,
    };
  }

  const { row, line, label, size } = position;
  const entry = axis && priceOfRow(surface, axis, row);
  const cells = [...new Set([label.size!.cell, label.amount.cell])].map((cell) => row.cells[cell]!);
  const grounds = [line.y, surface.height / 4, surface.height * 0.75].map(
    (y) => commonest(coloursAlong(surface, line, y))!,
  );
  return {
    observation: {
      ...seen,
      position: size,
      ...(label.amount.unit && { pnl: label.amount.value, currency: label.amount.unit }),
      confidence: Math.min(...cells.map(({ confidence }) => confidence)),
      evidence: cells.map(({ text }) => text),
      takeProfit: levelOf(roles.takeProfit),
      stopLoss: levelOf(roles.stopLoss),
      entryPrice: entry?.price,
      entryPriceTolerance: entry?.tolerance,
      positionOffScreen: false,
      positionLinePresent: true,
    },
    symbol,
    anchor: {
      symbol,
      line,
      x: row.right,
      textHeight: heightOf(row),
      entryPrice: entry?.price,
      grounds,
      axisGround: groundOf(axis),
    },
    isGone: false,
    sightings,
  };
}

/** Each with its own legend, unless the window's title or its one legend tells the symbol of them all. */
function chartsOf(surface: Surface, axes: PriceAxis[], reader: TextReader, titled?: string, legend?: Legend) {
  const charts = (axes.length > 0 ? axes : [undefined]).map((axis) => ({
    axis,
    panes: panesAround(surface, axis),
  }));
  const isIn = ({ left, right }: Pane) => legend && legend.left >= left && legend.left < right;
  return charts.map((chart) => {
    const { left, right } = chart.panes;
    const isOfOther = charts.some(({ panes }) => panes.left !== left && isIn(panes));
    const isToldBelow = !titled && (isOfOther || (!legend && left > 0));
    const own = isToldBelow ? symbolInLegend(surface.between(left, right), reader) : undefined;
    const known = own
      ? { ...own, left: own.left + left, right: own.right + left }
      : isOfOther
        ? undefined
        : legend;
    return { ...chart, symbol: titled ?? known?.text, legend: known };
  });
}

/** A row that is not read may be covered, scrolled away, or on a chart that is not shown just now. */
function lookFor(held: Anchor, surface: Surface, rows: Row[], axis?: PriceAxis) {
  const { entryPrice, line, textHeight } = held;
  if (entryPrice !== undefined && !axis) return { isGone: false };
  const y = axis && entryPrice !== undefined ? axis.yOf(entryPrice) : line.y;
  const positionOffScreen = axis && entryPrice !== undefined ? !(y > axis.top && y < axis.bottom) : undefined;
  const mayBeIt = (row: Row) =>
    alike(row.line.colour, line.colour) &&
    row.line.isSolid === line.isSolid &&
    typeof row.label === "string" &&
    Math.abs(row.right - held.x) < textHeight * 4;
  const turned = turnedColours(line.colour);
  const hasLine = () =>
    [line.colour, ...(line.isSolid ? turned : [])].some((colour) =>
      hasLineLike(surface, { ...line, colour }, y, textHeight),
    );
  // A dialog may cover the whole line, and leave only its tag on the axis.
  const isTagged = () =>
    axis !== undefined &&
    tagsNear(axis, y, [line.colour, ...turned]).some(({ price }) => price === entryPrice);
  const positionLinePresent = rows.some(mayBeIt) || (!positionOffScreen && (hasLine() || isTagged()));
  const isGone = !positionOffScreen && !positionLinePresent && !isCovered(held, surface, y, axis);
  return { positionOffScreen, positionLinePresent, isGone };
}

const REDS = [0x4536f2];
const GREENS = [0x50af4c, 0x81cb0e, 0x9aa626];

/** Some charts turn a position from green to red and back with its P&L. */
function turnedColours(colour: Colour): Colour[] {
  const isOneOf = (colours: Colour[]) => colours.some((each) => alike(each, colour));
  return isOneOf(REDS) ? GREENS : isOneOf(GREENS) ? REDS : [];
}

/** Next to nothing of the chart's ground shows where the line was. Far from there, a gradient has another colour. */
function isCovered(held: Anchor, surface: Surface, y: number, axis?: PriceAxis): boolean {
  const { line, grounds, axisGround } = held;
  if (!grounds || Math.abs(y - line.y) > surface.height * 0.05) return false;
  // The chart may have been turned from dark to light since, and its axis with it.
  const ground = groundOf(axis);
  const isRecoloured = ground !== undefined && axisGround !== undefined && contrast(ground, axisGround) > 5;
  const plain = isRecoloured ? [ground] : grounds;
  const colours = coloursAlong(surface, line, y);
  const open = colours.filter((colour) => plain.some((ground) => contrast(colour, ground) <= 5));
  return open.length < colours.length * 0.2;
}

const groundOf = (axis?: PriceAxis): Colour | undefined =>
  commonest((axis?.ticks ?? []).map(({ ground }) => ground));

const coloursAlong = (surface: Surface, { left, length }: Line, y: number): Colour[] =>
  Array.from({ length: 200 }, (_, step) =>
    surface.at(Math.floor(left + (length * step) / 200), Math.floor(y) + (step % 2 ? 6 : -6)),
  );

function levelOf(level: Entry | undefined): ProtectiveLevel | undefined {
  if (!level?.label.amount.unit) return undefined;
  const { value, unit, text } = level.label.amount;
  return { value, unit, text };
}

function candidatesOf(
  surface: Surface,
  row: Row,
  { position, takeProfit, stopLoss }: Roles,
): ChartTextCandidate[] {
  const { label } = row;
  const role = [
    { name: "position", entry: position },
    { name: "take-profit", entry: takeProfit },
    { name: "stop-loss", entry: stopLoss },
  ].find(({ entry }) => entry?.row === row)?.name;
  const rejectionReason =
    typeof label === "string" ? label : role ? undefined : "it is neither the position nor one of its levels";
  return row.cells.map((cell, index) => ({
    ...candidateOf(surface, cell, role),
    quantityHint: typeof label !== "string" && label.size?.cell === index ? label.size.value : undefined,
    rejectionReason,
  }));
}

function candidateOf({ width, height }: Surface, cell: Box & Text, visualRole?: string): ChartTextCandidate {
  return {
    text: cell.text,
    confidence: cell.confidence,
    x: cell.left / width,
    y: 1 - cell.bottom / height,
    width: widthOf(cell) / width,
    height: heightOf(cell) / height,
    visualRole,
  };
}
