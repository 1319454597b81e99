import { CircleHelp } from "lucide-react";
import { createContext, useContext } from "react";
import { Button, Tooltip } from "../../ui/index.ts";

export interface TutorialControls {
  /** Restarts the tour of the screen in front of the user. */
  replay: () => void;
  /** The tour's panel is showing. */
  active: boolean;
  /** The screen in front of the user has something to explain. */
  hasSteps: boolean;
}

export const TutorialContext = createContext<TutorialControls | undefined>(undefined);

export function TutorialReplayButton() {
  const tutorial = useContext(TutorialContext);
  if (!tutorial?.hasSteps) return null;
  return (
    <Tooltip text="Replay this page’s guided tutorial">
      <Button
        variant="ghost"
        size="small"
        icon={<CircleHelp />}
        aria-label="Replay page tutorial"
        onClick={tutorial.replay}
      >
        Tutorial
      </Button>
    </Tooltip>
  );
}
