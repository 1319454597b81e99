import { Alert, Button, Spinner } from "../../ui/index.ts";
import type { DeveloperPanel } from "../developerStore.ts";
import { formatDateTime } from "../formats.ts";

export function Failure({ message, onRetry }: { message: string | null; onRetry?: () => void }) {
  if (!message) return null;
  const retry = onRetry && (
    <Button size="small" onClick={() => onRetry()}>
      Try again
    </Button>
  );
  return (
    <Alert tone="error" action={retry}>
      {message}
    </Alert>
  );
}

/** Why a panel could not be read anew, and how old is what it shows. */
export function ReadFailure({
  panel: { error, loadedAt },
  onRetry,
}: {
  panel: Pick<DeveloperPanel, "error" | "loadedAt">;
  onRetry?: () => void;
}) {
  const age = loadedAt && ` What is shown here was read on ${timeOfReading(loadedAt)}.`;
  return <Failure message={error && error + (age || "")} onRetry={onRetry} />;
}

export const timeOfReading = (loadedAt: number) => formatDateTime(new Date(loadedAt).toISOString());

/** Scrolls to an answer that may appear below the window's edge, when used as its `ref`. */
export const bringIntoView = (element: HTMLElement | null) =>
  void element?.scrollIntoView({ block: "nearest" });

/** Takes the place of a panel that has no data yet. */
export function Placeholder({
  loading,
  reading = "Reading the platform.",
}: {
  loading: boolean;
  reading?: string;
}) {
  return (
    <p className="console-box console-empty" role="status">
      {loading && <Spinner />}
      {loading ? reading : "Nothing to show yet."}
    </p>
  );
}
