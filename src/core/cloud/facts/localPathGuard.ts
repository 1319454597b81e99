import { homedir } from "node:os";
import { isAbsolute } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { UploadError } from "../storage/uploadError.ts";

const PATH_SIGNS = [
  /^[a-z]:[/\\]/i,
  /^~|~\//,
  /^file:/,
  /\\/,
  /\/(Users|home)\//,
  /\.(m4s|mp4|mov|json|jpe?g|png|webm)$/i,
];

/** The ticker is the one text of a request that the trader may have typed. */
const PATH_AS_TICKER =
  "This clip's ticker reads like a file path, and those are never sent. Change it in the editor.";

/** Answers the request once it is sure that none of its texts tells anything of this computer's folders. */
export function withoutLocalDetails<Request>(request: Request, clip: ClipRecord): Request {
  const roots = localRootsFor(clip);
  const refuse = (what: string) =>
    new UploadError("rejected", PATH_AS_TICKER, {
      remedy: "ticker",
      cause: new Error(`CloudClip DTO would carry a local ${what}`),
    });
  for (const text of collectStrings(request)) {
    if (looksLikePath(text)) throw refuse(`path-like value: ${redact(text)}`);
    if (roots.some((root) => text.includes(root))) throw refuse(`location: ${redact(text)}`);
  }
  return request;
}

const looksLikePath = (text: string) => isAbsolute(text) || PATH_SIGNS.some((sign) => sign.test(text));

function localRootsFor(clip: ClipRecord): string[] {
  const roots = [
    safeHomedir(),
    clip.vault?.directory,
    clip.rawPath,
    clip.exportPath,
    clip.manifestPath,
    clip.thumbnailPath,
    clip.webcamPath,
    clip.lastExport?.outputPath,
    ...clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
  ];
  return [...new Set(roots)].filter((root): root is string => Boolean(root));
}

function safeHomedir(): string | undefined {
  try {
    return homedir();
  } catch {
    return undefined;
  }
}

function collectStrings(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(collectStrings) : [];
}

const redact = (text: string) =>
  text.length <= 12 ? "•".repeat(text.length) : `${text.slice(0, 6)}…(${text.length} chars)`;
