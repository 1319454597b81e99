import type { ChartObservation } from "#contract/capture.ts";
import type { Picture } from "../picture.ts";
import { areSame, chartsOf, type Place, placesOf, type ShownChart } from "./axis/charts.ts";
import { textHeightBy } from "./axis/panes.ts";
import { axisOfRow, priceOfRow, readPriceAxes, type Tag } from "./axis/priceAxis.ts";
import { symbolInLegend, symbolInTitle } from "./axis/symbol.ts";
import { liftCrosshair } from "./picture/crosshair.ts";
import { findHints, findLines } from "./picture/lines.ts";
import { findPanels, isInside } from "./picture/panels.ts";
import { heightOf, hueOf, middleOf, Surface } from "./picture/surface.ts";
import type { Sighting } from "./roles/entries.ts";
import {
  type Anchor,
  clearLine,
  heightIn,
  isCoveredLevel,
  isInPlaceOf,
  isOutOfSight,
  isOver,
  lookFor,
  markOf,
  type Whereabouts,
} from "./roles/heldPosition.ts";
import { assignRoles } from "./roles/roles.ts";
import { candidateOf, candidatesOf } from "./rows/candidates.ts";
import type { Row } from "./rows/rowReader.ts";
import { readRows } from "./rows/rows.ts";
import { findPhrases } from "./text/phrases.ts";
import type { TextReader } from "./text/textReader.ts";

/**
 * From a picture to what it says of a position. `picture` removes the crosshair and finds lines and the panels that lie
 * over the charts; `axis` finds the charts themselves, with their prices and instruments; `rows` gathers the texts that
 * stand on a line, and `roles` tells which of these rows is the position, and which are its take-profit and stop-loss,
 * its "levels".
 *
 * "Ink" is how much of a pixel is text, whatever its colours. A "veil" is where the crosshair was: what it may have
 * hidden counts as not read. A "bare" text has no box, and the chart behind it.
 */

export interface ScanRequest {
  picture: Picture;
  /** Of the window; a screen has none. */
  title?: string;
  /** The position that is believed to be open. */
  held?: Anchor;
  /** The rows of the scan before. */
  earlier?: Sighting[];
  /** What that scan found out about plain brackets; see `Roles`. */
  brackets?: number;
}

export interface Scan extends Pick<Whereabouts, "isGone" | "isMissing" | "hasChart"> {
  observation: ChartObservation;
  symbol?: string;
  /** The instruments of the charts, where none of them is the held position's. */
  elsewhere?: string;
  /** Where the position stands, if one was read. */
  anchor?: Anchor;
  sightings: Sighting[];
  /** See `Roles`. */
  brackets?: number;
  /** The prices that the chart tags on its axis, among them the last one. */
  tags?: Tag[];
  /** The row could not be read, and the P&L was told by the last price. */
  isCovered?: true;
}

/** How many looks in a row may see the charts alone. */
const MAX_LOOKS_AT_CHARTS = 9;
/** In points of the screen: the times below a chart, and the borders beside it. */
const AROUND_CHART = 40;
/** Where each reader's charts stood when it last read the whole page, and how many looks have seen them alone since. */
const chartsSeen = new WeakMap<TextReader, { places: Place[]; looks: number }>();

/**
 * One look at a chart. What cannot be read is absent. The page around the charts may be large and full of text, so they are
 * looked at alone while each stands in its place, and shows the open position.
 */
export function readChart(request: ScanRequest, reader: TextReader): Scan {
  const page = new Surface(request.picture);
  const { places, looks } = chartsSeen.get(reader) ?? { places: [], looks: 0 };
  const whole = { left: 0, top: 0, right: page.width, bottom: page.height };
  if (places.length > 0 && looks < MAX_LOOKS_AT_CHARTS && places.every((place) => isInside(place, [whole]))) {
    chartsSeen.set(reader, { places, looks: looks + 1 });
    const part = page.partAround(places, Math.round(AROUND_CHART * page.scale));
    const { held, earlier } = request;
    const { left } = part.page;
    const { scan, ...found } = look({ ...request, ...moved({ held, earlier }, -left) }, reader, part);
    const { anchor, sightings } = scan;
    if (areSame(moved(found.places, left), places) && (anchor || !held))
      return { ...scan, ...moved({ anchor, sightings }, left) };
  }
  const { scan, ...found } = look(request, reader, page);
  chartsSeen.set(reader, { places: found.places, looks: 0 });
  return scan;
}

const ACROSS = ["left", "right", "x"];

/** The same with all places so far to the right. */
const moved = <T extends object>(value: T, by: number): T =>
  JSON.parse(JSON.stringify(value), (key, each) => (ACROSS.includes(key) ? each + by : each));

