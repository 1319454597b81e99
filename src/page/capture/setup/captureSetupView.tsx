/*
 * Lays out the capture settings, the live preview and the diagnostics as three tabs of one page.
 * Nothing is shown until the boot data is in the store; from then on the inner component reads the
 * settings from it and the sources and actions from the store. The saved source is matched against
 * the current list once, and the result is shared by the cards that need it. All three panels are
 * rendered whichever tab is chosen, so what they hold survives a change of tab.
 */
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { findSavedSource } from "#model/captureSource.ts";
import { isCaptureActive, useStoreFields, useVelmoraStore } from "../../store/index.ts";
import { Button, Card, Page, PillTabs, tabPanelProps } from "../../ui/index.ts";
import { CameraSourcePicker, CameraToggle } from "../camera/index.ts";
import { LivePreview } from "../sources/livePreview.tsx";
import { useScreenAccess } from "../sources/useScreenAccess.ts";
import { DiagnosticsPanel } from "./diagnosticsPanel.tsx";
import { PrivacyCard } from "./privacyCard.tsx";
import { RegionCard } from "./regionCard.tsx";
import { TradingWindowCard } from "./tradingWindowCard.tsx";
import "./captureSetup.css";

const CAPTURE_TABS = [
  { id: "capture", label: "Capture" },
  { id: "preview", label: "Live preview" },
  { id: "diagnostics", label: "Diagnostics" },
] as const;
/**
 * Taken from the list above, whose `as const` keeps the ids as literals. A tab added there widens
 * this type by itself, but still needs a panel below.
 */
type CaptureTabId = (typeof CAPTURE_TABS)[number]["id"];

/** The tab that was open last. The page opens on it again, until the window closes. */
let lastCaptureTab: CaptureTabId = "capture";

/** What a session records, and whether the system allows it. */
export function CaptureSetupView() {
  const boot = useVelmoraStore((state) => state.boot);
  return boot ? <CaptureSetup boot={boot} /> : null;
}

/**
 * Kept apart from the view so that its hooks run only with boot data present, and `boot` needs no
 * null checks here.
 */
function CaptureSetup({ boot }: { boot: DesktopBootstrap }) {
  const store = useStoreFields(
    "sources",
    "permissionsRefreshing",
    "sourcesLoading",
    "screenPermissionRequesting",
    "loadSources",
    "refreshPermissions",
    "updateSettings",
  );
  // The module variable only supplies the first value. Later changes to it do not render anything,
  // which is why the state exists beside it.
  const [tab, setTab] = useState(lastCaptureTab);
  const selectTab = (id: CaptureTabId) => {
    // Both are set: the variable outlives the component when the user leaves the page, and the
    // state switches the tab now.
    lastCaptureTab = id;
    setTab(id);
  };
  const { settings } = boot;
  const active = isCaptureActive(boot);
  // Recomputed on each render, so a refreshed source list reaches the trading window, region and
  // diagnostics cards together.
  const live = findSavedSource(store.sources, settings.selectedSource);
  // Either request keeps the icon spinning and the button locked until both are done. A pending
  // request for screen permission locks the button too, but does not spin the icon.
  const checking = store.permissionsRefreshing || store.sourcesLoading;
  const access = useScreenAccess(boot);

  return (
    <Page
      title="Capture setup"
      actions={
        <Button
          icon={<RefreshCw className={checking ? "vl-spinning" : undefined} />}
          disabled={checking || store.screenPermissionRequesting}
          onClick={() => {
            // The two requests run side by side, neither waiting for the other. Their progress
            // shows through the store's loading flags, not through these promises.
            void store.loadSources();
            void store.refreshPermissions();
          }}
        >
          Refresh live status
        </Button>
      }
    >
      <div>
        <PillTabs
          label="Capture setup sections"
          idPrefix="capture"
          tabs={CAPTURE_TABS}
          active={tab}
          onSelect={selectTab}
        />
      </div>
      <div {...tabPanelProps("capture", "capture", tab)} className="setup-stack">
        <TradingWindowCard boot={boot} live={live} access={access} />
        <RegionCard source={live} captureActive={active} />
        <Card
          density="roomy"
          title="Camera"
          description="Off unless you turn it on, so nothing takes the camera from a stream or a call."
          data-tour="capture-camera"
        >
          <CameraToggle
            enabled={settings.cameraEnabled}
            sessionActive={active}
            onChange={store.updateSettings}
          />
          <CameraSourcePicker
            enabled={settings.cameraEnabled}
            sessionActive={active}
            device={settings.cameraDevice}
            onChange={store.updateSettings}
          />
        </Card>
        <PrivacyCard boot={boot} access={access} />
      </div>
      <div {...tabPanelProps("capture", "preview", tab)}>
        <Card className="setup-preview">
          <LivePreview />
        </Card>
      </div>
      <div {...tabPanelProps("capture", "diagnostics", tab)}>
        <DiagnosticsPanel boot={boot} live={live} />
      </div>
    </Page>
  );
}
