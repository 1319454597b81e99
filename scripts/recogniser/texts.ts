/** What charts write, with enough nonsense among it that the network learns to read and not to guess. */

import { COUNTED, WRITTEN, writtenFor } from "#helper/reader/vocabulary.ts";

const pick = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]!;
/**
 * Empty items count as choices: ";;1!" gives nothing two times in three.
 */
const either = (words: string) => pick(words.split(";"));
const maybe = (chance: number, text: string) => (Math.random() < chance ? text : "");
/**
 * From 1 to `most`, both included.
 */
const upTo = (most: number) => 1 + Math.floor(Math.random() * most);
const some = (count: number, characters: string) =>
  Array.from({ length: count }, () => pick([...characters])).join("");

const CAPITALS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
const LETTERS = CAPITALS.toLowerCase();
const WORDS =
  `${WRITTEN.join(";")};Buy Limit;Sell Stop;Market;Alert;` +
  "Crossing;Liq.;Price;Indicators;Replay;File;View;" +
  "Chart;Orders;Balance;Volume;Vol;Futures;Perpetual;Index;Inc.;Dollar;Euro;Gold;E-mini;S&P 500;bars;High;Low;Bid;Ask;Save";
const TICKERS =
  "ES1!;NQ1!;CL1!;GC1!;YM1!;MES1!;MNQ1!;6E1!;SI1!;RTY1!;EURUSD;GBPUSD;USDJPY;XAUUSD;BTCUSDT;ETHUSD;SOLUSDT.P;BTC/USD;ETH-PERP;" +
  "AAPL;TSLA;NVDA;QQQ;SPY;IWM;US30;US100;GER40;NAS100;CME;NASDAQ;NYMEX;OANDA;FX";

/**
 * The set of digits is chosen once for the whole run, so some numbers consist of a few digits
 * repeated.
 */
const digits = (count: number) =>
  some(count, pick(["0123456789", "0123456789", "0123456789", "00011123456789", "0689", "0117", "005"]));

/**
 * The whole part and the decimals draw their digits separately. With ".," as the pair, 1234 and 50
 * become "1.234,50".
 */
function number(whole: number, decimals: number): string {
  // First the mark between thousands, then the decimal mark; "_" stands for no grouping.
  const [group, point] = pick([",.", ",.", ",.", ",.", "_.", "_.", "_.", ".,", " ,", "_,", " .", "'."]);
  // A leading zero gives way to another digit when more digits follow: "005" may become "305",
  // while a lone "0" stays.
  const front = digits(whole).replace(/^0(?=\d)/, () => some(1, "123456789"));
  // Marks every place with a multiple of three digits after it, never the start: "123456" becomes
  // "123,456".
  const grouped = front.replace(/\B(?=(\d{3})+$)/g, group === "_" ? "" : group!);
  return decimals ? grouped + point + digits(decimals) : grouped;
}

/**
 * Plus comes up three times in eight. The rest are three different dashes, which `drawSheet` reads
 * as one.
 */
const sign = () => either("+;+;+;-;-;−;−;–");
const word = () => (Math.random() < 0.3 ? either(WORDS).toUpperCase() : either(WORDS));
const price = () => number(upTo(6), pick([0, 1, 2, 2, 2, 2, 3, 4, 5]));
/**
 * Invented symbols get one of nine endings, two of them empty, so they need not look like a known
 * ticker.
 */
const ticker = () =>
  Math.random() < 0.45
    ? either(TICKERS)
    : some(upTo(5), CAPITALS) + either(`;;1!;2!;USD;${digits(upTo(4))};.${some(1, CAPITALS)};/USD; 03-26`);

/**
 * Eight of fifteen forms are the bare count with its optional sign. The forms with a side leave
 * the sign out, as the word tells the direction.
 */
function size(): string {
  // Seven in ten are whole; the others have one digit before the mark and up to four after it.
  const count = Math.random() < 0.7 ? number(pick([1, 1, 1, 2, 2, 3, 4, 5, 6]), 0) : number(1, upTo(4));
  const signed = maybe(0.55, sign()) + count + maybe(0.04, either("K;M;x;×"));
  const word = pick(writtenFor("long", "short", "buy", "sell"));
  const side = pick([word, word.toUpperCase(), word.toLowerCase()]);
  return pick([
    ...Array(8).fill(signed),
    `${side} ${count}`,
    `${side} ${count}`,
    `${count} ${side}`,
    `${signed}${either(" @ ; @ ;@; at ")}${price()}`,
    `${either("Qty:;Qty;QTY;Pos;Size:")} ${signed}`,
    `${signed} ${either("lots;lot;cts;contracts;shares;units")}`,
    `${signed} ${ticker()}`,
  ]);
}

/**
 * Currency signs stand before the value in four of twelve forms and units after it in four more.
 * The rest are rarer layouts, such as percentages and brackets.
 */
function amount(): string {
  const value = number(pick([1, 1, 2, 2, 3, 3, 4, 4, 5]), pick([0, 1, 2, 2, 2]));
  // The sign is missing one time in ten, and now and then a space parts it from what follows.
  const signed = maybe(0.9, sign() + maybe(0.12, " "));
  const money = either("$;$;$;$;€;€;€;£;£;£;¥;US$;$;€;£;₹");
  const counted = pick(Object.values(COUNTED).flat());
  const unit = pick([
    either("USD;USD;USD;EUR;GBP;USDT;JPY;CHF;CAD"),
    pick([counted, counted[0]!.toUpperCase() + counted.slice(1)]),
  ]);
  return (
    maybe(0.2, either("P&L;PnL;P/L;PNL;UPL;uPnL;Profit") + either(" ;: ")) +
    pick([
      ...Array(4).fill(signed + money + value),
      ...Array(4).fill(`${signed}${value}${maybe(0.9, " ")}${unit}`),
      `${signed}${value}${maybe(0.7, " ")}${money}`,
      `${signed}${value}${maybe(0.3, " ")}%`,
      `${signed}${value}%`,
      pick([
        money + sign() + value,
        `(${money}${value})`,
        `(${signed}${value}%)`,
        `[${signed}${value} ${unit}]`,
      ]),
    ])
  );
}

/**
 * Differing runs of spaces are deliberate choices here; `drawSheet` reads each run as a single
 * space.
 */
const between = () => either(" ;  ;  ;   ; | ;  |  ; · ; • ;, ; - ; / ");
const period = () => either("1;5;15;1m;5m;15m;1h;4h;1D;D;M5;H1;5 Minute;15 min");

/**
 * The list holds functions, and only the chosen one is called at the end. Thirteen of 21 entries
 * are a plain size, amount or price; one gives characters in random order, which no vocabulary can
 * predict.
 */
export const randomText = (): string =>
  pick([
    ...Array(5).fill(size),
    ...Array(5).fill(amount),
    ...Array(3).fill(price),
    ticker,
    () =>
      pick([
        () => `[${size()}]`,
        () => `${some(1, "▲▼↑↓→#*=<>~≈")}${maybe(0.6, " ")}${pick([size, amount])()}`,
        size,
        ticker,
      ])(),
    () => ticker() + between() + period(),
    () => size() + between() + amount(),
    () => size() + between() + amount(),
    () => pick([amount, price, word])() + between() + pick([size, amount, price])(),
    () => word() + maybe(0.4, ` ${pick([size, word, ticker])()}`),
    () =>
      some(
        upTo(9),
        pick([`${LETTERS} `, CAPITALS + LETTERS, `${CAPITALS}0123456789`, "0123456789$€£%@&/:|()!+"]),
      ),
  ])();
