import type {
  ClipTemplate,
  ClipUserEdit,
  ExportAspect,
  PictureShape,
  RegionElement,
  StoredElement,
} from "#model/clip.ts";
import { defaultTrackName } from "#model/editing/defaultTrackName.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import type { ElementRange } from "#model/editing/withinRecording.ts";

/**
 * The whole edit of one clip as one value that is never changed in place. Source seconds are the recording's
 * clock, output seconds that of the edited clip; rectangles and positions are fractions of the canvas.
 */
export interface EditorState {
  /** 0 when it is not known. */
  sourceDurationSeconds: number;
  /** May be an illegal plan when it was read that way; it cannot be saved until it is mended. */
  segments: EditSegment[];
  /** Top to bottom: the camera's lane while there is a camera element, the video, the element rows. */
  tracks: EditorTrack[];
  /** Sorted by their ranges. */
  elements: EditorElement[];
  /** The editing strategy, which shapes exports without a layout. */
  template: ClipTemplate;
  /** Until the user chooses one, the shape is that of the strategy. */
  aspect?: ExportAspect;
  selectedLayoutId?: string;
  hasWebcamRecording: boolean;
  /** True for a merged clip without a camera lane, whose layouts still show the camera. Those of other clips do not. */
  isCameraLeftToLayouts: boolean;

  // What follows is neither saved nor undone.
  webcamOffsetSeconds: number;
  playheadOutputSeconds: number;
  selection: EditorSelection;
}

export type EditorTrack = NonNullable<ClipUserEdit["tracks"]>[number];
export type EditorElement = StoredElement;
export type TextElement = Extract<EditorElement, { kind: "text" }>;
export type { RegionElement };
export type WebcamElement = Extract<EditorElement, { kind: "webcam" }>;
export type TextStyle = TextElement["style"];
export type { ElementRange };

export type EditorSelection =
  { kind: "none" } | { kind: "segment"; index: number } | { kind: "element"; id: string };
export const NO_SELECTION: EditorSelection = { kind: "none" };

/** The result of an operation that can refuse. A refusal carries the unchanged state. */
export type EditResult =
  | { changed: true; state: EditorState; message?: undefined }
  | { changed: false; state: EditorState; message: string };
export type EditOperation = (state: EditorState) => EditResult;

export const VIDEO_TRACK: EditorTrack = { id: "track-video", kind: "video", name: "Video" };
export const WEBCAM_TRACK: EditorTrack = { id: "track-webcam", kind: "webcam", name: "Camera" };
export const WEBCAM_ELEMENT_ID = "element-webcam";

/** The time keeps an id apart from those of earlier runs, the counter from those of this one. */
function idSource(prefix: string): () => string {
  let counter = 0;
  return () => `${prefix}-${Date.now().toString(36)}-${(++counter).toString(36)}`;
}
export const nextElementId = idSource("element");
const nextTrackId = idSource("track");

/** `index` is its place among the element rows. */
export const newRow = (index: number): EditorTrack => ({
  id: nextTrackId(),
  kind: "element",
  name: defaultTrackName(index),
});

export const elementRows = ({ tracks }: Pick<EditorState, "tracks">): EditorTrack[] =>
  tracks.filter(({ kind }) => kind === "element");

export const isText = (element: EditorElement): element is TextElement => element.kind === "text";

export const findElement = ({ elements }: EditorState, id: string): EditorElement | undefined =>
  elements.find((element) => element.id === id);

/** The kind of picture in which boxes are placed now. Stored with them, it tells where they lie in any other. */
export const pictureOf = ({ template, aspect }: EditorState): PictureShape => ({ template, aspect });

export const cameraElement = ({ elements }: EditorState): WebcamElement | undefined =>
  elements.find((element) => element.kind === "webcam");

export const selectedSegmentIndex = ({ selection }: EditorState): number | undefined =>
  selection.kind === "segment" ? selection.index : undefined;

export const selectedElementId = ({ selection }: EditorState): string | undefined =>
  selection.kind === "element" ? selection.id : undefined;
