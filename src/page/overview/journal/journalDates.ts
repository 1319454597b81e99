/** Days and months of the trader's own calendar. A day key is "2025-03-04", a month key "2025-03". */

export const FIRST_MONTH = "1900-01";
export const LAST_MONTH = "9999-12";
export const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"] as const;

const padded = (value: number, length: number) => String(value).padStart(length, "0");

export const journalDateKey = (date: Date): string =>
  `${padded(date.getFullYear(), 4)}-${padded(date.getMonth() + 1, 2)}-${padded(date.getDate(), 2)}`;

export const monthOf = (dayKey: string): string => dayKey.slice(0, dayKey.lastIndexOf("-"));

/** Noon of the day, or of the month's first day. It keeps its date even when the clocks change that day. */
export function journalDateFromKey(key: string): Date {
  const [year = 2000, month = 1, day = 1] = key.split("-").map(Number);
  return noon(year, month - 1, day);
}

function noon(year: number, month: number, day: number): Date {
  const date = new Date(2000, 0, 1, 12);
  // Not through the constructor, which moves years below 100 into the 1900s.
  date.setFullYear(year, month, day);
  return date;
}

export function shiftJournalMonth(value: string, months: number): string {
  const date = journalDateFromKey(value);
  date.setMonth(date.getMonth() + months);
  if (date.getFullYear() < 1900) return FIRST_MONTH;
  return date.getFullYear() > 9999 ? LAST_MONTH : monthOf(journalDateKey(date));
}

export const isJournalMonth = (value: string): boolean =>
  /^\d{4}-(0[1-9]|1[0-2])$/.test(value) && value >= FIRST_MONTH && value <= LAST_MONTH;

export interface JournalCalendarCell {
  key: string;
  day: number;
  inMonth: boolean;
}

/** Whole weeks from Sunday to Saturday that hold the month; `month` counts from 0. */
export function journalCalendarCells(year: number, month: number): JournalCalendarCell[] {
  const offset = noon(year, month, 1).getDay();
  const days = noon(year, month + 1, 0).getDate();
  return Array.from({ length: Math.ceil((offset + days) / 7) * 7 }, (_, index) => {
    const date = noon(year, month, 1 - offset + index);
    return { key: journalDateKey(date), day: date.getDate(), inMonth: date.getMonth() === month };
  });
}
