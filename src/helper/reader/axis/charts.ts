import { isInside } from "../picture/panels.ts";
import { type Box, grow, type Surface } from "../picture/surface.ts";
import { type Pane, type Panes, panesAround } from "./panes.ts";
import { type PriceAxis, readPriceAxes, type Texts } from "./priceAxis.ts";
import { priceReader, type Tick } from "./priceScale.ts";
import { type Legend, symbolInLegend } from "./symbol.ts";

/** One of the charts in the window. */
export interface ShownChart {
  axis?: PriceAxis;
  panes: Panes;
  symbol?: string;
  legend?: Legend;
}

/** Where a chart stands, with its legend. */
export interface Place extends Box {
  symbol?: string;
}

/** By how many pixels a border may be found elsewhere in the next look. */
const PLAY = 4;

/** Nothing where one of the charts has no prices: then it is not known again. */
export function placesOf(charts: ShownChart[]): Place[] {
  const places = charts.flatMap(({ axis, panes, symbol, legend }) => {
    if (!axis) return [];
    const place = { left: panes.left, right: panes.right, top: axis.top, bottom: axis.bottom, symbol };
    if (legend) grow(place, legend);
    return place;
  });
  return places.length === charts.length ? places : [];
}

export const areSame = (places: Place[], others: Place[]): boolean =>
  places.length === others.length &&
  places.every((place, index) => {
    const other = others[index]!;
    const isNear = (side: keyof Box) => Math.abs(place[side] - other[side]) <= PLAY;
    return place.symbol === other.symbol && (["left", "right", "top", "bottom"] as const).every(isNear);
  });

/** The charts of these axes. Each has its own legend, unless the window's title or its only legend names them all. */
export function chartsOf(page: Texts, axes: PriceAxis[], titled?: string, legend?: Legend): ShownChart[] {
  const { surface, phrases, reader } = page;
  if (axes.length === 0) return [{ panes: panesAround(surface), symbol: titled ?? legend?.text, legend }];
  const charts: { axis: PriceAxis; panes: Panes; place: Box }[] = [];
  // `axes` begins with the rightmost.
  for (const axis of axes) {
    const level = axes.filter((other) => other.top < axis.bottom && other.bottom > axis.top);
    const before = level.map(({ right }) => right).filter((right) => right < axis.left);
    const behind = charts.map(({ panes }) => panes.left).filter((left) => left >= axis.right);
    const room = { left: Math.max(0, ...before), right: Math.min(surface.width, ...behind) };
    const panes = panesAround(surface, axis, room);
    charts.push({ axis, panes, place: placeOf(surface, panes, axes, axis) });
  }
  const isIn = (place: Box) => legend && isInside(legend, [place]);
  const told = charts.map(({ place, ...chart }) => {
    const { left, top } = place;
    const others = charts.filter((other) => other.place.left !== left || other.place.top !== top);
    const isOfOther = others.some((other) => isIn(other.place));
    const isToldAbove = titled ? others.length === 0 : legend || left + top === 0;
    // The legend of a single chart may stand to the left of the chart's place.
    const isElsewhere = legend && !isIn(place) && (others.length > 0 || legend.top < top);
    const own =
      isOfOther || isElsewhere || !isToldAbove ? symbolInLegend(surface, phrases, reader, place) : undefined;
    return { ...chart, legend: own ?? (isOfOther ? undefined : legend) };
  });
  // The title may name only the chart that was clicked last.
  const isOfOne = told.some((chart) => chart.legend?.text === titled);
  return told.map((chart) => {
    const symbol = titled && !isOfOne ? titled : (chart.legend?.text ?? titled);
    // The prices were read for the symbol that the window names first, which may be another chart's.
    const priceOf = priceReader(symbol);
    const isMisread = (tick: Tick) => Math.abs(priceOf(tick) ?? tick.price) !== Math.abs(tick.price);
    const anew = chart.axis.ticks.some(isMisread) ? readPriceAxes(page, symbol) : [];
    const isIts = ({ left, top }: PriceAxis) => left === chart.axis.left && top === chart.axis.top;
    return { ...chart, symbol, axis: anew.find(isIts) ?? chart.axis };
  });
}

/** The chart's place in the window, from the chart above it to the one below. */
function placeOf({ height }: Surface, { left, right }: Pane, axes: PriceAxis[], axis: PriceAxis): Box {
  const stacked = axes.filter((other) => other.left < axis.right && other.right > axis.left);
  const above = stacked.filter(({ bottom }) => bottom <= axis.top).map(({ bottom }) => bottom);
  // The prices of a chart above may not have been read.
  if (above.length === 0 && axis.top > height / 3) above.push(axis.top);
  const below = stacked.filter(({ top }) => top >= axis.bottom).map(({ top }) => top);
  return { left, right, top: Math.max(0, ...above), bottom: Math.min(height, ...below) };
}
