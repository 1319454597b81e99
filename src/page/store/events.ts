import type { DesktopEvent } from "#contract/desktopApi.ts";
import { type ClipRecord, cameToBe, listedClip, newestFirst } from "#model/clip.ts";
import { mergeEligibility } from "#model/editing/mergeRules.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { sameData } from "#model/sameData.ts";
import { clipName, tickerOf } from "#model/trades.ts";
import { followedLayout } from "../logic/followedLayout.ts";
import type { AppFields } from "./state.ts";
import { editorClosed, isRemoteClip, withBoot, withClip, withoutKey } from "./stateHelpers.ts";
import { pushToast } from "./toasts.ts";

/** The change that events make which were gathered: see `hearDesktop`. */
export function applyDesktopEvents(before: AppFields, events: readonly DesktopEvent[]): AppFields {
  let state = before;
  let listed: ClipRecord[] = [];
  const takeListed = () => {
    if (listed.length > 0) state = { ...state, ...remoteClipsListed(state, listed) };
    listed = [];
  };
  for (const event of events) {
    if (event.type === "clip-created" && isRemoteClip(event.payload)) listed.push(event.payload);
    else {
      takeListed();
      state = { ...state, ...applyDesktopEvent(state, event) };
    }
  }
  takeListed();
  return state;
}

type OlderClips = Extract<DesktopEvent, { type: "older-clips" }>["payload"];

/** The change that one pushed event makes; empty when nothing changes. */
export function applyDesktopEvent(state: AppFields, event: DesktopEvent): Partial<AppFields> {
  if (event.type === "capture-preview") {
    return { previewFrame: event.payload, previewFramesReceived: state.previewFramesReceived + 1 };
  }
  if (!state.boot) return {};
  switch (event.type) {
    case "capture-status":
      return {
        ...withBoot(state, { capture: event.payload }),
        ...(event.payload.phase === "idle" && { previewFrame: undefined, previewFramesReceived: 0 }),
      };
    case "settings-changed":
      return withBoot(state, { settings: event.payload });
    case "layouts-changed":
      return layoutsChanged(state, event.payload);
    case "permissions":
      return withBoot(state, { permissions: event.payload });
    case "native-status":
      return withBoot(state, { nativeEngine: event.payload });
    case "clip-created":
      return clipCreated(state, event.payload);
    case "clip-updated":
      return clipUpdated(state, event.payload);
    case "older-clips":
      return olderClips(state, event.payload);
    case "clips-removed":
      return clipsRemoved(state, event.payload.ids, event.payload.transient === true);
    case "render-progress": {
      const { clipId, ratio, stage } = event.payload;
      if (state.deletedClipIds.includes(clipId)) return {};
      return {
        renderProgress: { ...state.renderProgress, [clipId]: ratio },
        renderStages: stage
          ? { ...state.renderStages, [clipId]: stage }
          : withoutKey(state.renderStages, clipId),
      };
    }
    case "render-progress-cleared":
      return withoutProgress(state, event.payload.clipId);
    case "notice": {
      const { level, title, message, clipId } = event.payload;
      return { toasts: pushToast(state, level, title, message, { clipId }) };
    }
    // The rest is for the open editor, which listens itself.
    default:
      return {};
  }
}

/** Another computer has changed a layout, perhaps the one that is open in the designer. */
function layoutsChanged(state: AppFields, layouts: ClipLayout[]): Partial<AppFields> {
  const { layoutDraft: draft, boot, layoutSwaps } = state;
  const [before, after] = [boot?.layouts, layouts].map((all) => all?.find(({ id }) => id === draft?.id));
  if (!draft || !before || !after || sameData(before, after)) return withBoot(state, { layouts });
  const message = "It is shown as it is now, with what you have changed here.";
  return {
    ...withBoot(state, { layouts }),
    layoutDraft: followedLayout(draft, before, after),
    layoutSwaps: layoutSwaps + 1,
    toasts: pushToast(state, "info", `“${after.name}” was changed on another computer`, message),
  };
}

