/*
 * Draws a mock trading journal with three figures, a profit curve and a month of coloured days.
 * The figures are fixed texts and are not computed from the curve or the days, so changing one
 * leaves the others as they are.
 */
import { ChevronDown, TrendingUp } from "lucide-react";
import type { CSSProperties } from "react";
import { DemoWindow } from "./demoWindow.tsx";

/**
 * Points as x,y in the 450 by 130 view box, where a smaller y is higher, so the line climbs from
 * 112 to 10. It must start at x 0 and end at x 450: the polygon adds the corners 0,130 and 450,130
 * to close the filled area along the bottom.
 */
const CURVE =
  "0,112 35,104 68,111 98,87 133,90 165,68 200,73 233,60 262,69 299,42 337,48 373,23 410,29 450,10";
/**
 * Loss is tested first, which settles index 0, where both remainders are 0. Days 1, 7, 13 and 19
 * are losses, days 6, 11, 16 and 21 have no trades, and the other 13 are profits.
 */
const DAYS = Array.from({ length: 21 }, (_, index) => ({
  day: index + 1,
  result: index % 6 === 0 ? "loss" : index % 5 === 0 ? "none" : "profit",
}));

export function JournalDemo() {
  return (
    <div className="demo journal-demo">
      <DemoWindow title="Velmora · Your trading journal">
        <div className="journal-figures">
          <p>
            Cumulative P&amp;L<strong className="journal-result">+$1,240</strong>
          </p>
          <p>
            Win rate<strong>64.0%</strong>
          </p>
          <p>
            Profit factor<strong>2.18</strong>
          </p>
        </div>
        <div className="journal-panels">
          <div className="journal-card">
            <p>
              Cumulative P&amp;L
              <TrendingUp />
            </p>
            <svg className="journal-curve" viewBox="0 0 450 130" preserveAspectRatio="none" aria-hidden>
              <linearGradient id="journal-fill" x1="0" y1="0" x2="0" y2="1">
                <stop offset="0" stopColor="var(--vl-profit)" stopOpacity={0.2} />
                <stop offset="1" stopColor="var(--vl-profit)" stopOpacity={0} />
              </linearGradient>
              <polygon points={`0,130 ${CURVE} 450,130`} fill="url(#journal-fill)" />
              <polyline points={CURVE} />
            </svg>
          </div>
          <div className="journal-card">
            <p>
              September
              <ChevronDown />
            </p>
            <div className="journal-days vl-num">
              {DAYS.map(({ day, result }, index) => (
                <i
                  key={day}
                  className={`journal-day--${result}`}
                  style={{ "--index": index } as CSSProperties}
                >
                  {day}
                </i>
              ))}
            </div>
          </div>
        </div>
      </DemoWindow>
      <div className="demo-float journal-note">
        <TrendingUp />A clearer picture. One trade at a time.
      </div>
    </div>
  );
}
