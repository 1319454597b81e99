/*
 * Shows the saved layouts and the editing strategies under two tabs, and the editor while the
 * store holds a draft. The view owns the open tab and the layout waiting to be deleted, and passes
 * both down with their setters. The cards and the editor only ask for a deletion, and the dialog
 * at the end carries it out through the store. The clip used for the previews is chosen in the
 * store, so every card shows the same one.
 */
import { ChevronDown, ChevronUp, LayoutTemplate, Monitor, Smartphone, Square, Trash2 } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useState } from "react";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import type { ClipLayout, LayoutAspect } from "#model/layouts/layout.ts";
import { tickerOf } from "#model/trades.ts";
import { localDeviceNoun, useRecording, useVelmoraStore, useWholeClip } from "../store/index.ts";
import { Button, Dialog, EmptyState, KeptPlace, Menu, Page, PillTabs, tabPanelProps } from "../ui/index.ts";
import { LayoutEditor } from "./designer/layoutEditor.tsx";
import { LayoutCard } from "./layoutCard.tsx";
import { PreviewClipSelect } from "./previewClipSelect.tsx";
import { StrategyCards } from "./strategies/strategyCards.tsx";
import "./layoutsView.css";

/** The saved layouts and the editing strategies, or the designer while a layout is open in it. */
export function LayoutsView() {
  const boot = useVelmoraStore((state) => state.boot);
  const draft = useVelmoraStore((state) => state.layoutDraft);
  // Serves as the editor's key: when it changes, React drops the editor with its local state and
  // mounts a new one. A change to the draft alone keeps the editor as it is.
  const swaps = useVelmoraStore((state) => state.layoutSwaps);
  const [tab, setTab] = useState("layouts");
  // The layout whose deletion is to be confirmed, or undefined while no dialog is open. Cards and
  // editor both set it, so one dialog serves them.
  const [doomed, setDoomed] = useState<ClipLayout>();
  // Called before the early return, as hooks must run in the same order on every render.
  useRecording(useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === state.previewClipId)));
  if (!boot) return null;
  // The page is handed to KeptPlace even while a draft is open, with covered set, rather than
  // being swapped for the editor.
  return (
    <>
      <KeptPlace covered={draft !== undefined}>
        <LayoutsPage boot={boot} tab={tab} onTab={setTab} onDelete={setDoomed} />
      </KeptPlace>
      {draft && (
        <LayoutEditor key={swaps} layout={draft} clips={boot.clips} onDelete={() => setDoomed(draft)} />
      )}
      {doomed && (
        <ConfirmDelete
          layout={doomed}
          platform={boot.permissions.platform}
          onClose={() => setDoomed(undefined)}
        />
      )}
    </>
  );
}

interface LayoutsPageProps {
  boot: DesktopBootstrap;
  onDelete: (layout: ClipLayout) => void;
  /**
   * Either "layouts" or "strategies". The same ids are given to the tabs and to their panels, and
   * have to stay in step.
   */
  tab: string;
  onTab: (tab: string) => void;
}

function LayoutsPage({ boot, tab, onTab, onDelete }: LayoutsPageProps) {
  const { layouts, settings } = boot;
  // Undefined if no default is set, and also if its id matches none of the saved layouts.
  const standard = layouts.find(({ id }) => id === settings.defaultLayoutId);
  // The strategy cards are told of the default layout only while automatic export is on. Otherwise
  // they get undefined, even if a default is set.
  return (
    <Page
      eyebrow="Composition"
      title="Layouts"
      description="Build the frame your trades are posted in: the chart, your webcam, and the readouts Velmora actually observed. A layout is applied when a clip is exported, so the recording underneath stays untouched and one trade can be exported through several layouts."
      actions={
        <span data-tour="layouts-create">
          <NewLayoutMenu />
        </span>
      }
    >
      <div data-tour="layouts-strategies">
        <PillTabs
          label="Layouts and editing strategies"
          idPrefix="layouts"
          tabs={[
            { id: "layouts", label: "Layouts", count: boot.layouts.length },
            { id: "strategies", label: "Editing strategies" },
          ]}
          active={tab}
          onSelect={onTab}
        />
      </div>
      {/* The tour looks for this mark only while the layouts are on show. */}
      <div
        {...tabPanelProps("layouts", "layouts", tab)}
        data-tour={tab === "layouts" ? "layouts-library" : undefined}
      >
        <SavedLayouts boot={boot} standard={standard} onDelete={onDelete} />
      </div>
      <div {...tabPanelProps("layouts", "strategies", tab)}>
        <StrategyCards
          chosen={settings.defaultTemplate}
          layout={settings.autoExportEnabled ? standard : undefined}
        />
      </div>
    </Page>
  );
}

interface SavedLayoutsProps {
  boot: DesktopBootstrap;
  /** The default layout. */
  standard: ClipLayout | undefined;
  onDelete: (layout: ClipLayout) => void;
}

