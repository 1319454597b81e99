import type { Scan } from "../../reader/readChart.ts";

export const INTERVAL_MS = 750;

export const anchor = {
  symbol: "ES1!",
  line: { y: 0, colour: 0, ground: 0, isSolid: true, left: 0, length: 0 },
  left: 0,
  x: 0,
  textHeight: 10,
};

/**
 * The scan that a sign stands for. A digit is a position of that size, from 6 on at another price; "n" a new one of size
 * 2 there, "m" one whose price alone is another, "z" one whose P&L alone begins anew, "x" and "y" one whose size is
 * misread as 20 and as 1; "." the position's place, empty, and "~" with a line like its own alone; "?" a scan that cannot
 * tell, "%" a chart whose prices are hidden, and "_" a page without a chart. Another instrument's chart is "o" without a
 * position, and "p" or "q" with one of size 5 or 3.
 */
export function scanOf(sign: string, sought = anchor.symbol): Scan {
  const symbol = "opq".includes(sign) ? "NQ1!" : anchor.symbol;
  const shown = { symbol, elsewhere: symbol === sought ? undefined : symbol, sightings: [] };
  if (".~?_%o".includes(sign)) {
    const observation = { detected: false, priceAxisReadable: !"_%".includes(sign) };
    return {
      ...shown,
      observation,
      isGone: ".o".includes(sign) && symbol === sought,
      isMissing: sign === "~",
      hasChart: sign !== "_",
    };
  }
  const size = { p: 5, q: 3, x: 20, y: 1 }[sign] ?? (Number(sign) || 2);
  const entryPrice = (size < 6 || sign === "x") && !"nm".includes(sign) ? 100 : 110;
  const pnl = "nz".includes(sign) ? 0 : 10 * ("xy".includes(sign) ? 2 : size);
  return {
    ...shown,
    observation: { detected: true, position: size, pnl, entryPrice },
    anchor: { ...anchor, symbol, entryPrice },
    isGone: false,
  };
}
