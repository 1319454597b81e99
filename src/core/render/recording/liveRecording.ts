import { type FileHandle, open } from "node:fs/promises";
import type { FilePart } from "../programs/concatList.ts";

/** A WebM recording that was written as it happened has no index, but each of its clusters begins with its time. */
const CLUSTER = Buffer.from("1f43b675", "hex");
const TIME = 0xe7;
/** The most bytes from a cluster's start to the end of its time. */
const MOST_BYTES = 20;
/** What is read at a time. It holds several clusters, as a new one begins every few seconds. */
const WINDOW_BYTES = 4 * 1024 ** 2;
/** Read on both sides of a stretch, so that it holds the key frame before it. */
const MARGIN_SECONDS = 30;

interface Cluster {
  position: number;
  second: number;
}

/** Where each cluster of a recording begins. All of it is read. */
export async function findClusters(recording: string): Promise<Cluster[]> {
  const file = await open(recording);
  try {
    const { size } = await file.stat();
    const clusters: Cluster[] = [];
    for (let from = 0; from < size; from += WINDOW_BYTES - MOST_BYTES + 1)
      clusters.push(...(await readClusters(file, from)));
    return clusters;
  } finally {
    await file.close();
  }
}

export class NothingShown extends Error {
  constructor(recording: string) {
    super(`${recording} shows nothing of these moments`);
  }
}

/** The parts of the recording that play the stretch around these seconds, at their time. The hours before are not read. */
export async function findStretch(recording: string, from: number, until: number): Promise<FilePart[]> {
  const file = await open(recording);
  try {
    const head = (await readClusters(file, 0))[0]?.position ?? 0;
    const start = await findCluster(file, from - MARGIN_SECONDS);
    const end = await findCluster(file, until + MARGIN_SECONDS);
    if (head === 0 || start === end) throw new NothingShown(recording);
    return [
      { path: recording, to: head },
      { path: recording, from: start, to: end },
    ];
  } finally {
    await file.close();
  }
}

/** Where the first cluster after this second begins; the file's end when there is none. */
async function findCluster(file: FileHandle, second: number): Promise<number> {
  const { size } = await file.stat();
  let from = 0;
  for (let until = size; until - from > WINDOW_BYTES; ) {
    const middle = Math.floor((from + until) / 2);
    const [cluster] = await readClusters(file, middle);
    if (cluster && cluster.second <= second) from = cluster.position;
    else until = middle;
  }
  while (true) {
    const clusters = await readClusters(file, from);
    const found = clusters.find((cluster) => cluster.second > second);
    if (found) return found.position;
    if (clusters.length === 0) return size;
    from = clusters.at(-1)!.position + 1;
  }
}

/** The clusters that begin in the next `WINDOW_BYTES` of the file. */
async function readClusters(file: FileHandle, from: number): Promise<Cluster[]> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(WINDOW_BYTES), 0, WINDOW_BYTES, from);
  const clusters: Cluster[] = [];
  for (let at = buffer.indexOf(CLUSTER); at >= 0 && at + MOST_BYTES <= bytesRead; ) {
    // The cluster's length comes first. Its own first byte has one leading zero for each further byte.
    const time = at + CLUSTER.length + Math.clz32(buffer.readUInt8(at + CLUSTER.length)) - 23;
    if (buffer.readUInt8(time) === TIME) {
      const milliseconds = buffer.readUIntBE(time + 2, buffer.readUInt8(time + 1) & 0x07);
      clusters.push({ position: from + at, second: milliseconds / 1000 });
    }
    at = buffer.indexOf(CLUSTER, at + CLUSTER.length);
  }
  return clusters;
}
