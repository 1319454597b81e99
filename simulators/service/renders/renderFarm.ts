/*
 * Turns a recipe and its footage into finished files in storage. `render` makes a working folder,
 * links the footage into it, puts those paths into the clip and has the render service write its
 * output there. What must last is linked into storage by `keep` before the folder is removed. The
 * render service receives `start` as its way to spawn programs, which lets `stop` kill those that
 * run and prevent new ones.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { linkSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { sha256Of } from "#core/common/index.ts";
import { RenderService } from "#core/render/index.ts";
import { type ClipRecord, clipSchema, templateSchema } from "#model/clip.ts";
import { exportSettingsSchema } from "#model/exporting/exportSettings.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import type { ObjectStore, StoredFile } from "../library/objectStore.ts";

/**
 * A recipe keeps the trades of a merged clip in its automatic edit, and the application's clip keeps them beside that.
 */
const recipeClipSchema = z
  .looseObject({ autoEdit: z.looseObject({}).optional() })
  .transform((clip) => ({ ...clip, merge: clip.autoEdit?.merge }) as z.input<typeof clipSchema>)
  .pipe(clipSchema);

export const recipeSchema = z.strictObject({
  generatePreview: z.boolean().optional(),
  clip: recipeClipSchema,
  template: templateSchema,
  layout: z.custom<ClipLayout>().optional(),
  settings: exportSettingsSchema,
});
export type Recipe = z.infer<typeof recipeSchema>;

/** A job's footage: its inputs by id, or the recordings that a cloud library keeps for editing. */
export type Footage =
  | { type: "inputs"; files: Map<string, StoredFile> }
  | { type: "library"; source: StoredFile; camera?: StoredFile };

/** Renders with the application's own engine, from nothing but a recipe and the files that storage holds. */
export class RenderFarm {
  /**
   * Only those still running; each is taken out when it closes.
   */
  private readonly programs = new Set<ChildProcess>();
  private stopped = false;

  constructor(private readonly storage: ObjectStore) {}

  /** Answers the finished video with its facts, and the recordings of chart and camera that an editor needs. */
  async render(recipe: Recipe, footage: Footage, onProgress: (ratio: number) => void) {
    // The folder lies within storage's own, which keeps both on one file system. Hard links, used
    // here in both directions, can't cross to another.
    const folder = this.storage.newPath();
    mkdirSync(folder);
    try {
      const renderer = new RenderService({ tempRoot: folder, spawn: (...call) => this.start(...call) });
      const clip = withFootage(recipe.clip, footage, folder);
      const { template, layout, settings } = recipe;
      const path = join(folder, "final.mp4");
      const report = ({ ratio }: { ratio: number }) => onProgress(ratio);
      // The two paths are kept out of the result, since `final.mp4` in this folder is gone once
      // `render` returns.
      const {
        outputPath: _output,
        thumbnailPath: _still,
        ...result
      } = await (layout
        ? renderer.renderClipWithLayout(clip, layout, path, report, settings)
        : renderer.renderClip(clip, template, path, report, settings));
      // A clip with a whole recording already has its preview. Otherwise the renderer makes one,
      // which has to happen while the linked footage is still in place.
      const joined =
        clip.rawPath ?? (await renderer.materializeClipPreview(clip, join(folder, "all.mp4"))).path;
      const camera = clip.webcamPath ? this.keep(clip.webcamPath) : undefined;
      return { result, final: this.keep(path), preview: this.keep(joined), camera };
    } finally {
      // Runs after a failure, too. It deletes only this folder's names for the files: footage and
      // kept results are hard links, so their bytes remain under storage's names.
      rmSync(folder, { recursive: true, force: true });
    }
  }

  stop(): void {
    // Set before the kill, so that a render that goes on to its next program is stopped by the
    // error in `start`.
    this.stopped = true;
    for (const program of this.programs) program.kill("SIGKILL");
  }

  private start(command: string, args: readonly string[], { stdout }: { stdout: "ignore" | "pipe" }) {
    if (this.stopped) throw new Error("The service has stopped.");
    const program = spawn(command, args, { stdio: ["ignore", stdout, "pipe"], windowsHide: true });
    this.programs.add(program);
    return program.once("close", () => this.programs.delete(program));
  }

  /**
   * Links the file into storage under a new path, so it outlives the working folder. The type
   * follows from the extension, the reverse of what `place` does, so a camera recording in WebM
   * keeps its type on the way through.
   */
  private keep(path: string): StoredFile {
    const bytes = readFileSync(path);
    const checksum_sha256 = sha256Of(bytes);
    const content_type = path.endsWith(".webm") ? "video/webm" : "video/mp4";
    return this.storage.copy({ path, size: bytes.length, checksum_sha256, content_type });
  }
}

/** The recipe's clip with files in place of its input references. */
function withFootage(clip: ClipRecord, footage: Footage, folder: string): ClipRecord {
  const place = (name: string, file: StoredFile) => {
    const path = join(folder, name + (file.content_type === "video/webm" ? ".webm" : ".mp4"));
    linkSync(file.path, path);
    return path;
  };
  // A library holds one whole recording, so the segments are emptied and `rawPath` takes their
  // place. The camera is used only if the recipe's clip has one and the library holds it, too.
  if (footage.type === "library") {
    const webcamPath = clip.webcamPath && footage.camera && place("camera", footage.camera);
    return { ...clip, segments: [], rawPath: place("source", footage.source), webcamPath };
  }
  // The input with the id `a1` is called `input:a1` in the recipe and becomes `input-a1.mp4` or
  // `input-a1.webm` on disk.
  const paths = new Map([...footage.files].map(([id, file]) => [`input:${id}`, place(`input-${id}`, file)]));
  // Each path in the recipe must be such a reference. Any other text fails the render and doesn't
  // reach the renderer as a path.
  const pathOf = (reference: string) => {
    const path = paths.get(reference);
    if (!path) throw new Error("The recipe names an input that the job does not have.");
    return path;
  };
  return {
    ...clip,
    segments: clip.segments.map((segment) => ({
      ...segment,
      path: pathOf(segment.path),
      initializationPath: pathOf(segment.initializationPath),
    })),
    rawPath: clip.rawPath && pathOf(clip.rawPath),
    webcamPath: clip.webcamPath && pathOf(clip.webcamPath),
  };
}
