import { z } from "zod";
import { editSegmentSchema } from "./editing/editSegments.ts";
import {
  exportFrameRateSchema,
  exportQualitySchema,
  exportResolutionOutcomeSchema,
  exportSettingsSchema,
} from "./exporting/exportSettings.ts";
import { boundedRectSchema, regionRectSchema, sizeSchema, webcamPlacementSchema } from "./geometry.ts";
import { PNL_UNITS, type PnlUnit } from "./pnlUnits.ts";
import { asNoted, receiptsOf } from "./receipts.ts";

/**
 * The clip record. Every stored record is read through `clipSchema`, which drops keys it does not list:
 * a new field is added here or it is lost at the next start. It is optional or has a default, as older records lack it.
 */

const nonEmpty = z.string().min(1);
/** What the calendars of the page can show, in any time zone. */
const [FIRST_TIME, LAST_TIME] = [Date.parse("1900-01-02"), Date.parse("9999-12-30")];
/** ISO 8601 in UTC, written with milliseconds. */
const time = nonEmpty.refine((text) => !(Date.parse(text) < FIRST_TIME || Date.parse(text) > LAST_TIME));

/** What is added up over all clips, and so must leave the sum a number. */
const amount = z.number().min(-1e15).max(1e15);

export type { PnlUnit };
export const pnlUnitSchema = z.enum(PNL_UNITS);

export const sideSchema = z.enum(["long", "short"]);
export type Side = z.infer<typeof sideSchema>;

const protectiveLevelSchema = z.object({
  value: z.number(),
  unit: pnlUnitSchema,
  /** The label as the chart shows it, or `TYPED_LEVEL`. */
  text: z.string().optional(),
});
export const TYPED_LEVEL = "manual";
export type ProtectiveLevel = z.infer<typeof protectiveLevelSchema>;

const storedInstrumentSchema = z.object({
  kind: z.enum(["futures", "futures-unknown", "crypto", "forex", "stock"]),
  root: z.string().optional(),
  label: z.string(),
  pointValue: z.number().optional(),
  currency: pnlUnitSchema.optional(),
  tickSize: z.number().optional(),
});
export type StoredInstrument = z.infer<typeof storedInstrumentSchema>;

const levelsSchema = z.object({
  source: z.enum(["chart", "manual"]),
  entryPrice: z.number().optional(),
  takeProfitPrice: z.number().optional(),
  stopLossPrice: z.number().optional(),
  instrument: storedInstrumentSchema.optional(),
});
export type TradeLevels = z.infer<typeof levelsSchema>;

const segmentRefSchema = z.object({
  path: nonEmpty,
  /** The fragmented-MP4 initialisation segment that must be placed before `path`. */
  initializationPath: nonEmpty,
  /** Epoch seconds of the first and last frame. */
  startedAt: z.number(),
  endedAt: z.number(),
  durationSeconds: z.number(),
});
export type SegmentRef = z.infer<typeof segmentRefSchema>;

const markerSchema = z.object({
  id: nonEmpty,
  type: z.enum(["setup", "entry", "add", "partial", "danger", "reversal", "exit"]),
  /** Seconds from the clip's first frame. */
  offsetSeconds: z.number(),
  label: z.string(),
});
export type ClipMarker = z.infer<typeof markerSchema>;

const pnlSampleSchema = z.object({ atSeconds: z.number(), pnl: z.number(), unit: pnlUnitSchema });
export type PnlSample = z.infer<typeof pnlSampleSchema>;

const levelSampleSchema = z.object({
  atSeconds: z.number(),
  takeProfit: protectiveLevelSchema.optional(),
  stopLoss: protectiveLevelSchema.optional(),
});
export type LevelSample = z.infer<typeof levelSampleSchema>;

const CLIP_TEMPLATES = ["clean", "vertical", "story", "square"] as const;
export const templateSchema = z.enum(CLIP_TEMPLATES);
export type ClipTemplate = z.infer<typeof templateSchema>;

