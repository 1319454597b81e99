/**
 * Finds the fragments of a recorded file that are whole, whatever became of the rest: a file may end in the middle of one,
 * and a power failure leaves zeros in the place of others.
 */

/** A part of the file that can be decoded with nothing but the initialization segment before it. */
interface Mp4Fragment {
  /** In bytes of the file. */
  from: number;
  to: number;
  /** Seconds on the recorder's clock. */
  start: number;
  end: number;
}

export interface RecordedTrack {
  timescale: number;
  /** How many bytes tell the length of each piece of an H.264 picture; absent for another codec. */
  lengthBytes?: number;
}

/** Nothing when the initialization itself is damaged. */
export function readTrack(initialization: Buffer): RecordedTrack | undefined {
  const header = initialization.indexOf("mdhd");
  const isWhole = [...boxesIn(initialization, 0, initialization.length)].at(-1)?.to === initialization.length;
  if (header < 0 || !isWhole) return undefined;
  const timescale = initialization.readUInt32BE(header + (initialization[header + 4] === 1 ? 24 : 16));
  const h264 = initialization.indexOf("avcC");
  const lengthBytes = h264 < 0 ? undefined : (initialization[h264 + 8]! & 3) + 1;
  return timescale > 0 ? { timescale, lengthBytes } : undefined;
}

interface FoundFragments {
  fragments: Mp4Fragment[];
  /** No byte is damaged before the first fragment, or behind the last. */
  beginsWell: boolean;
  endsWell: boolean;
  isWhole: boolean;
}

export function wholeFragments(file: Buffer, track: RecordedTrack): FoundFragments {
  const fragments: Mp4Fragment[] = [];
  let next = file.indexOf("moof");
  while (next >= 4) {
    const fragment = readFragment(file, next - 4, track);
    if (fragment) fragments.push(fragment);
    next = file.indexOf("moof", fragment ? fragment.to : next + 4);
  }
  const boxes = [...boxesIn(file, 0, file.length)];
  const beginsWell = boxes.find(({ type }) => type === "moof")?.start === fragments[0]?.from;
  const endsWell = fragments.at(-1)?.to === file.length;
  const isWhole =
    boxes.at(-1)?.to === file.length &&
    boxes.filter(({ type }) => type === "moof").length === fragments.length;
  return { fragments, beginsWell, endsWell, isWhole };
}

interface Box {
  type: string;
  start: number;
  /** Where its content begins. */
  from: number;
  to: number;
}

function* boxesIn(file: Buffer, from: number, to: number): Generator<Box> {
  for (let at = from; at + 8 <= to; ) {
    const isLong = file.readUInt32BE(at) === 1 && at + 16 <= to;
    const size = isLong ? Number(file.readBigUInt64BE(at + 8)) : file.readUInt32BE(at);
    const header = isLong ? 16 : 8;
    if (size < header || at + size > to) return;
    yield { type: file.toString("latin1", at + 4, at + 8), start: at, from: at + header, to: at + size };
    at += size;
  }
}

/** The next "moof" and "mdat" box. There may be others between them. */
function indexAndMedia(file: Buffer, from: number): Box[] {
  const found: Box[] = [];
  for (const box of boxesIn(file, from, file.length)) {
    if (box.type === "moof" || box.type === "mdat") found.push(box);
    if (found.length === 2) break;
  }
  return found;
}

function readFragment(file: Buffer, from: number, track: RecordedTrack): Mp4Fragment | undefined {
  const [index, media] = indexAndMedia(file, from);
  if (!index || media?.type !== "mdat") return undefined;
  try {
    const samples = readSamples(file, index, from);
    const isWhole = samples.list.every(
      ({ at, size }) =>
        at >= media.from &&
        at + size <= media.to &&
        (!track.lengthBytes || isPicture(file, at, size, track.lengthBytes)),
    );
    if (!isWhole || samples.list.length === 0) return undefined;
    const start = samples.start / track.timescale;
    return { from, to: media.to, start, end: start + samples.duration / track.timescale };
  } catch (error) {
    // Damaged numbers may point outside the file.
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}

/** Whether the bytes are an H.264 picture: a row of pieces, each after its length. */
function isPicture(file: Buffer, at: number, size: number, lengthBytes: number): boolean {
  let next = at;
  while (next + lengthBytes < at + size) {
    const length = file.readUIntBE(next, lengthBytes);
    if (length === 0) return false;
    next += lengthBytes + length;
  }
  return next === at + size;
}

/** What the index of a fragment tells of its pictures, in units of the track's timescale. */
function readSamples(file: Buffer, index: Box, fragmentStart: number) {
  const list: { at: number; size: number }[] = [];
  let [start, duration] = [0, 0];
  const track = [...boxesIn(file, index.from, index.to)].find(({ type }) => type === "traf");
  let defaults = { duration: 0, size: 0 };
  for (const { type, from } of track ? boxesIn(file, track.from, track.to) : []) {
    const flags = file.readUIntBE(from + 1, 3);
    const fields = fieldReader(file, from + 4, flags);
    if (type === "tfhd") {
      fields.skip(4);
      fields.skip(8, 0x1);
      fields.skip(4, 0x2);
      defaults = { duration: fields.read(0x8) ?? 0, size: fields.read(0x10) ?? 0 };
    }
    if (type === "tfdt")
      start = file[from] === 1 ? Number(file.readBigUInt64BE(from + 4)) : file.readUInt32BE(from + 4);
    if (type !== "trun") continue;
    const count = fields.read()!;
    if (count > file.length) throw new RangeError("There cannot be so many pictures");
    let at = fragmentStart + (fields.read(0x1) ?? 0);
    fields.skip(4, 0x4);
    for (let sample = 0; sample < count; sample++) {
      duration += fields.read(0x100) ?? defaults.duration;
      const size = fields.read(0x200) ?? defaults.size;
      fields.skip(4, 0x400);
      // Pictures may be shown later than they are decoded.
      const delay = (fields.read(0x800) ?? 0) | 0;
      if (list.length === 0) start += delay;
      list.push({ at, size });
      at += size;
    }
  }
  return { list, start, duration };
}

/** Reads numbers one behind the other; those with a flag are there only when it is set. */
function fieldReader(file: Buffer, from: number, flags: number) {
  let at = from;
  const isThere = (flag?: number) => flag === undefined || (flags & flag) !== 0;
  const skip = (bytes: number, flag?: number) => {
    if (isThere(flag)) at += bytes;
  };
  const read = (flag?: number): number | undefined => {
    if (!isThere(flag)) return undefined;
    at += 4;
    return file.readUInt32BE(at - 4);
  };
  return { skip, read };
}
