import { NOT_STAFF_MESSAGE } from "#contract/account/staff.ts";
import { onDemand } from "../ui/index.ts";
import { useStaffId } from "./staffCommands.ts";

const ConsoleFrame = onDemand(async () => (await import("./consoleFrame.tsx")).ConsoleFrame);

/** The console's code is fetched when staff first open it. What its tabs hold belongs to one account. */
export function DeveloperView() {
  const staffId = useStaffId();
  if (staffId === null) {
    return (
      <p className="vl-empty vl-muted" role="status">
        {NOT_STAFF_MESSAGE}
      </p>
    );
  }
  return <ConsoleFrame key={staffId} />;
}