export const EXPORT_ASPECTS = ["9:16", "4:5", "1:1", "16:9", "original"] as const;
const exportAspectSchema = z.enum(EXPORT_ASPECTS);
export type ExportAspect = z.infer<typeof exportAspectSchema>;

/** The picture of an export without a layout. */
const pictureShapeSchema = z.object({
  template: templateSchema,
  /** Absent: the strategy's own. */
  aspect: exportAspectSchema.optional(),
  /** Set by a merge: where the clip's own recording lies in the picture of the joined one. */
  recording: regionRectSchema.optional(),
});
export type PictureShape = z.infer<typeof pictureShapeSchema>;

const exportOutcomeSchema = z.object({
  settings: exportSettingsSchema,
  /** Nobody has chosen them for this clip. */
  byDefault: z.boolean().optional(),
  resolution: exportResolutionOutcomeSchema,
  frameRate: exportFrameRateSchema,
  quality: exportQualitySchema,
  outputPath: nonEmpty,
  /** The layout that the file shows; null for none. */
  layoutId: z.string().nullable().optional(),
  /** The camera's picture or sound is in the file; absent where nobody noted it. */
  showsTrader: z.boolean().optional(),
  fileBytes: z.number(),
  /** Marks the file's last bytes; absent in libraries up to schema 4. */
  fileMark: z.string().optional(),
  encodeSeconds: z.number(),
  /**
   * The edit and the layout by their `updatedAt`, what both show together, and the ticker, as the export read them. Absent
   * from exports in libraries up to schema 4.
   */
  madeFrom: z
    .object({ edit: time.optional(), layout: time.optional(), look: z.string(), symbol: z.string() })
    .optional(),
  completedAt: time,
  /** The stretches of the recording that the file plays. */
  segments: z.array(editSegmentSchema).optional(),
  pipeline: z.enum(["chunked", "legacy"]).optional(),
  warnings: z.array(z.string()).optional(),
  /** How many bytes of the recording were there; only if the file lacks footage that it should play. */
  lostAmongBytes: z.number().optional(),
});
export type ExportOutcome = z.infer<typeof exportOutcomeSchema>;

/** The part of it that tells whether its video still shows the clip as it is, and how to make the next version. */
export const exportOriginSchema = exportOutcomeSchema.pick({
  layoutId: true,
  madeFrom: true,
  showsTrader: true,
  completedAt: true,
  encodeSeconds: true,
  settings: true,
  byDefault: true,
});
export type ExportOrigin = z.infer<typeof exportOriginSchema>;

/**
 * Everything an edit holds. The bounds are for what the page saves: a stored edit is read without them, so that none is
 * lost.
 */