function SavedLayouts({ boot: { layouts, clips, settings }, standard, onDelete }: SavedLayoutsProps) {
  const previewClipId = useVelmoraStore((state) => state.previewClipId);
  const clip = clips.find(({ id }) => id === previewClipId);
  // The cards get this result of useWholeClip, while the select and the hint work with the entry
  // from the list.
  const shown = useWholeClip(clip);
  // Three cases: a clip is chosen, clips exist but none is chosen, or nothing has been captured
  // yet. An id that matches no clip counts as none chosen.
  const hint = clip
    ? `Previews below show ${tickerOf(clip)}'s real observed values. Fields that trade never carried render as an em dash.`
    : clips.length > 0
      ? "Pick a captured clip to see real values in these previews. Nothing is ever filled in with sample numbers."
      : "Once a trade is captured you can preview any layout against its real values.";
  // The default is compared by identity, which works because it was found in this same array. When
  // it is undefined, no card is marked.
  return (
    <div className="layouts">
      <div className="layouts-toolbar">
        <PreviewClipSelect
          label="Preview layouts with"
          none="No clip — labelled placeholder boxes"
          clips={clips}
          clip={clip}
        />
        <p className="vl-muted">{hint}</p>
      </div>
      {layouts.length === 0 ? (
        <EmptyState icon={<LayoutTemplate />} title="No layouts yet" action={<NewLayoutMenu />}>
          A layout starts as an empty canvas with your recorded chart on it. Add a webcam, the symbol, the P&L
          and anything else you want on the export, then drag it into place.
        </EmptyState>
      ) : (
        <>
          <div className="layouts-grid">
            {layouts.map((layout) => (
              <LayoutCard
                key={layout.id}
                layout={layout}
                clip={shown}
                isDefault={layout === standard}
                onDelete={() => onDelete(layout)}
              />
            ))}
          </div>
          {settings.autoExportEnabled && (
            <p className="vl-muted">
              {standard
                ? `Finished trades export themselves through “${standard.name}”.`
                : "No default layout is set, so a finished trade exports through the strategy chosen under Editing strategies."}
            </p>
          )}
        </>
      )}
    </div>
  );
}

/**
 * The aspect goes to newLayout when an entry is picked. The other fields are passed on to the menu
 * item unchanged, so they must be ones that it takes.
 */
const FORMATS: { aspect: LayoutAspect; label: string; description: string; icon: ReactNode }[] = [
  {
    aspect: "desktop",
    label: "Desktop",
    description: "16:9 · A wide canvas for your full trading setup.",
    icon: <Monitor />,
  },
  {
    aspect: "mobile",
    label: "Mobile",
    description: "9:16 · Vertical clips for Reels, TikTok, and Shorts.",
    icon: <Smartphone />,
  },
  {
    aspect: "square",
    label: "Square",
    description: "1:1 · A balanced frame for social feeds.",
    icon: <Square />,
  },
];

/**
 * Used at the top of the page and again in the empty state, each time as a menu of its own.
 */
function NewLayoutMenu() {
  const newLayout = useVelmoraStore((state) => state.newLayout);
  // The key handler stands after the spread props, so it takes the place of one that the menu
  // might pass.
  return (
    <Menu
      label="New layout format"
      align="end"
      trigger={(props) => (
        <Button variant="primary" icon={<LayoutTemplate />} {...props} onKeyDown={openByArrowKey}>
          New layout
          {props["aria-expanded"] ? <ChevronUp /> : <ChevronDown />}
        </Button>
      )}
      items={FORMATS.map(({ aspect, ...format }) => ({ ...format, onSelect: () => newLayout(aspect) }))}
    />
  );
}

/**
 * Opens the menu by clicking its button, but only if the popover is not open yet, as another click
 * could close it again.
 */
function openByArrowKey(event: KeyboardEvent<HTMLButtonElement>) {
  if (!["ArrowDown", "ArrowUp", "Home", "End"].includes(event.key)) return;
  // Keeps these keys from scrolling the page.
  event.preventDefault();
  // `aria-expanded` lags a little behind a menu that closes.
  if (!event.currentTarget.popoverTargetElement?.matches(":popover-open")) event.currentTarget.click();
}

interface ConfirmDeleteProps {
  layout: ClipLayout;
  /**
   * Needed only for the word by which the text calls this device.
   */
  platform: string;
  onClose: () => void;
}

function ConfirmDelete({ layout, platform, onClose }: ConfirmDeleteProps) {
  // Disables the delete button while the store is busy with a layout.
  const busy = useVelmoraStore((state) => state.layoutBusy);
  // Selects a boolean rather than the settings, so other changes to them do not redraw the dialog.
  const isDefault = useVelmoraStore((state) => state.boot?.settings.defaultLayoutId === layout.id);
  const deleteLayout = useVelmoraStore((state) => state.deleteLayout);
  return (
    <Dialog
      alert
      title={`Delete “${layout.name}”?`}
      size="small"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Keep layout</Button>
          <Button
            variant="danger"
            icon={<Trash2 />}
            disabled={busy}
            onClick={() => {
              // The dialog closes at once and does not wait for the deletion. The layout is still
              // at hand afterwards, as this handler holds its own reference to it.
              onClose();
              void deleteLayout(layout);
            }}
          >
            Delete layout
          </Button>
        </>
      }
    >
      <p className="vl-muted">
        The layout is removed from this {localDeviceNoun(platform)}. Clips already exported through it keep
        their exported file; nothing recorded is deleted.
      </p>
      {isDefault && (
        <p>
          It is your default layout. Until you choose another one, new trades are exported without a layout,
          and have in them what this one leaves out.
        </p>
      )}
    </Dialog>
  );
}
