/*
 * Draws the journal's three charts: the running total as an area, daily results as bars, and
 * results by weekday. They share a frame of grid, value axis, zero line and tooltip, whose range
 * and marks come from the values passed in. Colour follows the sign of a result throughout. The
 * running total gets it from a gradient that switches at zero, so its plot measurements must agree
 * with the chart's layout. The daily bars are drawn by hand from the chart's scales.
 */
import { useId } from "react";
import {
  Area,
  AreaChart,
  Bar,
  BarChart,
  CartesianGrid,
  Line as DataLine,
  ReferenceLine,
  ResponsiveContainer,
  Tooltip,
  usePlotArea,
  useXAxisScale,
  useYAxisScale,
  XAxis,
  YAxis,
} from "recharts";
import type { PnlUnit } from "#model/clip.ts";
import { formatPnl, TONE_CLASSES, tone } from "../../logic/formats.ts";
import type { JournalDay, JournalWeekday, TradingJournal } from "./journal.ts";
import {
  axisDates,
  countLabel,
  dateLabel,
  formatAxis,
  percent,
  roundTicks,
  TONE_COLORS,
} from "./journalTexts.ts";

/** The journal's charts. They arrive after the page, so that the charting kit never keeps it waiting. */

const CHART_HEIGHT = 260;
/**
 * Shared by the value axis and both kinds of horizontal axis.
 */
const AXIS = {
  axisLine: false,
  tickLine: false,
  tick: { fill: "var(--vl-text-faint)", fontSize: 11 },
} as const;

interface ChartProps {
  journal: TradingJournal;
}

/**
 * Zero is part of the range even if no value is near it: 3 and 5 give [0, 5], and no values give
 * [0, 0]. Bars and area both start from zero, so it has to be on the plot.
 */
const boundsOf = (values: number[]): [low: number, high: number] => [
  Math.min(0, ...values),
  Math.max(0, ...values),
];

/** What all three charts share. */
const frame = (unit: PnlUnit, values: number[], cumulative = false) => [
  <CartesianGrid key="grid" vertical={false} syncWithTicks stroke="var(--vl-border)" strokeDasharray="3 4" />,
  <YAxis
    key="y"
    width={55}
    domain={boundsOf(values)}
    ticks={roundTicks(...boundsOf(values))}
    interval={0}
    tickFormatter={formatAxis}
    {...AXIS}
  />,
  <ReferenceLine key="zero" y={0} stroke="var(--vl-border-strong)" />,
  <Tooltip
    key="tooltip"
    isAnimationActive={false}
    cursor={cumulative ? { stroke: "var(--vl-border-strong)" } : { fill: "var(--vl-hover)", stroke: "none" }}
    content={({ active, payload }) =>
      active && payload?.[0] ? (
        <ChartTooltip point={payload[0].payload as Point} unit={unit} cumulative={cumulative} />
      ) : null
    }
  />,
];

