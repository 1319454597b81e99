/*
 * Puts the main window together from flags in the shared stores: the current view, an open clip
 * and the dialogs that are up. An open clip replaces the sidebar and the banners, while the view
 * stays in the tree inside `KeptPlace`, marked as covered. The pickers and the export dialog are
 * mounted only while their flag is set. The same flags tell the tutorials which page is shown and
 * the toasts whether their corner is taken.
 */
import { type ReactNode, useEffect } from "react";
import { AccountBanners } from "../account/accountBanners.tsx";
import type { BannerActionKind } from "../account/banners.ts";
import { CloudConsentHost } from "../account/cloudConsent.tsx";
import { UploadChoiceHost } from "../account/uploadChoice.tsx";
import { LookQuestion } from "../clips/lookQuestion.tsx";
import { DeveloperView } from "../console/index.ts";
import { TutorialProvider } from "../guides/tours/index.ts";
import { HomeView } from "../overview/homeView.tsx";
import { type AppView, isCaptureActive, useAccountStore, useVelmoraStore } from "../store/index.ts";
import { classes, KeptPlace, onDemand } from "../ui/index.ts";
import { Sidebar } from "./sidebar.tsx";
import { ToastStack } from "./toasts.tsx";
import { Topbar } from "./topbar.tsx";
import "./workspace.css";

/**
 * The import sits inside a function, so the screen's code is not requested until `onDemand` calls
 * it. `HomeView` and `DeveloperView` are imported directly and come with this module.
 */
const LibraryView = onDemand(async () => (await import("../library/libraryView.tsx")).LibraryView);
const CaptureSetupView = onDemand(
  async () => (await import("../capture/setup/captureSetupView.tsx")).CaptureSetupView,
);
const CloudRenderingView = onDemand(
  async () => (await import("../cloudRendering/cloudRenderingView.tsx")).CloudRenderingView,
);
const ProfileView = onDemand(async () => (await import("../profile/profileView.tsx")).ProfileView);
const LayoutsView = onDemand(async () => (await import("../layouts/layoutsView.tsx")).LayoutsView);
const SettingsView = onDemand(async () => (await import("../settings/settingsView.tsx")).SettingsView);
/**
 * Has a name of its own because `Workspace` also calls it to load the editor early. Once that has
 * succeeded, a later import gets the same module without loading it again.
 */
const loadEditor = async () => (await import("../editor/openClip.tsx")).OpenClip;
const OpenClip = onDemand(loadEditor);
const SourcePicker = onDemand(async () => (await import("../capture/sources/sourcePicker.tsx")).SourcePicker);
const LayoutPicker = onDemand(async () => (await import("../layouts/layoutPicker.tsx")).LayoutPicker);
const ExportDialog = onDemand(async () => (await import("../export/exportDialog.tsx")).ExportDialog);

/**
 * Creating these elements mounts nothing; only the one looked up by `view` is drawn. The `Record`
 * type makes the compiler ask for an entry when `AppView` gains a name. Since the elements are
 * built once, a redraw of `Workspace` alone does not redraw the view inside.
 */
const VIEWS: Record<AppView, ReactNode> = {
  home: <HomeView />,
  library: <LibraryView />,
  "cloud-rendering": <CloudRenderingView />,
  capture: <CaptureSetupView />,
  profile: <ProfileView />,
  templates: <LayoutsView />,
  settings: <SettingsView />,
  developer: <DeveloperView />,
};

/** The sidebar, the top bar, and one view or the open clip, with the dialogs and toasts above them. */
export function Workspace() {
  const view = useVelmoraStore((state) => state.view);
  // Forms the key of `KeptPlace` together with `view`. A change from "library 1" to "library 2"
  // therefore mounts the view afresh, although the view's name is the same.
  const choices = useVelmoraStore((state) => state.viewsChosenFromClips);
  const clipOpen = useVelmoraStore((state) => state.editorClip !== undefined);
  // A draft counts only while the templates view is current, so one left behind does not widen the
  // other views or move their toasts.
  const designing = useVelmoraStore((state) => state.view === "templates" && state.layoutDraft !== undefined);
  const merging = useVelmoraStore((state) => state.view === "library" && state.mergeSelection.length > 0);
  const captureActive = useVelmoraStore((state) => isCaptureActive(state.boot));
  const choosingRegion = useVelmoraStore((state) => state.regionPickerOpen);
  const pickingLayout = useVelmoraStore((state) => state.layoutPickerClipId !== undefined);
  const exporting = useVelmoraStore((state) => state.exportDialog !== undefined);
  const choosingSource = useVelmoraStore((state) => state.sourcePickerOpen);
  // Without a profile the tutorials still get a fixed id, "local-device", instead of undefined.
  const accountId = useAccountStore((state) => state.section?.account.safe_profile?.id ?? "local-device");

  // Loads the editor's code early, for the clip that will be opened next. A failure to load it is told then.
  useEffect(() => {
    // Waiting for an idle moment keeps this load from competing with the drawing of the library.
    // The empty catch keeps a failed early load from becoming an unhandled rejection.
    if (view === "library") requestIdleCallback(() => loadEditor().catch(() => {}));
  }, [view]);

  return (
    <TutorialProvider
      accountId={accountId}
      page={clipOpen ? "editor" : view}
      captureActive={captureActive}
      suspended={choosingRegion}
    >
      <div
        className={classes(
          "app-shell",
          (clipOpen || designing) && "app-shell--wide",
          !clipOpen && designing && "app-shell--designing",
        )}
      >
        {!clipOpen && <Sidebar />}
        <div className="app-main">
          <Topbar />
          {clipOpen ? <OpenClip /> : <AccountBanners onAction={followBanner} />}
          <KeptPlace key={`${view} ${choices}`} covered={clipOpen}>
            <main className="app-view">{VIEWS[view]}</main>
          </KeptPlace>
        </div>
      </div>
      {pickingLayout && <LayoutPicker />}
      {exporting && <ExportDialog />}
      {/* After the two dialogs above, since its shortcut can open it over them. */}
      {choosingSource && <SourcePicker />}
      <LookQuestion />
      <CloudConsentHost />
      <UploadChoiceHost />
      <ToastStack cornerTaken={clipOpen || designing || merging} />
    </TutorialProvider>
  );
}

/**
 * Carries out what a banner's button asks for. The tests compare one `kind` with different names,
 * so at most one of them acts, and a kind not named here does nothing. The stores are read at the
 * moment of the press, so the function needs no hooks and can live outside the component.
 */
function followBanner(kind: BannerActionKind) {
  const { exitLocalOnly, startSignIn, openCloudConsent, send } = useAccountStore.getState();
  if (kind === "sign-in") {
    // Only the sign-in screen shows the code and waits for its approval.
    exitLocalOnly();
    void startSignIn();
  }
  if (kind === "open-support") void send({ type: "account.open", target: "support" });
  // Leads to the library view and does not itself restart an upload.
  if (kind === "resume-uploads") useVelmoraStore.getState().setView("library");
  if (kind === "turn-on-sync") openCloudConsent();
}
