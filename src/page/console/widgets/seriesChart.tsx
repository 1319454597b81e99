/*
 * Draws one or more series over time as a chart with a legend and a tooltip. The points are
 * flattened into rows, each series gets its paint, and both the legend and the drawn shapes use
 * that same list, so their colours agree. A series with a `format` of its own is measured on a
 * second axis at the right. Without points, a sentence stands in place of the chart.
 */
import { memo } from "react";
import {
  Area,
  Bar,
  CartesianGrid,
  ComposedChart,
  Line,
  ResponsiveContainer,
  Tooltip,
  XAxis,
  YAxis,
} from "recharts";
import type { SeriesPoint, Unchecked } from "#contract/account/staffAnswers.ts";
import { formatCount, isNumber, listOf, type Maybe } from "../formats.ts";
import { bucketLabel, lonePointLabel } from "../serviceCalendar.ts";
import "./figures.css";

const COLORS = {
  info: "var(--vl-info)",
  success: "var(--vl-success)",
  warning: "var(--vl-warning)",
  add: "var(--console-add-marker)",
  loss: "var(--vl-loss)",
  soft: "var(--console-soft-primary)",
  destructive: "var(--vl-primary)",
};
/**
 * Handed out by a series' place in the list and begun again after the sixth, so the seventh is
 * "info" once more. "destructive" is left out and must be asked for by `color`.
 */
const DEVELOPER_SERIES_COLORS = ["info", "success", "warning", "add", "loss", "soft"] as const;

type Format = (value: Maybe<number>) => string;

const HEIGHT = 240;
const AXIS = { axisLine: false, tickLine: false, tick: { fill: "var(--vl-text-faint)", fontSize: 11 } };

/** Money and sizes are told in their unit: their bare digits would read as another amount, and be cut off. */
const valueAxis = (format?: Format) => ({
  ...AXIS,
  width: format ? ("auto" as const) : 58,
  allowDecimals: false,
  tickFormatter: format,
});

interface Series {
  /**
   * Names the value in a point's `values`, and must be unique within the chart, as it is the React
   * key too.
   */
  key: string;
  label: string;
  /** How the series is drawn; as a line unless given. */
  kind?: "bar" | "area";
  /**
   * Replaces the colour that the place would give. The series still takes up its place, so the
   * colours of those after it do not shift.
   */
  color?: keyof typeof COLORS;
  /** For a series in another unit than the chart's; it is drawn against an axis of its own. */
  format?: Format;
}

export interface Chart {
  title: string;
  series: Series[];
  /** How the values are written; as counts unless given. */
  format?: Format;
}

/**
 * `memo` compares these props by identity: a `series` or `points` array built anew in the parent's
 * render draws the chart again.
 */
interface SeriesChartProps extends Chart {
  points: Maybe<Unchecked<SeriesPoint>[]>;
  bucket: string | undefined;
}

/** Not drawn again for every key that is typed into the filter. */
export const SeriesChart = memo(({ title, series, format, points, bucket }: SeriesChartProps) => {
  // Recharts looks up each series by its key on the row, so the values are lifted to the top
  // level. `at` comes last, so that a value of the same name cannot replace the time.
  const rows = listOf(points).map(({ at, values }) => ({ ...values, at: at ?? "" }));
  const drawn = series.map((one, index) => ({
    ...one,
    paint: COLORS[one.color ?? DEVELOPER_SERIES_COLORS[index % DEVELOPER_SERIES_COLORS.length]!],
  }));
  // There is one extra axis at most, and the first series with a format decides how it is
  // labelled. Further series with a format share it, so they should be in the same unit.
  const ownAxis = series.find((one) => one.format);

  // Serves twice: without a row as the chart's heading, and with the hovered row as the tooltip,
  // where it adds the values.
  const legend = (row?: Record<string, number>) => (
    <ul className="chart-legend">
      {drawn.map((one) => (
        <li key={one.key}>
          <i style={{ background: one.paint }} />
          {one.label}
          {row && <span className="vl-num chart-value">{valueText(row[one.key], one.format ?? format)}</span>}
        </li>
      ))}
    </ul>
  );

  return (
    <section className="console-box console-figure chart">
      <header>
        <h2>{title}</h2>
        {rows.length > 0 && legend()}
      </header>
      {rows.length === 0 ? (
        <p className="console-empty">Nothing was recorded in this window.</p>
      ) : (
        <ResponsiveContainer width="100%" height={HEIGHT}>
          <ComposedChart data={rows} aria-label={title} barGap={1} margin={{ top: 8, right: 12 }}>
            <CartesianGrid vertical={false} stroke="var(--vl-border)" strokeDasharray="3 4" />
            <XAxis
              dataKey="at"
              tickFormatter={(at) => bucketLabel(at, bucket)}
              minTickGap={28}
              height={20}
              {...AXIS}
            />
            <YAxis {...valueAxis(format)} />
            {ownAxis && <YAxis yAxisId="own" orientation="right" {...valueAxis(ownAxis.format)} />}
            <Tooltip
              isAnimationActive={false}
              cursor={{ stroke: "var(--vl-border-strong)" }}
              content={({ active, payload }) =>
                active && payload[0] ? (
                  <div className="chart-tooltip" role="status">
                    <strong>{lonePointLabel(payload[0].payload.at, bucket)}</strong>
                    {legend(payload[0].payload)}
                  </div>
                ) : null
              }
            />
            {drawn.map(({ key, label, kind, paint, format }) => {
              // The id must match an axis that is drawn. 0 is the default id of a Recharts axis,
              // and "own" exists because this same `format` made `ownAxis` found.
              const shared = {
                dataKey: key,
                name: label,
                yAxisId: format ? "own" : 0,
                isAnimationActive: false,
              };
              const line = {
                ...shared,
                type: "monotone",
                stroke: paint,
                strokeWidth: 2,
                dot: false,
              } as const;
              if (kind === "bar")
                return <Bar key={key} {...shared} fill={paint} maxBarSize={34} radius={[3, 3, 0, 0]} />;
              if (kind === "area") return <Area key={key} {...line} fill={paint} fillOpacity={0.16} />;
              return <Line key={key} {...line} />;
            })}
          </ComposedChart>
        </ResponsiveContainer>
      )}
    </section>
  );
});

/**
 * The default also takes effect when undefined is passed, as happens when neither series nor chart
 * has a format. A missing value is shown as empty text, not as 0.
 */
const valueText = (value: unknown, format: Format = formatCount) =>
  isNumber(value) ? format(value) : String(value ?? "");
