/*
 * Shows the dialog in which a user picks a window or display, sets the camera and starts a capture
 * session. The store supplies the source list and the boot data the saved settings; the selection
 * is derived from both on each render, so a reloaded list can change it. The first unmet condition
 * becomes the text that blocks the start button. A press hands the selected source to a gate built
 * over the store's settings and capture calls. Camera changes pass through that same gate, and
 * while its write is pending no session can be started.
 */
import { Circle, RefreshCw, ShieldCheck, TriangleAlert } from "lucide-react";
import { useContext, useEffect, useMemo, useState } from "react";
import type { CaptureSource } from "#contract/capture.ts";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { findSavedSource, isSameSource } from "#model/captureSource.ts";
import type { SelectedSource } from "#model/settings.ts";
import { TutorialContext } from "../../guides/tours/index.ts";
import {
  isCaptureActive,
  localDeviceNoun,
  useSendsFootage,
  useStoreFields,
  useVelmoraStore,
} from "../../store/index.ts";
import { Button, Dialog, EmptyState, PillTabs, tabPanelProps } from "../../ui/index.ts";
import {
  CAMERA_WRITE_IDLE,
  CameraSourcePicker,
  CameraToggle,
  createCameraStartGate,
} from "../camera/index.ts";
import { LivePreview } from "./livePreview.tsx";
import { SourceAlerts } from "./sourceAlerts.tsx";
import { noSourcesText, type ScreenAccess, sortSources } from "./sourceChoice.ts";
import { SourceTile } from "./sourceTile.tsx";
import { useScreenAccess } from "./useScreenAccess.ts";
import "./sourcePicker.css";

type Kind = CaptureSource["kind"];

/** Chooses what a capture session records, and starts it. */
export function SourcePicker() {
  // Settings, permissions and engine state come with the boot data, so nothing is drawn before it
  // is there. With the check made out here, Picker can call its hooks without a case for missing
  // data.
  const boot = useVelmoraStore((state) => state.boot);
  return boot ? <Picker boot={boot} /> : null;
}

