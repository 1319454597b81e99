/*
 * Shows one month of the journal as a grid of days, with the month's total above and the chosen
 * day's trades below. The calendar holds the month and the chosen day as text keys, and looks up
 * each cell's results in the journal by the same keys. Month changes from the buttons and the
 * field go through `goTo`, which also drops the chosen day. Keys are zero-padded, so they are
 * compared as plain text.
 */
import { Check, ChevronLeft, ChevronRight, ChevronsLeft, ChevronsRight } from "lucide-react";
import { type CSSProperties, useMemo, useState } from "react";
import { formatPnl, localTime, TONE_CLASSES, tone } from "../../logic/formats.ts";
import { Button, classes, IconButton, Input, useNow } from "../../ui/index.ts";
import { type JournalDay, sumOf, type TradingJournal } from "./journal.ts";
import {
  FIRST_MONTH,
  isJournalMonth,
  type JournalCalendarCell,
  journalCalendarCells,
  journalDateFromKey,
  journalDateKey,
  LAST_MONTH,
  monthOf,
  shiftJournalMonth,
  WEEKDAYS,
} from "./journalDates.ts";
import { countLabel, dateLabel } from "./journalTexts.ts";
import { TradeRow } from "./tradeRow.tsx";

const MINUTE_MS = 60_000;
const monthName = localTime({ month: "long", year: "numeric" });

/** A month of trading days; a day opens its trades below. */
export function JournalCalendar({ journal }: { journal: TradingJournal }) {
  // The page may stay open over midnight.
  const today = journalDateKey(new Date(useNow(MINUTE_MS)));
  // Read once, when the calendar is first drawn: passing midnight moves the mark for today but not
  // the month on view.
  const [month, setMonth] = useState(() => monthOf(today));
  const [selected, select] = useState<string>();
  // The chosen day is cleared with the month; otherwise its trades would stay open below a grid of
  // another month.
  const goTo = (next: string) => {
    setMonth(next);
    select(undefined);
  };
  // Lets each of up to 42 cells find its day by key instead of searching the whole list.
  const days = useMemo(() => new Map(journal.days.map((day) => [day.date, day])), [journal.days]);
  // Days of neighbouring months that fill up the grid's weeks are not part of the total.
  const traded = journal.days.filter((day) => monthOf(day.date) === month);
  const total = sumOf(traded);
  // A month key has no day, so this is the month's first day. Its getMonth counts from 0, as
  // journalCalendarCells expects.
  const first = journalDateFromKey(month);
  const cells = journalCalendarCells(first.getFullYear(), first.getMonth());

  return (
    <>
      <div className="journal-months">
        <MonthControls month={month} today={today} goTo={goTo} />
        <span className="vl-num">
          <b className={TONE_CLASSES[tone(total)]}>{formatPnl(total, journal.unit)}</b>{" "}
          <span className="vl-muted">
            · {countLabel(traded.reduce((count, day) => count + day.trades.length, 0))}
          </span>
        </span>
      </div>
      <fieldset className="journal-grid" aria-label={monthName(first)}>
        {WEEKDAYS.map((weekday) => (
          <span key={weekday} className="journal-weekday">
            {weekday}
          </span>
        ))}
        {cells.map((cell) => (
          <Cell
            key={cell.key}
            cell={cell}
            day={days.get(cell.key)}
            journal={journal}
            isToday={cell.key === today}
            selected={cell.key === selected}
            onSelect={() => select(cell.key === selected ? undefined : cell.key)}
          />
        ))}
      </fieldset>
      {selected ? (
        <DayDetail date={selected} day={days.get(selected)} unit={journal.unit} />
      ) : (
        <p className="vl-muted">
          {traded.length > 0
            ? "Choose a day to review its trades."
            : `No measured ${journal.unit} trades this month. Browse another month to explore your clips.`}
        </p>
      )}
    </>
  );
}

interface MonthControlsProps {
  month: string;
  /**
   * A day key, unlike `month`; the button for today cuts it down to its month.
   */
  today: string;
  goTo: (month: string) => void;
}

/**
 * The field shows `typed` while it is being edited and the calendar's month otherwise. Leaving the
 * field discards what was typed, so an unfinished entry falls back to the month on view.
 */
