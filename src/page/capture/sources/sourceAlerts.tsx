/*
 * Stacks the alerts of the source picker. Each alert has its own condition on the store, on the
 * screen access or on the native engine, so several can show together and their order in the
 * markup is their order of urgency. Actions go back through the store, which can refresh the list,
 * open the system settings or request access. Texts passed on from the core are set in `Verbatim`
 * where their line breaks matter.
 */
import { ShieldCheck } from "lucide-react";
import type { ReactNode } from "react";
import { capturePlatformLabel, useStoreFields, useVelmoraStore } from "../../store/index.ts";
import { Alert, Button } from "../../ui/index.ts";
import type { ScreenAccess } from "./sourceChoice.ts";

/** Everything that keeps a session from starting or a source from being seen, the most urgent first. */
export function SourceAlerts({ access }: { access: ScreenAccess }) {
  // Fields used once are read from `store` at their alert; those needed for several decisions are
  // unpacked below.
  const store = useStoreFields(
    "boot",
    "sources",
    "sourceListing",
    "sourcesDroppedCount",
    "openPermissionSettings",
    "captureStartError",
    "regionPickerNotice",
    "sourcesError",
    "loadSources",
    "screenPermissionError",
    "screenPermissionMessage",
  );
  const { boot, sources, sourceListing, sourcesDroppedCount: dropped } = store;
  // Platform and engine health live in `boot`, so nothing can be said before it has loaded. The
  // hook above has to run first, since React needs the same hooks on every render.
  if (!boot) return null;
  const platform = capturePlatformLabel(boot.permissions.platform);
  // An engine that is not ready gets an alert even when it sends no message; a general sentence
  // fills in. This alert does not depend on screen access.
  const { health, message: engineMessage } = boot.nativeEngine;
  // Built once because two alerts offer it: the fallback listing, and the locked sources when
  // asking again would not help.
  const openSettings = (
    <Button size="small" onClick={() => store.openPermissionSettings("screen")}>
      Open Screen Recording Settings
    </Button>
  );

  return (
    <div className="source-alerts">
      {store.captureStartError && (
        <Alert tone="error" title="Capture did not start">
          {store.captureStartError}
        </Alert>
      )}
      {store.regionPickerNotice && (
        <Alert tone="warning" title="Capture region">
          <Verbatim>{store.regionPickerNotice}</Verbatim>
        </Alert>
      )}
      {store.sourcesError && (
        <Alert
          tone="error"
          title={`${platform} source refresh failed`}
          action={
            <Button size="small" onClick={() => store.loadSources()}>
              Try again
            </Button>
          }
        >
          {store.sourcesError}
        </Alert>
      )}
      {sourceListing?.warning && (
        <Alert tone="warning" urgent title="Native source discovery warning">
          <Verbatim>{sourceListing.warning}</Verbatim>
        </Alert>
      )}
      {sourceListing?.discovery === "coregraphics-fallback" && (
        <Alert tone="warning" title="CoreGraphics fallback listing" action={openSettings}>
          These rows come from CoreGraphics window metadata, not ScreenCaptureKit. They cannot be captured
          until Screen Recording is granted to the capture helper. After enabling it, macOS may require
          Velmora to be quit and reopened before capture works.
        </Alert>
      )}
      {dropped > 0 && (
        <Alert tone="warning" title={`${dropped} row(s) hidden`}>
          {platform} returned {dropped} record(s) without a usable window/display id. They are not shown
          because capture cannot be started against them.
        </Alert>
      )}
      {store.screenPermissionError && (
        <Alert tone="error" title="Screen Recording request failed">
          {store.screenPermissionError}
        </Alert>
      )}
      {store.screenPermissionMessage && access !== "restart-pending" && (
        <Alert
          {...(access === "ready" ? { tone: "success", icon: ShieldCheck } : {})}
          title="Screen Recording status"
        >
          {store.screenPermissionMessage}
        </Alert>
      )}
      {access !== "ready" && sources.length > 0 && (
        <SourcesAreLocked access={access} openSettings={openSettings} />
      )}
      {health !== "ready" && (
        <Alert tone="warning" title={`Native engine: ${health}`}>
          <Verbatim>{engineMessage ?? "The native capture engine is not ready."}</Verbatim>
        </Alert>
      )}
    </div>
  );
}

/**
 * Rendered when sources are listed but access is not "ready", so it explains rows that can be seen
 * and not recorded. With an empty list it stays away. The settings button comes in from the
 * parent, while the state of the request is read here.
 */
function SourcesAreLocked({ access, openSettings }: { access: ScreenAccess; openSettings: ReactNode }) {
  const requesting = useVelmoraStore((state) => state.screenPermissionRequesting);
  const request = useVelmoraStore((state) => state.requestScreenPermission);
  // Access has already been granted in this case, so neither button is offered: only a restart
  // helps.
  if (access === "restart-pending") {
    return (
      <Alert tone="warning" title="Restart required">
        macOS granted access, but Velmora must be quit and reopened before these sources can be captured.
      </Alert>
    );
  }
  // `busy` and the label follow the same store flag, so the button shows a request that is under
  // way.
  const ask = (
    <Button size="small" busy={requesting} onClick={() => request()}>
      {requesting ? "Requesting…" : "Request access"}
    </Button>
  );
  // Asking makes sense for "requestable" alone. "blocked" and "refused" get the way to the
  // settings, since the choice has already been made or asked for there.
  return (
    <Alert tone="warning" title="Metadata only" action={access === "requestable" ? ask : openSettings}>
      macOS returned these real source names, but capture stays disabled until Screen Recording is granted.
    </Alert>
  );
}

/** A message of the core, word for word and with its line breaks. */
const Verbatim = ({ children }: { children: string }) => <code className="source-verbatim">{children}</code>;
