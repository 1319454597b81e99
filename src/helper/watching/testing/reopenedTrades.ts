interface Moment {
  /** In seconds. */
  at: number;
  price: number;
  /** What is held, with its signed size. */
  position?: { quantity: number; entryPrice: number };
}

const TICK = 0.25;
/** A shorter gap at the old price may fall between two pictures. */
const SEEN_SECONDS = 0.4;

/**
 * Trades that follow each other on one side after so many seconds each, with what they made in points times contracts.
 * The price stands still before each exit.
 */
export function reopenedTrades(gaps: number[], startPrice: number, random: () => number) {
  const pick = (from: number, to: number) => from + Math.floor(random() * (to - from + 1));
  const moments: Moment[] = [];
  const results: number[] = [];
  const side = random() < 0.5 ? 1 : -1;
  let [at, price, size] = [3, startPrice, pick(1, 4)];
  for (const gap of gaps) {
    const position = { quantity: side * size, entryPrice: price };
    const isFar = Math.abs(price - startPrice) > 40 * TICK;
    const way = isFar ? Math.sign(startPrice - price) : random() < 0.5 ? 1 : -1;
    for (let moves = pick(6, 14); moves > 0; moves--) {
      moments.push({ at, price, position });
      at += 0.2;
      price += way * pick(1, 4) * TICK;
    }
    moments.push({ at, price, position });
    at += 1.5;
    results.push((price - position.entryPrice) * position.quantity);
    moments.push({ at, price });
    at += gap;
    if (gap >= SEEN_SECONDS && random() < 0.5) price = position.entryPrice;
    // More contracts right after the others look as if they had been added.
    size = gap === 0 ? pick(1, size) : pick(1, 4);
  }
  return { moments, results, seconds: at + 20 };
}
