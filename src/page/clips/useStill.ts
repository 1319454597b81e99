import { useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { clipThumbnailUrl } from "../logic/mediaAddresses.ts";

/** What an image needs to show the clip's still; nothing when there is none, or its file is gone. */
export function useStill(clip: ListedClip): { src: string; onError: () => void } | undefined {
  const [lost, setLost] = useState<string>();
  const src = clipThumbnailUrl(clip);
  return src && src !== lost ? { src, onError: () => setLost(src) } : undefined;
}
