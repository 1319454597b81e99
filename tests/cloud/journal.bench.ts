/*
 * Measures what uploading a small clip costs the core when many or few clips are already in the
 * cloud. costPerClip prepares a library, a journal and a service that agree on the synced clips,
 * opens the application on them and uploads the rest. The counters of the core's process are read
 * before and after. They come from /proc, so this runs on Linux only.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { cloudFingerprint, toCreateClipRequest } from "#core/cloud/facts/clipRequests.ts";
import { emptyEntry } from "#core/cloud/sync/entry.ts";
import { exportRevision, projectRevision } from "#core/cloud/sync/revisions.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore, defaultStatePath } from "#core/library/index.ts";
import { startService } from "#simulators/service/index.ts";
import { writeLibrary } from "../driver/clips.ts";
import { clipOfSize, giveConsent, journalOf, journalPathOf } from "../driver/cloud.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";

const UPLOADS = 20;

let measured: ReturnType<typeof measure> | undefined;
const figure = (name: keyof Awaited<ReturnType<typeof measure>>) => async () => {
  // Keeps the promise and not its result, so a second figure that is asked for meanwhile joins the
  // same measurement instead of starting another.
  measured ??= measure();
  return (await measured)[name];
};

/** What the core writes, and how long it computes, for each clip of 1 KB that it uploads: beside 2,000 clips, and beside 10. */
export const figures = {
  "upload-journal": figure("bytes"),
  "upload-journal-time": figure("time"),
};

async function measure() {
  // The awaits inside the list run one after the other, so the two measurements do not disturb
  // each other.
  const [small, large] = [await costPerClip(10), await costPerClip(2000)];
  return {
    bytes: { value: large.kilobytes, unit: "KB", baseline: small.kilobytes },
    time: { value: large.milliseconds, unit: "ms", baseline: small.milliseconds },
  };
}

async function costPerClip(synced: number) {
  const service = await startService();
  const computer = new OnlineComputer(service);
  try {
    const { home } = computer;
    writeLibrary(
      home,
      Array.from({ length: synced + UPLOADS }, () => clipOfSize(home, 1000)),
    );
    // Loads the library that was just written, so that the fingerprints below are taken from the
    // clips as the store reads them.
    const store = new ClipStore(defaultStatePath(join(home, "user-data")), { logger: silentLogger });
    await store.load();
    const clips = store.getClips();
    // Takes the first 20 out of `clips`. What is left there, as many as `synced` says, gets an
    // entry in the journal.
    const waiting = clips.splice(0, UPLOADS);
    const entries = clips.map((clip) => {
      // The service has to know these clips too, or the journal would claim uploads that the cloud
      // does not have.
      service.state.clips.add(service.trader, toCreateClipRequest(clip, "1"));
      const sent = {
        cloud_created: true,
        source_uploaded: true,
        thumbnail_uploaded: true,
        metadata_uploaded: true,
      };
      const revisions = {
        synced_fingerprint: cloudFingerprint(clip),
        uploaded_export_revision: exportRevision(clip),
        project_fingerprint: projectRevision(clip, false),
      };
      const now = new Date().toISOString();
      return [
        clip.id,
        { ...emptyEntry(clip.id, now), ...sent, ...revisions, state: "synced", synced_at: now },
      ];
    });
    const path = journalPathOf(computer);
    mkdirSync(dirname(path), { recursive: true });
    // Must be on the disk before the computer is opened below, as the application is to find these
    // clips already done.
    writeFileSync(path, JSON.stringify({ version: 1, clips: Object.fromEntries(entries) }));

    await computer.open();
    await skipGuides(computer.page, service.trader);
    await computer.signIn(service.trader);
    await giveConsent(computer);
    await computer.send({ type: "account.cloud.list" });
    const upload = async (count: number) => {
      const sent = waiting.splice(0, count);
      for (const { id } of sent)
        await computer.send({ type: "account.cloud.upload", clip_id: id, source: "raw" });
      // Read from the journal itself, so an upload counts as done only when that has been written.
      const isDone = ({ id }: { id: string }) => journalOf(computer)[id]?.metadata_uploaded === true;
      await waitUntil("the uploads", () => sent.every(isDone), 120_000);
    };
    // The first writes the journal of an earlier version anew.
    await upload(UPLOADS / 4);
    const before = usage(computer);
    // 20 less the 5 of the first round makes 15. It is read before the upload, which empties
    // `waiting`.
    const measuredClips = waiting.length;
    await upload(measuredClips);
    const after = usage(computer);
    // The difference is shared among the measured clips: 300,000 more bytes for 15 clips would be
    // 20 KB each.
    return {
      kilobytes: (after.bytes - before.bytes) / 1000 / measuredClips,
      milliseconds: (after.milliseconds - before.milliseconds) / measuredClips,
    };
  } finally {
    await computer.remove();
    await service.stop();
  }
}

/** Of the core's process so far: bytes written to files, pipes and sockets, and processor time. */
function usage({ pid }: OnlineComputer) {
  const bytes = Number(/wchar: (\d+)/.exec(readFileSync(`/proc/${pid}/io`, "utf8"))?.[1]);
  // The program's name stands in brackets and may contain spaces, so the fields are counted from
  // behind it. The first one left is the third of the line, which makes 11 and 12 the user and
  // system time.
  const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]!.split(" ");
  // These times are in clock ticks. The factor of 10 holds for 100 ticks a second, so 7 ticks are
  // 70 ms.
  return { bytes, milliseconds: (Number(fields[11]) + Number(fields[12])) * 10 };
}
