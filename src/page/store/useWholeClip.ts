import { useEffect, useState } from "react";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { desktop } from "./desktop.ts";

/** The clip with its readings, once the core has answered; read anew whenever the clip changes. */
export function useWholeClip(listed: ListedClip | undefined): ClipRecord | undefined {
  const [whole, setWhole] = useState<ClipRecord>();
  useEffect(() => {
    if (!listed) return;
    let isWanted = true;
    const show = (clip: ClipRecord) => isWanted && setWhole(clip);
    // A clip that is gone leaves the list, too.
    desktop()
      .readClip(listed.id)
      .then(show, () => {});
    return () => {
      isWanted = false;
    };
  }, [listed]);
  return whole && whole.id === listed?.id ? whole : undefined;
}
