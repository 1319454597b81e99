import { cpus, totalmem } from "node:os";
import { OPENING_DEADLINE_MS } from "#core/cloud/index.ts";
import { assessRenderRequirements } from "#model/exporting/renderRequirements.ts";
import type { Handlers } from "../answering.ts";
import type { Services } from "../services.ts";
import type { CloudExports } from "./cloudExports.ts";
import type { ProjectStates } from "./projectStates.ts";

/** Cloud renders, saved edits, and the recordings of other computers. */
export const cloudRequests = (
  { shell, store, remote }: Services,
  projects: ProjectStates,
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
    projects.save(id, { ...options, exporting: await cloud?.renders.recipeOf(id) }),

  async ensureCloudClipSource(id, { takeLatest } = {}) {
    if (!remote) throw new Error("Sign in to download editable cloud recordings.");
    const clip = store.getClip(id);
    if (!clip || clip.cloudSource) return remote.ensure(id, takeLatest);
    const { revision } = await projects.read(id, OPENING_DEADLINE_MS);
    return revision ? remote.refreshLocalProject(id, takeLatest) : (store.getClip(id) ?? clip);
  },
});
