import { statSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";

export type MediaProgram = "ffmpeg" | "ffprobe";

/** How a program is looked for; each operation can be replaced. */
interface BinaryProbe {
  /** The path of a file inside a development package, when both exist. */
  resolvePackageFile(file: string): string | undefined;
  /** The program path that a development package exports. */
  readPackageExport(name: string): string | undefined;
  isFile(path: string): boolean;
  join(...pieces: string[]): string;
}

export interface BinaryLookup {
  platform: string;
  arch: string;
  packaged: boolean;
  resourcesPath?: string;
  /** The program that the development package of a static ffmpeg build reports. */
  ffmpegStaticPath?: string;
  probe?: Partial<BinaryProbe>;
}

export interface BinaryResolution {
  name: MediaProgram;
  /** Absent only when an installed build lacks the program. */
  path?: string;
  source: "packaged" | "module" | "path";
  tried: string[];
  problem?: string;
  warning?: string;
}

export interface MediaBinaries {
  ffmpeg: BinaryResolution;
  ffprobe: BinaryResolution;
  problems: string[];
  warnings: string[];
}

type Candidate = { type: "file" | "package-file" | "package-export"; path: string };

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

const require = createRequire(import.meta.url);
const defaultProbe: BinaryProbe = {
  resolvePackageFile(file) {
    try {
      return require.resolve(file);
    } catch {
      return undefined;
    }
  },
  readPackageExport(name) {
    try {
      const exported: unknown = require(name);
      const path = typeof exported === "string" ? exported : (exported as { path?: unknown } | null)?.path;
      return typeof path === "string" ? path : undefined;
    } catch {
      return undefined;
    }
  },
  isFile,
  join,
};

const executableName = (name: MediaProgram, platform: string): string =>
  platform === "win32" ? `${name}.exe` : name;

/** Both media programs: an installed build must carry them, a development run takes what it finds. */
export function resolveMediaBinaries(lookup: BinaryLookup): MediaBinaries {
  const ffmpeg = resolveBinary("ffmpeg", lookup);
  const ffprobe = resolveBinary("ffprobe", lookup);
  const said = (kind: "problem" | "warning") =>
    [ffmpeg[kind], ffprobe[kind]].filter((text) => text !== undefined);
  return { ffmpeg, ffprobe, problems: said("problem"), warnings: said("warning") };
}

export function resolveBinary(name: MediaProgram, lookup: BinaryLookup): BinaryResolution {
  const probe = { ...defaultProbe, ...lookup.probe };
  const executable = executableName(name, lookup.platform);
  if (lookup.packaged) {
    if (!lookup.resourcesPath)
      return { name, source: "packaged", tried: [], problem: describeMissingBinary(executable, []) };
    const path = probe.join(lookup.resourcesPath, "bin", executable);
    const tried = [path];
    if (probe.isFile(path)) return { name, path, source: "packaged", tried };
    return { name, source: "packaged", tried, problem: describeMissingBinary(executable, tried) };
  }

  const tried: string[] = [];
  for (const candidate of developmentCandidates(name, executable, lookup)) {
    tried.push(candidate.path);
    const path = locate(candidate, probe);
    if (path && probe.isFile(path)) return { name, path, source: "module", tried };
  }
  return {
    name,
    path: executable,
    source: "path",
    tried: [...tried, `${executable} (PATH)`],
    warning: `No bundled ${executable} was found, so Velmora will use whatever program of that name is on the search path.`,
  };
}

function developmentCandidates(name: MediaProgram, executable: string, lookup: BinaryLookup): Candidate[] {
  const { platform, arch, ffmpegStaticPath } = lookup;
  if (name === "ffmpeg")
    return [
      ...(ffmpegStaticPath ? [{ type: "file", path: ffmpegStaticPath } as const] : []),
      { type: "package-file", path: `ffmpeg-static/${executable}` },
    ];
  const installer: Candidate[] = [
    { type: "package-file", path: `@ffprobe-installer/${platform}-${arch}/${executable}` },
    { type: "package-export", path: "@ffprobe-installer/ffprobe" },
  ];
  // The static package's macOS program is built for Intel processors only.
  if (platform === "darwin" && arch === "arm64") return installer;
  return [
    ...installer,
    { type: "package-file", path: `ffprobe-static/bin/${platform}/${arch}/${executable}` },
    { type: "package-export", path: "ffprobe-static" },
  ];
}

function locate({ type, path }: Candidate, probe: BinaryProbe): string | undefined {
  if (type === "file") return path;
  return type === "package-file" ? probe.resolvePackageFile(path) : probe.readPackageExport(path);
}

function describeMissingBinary(executable: string, tried: string[]): string {
  const places = tried.length > 0 ? `\n\nLooked in:\n${tried.map((path) => `  ${path}`).join("\n")}` : "";
  return `Velmora cannot start: the bundled "${executable}" is missing from this installation. The program is copied into the installation when the application is packaged, so this build was produced without it and cannot cut or verify a single clip. Reinstall Velmora from a complete build.${places}`;
}
