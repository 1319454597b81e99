import { isPassing, toDesktopApiError } from "#core/account/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { isNewerDesign } from "#model/layouts/designAge.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { checkedProject, PROJECT_DEADLINE_MS } from "../project/savedProject.ts";
import { editsPending, isSavedWith } from "../sources/receipt.ts";
import type { AccountClips } from "./accountClips.ts";
import { readSavedEdit, savedLayoutOf } from "./savedEdit.ts";

/**
 * The other computers learn of a layout's new design with any clip that is saved with it. Where this one saves none of them,
 * a clip that was never opened here takes it there: in its project nothing else changes.
 */
export async function sendNewsOfDesigns(owned: AccountClips): Promise<void> {
  const { accountId, refusedDesigns } = owned;
  const { store, layouts } = owned.use;
  const listed = store
    .getClips(({ cloudSource }) => cloudSource?.accountId === accountId && Boolean(cloudSource.savedLayout))
    .filter(({ id }) => !refusedDesigns.has(id));
  for (const layout of layouts.getLayouts()) {
    const savedOf = ({ cloudSource }: ClipRecord) => cloudSource!.savedLayout!;
    const shown = listed.filter((clip) => savedOf(clip).id === layout.id);
    const [messenger] = shown;
    const isKnown = shown.some((clip) => !isNewerDesign(layout, savedOf(clip)));
    const isToldAnyway = () =>
      store.getClips(isSavedWith(layout.id)).some((clip) => !editsPending(clip, accountId));
    if (!messenger || isKnown || isToldAnyway()) continue;
    await sendWith(owned, messenger.id, layout).catch((error) => {
      // The next listing goes on with it.
      if (toDesktopApiError(error).status < 400 || isPassing(toDesktopApiError(error))) throw error;
      refusedDesigns.add(messenger.id);
    });
  }
}

async function sendWith(owned: AccountClips, id: string, layout: ClipLayout): Promise<void> {
  const { account } = owned.use;
  await owned.within(PROJECT_DEADLINE_MS, async (signal) => {
    const saved = await readSavedEdit(owned, id, signal);
    const { project, recipe } = saved;
    let { revision } = project;
    let savedLayout = savedLayoutOf(saved);
    if (recipe.layout?.id === layout.id && isNewerDesign(layout, recipe.layout)) {
      const body = {
        recipe_version: 1,
        recipe: { ...(project.recipe as object), layout },
        inputs: project.inputs,
        source_checksum_sha256: project.source.sha256,
        camera_checksum_sha256: project.camera?.sha256,
        expected_revision: revision,
      } as const;
      const answer = await account.api.call((client) => client.putClipProject(id, body, { signal }));
      revision = checkedProject(answer).revision;
      savedLayout = savedLayoutOf({ recipe: { ...recipe, layout } });
    }
    const known = owned.find(id);
    if (known)
      await owned.change(id, {
        cloudSource: { ...known.cloudSource, latestProjectRevision: revision, savedLayout },
      });
  });
}
