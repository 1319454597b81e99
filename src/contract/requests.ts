import { z } from "zod";
import { captureRegionSchema } from "#model/captureRegion.ts";
import { editSchema, templateSchema } from "#model/clip.ts";
import { MERGE_MAX_PARTS, MERGE_MIN_PARTS } from "#model/editing/mergeRules.ts";
import { maximumPreviewPlaybackRate, needsProxy } from "#model/editing/segmentProxy.ts";
import { exportChoicesSchema } from "#model/exporting/exportSettings.ts";
import { guideSettingsPatchSchema } from "#model/guides.ts";
import { cameraDeviceSchema, SESSION_CHOICES, settingsSchema } from "#model/settings.ts";
import { AUTO_EDIT_SPEEDS, type RequestKey } from "./desktopApi.ts";

/**
 * What each request of the desktop API accepts. The page is untrusted input: a value outside these bounds
 * refuses the whole request before anything is read or written.
 */

export const AUTO_EDIT_MIN_SECONDS = 10;
export const AUTO_EDIT_MAX_SECONDS = 600;
/** The least width and height of a capture region, as a fraction of the source. */
export const LEAST_REGION_SIDE = 0.01;
export const CLIP_SYMBOL_PATTERN = /^[A-Z0-9.:/\-_=!^&$#]{1,32}$/;

const nonEmpty = z.string().min(1);
const fraction = z.number().min(0).max(1);
const seconds = z.number().min(0);

const regionSide = z.number().min(LEAST_REGION_SIDE).max(1);
const regionSchema = captureRegionSchema.extend({
  x: fraction,
  y: fraction,
  width: regionSide,
  height: regionSide,
});

const sourceId = z.string().regex(/^(window|screen):\d+$/, "Source ID must come from the native catalog.");

/** The page sends a source with everything that it was told of it; only these fields pass. */
const captureSourceInputSchema = (platform: string) =>
  z
    .object({
      id: sourceId,
      kind: z.enum(["window", "screen"]),
      name: nonEmpty,
      appName: z.string().optional(),
      bundleId: z.string().optional(),
      processId: z.int().optional(),
      nativeWindowId: z
        .int()
        .min(platform === "win32" ? 0 : 1)
        .optional(),
    })
    .refine((source) => source.nativeWindowId !== 0 || source.kind === "screen", {
      path: ["nativeWindowId"],
      message: "A window handle must be positive.",
    });

const exportSettingsPatchSchema = exportChoicesSchema.partial();

/** The settings' fields without their `catch`: a choice out of bounds is refused, not replaced by the default. */
const choicesOf = <Fields extends Record<string, z.ZodCatch>>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, field.unwrap()])) as {
    [Name in keyof Fields]: ReturnType<Fields[Name]["unwrap"]>;
  };

const settingsPatchSchema = z
  .strictObject({
    ...choicesOf(
      settingsSchema.omit({
        autoModeEnabled: true,
        selectedSource: true,
        renderingOffUntold: true,
        exportSettings: true,
        postingAccountId: true,
        guides: true,
      }).shape,
    ),
    cameraDevice: cameraDeviceSchema.strict().nullable(),
    defaultLayoutId: z.string().trim().min(1).nullable(),
    captureRegion: regionSchema,
    exportSettings: exportSettingsPatchSchema,
    guides: guideSettingsPatchSchema,
  })
  .partial();

const startCaptureSchema = (platform: string) =>
  z.object({
    source: captureSourceInputSchema(platform),
    settings: settingsPatchSchema.pick(SESSION_CHOICES).optional(),
    region: regionSchema.optional(),
  });

const exportTargetSchema = z.strictObject({
  template: templateSchema.optional(),
  layoutId: nonEmpty.optional(),
});

const segmentProxySchema = (platform: string) =>
  z
    .strictObject({ start: seconds, end: z.number().positive(), speed: z.number() })
    .refine(({ start, end }) => end > start, "A preview proxy needs a segment that ends after it starts.")
    .refine(
      (segment) => needsProxy(segment, platform),
      `Only a segment faster than ${maximumPreviewPlaybackRate(platform)}x needs a rendered preview; the player shows anything slower by itself.`,
    );