function MonthControls({ month, today, goTo }: MonthControlsProps) {
  /** What is being typed, which is no month until it is complete. */
  const [typed, setTyped] = useState<string>();
  // Returns the click handler for a step. The year buttons stop within the first and last year,
  // where a full step would be cut short: from 1900-06, twelve months back would land on 1900-01.
  const step = (months: number) => () => goTo(shiftJournalMonth(month, months));
  return (
    <div className="journal-steps">
      <IconButton size="small" label="Previous year" disabled={month <= "1900-12"} onClick={step(-12)}>
        <ChevronsLeft />
      </IconButton>
      <IconButton size="small" label="Previous month" disabled={month <= FIRST_MONTH} onClick={step(-1)}>
        <ChevronLeft />
      </IconButton>
      <span className="journal-month">
        <Input
          type="month"
          aria-label="Go to month and year"
          title="Go to month and year"
          min={FIRST_MONTH}
          max={LAST_MONTH}
          value={typed ?? month}
          onBlur={() => setTyped(undefined)}
          onChange={({ target }) => {
            // Kept even when it is no valid month, or the controlled field would jump back during
            // typing.
            setTyped(target.value);
            // While 2025 is typed, a browser may report the year 0002, which is below FIRST_MONTH
            // and so moves nothing. The month already on view is skipped too, because `goTo` would
            // close the open day.
            if (isJournalMonth(target.value) && target.value !== month) goTo(target.value);
          }}
        />
      </span>
      <IconButton size="small" label="Next month" disabled={month >= LAST_MONTH} onClick={step(1)}>
        <ChevronRight />
      </IconButton>
      <IconButton size="small" label="Next year" disabled={month >= "9999-01"} onClick={step(12)}>
        <ChevronsRight />
      </IconButton>
      <Button size="small" variant="ghost" onClick={() => goTo(monthOf(today))}>
        Today
      </Button>
    </div>
  );
}

interface CellProps {
  cell: JournalCalendarCell;
  /**
   * Undefined when no measured trade closed on that date; such a cell can still be chosen if it is
   * in the month.
   */
  day: JournalDay | undefined;
  journal: TradingJournal;
  isToday: boolean;
  selected: boolean;
  onSelect: () => void;
}

/**
 * Cells outside the month are disabled and show just their number, though the spoken label still
 * tells their result.
 */
function Cell({ cell, day, journal: { unit }, isToday, selected, onSelect }: CellProps) {
  // The text's length is also handed to the styles as `--letters`.
  const result = day && formatPnl(day.pnl, unit);
  const count = day && countLabel(day.trades.length);
  // Decides what is drawn and coloured, while `day` itself feeds the label.
  const shown = cell.inMonth ? day : undefined;
  return (
    <button
      type="button"
      disabled={!cell.inMonth}
      aria-pressed={selected}
      aria-label={`${dateLabel(cell.key, true)}: ${day ? `${result}, ${count}` : "No measured trades"}`}
      className={classes(
        "journal-cell",
        shown && `journal-cell--${tone(shown.pnl)}`,
        isToday && "journal-cell--today",
      )}
      onClick={onSelect}
    >
      <span className="journal-cell-day vl-num" aria-hidden>
        {cell.day}
        {selected && <Check />}
      </span>
      {shown && (
        <>
          <b className="vl-num" style={{ "--letters": result?.length } as CSSProperties}>
            {result}
          </b>
          <small>{count}</small>
        </>
      )}
    </button>
  );
}

/**
 * `unit` is needed for the message on a day without trades.
 */
interface DayDetailProps extends Pick<TradingJournal, "unit"> {
  date: string;
  day: JournalDay | undefined;
}

/**
 * `day` may be missing because an empty day was chosen, or because the journal changed while the
 * day was open, as when another unit is shown.
 */
const DayDetail = ({ date, day, unit }: DayDetailProps) => (
  <div className="journal-day">
    <h3>
      {dateLabel(date, true)} <span className="vl-muted">{countLabel(day?.trades.length ?? 0)}</span>
    </h3>
    {day ? (
      <ul>
        {day.trades.map((trade) => (
          <TradeRow key={trade.id} trade={trade} compact />
        ))}
      </ul>
    ) : (
      <p className="vl-muted">No measured {unit} trades closed on this day.</p>
    )}
  </div>
);
