import { z } from "zod";
import type { CloudRenderJob } from "#contract/service/renders.ts";
import { fileFacts } from "#core/library/index.ts";
import { exportResolutionOutcomeSchema, normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import type { ExportResult } from "../exportResult.ts";

/** A fact that a finished video can do without. */
const dispensable = <T>(schema: z.ZodType<T>) => schema.optional().catch(undefined);

const jobResultSchema = z.object({
  verified: z.object({
    durationSeconds: z.number(),
    width: z.number().positive(),
    height: z.number().positive(),
    codec: z.string().catch(""),
    frameCount: dispensable(z.number()),
  }),
  resolution: exportResolutionOutcomeSchema.extend({ note: dispensable(z.string()) }),
  settings: z.looseObject({}).transform(normalizeExportSettings),
  pipeline: z.enum(["chunked", "legacy"]).catch("legacy"),
  warnings: dispensable(z.array(z.string())),
});

/** What the service says of a job's video, in a form that the library can read again. */
export async function cloudResult(
  job: Pick<CloudRenderJob, "result">,
  outputPath: string,
): Promise<ExportResult> {
  const facts = jobResultSchema.safeParse(job.result).data;
  if (!facts) throw new Error("The cloud returned an incomplete render result.");
  return { ...facts, outputPath, ...(await fileFacts(outputPath)) };
}