const autoEditOptionsSchema = z.strictObject({
  targetSeconds: z.number().min(AUTO_EDIT_MIN_SECONDS).max(AUTO_EDIT_MAX_SECONDS),
  slowNearLevels: z.boolean(),
  keepEventsRealTime: z.boolean(),
  maxSpeed: z.literal(AUTO_EDIT_SPEEDS),
});

/** What it drops is dropped for good: the checked value is what the clip record stores. */
export const clipUserEditSchema = editSchema({ isStored: false });

const symbolSchema = z
  .string()
  .max(200)
  .transform((text) => text.trim().toUpperCase())
  .refine(
    (symbol) => CLIP_SYMBOL_PATTERN.test(symbol),
    "A ticker is 1-32 characters: letters, digits or . : / - _ = ! ^ & $ #.",
  );

/** Some requests answer "nothing" to a value of the wrong kind instead of refusing it. */
const textOrNone = z.string().catch("");

const none = z.tuple([]);
const clip = z.tuple([nonEmpty]);
const exportPatch = exportSettingsPatchSchema.optional();
const share = z.enum(["upload", "post"]).optional();
const editOnScreen = z.string().nullable().optional();

/** The arguments of every request, in the order in which the page passes them. */
export const requestArguments = (platform: string) =>
  ({
    bootstrap: none,
    cloudRenderStatus: none,
    cancelCloudRender: z.tuple([z.string().regex(/^[a-zA-Z0-9_-]{1,80}$/)]),
    listCaptureSources: none,
    captureSourceThumbnail: z.tuple([sourceId, z.int().min(64).max(1920).optional()]),
    pickCaptureRegion: z.tuple([z.object({ sourceId, initial: regionSchema.optional() })]),
    refreshPermissions: none,
    requestScreenPermission: none,
    openPermissionSettings: z.tuple([textOrNone]),
    startCapture: z.tuple([startCaptureSchema(platform)]),
    stopCapture: none,
    updateSettings: z.tuple([settingsPatchSchema]),
    listCameraDevices: none,
    readClip: clip,
    revealClip: z.tuple([textOrNone]),
    deleteClip: clip,
    saveClipEdit: z.tuple([nonEmpty, clipUserEditSchema, templateSchema.optional()]),
    setClipSymbol: z.tuple([nonEmpty, symbolSchema]),
    noteLook: clip,
    getClipCloudProjectState: clip,
    saveClipCloudEdits: z.tuple([nonEmpty, z.object({ replaceLatest: z.boolean().optional() }).optional()]),
    ensureClipPreview: clip,
    ensureCloudClipSource: z.tuple([
      z.uuid(),
      z.object({ takeLatest: z.boolean().optional(), beforeSharing: z.boolean().optional() }).optional(),
    ]),
    ensureSegmentProxy: z.tuple([nonEmpty, segmentProxySchema(platform)]),
    autoEdit: z.tuple([nonEmpty, autoEditOptionsSchema]),
    mergeClips: z.tuple([z.array(z.uuid()).min(MERGE_MIN_PARTS).max(MERGE_MAX_PARTS)]),
    previewExportPlan: z.tuple([nonEmpty, exportPatch, exportTargetSchema.optional()]),
    renderClip: z.tuple([nonEmpty, templateSchema, exportPatch, share, editOnScreen]),
    renderClipWithLayout: z.tuple([nonEmpty, nonEmpty, exportPatch, share, editOnScreen]),
    listLayouts: none,
    saveLayout: z.tuple([z.looseObject({ id: nonEmpty, name: nonEmpty })]),
    deleteLayout: clip,
    pickImageFile: none,
    getDiagnostics: none,
    saveDiagnosticFrame: none,
    restartNativeHelper: none,
  }) satisfies Record<RequestKey, z.ZodType<unknown[]>>;

export type RequestArguments = {
  [K in RequestKey]: z.infer<ReturnType<typeof requestArguments>[K]>;
};

/** Every fault of a refused value: the field's path and what is wrong with it. */
export const describeFaults = (error: z.ZodError): string =>
  error.issues
    .map(({ path, message }) => {
      const field = path.slice(1).join(".");
      return field ? `${field}: ${message}` : message;
    })
    .join("; ");