function look(request: ScanRequest, reader: TextReader, surface: Surface): { scan: Scan; places: Place[] } {
  const { title, earlier = [], brackets } = request;
  const { surface: lifted, veil } = liftCrosshair(surface);
  const phrases = findPhrases(lifted);
  const titled = title === undefined ? undefined : symbolInTitle(title);
  const legend = titled ? undefined : symbolInLegend(surface, phrases, reader);
  const found = readPriceAxes({ surface, phrases, reader }, titled ?? legend?.text);
  const charts = chartsOf({ surface, phrases, reader }, found, titled, legend);
  const places = placesOf(charts);
  const axes = charts.flatMap(({ axis }) => axis ?? []);
  const ofHeld = charts.filter(
    ({ symbol }) => !request.held?.symbol || !symbol || symbol === request.held.symbol,
  );
  const isElsewhere = ofHeld.length === 0;
  const [held, shown] = isElsewhere ? [undefined, charts] : [request.held, ofHeld];
  const elsewhere = isElsewhere ? charts.map(({ symbol }) => symbol).join(", ") : undefined;

  const textHeight = textHeightBy(surface, axes[0]);
  const hints = findHints(lifted);
  const lines = findLines(lifted, hints, textHeight);
  const longLines = lines
    .filter(({ colour, length }) => hueOf(colour) !== undefined && length > surface.width / 4)
    .map(({ y, left, length }) => ({ left, top: y, right: left + length, bottom: y }));
  // What holds a chart's prices, too, or else its long lines, is no panel over the chart, but the frame around it.
  const ofCharts = axes.length > 0 ? axes.flatMap(({ ticks }) => ticks) : longLines;
  const panels = findPanels(
    lifted,
    textHeight,
    (box) =>
      // An even area without a text was drawn onto the chart.
      phrases.some((phrase) => isInside(phrase, [box])) && !ofCharts.some((part) => isInside(part, [box])),
  );
  const onCharts = phrases.filter((phrase) => !isInside(phrase, panels));
  const readRowsOf = (chart: ShownChart) => {
    const setting = {
      ...chart,
      veil,
      panels,
      brackets,
      heldLine: held && { ...held.line, y: heightIn(held, chart.axis) },
      isOfHeld: held && ((row: Row) => isInPlaceOf(held, row, chart.axis)),
      isOverHeld: held && ((row: Row) => isOver(held, row, lifted, chart.axis)),
      isHeldOutOfSight: held && isOutOfSight(held, chart.axis),
    };
    const rows = readRows(lifted, onCharts, reader, setting, chart.panes, { hints, lines }).filter(
      ({ right, line }) => axisOfRow(axes, { x: right, line }) === chart.axis,
    );
    return { ...chart, rows, roles: assignRoles(rows, earlier, setting) };
  };
  const heldAxis = held && axisOfRow(axes, held);
  const looks = [readRowsOf(shown.find(({ axis }) => axis === heldAxis) ?? shown[0]!)];
  // Of several charts side by side, any may hold the position, or still show it when its own is scrolled away or narrowed.
  const mayShowHeld = ({ axis, symbol }: ShownChart) =>
    held && symbol && axis !== looks[0]!.axis && isOutOfSight(held, axis) === false;
  for (const chart of held ? shown.filter(mayShowHeld) : shown.slice(1)) {
    if (looks.at(-1)!.roles.position) break;
    looks.push(readRowsOf(chart));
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
  const shared = { symbol, elsewhere, sightings, tags: axis?.tags };
  if (!position) {
    const { isGone, isMissing, hasChart, ...whereabouts }: Whereabouts = held
      ? lookFor(held, { surface, lifted, phrases, panels, reader }, chart)
      : { isGone: false };
    const isGoneHere = isGone && phrases.length > 0;
    const observation = { ...seen, ...whereabouts };
    return { places, scan: { ...shared, observation, isGone: isGoneHere, isMissing, hasChart, brackets } };
  }

  const { row, line, label, size } = position;
  const entry = axis && priceOfRow(lines, axis, row, size * position.amount);
  const cells = [...new Set([label.size!.cell, label.amount.cell])].map((cell) => row.cells[cell]!);
  const placed = (name: "takeProfit" | "stopLoss") => {
    const [level, before] = [roles[name], held?.levels?.[name]];
    const amount = level?.label.amount;
    if (level && amount?.unit) {
      const { value, unit, text } = amount;
      const { left, right } = level.row;
      return { told: { value, unit, text }, left, right, y: level.line.y, price: level.price };
    }
    return before && held?.size === size && isCoveredLevel(before, panels, axis) ? before : undefined;
  };
  const levels = { takeProfit: placed("takeProfit"), stopLoss: placed("stopLoss") };
  const scan = {
    ...shared,
    observation: {
      ...seen,
      position: size,
      ...(label.amount.unit && { pnl: label.amount.value, currency: label.amount.unit }),
      confidence: Math.min(...cells.map(({ confidence }) => confidence)),
      evidence: cells.map(({ text }) => text),
      takeProfit: levels.takeProfit?.told,
      stopLoss: levels.stopLoss?.told,
      entryPrice: entry?.price,
      entryPriceTolerance: entry?.tolerance,
      positionOffScreen: false,
      positionLinePresent: true,
    },
    anchor: {
      symbol,
      size,
      ...clearLine(row, held),
      inks: row.inks,
      left: row.left,
      x: row.right,
      textHeight: heightOf(row),
      mark: markOf(surface, row, row.cells[label.size!.cell]!, axis),
      entryPrice: entry?.price,
      rowPrice: axis?.priceAt(middleOf(row)),
      hasPrices: axis !== undefined,
      tolerance: entry?.tolerance,
      levels,
      others: lines
        .filter(({ y, isSolid }) => Math.abs(y - line.y) > 2 && (isSolid || !line.isSolid))
        .map(({ y }) => ({ y, price: axis?.priceAt(y) })),
    },
    isGone: false,
    brackets: roles.brackets,
  };
  return { places, scan };
}
