/**
 * A clip may come from anybody, and the name of a file says nothing of what it holds: a playlist would lead ffmpeg to
 * other files of this computer. So every input is read as a recording, unless it names its format itself, as our own lists
 * do.
 */

export const RECORDINGS = "mov,matroska";
/** Files of this computer, and parts of them. */
export const PROTOCOLS = ["-protocol_whitelist", "file,concatf,subfile"] as const;
const AS_RECORDING = [...PROTOCOLS, "-format_whitelist", RECORDINGS];

/** The arguments of ffmpeg or ffprobe, with what each of their inputs may be. */
export function withKnownFormats(args: readonly string[]): string[] {
  let begin = 0;
  return args.flatMap((arg, index) => {
    if (arg !== "-i") return [arg];
    const options = args.slice(begin, index);
    begin = index + 2;
    return options.includes("-f") ? [arg] : [...AS_RECORDING, arg];
  });
}