function clipCreated(state: AppFields, clip: ClipRecord): Partial<AppFields> {
  if (isRemoteClip(clip)) return remoteClipsListed(state, [clip]);
  if (!state.boot || state.deletedClipIds.includes(clip.id)) return {};
  const others = state.boot.clips.filter(({ id }) => id !== clip.id);
  const library = withBoot(state, { clips: [listedClip(clip), ...others] });
  if (isLibraryShown(state)) return library;
  const trade = clip.merge ? clipName(clip) : `${tickerOf(clip)} ${clip.side}`;
  return {
    ...library,
    unseenClipIds: [clip.id, ...state.unseenClipIds.filter((id) => id !== clip.id)],
    toasts: pushToast(
      state,
      "success",
      "Clip saved to your library",
      `${trade} - the capture is in the clip library.`,
      { action: { label: "Open clip library", view: "library" }, clipId: clip.id },
    ),
  };
}

const isLibraryShown = ({ view, editorClip }: AppFields): boolean => view === "library" && !editorClip;

/**
 * Clips of other computers, thousands after a sign-in. They may be old, so their dates decide where they go. Each is
 * announced again with each new version.
 */
function remoteClipsListed(state: AppFields, announced: readonly ClipRecord[]): Partial<AppFields> {
  if (!state.boot) return {};
  const deleted = new Set(state.deletedClipIds);
  const listed = new Map(announced.filter(({ id }) => !deleted.has(id)).map((clip) => [clip.id, clip]));
  const before = new Set(state.boot.clips.map(({ id }) => id));
  const others = state.boot.clips.filter(({ id }) => !listed.has(id));
  const clips = [...Array.from(listed.values(), listedClip).reverse(), ...others];
  const unseen = [...listed.keys()].filter((id) => !before.has(id)).reverse();
  return {
    ...withBoot(state, { clips: clips.sort((a, b) => newestFirst(cameToBe(a), cameToBe(b))) }),
    ...(!isLibraryShown(state) &&
      unseen.length > 0 && { unseenClipIds: [...unseen, ...state.unseenClipIds] }),
  };
}

/** Those that were announced meanwhile are here already, and know more. */
function olderClips(state: AppFields, { clips, olderClips: left }: OlderClips): Partial<AppFields> {
  const known = new Set([...state.boot!.clips.map(({ id }) => id), ...state.deletedClipIds]);
  const older = clips.filter(({ id }) => !known.has(id));
  // A clip of another computer that was announced meanwhile may belong between them.
  const all = [...state.boot!.clips, ...older].sort((a, b) => newestFirst(cameToBe(a), cameToBe(b)));
  return withBoot(state, { clips: all, olderClips: left });
}

function clipUpdated(state: AppFields, clip: ClipRecord): Partial<AppFields> {
  if (state.deletedClipIds.includes(clip.id)) return {};
  return {
    ...withClip(state, clip),
    ...(clip.status !== "rendering" && withoutProgress(state, clip.id)),
    ...(state.mergeSelection.includes(clip.id) &&
      !mergeEligibility(clip).ok && { mergeSelection: state.mergeSelection.filter((id) => id !== clip.id) }),
  };
}

function clipsRemoved(state: AppFields, ids: string[], transient: boolean): Partial<AppFields> {
  if (ids.length === 0) return {};
  return {
    ...withoutClips(state, ids),
    ...(!transient && {
      deletedClipIds: [...new Set(ids), ...state.deletedClipIds.filter((id) => !ids.includes(id))],
    }),
  };
}

/** The change that takes clips out of the library and out of everything that names them. */
export function withoutClips(state: AppFields, ids: string[]): Partial<AppFields> {
  const gone = new Set(ids);
  const stays = (id: string) => !gone.has(id);
  const names = (id: string | undefined) => id !== undefined && gone.has(id);
  const staying = <Value>(map: Record<string, Value>) => ids.reduce((rest, id) => withoutKey(rest, id), map);
  return {
    ...(state.boot && withBoot(state, { clips: state.boot.clips.filter((clip) => stays(clip.id)) })),
    unseenClipIds: state.unseenClipIds.filter(stays),
    mergeSelection: state.mergeSelection.filter(stays),
    renderProgress: staying(state.renderProgress),
    renderStages: staying(state.renderStages),
    ...(names(state.editorClip?.id) && editorClosed(state)),
    ...(names(state.previewClipId) && { previewClipId: undefined }),
    ...(names(state.layoutPickerClipId) && { layoutPickerClipId: undefined }),
    ...(names(state.exportDialog?.clipId) && { exportDialog: undefined }),
  };
}

const withoutProgress = (state: AppFields, clipId: string) => ({
  renderProgress: withoutKey(state.renderProgress, clipId),
  renderStages: withoutKey(state.renderStages, clipId),
});
