import { ArrowLeft } from "lucide-react";
import { useVelmoraStore, VIEW_NAMES } from "../../store/index.ts";
import { Button } from "../../ui/index.ts";

/** Closes the clip and shows the view below it again. */
export function WayBack() {
  const view = useVelmoraStore((state) => state.view);
  const closeEditor = useVelmoraStore((state) => state.closeEditor);
  return (
    <Button variant="ghost" density="compact" icon={<ArrowLeft />} onClick={closeEditor}>
      {VIEW_NAMES[view]}
    </Button>
  );
}
