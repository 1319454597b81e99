import { z } from "zod";
import { canonicalJson } from "#model/canonicalJson.ts";
import { SHA256_HEX } from "../storage/checksums.ts";
import { type RecordedMedia, recordedMediaOf } from "./recipe.ts";
import { CLOUD_INPUT_ID, CLOUD_MAX_INPUTS } from "./recipeSchema.ts";

/** The files that a recipe refers to. */

export const MAX_INPUT_BYTES = 1024 ** 3;
export const MAX_PROJECT_BYTES = 2 * MAX_INPUT_BYTES;

/** One file, as the service is told of it. */
const inputDescription = z.object({
  id: z.string().regex(CLOUD_INPUT_ID),
  role: z.custom<"segment" | "init" | "source" | "camera">(),
  bytes: z.int().positive(),
  sha256: z.string().regex(SHA256_HEX),
  content_type: z.custom<string>(),
});
export type InputDescription = z.infer<typeof inputDescription>;

export interface CloudRenderInput extends InputDescription {
  /** Never sent. Empty for a recording that is only in the cloud. */
  localPath: string;
}

export const describeInput = ({ id, role, bytes, sha256, content_type }: InputDescription) => ({
  id,
  role,
  bytes,
  sha256,
  content_type,
});

export const videoContentType = (path: string) => (/\.webm$/i.test(path) ? "video/webm" : "video/mp4");

/** Equal for the same source recordings, described the same way. */
export const originalSourceFingerprint = (clip: RecordedMedia, inputs: readonly unknown[]): string =>
  canonicalJson({ ...recordedMediaOf(clip), inputs: (inputs as InputDescription[]).map(describeInput) });

/** The inputs of a project that the service answered, once they can be trusted. */
export function readSavedInputs(
  clip: RecordedMedia,
  saved: unknown,
  maxBytes: number,
  refusal: (fault: "list" | "description" | "reference") => Error,
): InputDescription[] {
  if (!Array.isArray(saved) || saved.length === 0 || saved.length > CLOUD_MAX_INPUTS) throw refusal("list");
  const inputs = inputDescription.array().safeParse(saved).data ?? [];
  const references = new Set(inputs.map(({ id }) => `input:${id}`));
  const totalBytes = inputs.reduce((sum, { bytes }) => sum + bytes, 0);
  if (references.size < saved.length || totalBytes > maxBytes) throw refusal("description");
  const fragments = clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
  if ([...fragments, clip.rawPath, clip.webcamPath].some((wanted) => wanted && !references.has(wanted)))
    throw refusal("reference");
  return inputs;
}
