import { isPassing, toDesktopApiError } from "#core/account/index.ts";
import type { ListedClip } from "#model/clip.ts";
import { isNewerDesign } from "#model/layouts/designAge.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { parseCloudProjectRecipe } from "../project/recipe.ts";
import { checkedProject, PROJECT_DEADLINE_MS } from "../project/savedProject.ts";
import { hasStaleProject, isSavedWith } from "../sources/receipt.ts";
import type { AccountClips } from "./accountClips.ts";
import { savedLayoutOf, settledEdit } from "./savedEdit.ts";

/**
 * The other computers learn of a layout's new design with any clip that is saved with it. Until this one has saved any, a
 * clip that was never opened here takes it there: in its project nothing else changes.
 */
export async function sendNewsOfDesigns(owned: AccountClips): Promise<void> {
  const { accountId, refusedNews } = owned;
  const { store, layouts } = owned.use;
  const listed = store.listClips(
    ({ id, cloudSource }) =>
      cloudSource?.accountId === accountId && Boolean(cloudSource.savedLayout) && !refusedNews.has(id),
  );
  for (const layout of layouts.getLayouts()) {
    const savedOf = ({ cloudSource }: ListedClip) => cloudSource!.savedLayout!;
    const shown = listed.filter((clip) => savedOf(clip).id === layout.id);
    const [messenger] = shown;
    const isKnown = shown.some((clip) => !isNewerDesign(layout, savedOf(clip)));
    // A clip whose copy was deleted, or whose edit waits to be saved, takes it nowhere.
    const isTold = () =>
      store.listClips(isSavedWith(layout.id, accountId)).some((clip) => !hasStaleProject(clip, accountId));
    if (!messenger || isKnown || isTold()) continue;
    await sendWith(owned, messenger.id, layout).catch((error) => {
      // The next listing goes on with it.
      if (toDesktopApiError(error).status < 400 || isPassing(toDesktopApiError(error))) throw error;
      refusedNews.add(messenger.id);
    });
  }
}

async function sendWith(owned: AccountClips, id: string, layout: ClipLayout): Promise<void> {
  const { account } = owned.use;
  await owned.within(PROJECT_DEADLINE_MS, async (signal) => {
    const saved = await settledEdit(owned, id, signal);
    const { project, recipe } = saved;
    let { revision } = project;
    let savedLayout = savedLayoutOf(saved);
    if (recipe.layout?.id === layout.id && isNewerDesign(layout, recipe.layout)) {
      const redesigned = withDesign(project.recipe, layout);
      if (!redesigned) return void owned.refusedNews.add(id);
      const body = {
        recipe_version: 1,
        recipe: redesigned,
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
    if (!known) return;
    const cloudSource = { ...known.cloudSource, latestProjectRevision: revision, savedLayout };
    await owned.change(id, { cloudSource });
  });
}

/** Undefined when the cloud takes no such layout. The rest stays as it was saved, also what only a newer build knows. */
function withDesign(recipe: unknown, layout: ClipLayout): object | undefined {
  try {
    const redesigned = { ...(recipe as object), layout };
    return { ...redesigned, layout: parseCloudProjectRecipe(redesigned).layout };
  } catch {
    return undefined;
  }
}
