/** What lies over the position's row. */
type Cover = "pointer" | "notice";

interface Position {
  /** Signed. */
  quantity: number;
  entryPrice: number;
}

interface Moment {
  /** In seconds. */
  at: number;
  price: number;
  position?: Position;
  cover?: Cover;
}

interface Booked {
  openedAt: number;
  closedAt: number;
  /** In points times contracts. */
  result: number;
}

const TICK = 0.25;

/**
 * Positions that are added to, closed in part and reopened, under the pointer that closes them and the notices that tell of
 * it, and what the broker has booked of each. The last but one is closed while nobody looks: from one second of `asleep`
 * until the other.
 */
export function busyDay(positions: number, startPrice: number, random: () => number, sleepSeconds = 40) {
  const pick = (from: number, to: number) => from + Math.floor(random() * (to - from + 1));
  const moments: Moment[] = [];
  const book: Booked[] = [];
  let [at, price, asleepFrom] = [4, startPrice, 0];
  let held: Position | undefined;
  const pass = (seconds: number, cover?: Cover) => {
    const isFar = Math.abs(price - startPrice) > 40 * TICK;
    const way = isFar ? Math.sign(startPrice - price) : random() < 0.5 ? 1 : -1;
    for (const until = at + seconds; at < until; at += 0.2) {
      if (random() < 0.6) price += way * pick(-1, 4) * TICK;
      moments.push({ at, price, position: held, cover });
    }
  };
  const stand = (seconds: number, cover?: Cover) => {
    moments.push({ at, price, position: held, cover });
    at += seconds;
  };
  for (let index = 0; index < positions; index++) {
    const openedAt = at;
    const side = random() < 0.5 ? 1 : -1;
    let banked = 0;
    held = { quantity: side * pick(1, 4), entryPrice: price };
    pass(pick(3, 6));
    for (let changes = pick(0, 2); changes > 0; changes--) {
      const before: Position = held;
      const { quantity, entryPrice } = before;
      const size = Math.abs(quantity);
      stand(1);
      if (size > 1 && random() < 0.5) {
        const left = side * pick(1, size - 1);
        banked += (price - entryPrice) * (quantity - left);
        held = { quantity: left, entryPrice };
      } else {
        const more = side * pick(1, 3);
        const whole: number = quantity + more;
        held = { quantity: whole, entryPrice: (entryPrice * quantity + price * more) / whole };
      }
      const isTold = random() < 0.4;
      stand(1, isTold ? "notice" : undefined);
      pass(pick(3, 6), isTold ? "notice" : undefined);
      pass(2);
    }
    const cover = ([undefined, "pointer", "pointer", "notice"] as const)[pick(0, 3)];
    if (cover) pass(pick(2, 8), cover);
    if (index === positions - 2) {
      asleepFrom = at;
      pass(sleepSeconds / 2);
    }
    stand(1, cover);
    const { quantity, entryPrice } = held;
    book.push({ openedAt, closedAt: at, result: banked + (price - entryPrice) * quantity });
    held = undefined;
    if (index === positions - 2) pass(sleepSeconds / 2);
    const isSoon = random() < 0.3;
    stand(isSoon ? 0.6 + random() : 1, cover);
    if (!isSoon) pass(pick(3, 16));
  }
  pass(20);
  return { moments, book, seconds: at, asleep: [asleepFrom, asleepFrom + sleepSeconds] as const };
}
