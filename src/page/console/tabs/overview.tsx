/*
 * Loads one snapshot of platform-wide numbers into the shared developer store and lays it out as
 * tiles, a chart, shortcuts to other tabs and a note on its age. The load is sent on mount under a
 * fixed panel key and usePanel reads the same key back, so the result arrives through the store
 * and not as a return value.
 */
import { useEffect } from "react";
import type { PlatformOverview, Unchecked } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { formatBytes, formatCents, formatCount } from "../formats.ts";
import { Ago } from "../widgets/ago.tsx";
import { countKpi, type Kpi, KpiGrid, moneyKpi, toneAboveZero, troubleKpi } from "../widgets/kpiGrid.tsx";
import { Failure, Placeholder } from "../widgets/panelStates.tsx";
import { SeriesChart } from "../widgets/seriesChart.tsx";
import { TabLinks } from "./tabLinks.tsx";

const OVERVIEW_PANEL = "overview";

/**
 * Using getState instead of the hook lets this live outside the component, so one stable function
 * serves as both the mount effect and the retry handler. The void matters: React would take a
 * returned value for the effect's cleanup function.
 */
const read = () => void useDeveloperStore.getState().load(OVERVIEW_PANEL, { type: "developer.overview" });

export function OverviewTab() {
  const { data, loading, error, loadedAt } = usePanel<PlatformOverview>(OVERVIEW_PANEL);
  useEffect(read, []);
  // The error is tested before the data, so a failed load shows the failure even if the panel
  // still holds data.
  if (error) return <Failure message={error} onRetry={read} />;
  if (!data) return <Placeholder loading={loading} />;

  return (
    <>
      <KpiGrid items={platformKpis(data)} />
      <SeriesChart
        title="The last thirty days"
        points={data.series}
        bucket="day"
        series={[
          { key: "registered", label: "Registered", kind: "bar" },
          { key: "activity", label: "Activity", color: "add" },
          { key: "errors", label: "Errors", color: "destructive" },
          {
            key: "gross_cents",
            label: "Gross",
            color: "success",
            // This series is in cents and needs its own format. Its currency comes from the
            // revenue group, which may be missing.
            format: (cents) => formatCents(cents, data.revenue?.currency),
          },
        ]}
      />
      <TabLinks label="Go to a tab" tabs={["accounts", "revenue", "errors", "live-activity"]} />
      <p className="console-note">
        Server time <Ago time={data.server_time} />, read{" "}
        {loadedAt ? <Ago time={new Date(loadedAt).toISOString()} /> : "just now"}.
      </p>
    </>
  );
}

/**
 * Any group may be missing from an unchecked snapshot, so fields are read with ?. and the list of
 * tiles keeps its length. In the email tile the tone is set after the spread and follows the
 * undeliverable count in the hint, not the queue length.
 */
function platformKpis(overview: Unchecked<PlatformOverview>): Kpi[] {
  const { accounts, revenue, clips, storage, events, errors, email, live } = overview;
  return [
    countKpi("Accounts", accounts?.total, `${formatCount(accounts?.active)} active`),
    countKpi("New this week", accounts?.new_7d, `${formatCount(accounts?.signed_in_7d)} signed in`),
    moneyKpi(
      "Monthly recurring",
      revenue?.mrr_cents,
      revenue?.currency,
      `${formatCount(revenue?.subscribers_active)} subscribers`,
    ),
    moneyKpi("Gross, 30 days", revenue?.gross_30d_cents, revenue?.currency),
    countKpi("Clips posted", clips?.posted_total, `${formatCount(clips?.posted_7d)} this week`),
    countKpi("Views", clips?.views_total),
    {
      label: "Stored",
      value: formatBytes(storage?.total_bytes),
      hint: `${formatCount(storage?.clips)} clips`,
    },
    countKpi("Activity, 24 hours", events?.activity_24h, `${formatCount(events?.audit_24h)} audited`),
    troubleKpi(
      "Errors, 24 hours",
      errors?.count_24h,
      "negative",
      `${formatCount(errors?.count_7d)} this week`,
    ),
    {
      ...countKpi("Email queued", email?.queued, `${formatCount(email?.dead_letter_7d)} undeliverable`),
      tone: toneAboveZero(email?.dead_letter_7d, "warning"),
    },
    countKpi("Live sockets", live?.sockets_open),
  ];
}
