/** The futures contract table: what one tick of each contract is worth. */

export interface FuturesContract {
  root: string;
  name: string;
  exchange: "CME" | "CBOT" | "NYMEX" | "COMEX" | "CBOE" | "ICE" | "EUREX";
  /** The smallest price step. */
  tickSize: number;
  /** Money that one tick is worth for one contract. */
  tickValue: number;
  currency: "USD" | "EUR";
}

type Row = [root: string, name: string, tickSize: number, tickValue: number];

const listed = (
  exchange: FuturesContract["exchange"],
  currency: FuturesContract["currency"],
  rows: Row[],
): FuturesContract[] =>
  rows.map(([root, name, tickSize, tickValue]) => ({ root, name, exchange, tickSize, tickValue, currency }));

// biome-ignore format: a table reads best with one contract a line
export const FUTURES_CONTRACTS: readonly FuturesContract[] = [
  ...listed("CME", "USD", [
    ["ES", "E-mini S&P 500", 0.25, 12.5],
    ["MES", "Micro E-mini S&P 500", 0.25, 1.25],
    ["NQ", "E-mini Nasdaq-100", 0.25, 5],
    ["MNQ", "Micro E-mini Nasdaq-100", 0.25, 0.5],
    ["RTY", "E-mini Russell 2000", 0.1, 5],
    ["M2K", "Micro E-mini Russell 2000", 0.1, 0.5],
    ["NKD", "Nikkei 225 (USD)", 5, 25],
    ["EMD", "E-mini S&P MidCap 400", 0.1, 10],
    ["6E", "Euro FX", 0.00005, 6.25],
    ["M6E", "Micro Euro FX", 0.0001, 1.25],
    ["6B", "British Pound", 0.0001, 6.25],
    ["M6B", "Micro British Pound", 0.0001, 0.625],
    ["6J", "Japanese Yen", 0.0000005, 6.25],
    ["MJY", "Micro Japanese Yen", 0.000001, 1.25],
    ["6A", "Australian Dollar", 0.00005, 5],
    ["M6A", "Micro Australian Dollar", 0.0001, 1],
    ["6C", "Canadian Dollar", 0.00005, 5],
    ["MCD", "Micro Canadian Dollar", 0.0001, 1],
    ["6S", "Swiss Franc", 0.00005, 6.25],
    ["6N", "New Zealand Dollar", 0.00005, 5],
    ["6M", "Mexican Peso", 0.00001, 5],
    ["SR3", "3-Month SOFR", 0.0025, 6.25],
    ["LE", "Live Cattle", 0.025, 10],
    ["HE", "Lean Hogs", 0.025, 10],
    ["GF", "Feeder Cattle", 0.025, 12.5],
    ["BTC", "Bitcoin", 5, 25],
    ["MBT", "Micro Bitcoin", 5, 0.5],
    ["ETH", "Ether", 0.5, 25],
    ["MET", "Micro Ether", 0.5, 0.05],
  ]),
  ...listed("CBOT", "USD", [
    ["YM", "E-mini Dow", 1, 5],
    ["MYM", "Micro E-mini Dow", 1, 0.5],
    ["ZB", "30-Year T-Bond", 0.03125, 31.25],
    ["UB", "Ultra T-Bond", 0.03125, 31.25],
    ["ZN", "10-Year T-Note", 0.015625, 15.625],
    ["TN", "Ultra 10-Year T-Note", 0.015625, 15.625],
    ["ZF", "5-Year T-Note", 0.0078125, 7.8125],
    ["ZT", "2-Year T-Note", 0.00390625, 7.8125],
    ["ZQ", "30-Day Fed Funds", 0.0025, 10.4175],
    ["ZC", "Corn", 0.25, 12.5],
    ["ZS", "Soybeans", 0.25, 12.5],
    ["ZW", "Chicago Wheat", 0.25, 12.5],
    ["KE", "KC Hard Red Winter Wheat", 0.25, 12.5],
    ["ZM", "Soybean Meal", 0.1, 10],
    ["ZL", "Soybean Oil", 0.01, 6],
    ["ZO", "Oats", 0.25, 12.5],
  ]),
  ...listed("NYMEX", "USD", [
    ["CL", "Crude Oil", 0.01, 10],
    ["MCL", "Micro WTI Crude Oil", 0.01, 1],
    ["QM", "E-mini Crude Oil", 0.025, 12.5],
    ["BZ", "Brent Crude", 0.01, 10],
    ["NG", "Henry Hub Natural Gas", 0.001, 10],
    ["MNG", "Micro Henry Hub Natural Gas", 0.001, 1],
    ["QG", "E-mini Natural Gas", 0.005, 12.5],
    ["RB", "RBOB Gasoline", 0.0001, 4.2],
    ["HO", "NY Harbor ULSD", 0.0001, 4.2],
    ["PL", "Platinum", 0.1, 5],
    ["PA", "Palladium", 0.5, 50],
  ]),
  ...listed("COMEX", "USD", [
    ["GC", "Gold", 0.1, 10],
    ["MGC", "Micro Gold", 0.1, 1],
    ["SI", "Silver", 0.005, 25],
    ["SIL", "Micro Silver", 0.005, 5],
    ["HG", "Copper", 0.0005, 12.5],
    ["MHG", "Micro Copper", 0.0005, 1.25],
  ]),
  ...listed("CBOE", "USD", [
    ["VX", "VIX", 0.05, 50],
    ["VXM", "Mini VIX", 0.05, 5],
  ]),
  ...listed("ICE", "USD", [
    ["DX", "US Dollar Index", 0.005, 5],
    ["KC", "Coffee C", 0.05, 18.75],
    ["SB", "Sugar No. 11", 0.01, 11.2],
    ["CT", "Cotton No. 2", 0.01, 5],
    ["CC", "Cocoa", 1, 10],
    ["OJ", "FCOJ-A", 0.05, 7.5],
  ]),
  ...listed("EUREX", "EUR", [
    ["FDAX", "DAX", 1, 25],
    ["FDXM", "Mini-DAX", 1, 5],
    ["FESX", "Euro Stoxx 50", 1, 10],
    ["FGBL", "Euro-Bund", 0.01, 10],
    ["FGBM", "Euro-Bobl", 0.01, 10],
    ["FGBS", "Euro-Schatz", 0.005, 5],
  ]),
];

const BY_ROOT = new Map(FUTURES_CONTRACTS.map((contract) => [contract.root, contract]));

export const findFuturesContract = (root: string): FuturesContract | undefined =>
  BY_ROOT.get(root.toUpperCase());

/** Money that a price move of 1 is worth for one contract. */
export const pointValue = ({ tickSize, tickValue }: FuturesContract): number => tickValue / tickSize;