export function CumulativeChart({ journal: { days, unit, trades } }: ChartProps) {
  // Element ids are shared by the whole document, so each chart needs its own prefix for its two
  // gradients.
  const gradient = useId();
  const values = days.map((day) => day.cumulative);
  // With a high of 300 and a low of −100, zero lies 300 / 400 = 0.75 of the way down, and both
  // middle stops sit there to make a hard edge.
  const [low, high] = boundsOf(values);
  /** Where the line crosses from profit to loss: the share of the plot's height that lies above. */
  const zero = high > low ? high / (high - low) : 0;
  // With values on one side of zero, both ends get the same colour. For 0 to −50, `zero` is 0 and
  // the whole gradient is "down"; when nothing but zeros are there, it is "flat".
  const [top, bottom] = [
    TONE_COLORS[high > 0 ? "up" : low < 0 ? "down" : "flat"],
    TONE_COLORS[low < 0 ? "down" : high > 0 ? "up" : "flat"],
  ];
  return (
    <ResponsiveContainer width="100%" height={CHART_HEIGHT}>
      <AreaChart data={days} aria-label={`Cumulative P&L in ${unit}; ${countLabel(trades.length)}`}>
        <defs>
          {/* In the plot's own space, so that the colour changes exactly at zero however flat the line is. */}
          {(["line", "fill"] as const).map((part) => (
            <linearGradient
              key={part}
              id={`${gradient}${part}`}
              gradientUnits="userSpaceOnUse"
              x1={0}
              x2={0}
              y1={PLOT_TOP}
              y2={CHART_HEIGHT - X_AXIS_HEIGHT - PLOT_TOP}
            >
              <stop offset={0} stopColor={top} stopOpacity={part === "line" ? 1 : 0.24} />
              <stop offset={zero} stopColor={top} stopOpacity={part === "line" ? 1 : 0.04} />
              <stop offset={zero} stopColor={bottom} stopOpacity={part === "line" ? 1 : 0.04} />
              <stop offset={1} stopColor={bottom} stopOpacity={part === "line" ? 1 : 0.24} />
            </linearGradient>
          ))}
        </defs>
        {frame(unit, values, true)}
        {daysAxis(days)}
        <Area
          type="linear"
          dataKey="cumulative"
          stroke={`url(#${gradient}line)`}
          strokeWidth={2}
          fill={`url(#${gradient}fill)`}
          baseValue={0}
          isAnimationActive={false}
          dot={days.length === 1 ? CumulativeDot : false}
          activeDot={CumulativeDot}
        />
      </AreaChart>
    </ResponsiveContainer>
  );
}

/**
 * Equal to the chart's default margin. The gradient runs from 5 to 260 − 20 − 5 = 235, which must
 * be the plot's real edges, or the colour would change away from the zero line.
 */
const PLOT_TOP = 5;
/**
 * Given to the axis explicitly, so that the gradient can reckon with the same height.
 */
const X_AXIS_HEIGHT = 20;

/**
 * axisDates thins out the marks of a long history and picks a label that fits the span.
 */
const daysAxis = (days: readonly JournalDay[]) => {
  const { dates, label } = axisDates(days.map(({ date }) => date));
  return (
    <XAxis
      dataKey="date"
      ticks={dates}
      tickFormatter={label}
      minTickGap={36}
      height={X_AXIS_HEIGHT}
      {...AXIS}
    />
  );
};

/**
 * Also drawn as the permanent dot when there is a single day, since one point makes no visible
 * line.
 */
const CumulativeDot = ({ cx, cy, payload }: { cx?: number; cy?: number; payload?: JournalDay }) => (
  <circle
    cx={cx}
    cy={cy}
    r={4}
    fill={TONE_COLORS[tone(payload?.cumulative ?? 0)]}
    stroke="var(--vl-surface)"
    strokeWidth={1.5}
  />
);

/**
 * DayBars draws plain shapes that the chart doesn't know as data. The invisible line over `pnl`
 * gives the tooltip its point, so removing it would leave the tooltip empty.
 */
export const DailyChart = ({ journal: { days, unit, trades } }: ChartProps) => (
  <ResponsiveContainer width="100%" height={CHART_HEIGHT}>
    <BarChart data={days} aria-label={`Daily net P&L in ${unit}; ${countLabel(trades.length)}`}>
      {frame(
        unit,
        days.map((day) => day.pnl),
      )}
      {daysAxis(days)}
      <DayBars days={days} />
      {/* What is pointed at. */}
      <DataLine dataKey="pnl" stroke="none" dot={false} activeDot={false} isAnimationActive={false} />
    </BarChart>
  </ResponsiveContainer>
);

const WIDEST_DAY = 62;
/**
 * In pixels, so that a flat day or a tiny result can still be seen.
 */
const SMALLEST_RESULT = 2;

