/*
 * Shows the source that the next session would record and opens the source picker on a click.
 * Title, description and tone come from `sourceCard`, fed with the props and with the list state
 * from the store. Below the button, the facts of the live source appear if there is one, followed
 * by the text of a failed refresh. The two are independent, so both can show at once.
 */
import { ChevronRight, Monitor } from "lucide-react";
import type { CaptureSource } from "#contract/capture.ts";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { isCaptureActive, useStoreFields } from "../../store/index.ts";
import { Alert, Card, Tooltip } from "../../ui/index.ts";
import { type ScreenAccess, sizeLabel } from "../sources/sourceChoice.ts";
import { sourceCard } from "./sourceCard.ts";

export interface TradingWindowCardProps {
  boot: DesktopBootstrap;
  live: CaptureSource | undefined;
  access: ScreenAccess;
}

export function TradingWindowCard({ boot, live, access }: TradingWindowCardProps) {
  const { sourcesLoaded, sourcesLoading, sourcesError, setSourcePickerOpen } = useStoreFields(
    "sourcesLoaded",
    "sourcesLoading",
    "sourcesError",
    "setSourcePickerOpen",
  );
  // While a session runs, the click handler itself has to refuse. `aria-disabled` merely announces
  // the state: unlike `disabled`, it leaves the button focusable and clickable, so the tooltip
  // with the reason can still be reached.
  const active = isCaptureActive(boot);
  const card = sourceCard({ boot, live, access, sourcesLoaded, sourcesLoading, sourcesError });
  return (
    <Card
      density="roomy"
      title="Trading window"
      description="Velmora records this source only, and never sends a keystroke or touches an order control."
    >
      <Tooltip text={active ? "Stop the current session before changing sources" : undefined}>
        <button
          type="button"
          className={`setup-source setup-source--${card.tone}`}
          data-tour="capture-source"
          aria-disabled={active}
          onClick={() => active || setSourcePickerOpen(true)}
        >
          <Monitor aria-hidden />
          <span>
            <strong className="vl-truncate">{card.title}</strong>
            <span>{card.description}</span>
          </span>
          <ChevronRight aria-hidden />
        </button>
      </Tooltip>
      {live && (
        <dl className="setup-facts">
          <Fact caption="App" value={live.appName} />
          <Fact caption="Bundle id" value={live.bundleId} code />
          <Fact caption="Window id" value={live.nativeWindowId} />
          <Fact caption="Size" value={sizeLabel(live)} />
        </dl>
      )}
      {sourcesError && (
        <Alert tone="error" title="Could not refresh sources">
          {sourcesError}
        </Alert>
      )}
      <p className="setup-note">
        Auto mode reads the on-screen position row with signed quantity and live P&L, plus the take-profit and
        stop-loss rows attached to it. If those are hidden, Velmora cannot see the trade.
      </p>
    </Card>
  );
}

interface FactProps {
  caption: string;
  /**
   * Undefined means that the source did not report the fact, and is written out as such. A zero is
   * a real value and is shown as "0".
   */
  value: string | number | undefined;
  code?: true;
}

/**
 * `code` applies to a value that is present and not empty; otherwise the `??` branch decides, so
 * "not reported" is never set as code. The `title` repeats the value in full, because a long one
 * is cut off in the row.
 */
const Fact = ({ caption, value, code }: FactProps) => (
  <div>
    <dt>{caption}</dt>
    <dd className="vl-truncate vl-selectable vl-num" title={value?.toString()}>
      {code && value ? <code>{value}</code> : (value ?? "not reported")}
    </dd>
  </div>
);
