import { cpus, totalmem } from "node:os";
import { assessRenderRequirements } from "#model/renderRequirements.ts";
import type { Handlers } from "./answering.ts";
import type { Services } from "./services.ts";

/** What the cloud would do for a signed-in account: without one these requests say so. */
export const cloudRequests = ({
  shell,
  store,
}: Services): Handlers<
  | "cloudRenderStatus"
  | "cancelCloudRender"
  | "getClipCloudProjectState"
  | "saveClipCloudEdits"
  | "ensureCloudClipSource"
> => ({
  cloudRenderStatus: () => ({
    jobs: [],
    requirements: assessRenderRequirements(shell.info.platform, cpus().length, totalmem()),
  }),
  cancelCloudRender() {},
  getClipCloudProjectState(clipId) {
    if (!store.getClip(clipId)) throw new Error("That clip is no longer in the library.");
    return { clipId, state: "not-synced" };
  },
  saveClipCloudEdits() {
    throw new Error("Sign in before saving edited changes to the cloud.");
  },
  ensureCloudClipSource() {
    throw new Error("Sign in to download editable cloud recordings.");
  },
});
