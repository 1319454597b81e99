/*
 * Draws the sample price chart that the demos share, as an SVG grid, an average line and candles,
 * between a heading and a row of times. The drawing stretches to its container, since its aspect
 * ratio is not preserved.
 */
import type { CSSProperties } from "react";
import { classes } from "../../../ui/index.ts";

/** Vertical positions in a drawing box of 460 × 190; smaller is higher. */
const CANDLES = [112, 126, 120, 99, 108, 92, 110, 84, 74, 83, 69, 54, 73, 61, 44, 34, 47, 29];

/**
 * Grid lines in view box units; their paths run to 460 and 190, the full width and height.
 */
const ROWS = [35, 75, 115, 155];
const COLUMNS = [55, 130, 205, 280, 355, 430];
const AVERAGE = "M0 149C28 146 56 144 83 139S134 132 159 125S212 111 238 102S293 82 320 71S413 45 460 32";

/** A sample chart from fixed values. */
export function MarketChart({ small = false }: { small?: boolean }) {
  return (
    <div className={classes("market-chart", small && "market-chart--small")}>
      <div className="market-head">
        <strong>ES1!</strong>
        <span>S&amp;P 500 E-mini</span>
        <b className="vl-profit vl-num">5,612.75</b>
      </div>
      <svg viewBox="0 0 460 190" preserveAspectRatio="none" aria-hidden>
        <g className="market-grid">
          {ROWS.map((y) => (
            <path key={y} d={`M0 ${y}H460`} />
          ))}
          {COLUMNS.map((x) => (
            <path key={x} d={`M${x} 0V190`} />
          ))}
        </g>
        <path className="market-average" d={AVERAGE} />
        {CANDLES.map((top, index) => {
          // The colour goes by position, not by price: indexes 1, 4, 7 and so on fall. Index 1
          // with top 126 has a wick at x 42 from 113 to 153 and a body from x 37 to 47.
          const falls = index % 3 === 1;
          // The top value is also the React key, so no two candles may share one.
          return (
            <g
              key={top}
              className={falls ? "market-candle vl-loss" : "market-candle vl-profit"}
              style={{ "--index": index } as CSSProperties}
            >
              <path d={`M${18 + 24 * index} ${top - 13}V${top + 27}`} />
              <rect x={13 + 24 * index} y={top} width={10} height={falls ? 13 : 18} rx={1} />
            </g>
          );
        })}
      </svg>
      <div className="market-times vl-num">
        <span>09:30</span>
        <span>09:45</span>
        <span>10:00</span>
        <span>10:15</span>
      </div>
    </div>
  );
}
