import { z } from "zod";
import type { CloudClipProject } from "#contract/service/clips.ts";
import { type AccountApiClient, type CallOptions, DesktopApiError, isGone } from "#core/account/index.ts";

export const PROJECT_DEADLINE_MS = 30_000;
/** How long the opening of a clip that is on this computer waits to learn of newer edits. */
export const OPENING_DEADLINE_MS = 3000;
export const INVALID_DETAILS = "The cloud returned invalid editable project details.";

const recording = z.looseObject({ sha256: z.string() });
const outline = z.looseObject({
  revision: z.int().min(1),
  inputs: z.array(z.looseObject({})),
  source: recording,
  camera: recording.nullish(),
});

/** An answer that has the outline of a project; recipe and inputs are still to be checked by whoever uses them. */
export function checkedProject(answer: CloudClipProject): CloudClipProject {
  if (outline.safeParse(answer).success) return answer;
  throw new DesktopApiError({ code: "invalid_response", message: INVALID_DETAILS });
}

export const readCloudProject = (
  api: Pick<AccountApiClient, "call">,
  clipId: string,
  options?: CallOptions,
): Promise<CloudClipProject> =>
  api.call(async (client) =>
    checkedProject(await client.getClipProject(clipId, { totalTimeoutMs: PROJECT_DEADLINE_MS, ...options })),
  );

/** Null when the clip has none. */
export const findCloudProject = (
  ...asked: Parameters<typeof readCloudProject>
): Promise<CloudClipProject | null> =>
  readCloudProject(...asked).catch((thrown) => (isGone(thrown) ? null : Promise.reject(thrown)));
