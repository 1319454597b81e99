import type { OpenDialogOptions } from "../../shell.ts";
import type { ChromiumWindow } from "../chromiumWindow.ts";

/** The desktop's own file dialog, which Chromium opens for a file field. Answers nothing when it is dismissed. */
export async function chooseFile(window: ChromiumWindow, options: OpenDialogOptions): Promise<string[]> {
  const endings = (options.filters ?? []).flatMap((filter) =>
    filter.extensions.map((ending) => `.${ending}`),
  );
  const { frameTree } = await window.command<{ frameTree: { frame: { id: string } } }>("Page.getFrameTree");
  // A world of its own, so that the page's scripts neither see the field nor can change it.
  const world = await window.command<{ executionContextId: number }>("Page.createIsolatedWorld", {
    frameId: frameTree.frame.id,
    worldName: "velmora-dialog",
  });
  const { result } = await window.command<{ result: { objectId?: string } }>("Runtime.evaluate", {
    contextId: world.executionContextId,
    userGesture: true,
    awaitPromise: true,
    expression: `new Promise((resolve) => {
      const field = document.createElement("input");
      field.type = "file";
      field.accept = ${JSON.stringify(endings.join(","))};
      field.onchange = () => resolve(field.files[0]);
      field.oncancel = () => resolve(null);
      field.click();
    })`,
  });
  if (!result.objectId) return [];
  const { path } = await window.command<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
  return [path];
}