export function editSchema({ isStored }: { isStored: boolean }) {
  const bounded = <Schema>(schema: Schema, withBounds: (schema: Schema) => Schema): Schema =>
    isStored ? schema : withBounds(schema);
  const seconds = bounded(z.number(), (number) => number.min(0));
  const fraction = bounded(z.number(), (number) => number.min(0).max(1));
  const size = bounded(z.number(), (number) => number.positive().max(1));
  const shortText = bounded(z.string(), (text) => text.max(64));
  const box = isStored ? regionRectSchema : boundedRectSchema;

  const captionPosition = z.object({ x: fraction, y: fraction });
  const captionStyle = z.object({
    color: shortText,
    backgroundColor: shortText,
    fontFamily: shortText,
    fontWeight: z.enum(["normal", "bold"]),
    fontSize: size,
  });
  const range = { startSeconds: seconds, endSeconds: seconds };
  const element = { id: nonEmpty, trackId: nonEmpty, ...range };

  return z.object({
    selectedLayoutId: z.string().min(1).max(200).optional(),
    sourceDurationSeconds: seconds,
    estimatedDurationSeconds: seconds,
    segments: bounded(
      z.array(
        editSegmentSchema.extend({
          start: seconds,
          end: seconds,
          speed: bounded(z.number(), (number) => number.positive()),
        }),
      ),
      (list) => list.min(1),
    ),
    /** The captions as an export reads them. */
    overlays: z.array(
      z.object({
        id: nonEmpty,
        text: z.string(),
        ...range,
        position: z.enum(["top", "center", "bottom"]),
        ...captionPosition.partial().shape,
        ...captionStyle.partial().shape,
      }),
    ),
    aspect: exportAspectSchema.optional(),
    /** The camera as an export reads it. */
    webcam: z
      .object({ ...range, hidden: z.boolean().optional(), placement: webcamPlacementSchema.optional() })
      .optional(),
    tracks: z
      .array(
        z.object({
          id: nonEmpty,
          kind: z.enum(["video", "webcam", "element"]),
          name: bounded(z.string(), (text) => text.max(120)),
        }),
      )
      .optional(),
    /** What the editor lays over the clip. */
    elements: z
      .array(
        z.discriminatedUnion("kind", [
          z.object({
            kind: z.literal("text"),
            ...element,
            content: z.string(),
            style: captionStyle,
            position: captionPosition,
          }),
          z.object({ kind: z.literal("webcam"), ...element, placement: webcamPlacementSchema.optional() }),
          z.object({
            kind: z.literal("region"),
            ...element,
            /** The part of the finished picture that it magnifies. */
            source: box,
            frame: box,
            /** Where the source was picked, and the frame placed. Absent: in the edit's own picture. */
            pickedIn: pictureShapeSchema.optional(),
            placedIn: pictureShapeSchema.optional(),
            style: z.object({
              cornerRadius: bounded(z.number(), (number) => number.min(0).max(0.5)),
              shadow: z.boolean(),
              borderColor: shortText,
              borderWidth: fraction,
            }),
          }),
        ]),
      )
      .optional(),
    updatedAt: time,
  });
}
export const userEditSchema = editSchema({ isStored: true });
export type ClipUserEdit = z.infer<typeof userEditSchema>;
export type TextOverlay = ClipUserEdit["overlays"][number];
export type StoredElement = NonNullable<ClipUserEdit["elements"]>[number];
export type CaptionStyle = Extract<StoredElement, { kind: "text" }>["style"];
export type RegionElement = Extract<StoredElement, { kind: "region" }>;

const vaultSchema = z.object({
  directory: nonEmpty,
  adoptedAt: time,
  fileCount: z.number(),
  sourceBytes: z.number(),
  cameraCopied: z.boolean(),
  warnings: z.array(z.string()).optional(),
  /** When another computer that shares the folder wrote the description that was read last, by its own clock. */
  lastHeard: z.number().optional(),
});
export type ClipVaultInfo = z.infer<typeof vaultSchema>;

const mergePartSchema = z.object({
  /** The clip that the part came from, or the first one, where several clips show the same position. */
  clipId: nonEmpty,
  offsetSeconds: z.number(),
  durationSeconds: amount,
  timeline: z.array(z.object({ startedAt: z.number(), endedAt: z.number(), durationSeconds: z.number() })),
  symbol: z.string(),
  /** When that ticker was typed, if it was. */
  symbolEditedAt: time.optional(),
  heldSince: time.optional(),
  side: sideSchema,
  quantity: amount,
  pnl: amount.optional(),
  pnlUnit: pnlUnitSchema.optional(),
  /** The P&L was not read in full. */
  isEstimated: z.literal(true).optional(),
  openedAt: time,
  closedAt: time,
  takeProfit: protectiveLevelSchema.optional(),
  stopLoss: protectiveLevelSchema.optional(),
  levels: levelsSchema.optional(),
  detectedEntryPrice: z.number().optional(),
  detectedExitPrice: z.number().optional(),
});
export type MergePart = z.infer<typeof mergePartSchema>;

const stretchesSchema = z.array(z.object({ start: z.number(), end: z.number() }));