function Picker({ boot }: { boot: DesktopBootstrap }) {
  const store = useStoreFields(
    "sources",
    "sourcesLoading",
    "captureStarting",
    "thumbnailsLoading",
    "updateSettings",
    "startCapture",
    "setSourcePickerOpen",
    "regionPickerOpen",
    "loadSources",
    "refreshThumbnails",
  );
  const { sources, sourcesLoading, captureStarting, thumbnailsLoading } = store;
  const { settings, permissions } = boot;
  const [selected, setSelected, kind, setKind] = useSelection(sources, settings.selectedSource);
  // The gate reports its camera write here. A wanted value overrides the saved setting on screen,
  // and a pending write blocks the start and makes the device picker behave as in a running
  // session.
  const [cameraWrite, setCameraWrite] = useState(CAMERA_WRITE_IDLE);
  // Set by the camera picker through onBusy. It holds back the start while the search for cameras
  // goes on.
  const [findingCameras, setFindingCameras] = useState(false);
  // One gate has to serve the camera controls and the start button across renders, so it is
  // rebuilt only when one of the two store functions changes.
  const gate = useMemo(
    () => createCameraStartGate(store.updateSettings, store.startCapture, setCameraWrite),
    [store.updateSettings, store.startCapture],
  );

  // Without a tutorial context around the dialog this is undefined, which counts as no tour, and
  // the dialog then names no tour panel as its own.
  const touring = useContext(TutorialContext)?.active;
  const sessionActive = isCaptureActive(boot);
  // The test is for a missing value, not a false one: with a saved true and a wanted false the
  // toggle shows off, where a plain "or" would fall back to the saved true.
  const cameraEnabled = cameraWrite.wanted ?? settings.cameraEnabled;
  const access = useScreenAccess(boot);
  const sendsFootage = useSendsFootage();
  const start = settings.recordMode === "on-trade" ? "Start watching" : "Start rolling buffer";
  // The order decides which reason is read first. With a camera write pending and screen access
  // missing, the text is about the camera, and the access text follows once the write and any
  // camera search are over.
  const obstacle = cameraWrite.pending
    ? "Saving the camera setting before this session starts"
    : findingCameras
      ? "Finish finding cameras before this session starts"
      : startObstacle(access, selected);
  // No selection, a loading list and an engine that is not ready have no text of their own. The
  // button therefore gets a plain disabled in those cases, and a disabledReason when there is an
  // obstacle.
  const canStart =
    selected !== undefined && !obstacle && !sourcesLoading && boot.nativeEngine.health === "ready";

  return (
    <Dialog
      title="What should Velmora record?"
      description="Select a live source. For Auto mode, keep TradingView’s signed position and live P&L label visible — Velmora only reads it, and never touches an order control."
      closeLabel="Close source picker"
      size="large"
      // The guided tour waits until Velmora may record the screen: until then the user has to read what is missing.
      tourSurface={access === "ready" ? "source-picker" : undefined}
      owns={touring ? "velmora-tutorial-panel" : undefined}
      busy={captureStarting}
      onClose={() => store.setSourcePickerOpen(false)}
      footer={
        <>
          <span className="vl-dialog-note">
            <ShieldCheck aria-hidden />
            Capture segments are written {!sendsFootage && "only "}on this{" "}
            {localDeviceNoun(permissions.platform)}.
          </span>
          <Button
            variant="primary"
            size="large"
            data-tour="source-start"
            icon={<Circle fill="currentColor" />}
            busy={captureStarting}
            disabled={!canStart && !obstacle}
            disabledReason={obstacle}
            onClick={() => selected && gate.start(selected)}
          >
            {captureStarting
              ? store.regionPickerOpen
                ? "Choosing the capture region…"
                : "Starting native capture…"
              : start}
          </Button>
        </>
      }
    >
      <div className="source-toolbar" data-tour="source-window">
        <PillTabs
          label="Capture source type"
          idPrefix="sources"
          active={kind}
          onSelect={setKind}
          tabs={[
            { id: "window", label: "Windows", count: countOf(sources, "window") },
            { id: "screen", label: "Displays", count: countOf(sources, "screen") },
          ]}
        />
        <Button
          aria-label="Refresh live capture sources"
          icon={<RefreshCw className={sourcesLoading || thumbnailsLoading ? "vl-spinning" : undefined} />}
          disabled={sourcesLoading || captureStarting}
          onClick={() => store.loadSources().then(() => store.refreshThumbnails())}
        >
          Refresh
        </Button>
      </div>
      <SourceAlerts access={access} />
      <div {...tabPanelProps("sources", kind, kind)} aria-busy={sourcesLoading} className="source-panel">
        <SourceGrid kind={kind} access={access} selected={selected} onSelect={setSelected} />
      </div>
      {sessionActive && (
        <section className="source-strip" aria-label="Live preview of the running session">
          <h3 className="vl-eyebrow">Live preview of the running session</h3>
          <LivePreview compact />
        </section>
      )}
      <section className="source-strip source-camera" aria-label="Camera" data-tour="source-camera">
        <CameraToggle enabled={cameraEnabled} sessionActive={sessionActive} onChange={gate.write} />
        <CameraSourcePicker
          enabled={cameraEnabled}
          sessionActive={sessionActive || cameraWrite.pending}
          device={settings.cameraDevice}
          onChange={gate.write}
          onBusy={setFindingCameras}
        />
      </section>
    </Dialog>
  );
}

/**
 * The chosen source, kept in step with the live list, and the kind of sources on show. Until one is chosen, it is that of
 * the last session; one that vanishes leaves nothing chosen.
 */
function useSelection(sources: CaptureSource[], saved: SelectedSource | undefined) {
  // Keeps the source as it was when pressed. It serves only to find the matching entry in the
  // current list, and stays set when that entry vanishes.
  const [chosen, setChosen] = useState<CaptureSource>();
  const [kind, setKind] = useState<Kind>("window");
  // After a press the result is an entry of the current list, not the stored object. If the chosen
  // source is gone this is undefined, and the saved source is not tried again. Should the chosen
  // one come back in a later list, it is selected again without a press.
  const selected = chosen
    ? sources.find((source) => isSameSource(source, chosen))
    : findSavedSource(sources, saved);

  // Turns the tab to the kind of the selection when the selection changes: if the saved source is
  // a display, the tab goes from windows to displays once the list holds it. A tab picked by hand
  // stays, since a change of kind alone does not run this again.
  useEffect(() => {
    if (selected) setKind(selected.kind);
  }, [selected]);
  return [selected, setChosen, kind, setKind] as const;
}