/** The kit's own bars take a second to be drawn for the days of ten years. */
function DayBars({ days }: Pick<TradingJournal, "days">) {
  // The hooks run before the early return, as React requires the same hooks on each render. Until
  // the chart has a layout they may give nothing.
  const [across, down, plot] = [useXAxisScale(), useYAxisScale(), usePlotArea()];
  if (!across || !down || !plot) return null;
  // A bar takes 80% of its day's share: 10 days on 600 pixels get 48 each, while 5 days would get
  // 96 and are held to 62.
  const width = Math.min(WIDEST_DAY, (plot.width / days.length) * 0.8);
  const zero = down(0) ?? 0;
  return days.map((day) => {
    // Pixels count downwards, so a profit lies at a smaller y than zero; the absolute distance
    // serves both directions.
    const height = Math.max(SMALLEST_RESULT, Math.abs((down(day.pnl) ?? 0) - zero));
    const x = (across(day.date, { position: "middle" }) ?? 0) - width / 2;
    // Losses hang from the zero line and the others stand on it: with zero at 100 and a profit at
    // 60, the bar starts at 60 and is 40 high.
    const y = day.pnl < 0 ? zero : zero - height;
    return <ToneBar key={day.date} payload={day} {...{ x, y, width, height }} />;
  });
}

/**
 * There are just seven bars, so the kit's own will do here; ToneBar is passed as their shape for
 * the colour and corners.
 */
export const WeekdayChart = ({ journal: { weekdays, unit } }: ChartProps) => (
  <ResponsiveContainer width="100%" height={CHART_HEIGHT}>
    <BarChart data={weekdays} aria-label={`P&L by closing weekday in ${unit}`}>
      {frame(
        unit,
        weekdays.map((day) => day.pnl),
      )}
      <XAxis dataKey="day" height={X_AXIS_HEIGHT} {...AXIS} />
      <Bar dataKey="pnl" maxBarSize={55} isAnimationActive={false} shape={ToneBar} />
    </BarChart>
  </ResponsiveContainer>
);

/**
 * The tooltip tells the two apart by fields that only a day has, such as `date` and `trades`.
 */
type Point = JournalDay | JournalWeekday;

interface BarShape {
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  payload?: Point;
}

/** A bar below zero has a negative height. */
function ToneBar({ x = 0, y = 0, width = 0, height = 0, payload }: BarShape) {
  // A y of 130 with a height of −30 is drawn from 100, 30 high. The corner radius is at most half
  // the height, so a bar 2 high gets 1.
  const size = Math.abs(height);
  return (
    <rect
      x={x}
      y={Math.min(y, y + height)}
      width={width}
      height={size}
      rx={Math.min(3, size / 2)}
      fill={TONE_COLORS[tone(payload?.pnl ?? 0)]}
    />
  );
}

interface ChartTooltipProps {
  point: Point;
  unit: PnlUnit;
  cumulative: boolean;
}

/**
 * A weekday can have no trades, so its win rate is passed on as null instead of dividing by zero.
 */
function ChartTooltip({ point, unit, cumulative }: ChartTooltipProps) {
  const count = "trades" in point ? point.trades.length : point.count;
  return (
    <div className="journal-tooltip vl-num">
      <strong>{"date" in point ? dateLabel(point.date, true) : point.day}</strong>
      {cumulative && "cumulative" in point && (
        <Line label="Cumulative P&L" value={point.cumulative} unit={unit} />
      )}
      <Line label={cumulative ? "This day" : "Net P&L"} value={point.pnl} unit={unit} />
      <span className="vl-muted">
        {countLabel(count)} · {percent(count > 0 ? (point.wins / count) * 100 : null)} win rate
      </span>
    </div>
  );
}

/**
 * This name is why the kit's own line is imported as DataLine.
 */
const Line = ({ label, value, unit }: { label: string; value: number; unit: PnlUnit }) => (
  <span className="journal-tooltip-line">
    {label} <b className={TONE_CLASSES[tone(value)]}>{formatPnl(value, unit)}</b>
  </span>
);
