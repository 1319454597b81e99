import { z } from "zod";
import { captureRegionSchema } from "./captureRegion.ts";
import { templateSchema } from "./clip.ts";
import { lastingExportSettings } from "./exporting/exportSettings.ts";
import { normaliseGuideSettings } from "./guides.ts";

const deviceText = z.string().min(1).max(512);
export const cameraDeviceSchema = z.object({ id: deviceText, label: deviceText });
export type CameraDevice = z.infer<typeof cameraDeviceSchema>;

const selectedSourceSchema = z.object({
  id: z.string(),
  kind: z.enum(["window", "screen"]),
  name: z.string(),
  nativeWindowId: z.number().optional().catch(undefined),
  appName: z.string().optional().catch(undefined),
  bundleId: z.string().optional().catch(undefined),
  processId: z.number().optional().catch(undefined),
});
export type SelectedSource = z.infer<typeof selectedSourceSchema>;

/** The bounds are for what is chosen anew: a stored number stays as it is. */
const seconds = (initial: number, least: number, most: number) =>
  z
    .int()
    .min(least)
    .max(most)
    .catch(({ input }) => z.number().safeParse(input).data ?? initial);

/** Regions come from fractions of a pixel grid, so their far edge may pass 1 by a rounding error. */
const FAR_EDGE = 1.001;

const storedRegionSchema = captureRegionSchema.refine(
  ({ x, y, width, height }) =>
    Math.min(x, y) >= 0 && Math.min(width, height) > 0 && Math.max(x + width, y + height) <= FAR_EDGE,
);

/**
 * Every setting: what may be chosen, and in `catch` what holds until then or in place of a damaged value. The type,
 * the defaults, the check of the page's changes and the reading of the state file follow from this.
 */
export const settingsSchema = z.object({
  /** "on-trade" writes footage only while a trade runs; "rolling" keeps a ring of the last `bufferSeconds`. */
  recordMode: z.enum(["on-trade", "rolling"]).catch("on-trade"),
  bufferSeconds: seconds(180, 30, 1800),
  /** Footage kept before the entry; "rolling" only. */
  preRollSeconds: seconds(15, 3, 300),
  postRollSeconds: seconds(5, 1, 120),
  segmentSeconds: seconds(10, 2, 30),
  captureFps: z.literal([30, 60]).catch(60),
  microphoneEnabled: z.boolean().catch(false),
  cameraEnabled: z.boolean().catch(false),
  /** Absent: the system's default camera. */
  cameraDevice: cameraDeviceSchema.optional().catch(undefined),
  launchAtLogin: z.boolean().catch(false),
  /** No choice: trades are detected in every session. */
  autoModeEnabled: z
    .unknown()
    .optional()
    .transform((): boolean => true),
  overlayEnabled: z.boolean().catch(true),
  /** Screen recordings may show the status pill and the region picker. */
  overlayCaptureEnabled: z.boolean().catch(false),
  autoExportEnabled: z.boolean().catch(true),
  cloudRenderingEnabled: z.boolean().catch(false),
  /** The accounts that have switched cloud rendering off here, of which the service has yet to be told. */
  renderingOffUntold: z.array(z.string()).catch([]),
  defaultTemplate: templateSchema.catch("clean"),
  libraryViewMode: z.enum(["grid", "rows"]).catch("grid"),
  exportSettings: z.unknown().optional().transform(lastingExportSettings),
  /** The account for which `exportSettings` may ask for the cloud and for posts; see `exportChoicesOf`. */
  postingAccountId: z.string().optional().catch(undefined),
  guides: z.unknown().optional().transform(normaliseGuideSettings),
  defaultLayoutId: z.string().trim().min(1).optional().catch(undefined),
  captureRegion: storedRegionSchema.optional().catch(undefined),
  /** The capture source of the last session. */
  selectedSource: selectedSourceSchema.optional().catch(undefined),
});
export type AppSettings = z.infer<typeof settingsSchema>;

/** How long it takes to be certain of an entry. Meanwhile the buffer drops its oldest footage. */
const ENTRY_DELAY_SECONDS = 5;

/** How much a "rolling" session really keeps: never less than the pre-roll. */
export const keptSeconds = ({
  bufferSeconds,
  preRollSeconds,
}: Pick<AppSettings, "bufferSeconds" | "preRollSeconds">): number =>
  Math.max(bufferSeconds, preRollSeconds + ENTRY_DELAY_SECONDS);

/** What a session may be started with in place of the settings. */
export const SESSION_CHOICES = {
  bufferSeconds: true,
  preRollSeconds: true,
  postRollSeconds: true,
  segmentSeconds: true,
  captureFps: true,
  microphoneEnabled: true,
} as const;

/** What was chosen for one account sends no other account's clips to the cloud, nor to its public page. */
export function exportChoicesOf(
  { exportSettings, postingAccountId }: Pick<AppSettings, "exportSettings" | "postingAccountId">,
  /** Who is signed in. */
  accountId: string | null,
): AppSettings["exportSettings"] {
  const { exportMode, postToProfile, ...choices } = exportSettings;
  const isOwn = (accountId ?? undefined) === postingAccountId;
  return {
    ...choices,
    postToProfile: isOwn && accountId !== null && postToProfile,
    ...(isOwn && { exportMode }),
  };
}

export const DEFAULT_SETTINGS: Readonly<AppSettings> = settingsSchema.parse({});
