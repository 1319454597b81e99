import { NOT_STAFF_MESSAGE } from "#contract/account/staff.ts";
import { onDemand } from "../ui/index.ts";
import { useIsStaff } from "./staffCommands.ts";

const ConsoleFrame = onDemand(async () => (await import("./consoleFrame.tsx")).ConsoleFrame);

/** The console's code is fetched when staff first open it. */
export function DeveloperView() {
  if (useIsStaff()) return <ConsoleFrame />;
  return (
    <p className="vl-empty vl-muted" role="status">
      {NOT_STAFF_MESSAGE}
    </p>
  );
}
