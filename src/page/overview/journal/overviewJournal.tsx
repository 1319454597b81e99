import { CalendarDays, CalendarRange, ChartColumn, ChartLine, Info, List } from "lucide-react";
import { memo, type ReactNode, useMemo, useState } from "react";
import type { ListedClip, PnlUnit } from "#model/clip.ts";
import { TONE_CLASSES } from "../../logic/formats.ts";
import { Card, classes, onDemand, Select, Tooltip } from "../../ui/index.ts";
import { buildJournal } from "./journal.ts";
import { JournalCalendar } from "./journalCalendar.tsx";
import { countLabel, type JournalMetric, journalMetrics, omissionNote } from "./journalTexts.ts";
import { TradeRow } from "./tradeRow.tsx";
import "./journal.css";

const charts = () => import("./journalCharts.tsx");
const CumulativeChart = onDemand(async () => (await charts()).CumulativeChart);
const DailyChart = onDemand(async () => (await charts()).DailyChart);
const WeekdayChart = onDemand(async () => (await charts()).WeekdayChart);

const RECENT_TRADES = 6;

interface OverviewJournalProps {
  clips: readonly ListedClip[];
  /** Older ones are still to come. */
  isReading: boolean;
}

/** How the trading is going, computed from the clips. */
export const OverviewJournal = memo(({ clips, isReading }: OverviewJournalProps) => {
  const [unit, setUnit] = useState<PnlUnit>();
  const journal = useMemo(() => buildJournal(clips, unit), [clips, unit]);
  const note = omissionNote(journal);
  const recent = journal.trades.slice(-RECENT_TRADES).reverse();
  const chart = (drawn: ReactNode) =>
    journal.trades.length > 0 ? (
      <div className="journal-chart">{drawn}</div>
    ) : (
      <div className="journal-empty">
        <ChartColumn aria-hidden />
        Completed clips with a recorded P&L will appear here.
      </div>
    );

  return (
    <section className="journal" aria-label="Trading journal" data-tour="overview-journal">
      <header className="journal-header">
        <div>
          <h2>Your trading journal</h2>
          <p className="vl-muted" role="status">
            {isReading
              ? "Still reading your older clips. These figures are not complete yet."
              : "Built from your clips · All time · Local closing dates"}
          </p>
        </div>
        {journal.availableUnits.length > 1 ? (
          <div className="journal-unit">
            P&L unit
            <Select
              aria-label="P&L unit"
              value={journal.unit}
              options={journal.availableUnits.map((value) => ({ value, label: value }))}
              onChange={setUnit}
            />
          </div>
        ) : (
          <span className="vl-muted vl-num">
            {journal.unit} · {countLabel(journal.trades.length)}
          </span>
        )}
      </header>
      <div className="journal-metrics">
        {journalMetrics(journal).map((metric) => (
          <Metric key={metric.label} {...metric} />
        ))}
      </div>
      {note && (
        <p className="journal-omissions vl-muted">
          <Info aria-hidden />
          {note}
        </p>
      )}
      <div className="journal-cards">
        <JournalCard
          title="Cumulative P&L"
          icon={<ChartLine />}
          description="Recorded results over time"
          help="Each point is the running total at the end of a trading day. Green is above zero; red is below zero. Hover or use the arrow keys to inspect a day."
        >
          {chart(<CumulativeChart journal={journal} />)}
        </JournalCard>
        <JournalCard
          title="Daily net P&L"
          icon={<ChartColumn />}
          description="The combined result of each trading day"
          help="Each bar adds the recorded P&L of clips closed on that local date. No extra fee or currency adjustment is inferred."
        >
          {chart(<DailyChart journal={journal} />)}
        </JournalCard>
        <JournalCard
          title="Calendar"
          icon={<CalendarDays />}
          help="Green days finished in profit, red days finished in loss. Choose a day to review its clips. Dates follow your computer's local timezone."
          wide
        >
          <JournalCalendar journal={journal} />
        </JournalCard>
        <JournalCard
          title="Recent trades"
          icon={<List />}
          description={`Latest ${recent.length} measured trades · ${journal.unit}`}
        >
          {recent.length > 0 ? (
            <ul>
              {recent.map((trade) => (
                <TradeRow key={trade.id} trade={trade} />
              ))}
            </ul>
          ) : (
            <div className="journal-empty">
              <List aria-hidden />
              Your recorded trades will appear here, ready to open and review.
            </div>
          )}
        </JournalCard>
        <JournalCard
          title="By day of week"
          icon={<CalendarRange />}
          description="Find the days that work for you"
          help="Total recorded P&L grouped by the local weekday the trade closed. Hover to see the trade count and win rate."
        >
          {chart(<WeekdayChart journal={journal} />)}
        </JournalCard>
      </div>
    </section>
  );
});

const Metric = ({ label, value, detail, explanation, tone }: JournalMetric) => (
  <div className="journal-metric">
    <span className="vl-muted">
      {label} <Help text={explanation} />
    </span>
    <strong className={classes("vl-num", tone && TONE_CLASSES[tone])}>{value}</strong>
    <small className="vl-num">{detail}</small>
  </div>
);

const Help = ({ text }: { text: string }) => (
  <Tooltip text={text} names>
    <button type="button" className="journal-help" aria-label={text}>
      <Info />
    </button>
  </Tooltip>
);

interface JournalCardProps {
  title: string;
  icon: ReactNode;
  description?: string;
  help?: string;
  wide?: boolean;
  children: ReactNode;
}

const JournalCard = ({ title, icon, description, help, wide, children }: JournalCardProps) => (
  <Card
    className={wide ? "journal-card--wide" : undefined}
    title={title}
    icon={icon}
    description={description}
    help={help && <Help text={help} />}
  >
    {children}
  </Card>
);