const mergeInfoSchema = z.object({
  mergedAt: time,
  parts: z.array(mergePartSchema).min(1),
  join: z.enum(["copy", "normalized"]),
  /** Where the joined camera track has a picture, in source seconds. Elsewhere it is black. */
  filmed: stretchesSchema.optional(),
  /** Where it has sound. */
  voiced: stretchesSchema.optional(),
  warnings: z.array(z.string()).optional(),
});
export type MergeInfo = z.infer<typeof mergeInfoSchema>;

const positionShareSchema = z.object({
  /** In ticks, pips, points and percent it is the result of one contract. */
  pnl: z.number(),
  unit: pnlUnitSchema.optional(),
  quantity: z.number(),
  /** A part of the result was never read, so it is an estimate. */
  estimated: z.literal(true).optional(),
});
/** The result of a part of a position. */
export type PositionShare = z.infer<typeof positionShareSchema>;

const sha256 = z.string().regex(/^[0-9a-fA-F]{64}$/);

/** What an account's cloud library has of the clip's edit. */
const receiptSchema = z.object({
  accountId: nonEmpty,
  /** Absent where the cloud has no copy of the clip. */
  revision: z.int().min(1).optional(),
  savedEditFingerprint: z.string().optional(),
  localEditsPending: z.boolean(),
  /** When this computer has saved that edit, by its own clock. */
  savedAt: z.string().optional(),
  /** What the clip's public video was made from, whichever computer has posted that; absent: from the recording alone. */
  posted: exportOriginSchema.optional().catch(undefined),
  /** This computer has posted that, and the cloud's project does not tell it yet. */
  isPostNews: z.boolean().optional(),
  /** The cloud's project has this edit, but an old design of its layout. */
  isStale: z.boolean().optional(),
});
export type Receipt = z.infer<typeof receiptSchema>;

