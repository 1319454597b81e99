import { fontStack, resolveExportFontFamily } from "#model/captions/fonts.ts";

/** The faces in which an export on this computer draws a text of this family. */
export function exportFonts(family: string): string {
  const { platform = "other" } = document.documentElement.dataset;
  const system = platform === "other" ? "linux" : platform;
  return fontStack(resolveExportFontFamily(family, system), system);
}
