import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { type ClipRecord, type ListedClip, listedClip } from "#model/clip.ts";
import type { AppFields, ExportTarget } from "./state.ts";

/** The text to show for a failure: the core's own sentence when it gave one. */
export function errorMessage(error: unknown, fallback: string): string {
  const text = typeof error === "string" ? error : (error as { message?: unknown } | null)?.message;
  return (typeof text === "string" && text.trim()) || fallback;
}

/** The same map when it has no such key, so that no change is signalled. */
export function withoutKey<Value>(map: Record<string, Value>, key: string): Record<string, Value> {
  if (!Object.hasOwn(map, key)) return map;
  const { [key]: _, ...rest } = map;
  return rest;
}

/** The change that replaces parts of `boot`; none while there is no `boot`. */
export function withBoot(state: AppFields, patch: Partial<DesktopBootstrap>): Pick<AppFields, "boot"> {
  return state.boot ? { boot: { ...state.boot, ...patch } } : {};
}

/** The change that puts a newer record in place of the clip of its id, in the library and in the editor. */
export function withClip(state: AppFields, clip: ClipRecord): Pick<AppFields, "boot" | "editorClip"> {
  return {
    ...(state.boot &&
      withBoot(state, {
        clips: state.boot.clips.map((old) => (old.id === clip.id ? listedClip(clip) : old)),
      })),
    ...(state.editorClip?.id === clip.id && { editorClip: clip }),
  };
}

/** The change that closes the editor. If the library lies below it, its new clips are then seen. */
export const editorClosed = ({ view }: AppFields): Partial<AppFields> => ({
  editorClip: undefined,
  ...(view === "library" && { unseenClipIds: [] }),
});

/** The edit that has to be saved before this export, if that would lack the camera that the editor shows. */
export const unsavedCameraOf = (
  { editorClip, unsavedCamera }: AppFields,
  { id }: ListedClip,
  target: ExportTarget,
) =>
  editorClip?.id === id ? unsavedCamera?.(target.kind === "layout" ? target.layout : undefined) : undefined;

export const isRemoteClip = (clip: ListedClip): boolean => clip.cloudSource?.remote === true;

export const recordingIsCloudOnly = (clip: ListedClip): boolean => isRemoteClip(clip) && !clip.rawPath;