export const clipSchema = z.object({
  /** The last receipt that was written, with those of the other accounts. */
  cloudProject: receiptSchema.extend({ others: z.array(receiptSchema).optional() }).optional(),
  cloudSource: z
    .object({
      accountId: nonEmpty,
      remote: z.literal(true),
      /** It was recorded on this computer, and its own folder is away. */
      isAway: z.boolean().optional(),
      downloadState: z.enum(["pending", "downloading", "ready", "failed"]),
      downloadedBytes: z.number().min(0).optional(),
      totalBytes: z.number().min(0).optional(),
      latestProjectRevision: z.int().min(1).optional(),
      /** The layout of the edit in the cloud, until the clip is downloaded; null for none. */
      savedLayout: z.object({ id: nonEmpty, name: z.string(), updatedAt: z.string() }).nullable().optional(),
      versionUpdate: z.boolean().optional(),
      error: z.string().optional(),
      sourceJobId: z.string().optional(),
      projectRevision: z.int().min(0).optional(),
      sourceSha256: sha256.optional(),
      cameraSha256: sha256.optional(),
    })
    .optional(),
  detectedEntryPrice: z.number().optional(),
  detectedExitPrice: z.number().optional(),
  /** The clip in which the position was first recorded, when an earlier session ended without its exit. */
  continuesClipId: nonEmpty.optional(),
  /** When that was. */
  heldSince: time.optional(),
  id: nonEmpty,
  symbol: z.string(),
  /** Set when the user named the symbol by hand; the chart's reading no longer replaces it. */
  symbolEditedAt: time.optional(),
  /** The ticker that the cloud library still has, until it has heard of the one that was chosen here. */
  cloudSymbol: z.string().optional(),
  /** The side the trade opened on; a reversal is a marker inside the clip. */
  side: sideSchema,
  /** The largest size the trade reached. */
  quantity: amount,
  pnl: amount.optional(),
  pnlUnit: pnlUnitSchema.optional(),
  openedAt: time,
  closedAt: time,
  /** Length of the recorded footage. */
  durationSeconds: amount,
  /** The recorded fragments in time order; empty until the footage has landed. */
  segments: z.array(segmentRefSchema),
  hasGaps: z.boolean(),
  /** Where a recording without fragments has holes: those of a downloaded clip stay in the cloud. */
  holes: z
    .array(
      z.object({
        startedAt: z.number(),
        endedAt: z.number(),
        missingSeconds: z.number(),
        mediaOffsetSeconds: z.number(),
      }),
    )
    .optional(),
  /** Source seconds of the playable recording whose footage is damaged or gone; no edit plays them. */
  lostFootage: stretchesSchema.optional(),
  /** How many bytes of fragments there were when that was found out. If there are more by now, less may be lost. */
  lostAmongBytes: z.number().optional(),
  /** The video may show what the trader's region or layout was to leave out, and nobody has looked at it yet. */
  awaitsLook: z.boolean().optional(),
  /** When somebody last has. */
  lookedAt: time.optional(),
  takeProfit: protectiveLevelSchema.optional(),
  stopLoss: protectiveLevelSchema.optional(),
  levels: levelsSchema.optional(),
  pnlTimeline: z.array(pnlSampleSchema).optional(),
  levelTimeline: z.array(levelSampleSchema).optional(),
  /** The part of the source the clip was framed with; absent: all of it. */
  region: regionRectSchema.optional(),
  recordedSize: sizeSchema.optional(),
  /** The sizes in points that the recorded window had, one unless it was resized. Absent: nobody knows. */
  windowSizes: z.array(sizeSchema).optional(),
  webcamPath: z.string().optional(),
  /** Camera start relative to the clip's first frame; negative when the camera was already rolling. */
  webcamOffsetSeconds: z.number().optional(),
  /** Whether the trader's voice was recorded anywhere in the clip. */
  webcamHasAudio: z.boolean().optional(),
  /** When it was last said whether the trader is heard in the clip. */
  voiceEditedAt: time.optional(),
  /** Where the camera has filmed the trader, in source seconds; absent: throughout. A merged clip has this in `merge`. */
  filmed: stretchesSchema.optional(),
  /** Where the microphone was on; absent: throughout. */
  voiced: stretchesSchema.optional(),
  userEdit: userEditSchema.optional(),
  lastExport: exportOutcomeSchema.optional(),
  /** Until the user edits the clip it is shown in this layout, that of its automatic export. */
  layoutId: z.string().optional(),
  /** The clip's own folder, once its media was copied there. */
  vault: vaultSchema.optional(),
  /** An unreadable descriptor is dropped alone; the rest of the clip loads. */
  merge: mergeInfoSchema.optional().catch(undefined),
  /** A playable video of the whole clip. */
  rawPath: z.string().optional(),
  /** How large it was when it was joined from the clip's fragments. */
  rawBytes: z.number().optional(),
  exportPath: z.string().optional(),
  manifestPath: z.string().optional(),
  thumbnailPath: z.string().optional(),
  template: templateSchema,
  markers: z.array(markerSchema),
  autoEdit: z
    .object({
      sourceDurationSeconds: z.number(),
      estimatedDurationSeconds: z.number(),
      segments: z.array(editSegmentSchema),
      /**
       * Whether the trader wants to be heard in the clip's videos; absent: nobody has said. It travels here, as the service
       * refuses a new field beside the others.
       */
      isVoiced: z.boolean().optional(),
    })
    .optional(),
  /**
   * Its folder was put beside the others, and may be somebody else's recording, or one that was deleted from the cloud. It is
   * never uploaded unasked.
   */
  isFound: z.literal(true).optional(),
  detection: z
    .object({
      source: z.literal("tradingview-position-label"),
      confidence: z.number().optional(),
      evidence: z.array(z.string()).optional(),
    })
    .optional(),
  verified: z
    .object({
      durationSeconds: z.number(),
      width: z.number(),
      height: z.number(),
      codec: z.string(),
      frameCount: z.number().optional(),
    })
    .optional(),
  status: z.enum(["raw", "ready", "rendering", "failed"]),
  /** Its automatic export is not done yet. */
  awaitsExport: z.literal(true).optional(),
  /** Token of the export that started last; results that carry another token are ignored. */
  renderRevision: z.string().max(80).optional(),
  failureReason: z.string().optional(),
});
export type ClipRecord = z.infer<typeof clipSchema>;

