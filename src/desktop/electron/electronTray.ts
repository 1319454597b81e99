/*
 * Puts an icon with tooltip and click handler into the system's tray, and returns the means to
 * replace its menu and remove it.
 */
import { Menu, Tray as NativeTray, nativeImage } from "electron";
import type { Tray, TrayOptions } from "../shell.ts";
import { menuEntry } from "./translations.ts";

export function createTray({ icon, iconSize, templateIcon = false, tooltip, click }: TrayOptions): Tray {
  const source = nativeImage.createFromPath(icon);
  const image = nativeImage.createEmpty();
  for (const scaleFactor of [1, 2]) {
    // An `iconSize` of 16 gives 16 pixels at scale 1 and 32 at scale 2, keeping the icon sharp on
    // dense displays.
    const pixels = iconSize * scaleFactor;
    image.addRepresentation({
      scaleFactor,
      buffer: source.resize({ width: pixels, height: pixels }).toPNG(),
    });
  }
  image.setTemplateImage(templateIcon);

  const tray = new NativeTray(image);
  tray.setToolTip(tooltip);
  // macOS tells a click also when it opens the menu.
  if (process.platform !== "darwin") tray.on("click", () => click());
  return {
    setMenu: (items) => tray.setContextMenu(Menu.buildFromTemplate(items.map(menuEntry))),
    destroy: () => tray.destroy(),
  };
}
