import { cpus, totalmem } from "node:os";
import { assessRenderRequirements } from "#model/exporting/renderRequirements.ts";
import type { Handlers } from "../answering.ts";
import type { Services } from "../services.ts";
import type { CloudExports } from "./cloudExports.ts";
import type { LatestEdits } from "./latestEdits.ts";
import type { ProjectStates } from "./projectStates.ts";

/** Cloud renders, saved edits, and the recordings of other computers. */
export const cloudRequests = (
  { shell, clips }: Services,
  projects: ProjectStates,
  latest: LatestEdits,
  cloud: CloudExports | undefined,
): Handlers<
  | "cloudRenderStatus"
  | "cancelCloudRender"
  | "getClipCloudProjectState"
  | "saveClipCloudEdits"
  | "ensureCloudClipSource"
> => ({
  cloudRenderStatus: async () => ({
    ...((await cloud?.renders.snapshot()) ?? { jobs: [] }),
    requirements: assessRenderRequirements(shell.info.platform, cpus().length, totalmem()),
  }),
  cancelCloudRender: async (id) => cloud?.renders.cancel(id),
  getClipCloudProjectState: (id) => projects.read(id),
  saveClipCloudEdits: async (id, options) =>
    projects.save(id, { ...options, exporting: await cloud?.renders.unsettledEdits(id) }),

  async ensureCloudClipSource(id, { takeLatest, beforeSharing } = {}) {
    if (!beforeSharing) return latest.open(id, takeLatest);
    await latest.bring([id]);
    return clips.latest(id);
  },
});
