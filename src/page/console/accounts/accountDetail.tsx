import { useCallback, useEffect, useState } from "react";
import type { DeveloperAccountDetail } from "#contract/account/staffAnswers.ts";
import { Alert, classes, PillTabs, Spinner, tabPanelProps } from "../../ui/index.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { formatBytes, formatCount, formatDateTime, humanLabel, joinPresent, listOf } from "../formats.ts";
import { dunningChip, planChip } from "../tabs/vocabulary.tsx";
import { Chip } from "../widgets/chip.tsx";
import { recorded } from "../widgets/facts.tsx";
import { countKpi, KpiGrid, troubleKpi } from "../widgets/kpiGrid.tsx";
import { Failure, Placeholder, ReadFailure, timeOfReading } from "../widgets/panelStates.tsx";
import { AccountActions } from "./accountActions.tsx";
import {
  accountDetailCommand,
  accountDetailPanel,
  fullName,
  handleOf,
  lastLogin,
  liveSessions,
  statusChip,
} from "./accountFacts.tsx";
import { SECTIONS, type SectionId } from "./sections.tsx";
import "./accounts.css";

const SECTION_TABS = (Object.keys(SECTIONS) as SectionId[]).map((id) => ({ id, label: humanLabel(id) }));

export function AccountDetail({ accountId }: { accountId: string }) {
  const panel = usePanel<DeveloperAccountDetail>(accountDetailPanel(accountId));
  const { data: detail, loading, error } = panel;
  const [section, setSection] = useState<SectionId>("billing");
  const load = useDeveloperStore((state) => state.load);
  const read = useCallback(
    () => void load(accountDetailPanel(accountId), accountDetailCommand(accountId)),
    [load, accountId],
  );
  useEffect(read, [read]);
  if (!detail && error) return <Failure message={error} onRetry={read} />;
  if (!detail) return <Placeholder loading reading="Reading the account." />;

  const account = detail.account ?? {};
  const { clips } = detail;
  const warnings = listOf(detail.warnings).map(humanLabel).join(", ");
  return (
    <>
      <ReadFailure panel={panel} onRetry={read} />
      <header className="console-row account-head">
        <div className="console-grow console-wrap vl-selectable">
          <h2>{recorded(account.email)}</h2>
          <p className="console-note">{joinPresent([handleOf(account), fullName(account), accountId])}</p>
        </div>
        {loading && (
          <span className="console-note" role="status">
            <Spinner /> Reading the account.
          </span>
        )}
        {statusChip(account.status)}
        <span className="console-note">Plan {planChip(account.plan)}</span>
        <span className="console-note">Dunning {dunningChip(account.dunning_state)}</span>
        {account.developer && <Chip tone="info">Developer</Chip>}
        {account.email_verified ? (
          <Chip tone="success">Verified</Chip>
        ) : (
          <Chip tone="warning">Unverified</Chip>
        )}
      </header>
      {warnings && (
        <Alert tone="warning">These sections could not be read, so they show as empty: {warnings}.</Alert>
      )}
      <KpiGrid
        busy={loading}
        items={[
          { label: "Registered", value: formatDateTime(account.created_at) },
          { label: "Last login", value: lastLogin(account) },
          countKpi("Clips", clips?.total, `${formatCount(clips?.posted)} posted`),
          { label: "Stored", value: formatBytes(clips?.bytes), hint: `${formatCount(clips?.synced)} synced` },
          troubleKpi("Errors, 30 days", detail.errors_30d, "warning"),
          countKpi("Sessions", detail.sessions && liveSessions(detail).length),
        ]}
      />
      <AccountActions accountId={accountId} detail={detail} />
      <div className="console-row">
        <PillTabs
          tabs={SECTION_TABS}
          active={section}
          onSelect={setSection}
          idPrefix="developer-account"
          label="Account sections"
        />
        {error && <Chip tone="warning">As of {timeOfReading(panel.loadedAt ?? 0)}</Chip>}
      </div>
      <div
        key={section}
        className={classes("console-stack account-section", error && "console-old")}
        aria-busy={loading}
        {...tabPanelProps("developer-account", section, section)}
      >
        {SECTIONS[section](detail)}
      </div>
    </>
  );
}