/**
 * What every screen needs of a clip: all but what grows with its trade. Its fragments are only counted. Whoever exports,
 * uploads or edits a clip asks for the whole record.
 */
export type ListedClip = Omit<
  ClipRecord,
  "segments" | "pnlTimeline" | "levelTimeline" | "markers" | "lastExport" | "cloudProject"
> & {
  segments: { length: number };
  lastExport?: Omit<ExportOutcome, "segments">;
  cloudProject?: ListedReceipt & { others?: ListedReceipt[] | undefined };
};

type ListedReceipt = Omit<Receipt, "savedEditFingerprint">;

/** The clip's receipts without the edits that they name, which are as long as the clip. */
export const shortReceipts = (clip: ClipRecord): Pick<ListedClip, "cloudProject"> =>
  asNoted(receiptsOf(clip).map(({ savedEditFingerprint: _edit, ...receipt }): ListedReceipt => receipt));

export function listedClip(clip: ClipRecord): ListedClip {
  const { pnlTimeline: _pnl, levelTimeline: _levels, markers: _markers, ...listed } = clip;
  const { segments: _played, ...lastExport } = clip.lastExport ?? {};
  return {
    ...listed,
    segments: { length: clip.segments.length },
    ...(clip.lastExport && { lastExport: lastExport as ExportOutcome }),
    ...(clip.cloudProject && shortReceipts(clip)),
  };
}

/** The time by which the library is ordered. */
export const cameToBe = ({ merge, closedAt }: ListedClip): string => merge?.mergedAt ?? closedAt;

/** The library's order of two such times. */
export const newestFirst = (one: string, other: string): number => (one === other ? 0 : one < other ? 1 : -1);

/** Something was recorded that can be edited and exported. */
export const hasMedia = ({ rawPath, segments }: ListedClip): boolean =>
  Boolean(rawPath) || segments.length > 0;

/** A clip of another device whose recording is still to come: it opens in the download screen and cannot be exported. */
export const remoteClipNeedsDownload = ({ cloudSource, rawPath }: ListedClip): boolean =>
  cloudSource !== undefined && (cloudSource.downloadState !== "ready" || !rawPath);

/** What the running trade is, kept so that a crash does not turn it into an anonymous recording. */
export const openTradeSnapshotSchema = z.strictObject({
  sessionId: nonEmpty,
  clipId: nonEmpty,
  symbol: nonEmpty,
  side: sideSchema,
  quantity: z.number(),
  /** Null when the chart never showed it legibly; never a guess. */
  entryPrice: z.number().nullable(),
  openedAt: time,
  markers: z.array(markerSchema),
  pnl: z.number().optional(),
  pnlUnit: pnlUnitSchema.optional(),
  takeProfit: protectiveLevelSchema.optional(),
  stopLoss: protectiveLevelSchema.optional(),
  levels: levelsSchema.optional(),
  updatedAt: time,
});
export type OpenTradeSnapshot = z.infer<typeof openTradeSnapshotSchema>;

/** The position that the chart showed last. If the next session still finds it there, both recordings are one trade. */
export const openPositionSchema = z.object({
  /** The clip in which it was first recorded. */
  clipId: nonEmpty,
  symbol: nonEmpty,
  /** Signed: negative for a short. */
  position: z.number(),
  price: z.number().nullish(),
  entryPriceTolerance: z.number().nullish(),
  /** When it was first seen. */
  heldSince: time,
  /** The part of it that had been closed, with its result. */
  banked: positionShareSchema.optional(),
});
export type OpenPosition = z.infer<typeof openPositionSchema>;
