/*
 * Lays out the staff console: a row of tabs, the panel of the chosen one and a drawer for raw
 * records. The store holds the chosen tab and the selected record, so other parts of the page can
 * switch or open them too. Each panel is drawn inside a boundary that catches errors of rendering,
 * while the drawer stands outside it and outlives a change of tab.
 */
import { Component, type ReactNode } from "react";
import { Button, Page, PillTabs, tabPanelProps, useKeys } from "../ui/index.ts";
import { AccountsTab } from "./accounts/accountsTab.tsx";
import { useDeveloperStore } from "./developerStore.ts";
import { EmailComposer } from "./email/emailComposer.tsx";
import { prettyJson } from "./formats.ts";
import { LiveView } from "./live/liveView.tsx";
import { DEVELOPER_TAB_LIST, type DeveloperTab } from "./tabList.ts";
import { ClipsTab } from "./tabs/clips.tsx";
import { ErrorsTab } from "./tabs/errors.tsx";
import { EventsTab } from "./tabs/events.tsx";
import { OverviewTab } from "./tabs/overview.tsx";
import { RevenueTab } from "./tabs/revenue.tsx";
import { StorageTab } from "./tabs/storage.tsx";
import { UtmTab } from "./tabs/utm.tsx";
import { useOpenedRecord } from "./useOpenedRecord.ts";
import { Failure } from "./widgets/panelStates.tsx";
import "./console.css";

/**
 * These elements are made once, when the module loads, but a tab mounts only when it is rendered.
 * The Record type demands an entry for every DeveloperTab.
 */
const TABS: Record<DeveloperTab, ReactNode> = {
  overview: <OverviewTab />,
  accounts: <AccountsTab />,
  revenue: <RevenueTab />,
  clips: <ClipsTab />,
  storage: <StorageTab />,
  events: <EventsTab />,
  utm: <UtmTab />,
  errors: <ErrorsTab />,
  email: <EmailComposer />,
  "live-activity": <LiveView tab="live-activity" />,
  "live-audit": <LiveView tab="live-audit" />,
};

export function ConsoleFrame() {
  const tab = useDeveloperStore((state) => state.tab);
  const setTab = useDeveloperStore((state) => state.setTab);
  // The panel is keyed by the tab, so a switch mounts it afresh: the ref scrolls to the top again,
  // and a boundary that was broken by the last tab starts whole.
  return (
    <Page
      title="Developer"
      description="Everything on this screen is customer data. Read it for a reason, and every change you make is recorded with the reason you give."
    >
      <div className="console">
        <div className="console-tabs" data-tour="developer-tabs">
          <PillTabs
            tabs={DEVELOPER_TAB_LIST}
            active={tab}
            onSelect={setTab}
            idPrefix="developer"
            label="Developer views"
            density="compact"
          />
        </div>
        <div
          key={tab}
          ref={showFromTop}
          className="console-stack console-grow"
          {...tabPanelProps("developer", tab, tab)}
        >
          <TabBoundary tab={tab}>{TABS[tab]}</TabBoundary>
        </div>
        <JsonDrawer />
      </div>
    </Page>
  );
}

/** The page scrolls as a whole, so it would show a new tab from where the one before was scrolled to. */
const showFromTop = (panel: HTMLElement | null) => void panel?.closest("main")?.scrollTo({ top: 0 });

/** The service's answers reach the tabs unchecked. One of an unexpected shape may break its tab, but not the page. */
class TabBoundary extends Component<{ tab: DeveloperTab; children: ReactNode }, { broken: boolean }> {
  override state = { broken: false };

  /**
   * React calls this when a child throws while rendering, and the next render shows the failure in
   * place of the children.
   */
  static getDerivedStateFromError = () => ({ broken: true });

  override render() {
    const { tab, children } = this.props;
    if (!this.state.broken) return children;
    // The panels have to go before the flag is reset, or the same stored answer would break the
    // tab again.
    const startOver = () => {
      const { panels, clearPanel } = useDeveloperStore.getState();
      // Panel ids begin with their tab, so "accounts:x" belongs to "accounts". Clearing also drops
      // answers still under way.
      for (const id of Object.keys(panels)) if (id.split(":")[0] === tab) clearPanel(id);
      this.setState({ broken: false });
    };
    return <Failure message="The service's answer could not be displayed." onRetry={startOver} />;
  }
}

function JsonDrawer() {
  const selection = useDeveloperStore((state) => state.selection);
  const select = useDeveloperStore((state) => state.select);
  const record = useOpenedRecord<HTMLPreElement>(selection, true);
  // Closing through select also discards a record still being read, so it can't reopen the drawer.
  useKeys("screen", ({ key }) => key === "Escape" && select(null));
  // Stands after the hooks, which must run on every render.
  if (!selection) return null;
  return (
    <div className="console-drawer" role="dialog" aria-label={selection.title}>
      <header className="console-row">
        <h2 className="vl-truncate console-grow">{selection.title}</h2>
        <Button size="small" onClick={() => select(null)}>
          Close
        </Button>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard */}
      <pre ref={record} className="vl-selectable" tabIndex={0}>
        {prettyJson(selection.record)}
      </pre>
    </div>
  );
}