/**
 * Counts over the full list, so both tabs show their number whichever one is open.
 */
const countOf = (sources: readonly CaptureSource[], kind: Kind) =>
  sources.filter((source) => source.kind === kind).length;

/**
 * Gives the first reason against a start, or undefined if there is none. Having no selection is
 * not an obstacle here; the caller checks that itself.
 */
function startObstacle(access: ScreenAccess, selected: CaptureSource | undefined): string | undefined {
  // Has to come before the general access check, which would also match this state and ask for a
  // grant where a restart is needed.
  if (access === "restart-pending") return "Quit and reopen Velmora before starting capture";
  if (access !== "ready") return "Grant Screen Recording before starting capture";
  if (selected && !selected.isCapturable) return "The capture helper reported this source as not capturable";
  return;
}

interface SourceGridProps {
  kind: Kind;
  access: ScreenAccess;
  /**
   * Must be an entry of the store's current list. Tiles are compared with it by identity, so an
   * equal copy would leave every tile unmarked.
   */
  selected: CaptureSource | undefined;
  onSelect: (source: CaptureSource) => void;
}

function SourceGrid({ kind, access, selected, onSelect }: SourceGridProps) {
  const sources = useVelmoraStore((state) => state.sources);
  const loading = useVelmoraStore((state) => state.sourcesLoading);
  const visible = useMemo(
    () => sortSources(sources).filter((source) => source.kind === kind),
    [sources, kind],
  );
  // Loading wins over the list: during a reload the placeholders replace even the sources that are
  // already known.
  if (loading) {
    return (
      <div className="source-grid">
        {["a", "b", "c", "d"].map((key) => (
          <div key={key} className="source-tile-skeleton vl-skeleton" />
        ))}
      </div>
    );
  }
  // Empty means empty for this tab. With three windows and no display, the Displays tab ends up
  // here although the list has entries.
  if (visible.length === 0)
    return (
      <div className="source-none">
        <NoSources kind={kind} access={access} />
      </div>
    );
  return (
    <div className="source-grid">
      {visible.map((source) => (
        <SourceTile
          key={source.id}
          source={source}
          access={access}
          selected={source === selected}
          onSelect={onSelect}
        />
      ))}
    </div>
  );
}

function NoSources({ kind, access }: { kind: Kind; access: ScreenAccess }) {
  const store = useStoreFields(
    "boot",
    "sources",
    "sourcesError",
    "sourceListing",
    "screenPermissionRequesting",
    "screenPermissionMessage",
    "openPermissionSettings",
    "requestScreenPermission",
  );
  const { boot, sources, sourcesError, sourceListing, screenPermissionRequesting } = store;
  // The count covers both kinds, so it can be above zero when only the other tab has sources. The
  // boot data can be asserted because this is drawn only beneath Picker, which is not mounted
  // without it.
  const { title, message } = noSourcesText({
    kind,
    listed: sources.length,
    permissions: boot!.permissions,
    access,
    error: sourcesError,
  });
  // Any one of these three signs brings up the settings button. It does not exclude the request
  // button: requestable access together with a fallback listing shows both.
  const settingsHelp =
    access === "blocked" ||
    store.screenPermissionMessage !== undefined ||
    sourceListing?.discovery === "coregraphics-fallback";
  return (
    <EmptyState
      icon={<TriangleAlert />}
      title={title}
      action={
        <div className="vl-actions">
          {settingsHelp && (
            <Button onClick={() => store.openPermissionSettings("screen")}>
              Open Screen Recording Settings
            </Button>
          )}
          {access === "requestable" && (
            <Button
              variant="primary"
              busy={screenPermissionRequesting}
              onClick={() => store.requestScreenPermission()}
            >
              {screenPermissionRequesting ? "Requesting access…" : "Request Screen Recording access"}
            </Button>
          )}
        </div>
      }
    >
      {message}
    </EmptyState>
  );
}
