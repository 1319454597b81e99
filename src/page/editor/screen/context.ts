import { createContext, useContext, useMemo } from "react";
import { useStore } from "zustand";
import { changesOverTime, readCaption } from "#model/captions/variables.ts";
import type { ClipRecord } from "#model/clip.ts";
import { firstSecondPlayed } from "#model/editing/outputTime.ts";
import { drawnRegion, REGION_CUT_OFF } from "#model/editing/pinnedRegion.ts";
import { cameraTimes } from "#model/effectiveEdit.ts";
import { recordedRatioOf } from "#model/exporting/chartPlace.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { cameraOfDocument } from "../model/camera.ts";
import type { EditorElement, EditorState } from "../model/document.ts";
import { outputDurationSeconds } from "../model/plan.ts";
import { playheadCue, showsAtPlayhead } from "../model/playhead.ts";
import { elementView, percentOf } from "../model/view.ts";
import type { PlaybackState } from "../preview/playback.ts";
import { describePreview } from "../preview/previewSource.ts";
import { type StageScene, stageScene } from "../preview/stageScene.ts";
import type { DocumentState } from "./clipDocument.ts";
import type { Editor, ScreenState } from "./editor.ts";

/** How the views reach the editor. Each selects only what it draws, so a moving playhead redraws very little. */

export const EditorContext = createContext<Editor | undefined>(undefined);

export const useEditor = (): Editor => useContext(EditorContext)!;

export const useDocument = <Value>(select: (state: DocumentState) => Value): Value =>
  useStore(useEditor().document.store, select);

export const useEdit = <Value>(select: (state: EditorState) => Value): Value =>
  useDocument(({ history }) => select(history.present));

export const useScreen = <Value>(select: (state: ScreenState) => Value): Value =>
  useStore(useEditor().screen, select);

export const usePlayback = <Value>(select: (state: PlaybackState) => Value): Value =>
  useStore(useEditor().playback.store, select);

export const useClip = (): ClipRecord => useDocument(({ clip }) => clip);

export const useOutputSeconds = (): number => outputDurationSeconds(useEdit(({ segments }) => segments));

/** Where the playhead is drawn. While the user scrubs, that is ahead of the document's playhead. */
export function usePlayheadPercent(): number {
  const playhead = useEdit((state) => state.playheadOutputSeconds);
  return percentOf(usePlayback(({ hand }) => hand) ?? playhead, useOutputSeconds());
}

export function usePlayable(): boolean {
  const clip = useClip();
  return usePlayback(({ failedFiles }) => describePreview(clip, failedFiles).src !== undefined);
}

/** The document's layout; nothing when it has none, or names one that was deleted. */
export function useSelectedLayout(): ClipLayout | undefined {
  const id = useEdit(({ selectedLayoutId }) => selectedLayoutId);
  return useVelmoraStore(({ boot }) => boot?.layouts.find((layout) => layout.id === id));
}

export function useStageScene(): StageScene {
  const clip = useClip();
  const aspect = useEdit((state) => state.aspect);
  const template = useEdit((state) => state.template);
  const layout = useSelectedLayout();
  const camera = useEdit(cameraOfDocument);
  const firstSize = usePlayback((state) => state.firstSize);
  const shownSize = usePlayback((state) => state.shownSize);
  const showsExport = usePlayback((state) => state.showsExport);
  return useMemo(
    () => stageScene({ clip, aspect, template, layout, camera, firstSize, shownSize, showsExport }),
    [clip, aspect, template, layout, camera, firstSize, shownSize, showsExport],
  );
}

/** `elementView` as the chosen shape has it: it may cut off what a region shows. */
export function useElementView(element: EditorElement): ReturnType<typeof elementView> {
  const clip = useClip();
  const segments = useEdit((state) => state.segments);
  const template = useEdit((state) => state.template);
  const aspect = useEdit((state) => state.aspect);
  const hasLayout = useSelectedLayout() !== undefined;
  const firstSize = usePlayback((state) => state.firstSize);
  return useMemo(() => {
    const recordedRatio = recordedRatioOf({ ...clip, recordedSize: clip.recordedSize ?? firstSize });
    const isCutOff =
      element.kind === "region" && !hasLayout && !drawnRegion(element, { template, aspect }, recordedRatio);
    const filmed = element.kind === "webcam" ? cameraTimes(clip).filmed : undefined;
    return isCutOff ? { windows: [], note: REGION_CUT_OFF } : elementView(segments, element, filmed);
  }, [clip, segments, template, aspect, hasLayout, firstSize, element]);
}

/** A caption as it reads at the playhead, or as it first shows; none for other elements. */
export function useCaptionText(element: EditorElement): string | undefined {
  const clip = useClip();
  const content = element.kind === "text" ? element.content : "";
  const changes = useMemo(() => changesOverTime(content, clip), [content, clip]);
  const at = useEdit((state) =>
    changes && showsAtPlayhead(state, element)
      ? playheadCue(state)!.sourceSeconds
      : firstSecondPlayed(state.segments, element),
  );
  return useMemo(() => (content ? readCaption(content, clip, at) : undefined), [content, clip, at]);
}
