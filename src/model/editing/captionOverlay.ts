import type { StoredElement, TextOverlay } from "../clip.ts";

/** A text element of the editor as an export reads it. */
export const overlayOfCaption = (caption: Extract<StoredElement, { kind: "text" }>): TextOverlay => ({
  id: caption.id,
  text: caption.content,
  startSeconds: caption.startSeconds,
  endSeconds: caption.endSeconds,
  position: caption.position.y <= 0.34 ? "top" : caption.position.y >= 0.66 ? "bottom" : "center",
  ...caption.position,
  ...caption.style,
});
