import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { Handlers } from "../answering.ts";
import type { Services } from "../services.ts";

const MIB = 1024 * 1024;
const PICKED_IMAGE_MAX_BYTES = 24 * MIB;
const IMAGE_CONTENT_TYPES: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  webp: "image/webp",
};

/** Lets the user choose a picture; the page sees its bytes, never its path. */
export const imageRequests = ({ shell, mainWindow }: Services): Handlers<"pickImageFile"> => ({
  async pickImageFile() {
    const { paths } = await shell.showOpenDialog(
      {
        title: "Choose a profile picture",
        filters: [{ name: "Images", extensions: Object.keys(IMAGE_CONTENT_TYPES) }],
      },
      mainWindow.current,
    );
    const path = paths[0];
    if (!path) return null;
    const contentType = IMAGE_CONTENT_TYPES[path.slice(path.lastIndexOf(".") + 1).toLowerCase()];
    if (!contentType) throw new Error("That file is not a PNG, JPEG or WebP picture.");
    const { size } = await stat(path);
    if (size > PICKED_IMAGE_MAX_BYTES)
      throw new Error(
        `That picture is ${Math.round(size / MIB)} MB. Choose one under ${PICKED_IMAGE_MAX_BYTES / MIB} MB.`,
      );
    const bytes = await readFile(path);
    return {
      dataUrl: `data:${contentType};base64,${bytes.toString("base64")}`,
      name: basename(path),
      bytes: bytes.length,
    };
  },
});
