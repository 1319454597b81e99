import { Library } from "lucide-react";
import { useVelmoraStore } from "../store/index.ts";
import { Button, EmptyState } from "../ui/index.ts";

export function EmptyClips() {
  const setSourcePickerOpen = useVelmoraStore((state) => state.setSourcePickerOpen);
  return (
    <EmptyState
      icon={<Library />}
      title="No clips yet"
      action={
        <Button variant="primary" onClick={() => setSourcePickerOpen(true)}>
          Choose capture source
        </Button>
      }
    >
      A clip appears here the moment a trade closes while capture is running. Velmora never substitutes a
      sample or example clip for a real recording.
    </EmptyState>
  );
}
