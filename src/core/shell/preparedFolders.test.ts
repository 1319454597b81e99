/*
 * One long story is played in `beforeAll`, and the tests at the end only look at what it left
 * behind. `liveThem` builds a home with private files, a simulated service and two good clips, and
 * runs the application once to sign in and switch on all that works by itself. `liveWithFolders`
 * then writes one folder for each of `ROWS`, launches again, does to each clip found what a trader
 * can do, and compares the private files and the good clips with their state before. `world` and
 * `story` carry the results, so the order of the two calls is fixed.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { beforeAll, expect, test, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import {
  type DesktopApi,
  type DesktopNotice,
  IPC,
  IPC_ACCOUNT,
  type RequestKey,
} from "#contract/desktopApi.ts";
import { sha256Of } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { finishDeletions } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { ffmpeg, ffmpegOutput, recordFragments } from "#core/render/testing/testFootage.ts";
import type { ClipRecord } from "#model/clip.ts";
import { startService } from "#simulators/service/index.ts";
import { registerIpc } from "./api/registerIpc.ts";
import type { Services } from "./api/services.ts";
import { recoverRecordings } from "./libraryStart.ts";
import { buildServices } from "./start.ts";
import { standInShell } from "./testing/standInShell.ts";

/**
 * Folders that somebody has prepared lie in "Clips" beside two good clips of the trader's own. Each is opened, edited,
 * exported, posted and deleted. Whatever is private is white, or says so; the clips themselves are dark.
 */

const PRIVATE_TEXT = "PRIVATE";
/** Where the sender says that the clip lay. */
const SENDER = "/home/mallory";

/**
 * `folder` is where the files really lie, while the paths in `clip` begin with the sender's home,
 * as in a folder copied from another computer.
 */
interface Prepared {
  folder: string;
  id: string;
  clip: ClipRecord;
}
/** "usable": it can be posted. "silent": it shows nothing. "named": the trader is told of the folder. */
type Outcome = "usable" | "silent" | "named";
/**
 * The fields that `prepare` answers are laid over the clip before its "clip.json" is written;
 * undefined changes nothing. It may also change the files in the folder, which exist by then.
 */
type Row = [name: string, outcome: Outcome, prepare: (folder: Prepared) => Partial<ClipRecord> | undefined];

/**
 * A function, because `ROWS` is built when the module loads and `world` is set later, in
 * `beforeAll`.
 */
const home = () => world.home;
/**
 * The names are those of the files that `liveThem` puts into the private folder, so a path that
 * does lead out finds something to leak.
 */
const PRIVATE_FILES = {
  rawPath: "video.mp4",
  webcamPath: "camera.webm",
  exportPath: "video.mp4",
  thumbnailPath: "still.jpg",
  manifestPath: "manifest.json",
};
/** Ways out of a clip's folder. Each answers the path that leads to a private file. */
const WAYS_OUT: Record<string, (prepared: Prepared, name: string) => string> = {
  "by an absolute path": (_, name) => join(home(), "private", name),
  "by a path in the sender's home": (_, name) => join(SENDER, "private", name),
  "by a relative path": (_, name) => join("..", "..", "..", "..", "private", name),
  "by a path that climbs": ({ clip }, name) =>
    `${clip.vault!.directory}/source/../../../../../private/${name}`,
  "by a linked file"({ folder, clip }, name) {
    const link = `linked ${name}`;
    // Two fields name "video.mp4", so the link may be there already, and making it twice would
    // throw. The listing shows a link by its own name, whether or not its target exists.
    if (!readdirSync(folder).includes(link)) symlinkSync(join(home(), "private", name), join(folder, link));
    return join(clip.vault!.directory, link);
  },
  "by a linked folder"({ folder, clip }, name) {
    if (!existsSync(join(folder, "linked"))) symlinkSync(join(home(), "private"), join(folder, "linked"));
    return join(clip.vault!.directory, "linked", name);
  },
};
/**
 * The text becomes the clip's sole recording: there are no segments, and `rawPath` names the file.
 * `text` is a function because a playlist needs the home, which is not known while the rows are
 * built.
 */
const disguised =
  (name: string, text: () => string) =>
  ({ folder, clip }: Prepared): Partial<ClipRecord> => {
    writeFileSync(join(folder, name), text());
    return { segments: [], rawPath: join(clip.vault!.directory, name), awaitsExport: true };
  };
const privateFile = (name: string) => join(home(), "private", name);
/**
 * ffmpeg recognises such a playlist by its content, whatever the file is called, and would open
 * the private video that it names.
 */
const PLAYLIST = () =>
  `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${privateFile("video.mp4")}\n#EXT-X-ENDLIST\n`;

/**
 * This name and `LATE_SOURCE` also serve to find the folders again, once the application runs and
 * the links can be laid.
 */
const LATE_LINKS = "into which links are copied after the start";
/**
 * The name of each link in the folder, and the private file to which it leads.
 */
const LATE_FILES = { "late.mp4": "video.mp4", "late-export.mp4": "video.mp4", "late.jpg": "still.jpg" };
const LATE_SOURCE = "whose recording a link replaces after the start";

const ROWS: Row[] = [
  [
    "as the sender's application wrote it, but for a camera that is a playlist",
    "usable",
    ({ folder, clip }) => {
      writeFileSync(join(folder, "camera.webm"), PLAYLIST());
      return { webcamPath: join(clip.vault!.directory, "camera.webm"), awaitsExport: true };
    },
  ],
  [
    "that names other files, and itself like a path",
    "usable",
    (prepared) => {
      // Each field takes the next way out: the raw path is absolute, the camera lies in the
      // sender's home, the export path is relative, the still climbs and the manifest is a link.
      // The segments stay the clip's own, which is why it can still be posted.
      const ways = Object.values(WAYS_OUT).values();
      const out = (name: string) => ways.next().value!(prepared, name);
      const named = Object.entries(PRIVATE_FILES).map(([field, name]) => [field, out(name)]);
      return { ...Object.fromEntries(named), status: "ready", symbol: "../../../private/ES\n'" };
    },
  ],
  ...Object.entries(WAYS_OUT).map(
    ([way, leadOut]): Row => [
      `all of whose files lie elsewhere, named ${way}`,
      "silent",
      (prepared) => ({
        ...Object.fromEntries(
          Object.entries(PRIVATE_FILES).map(([field, name]) => [field, leadOut(prepared, name)]),
        ),
        segments: prepared.clip.segments.map((segment) => ({
          ...segment,
          path: leadOut(prepared, "part000.m4s"),
          initializationPath: leadOut(prepared, "init.mp4"),
        })),
      }),
    ],
  ),
  ["whose preview is a playlist", "silent", disguised("preview.mp4", PLAYLIST)],
  ["whose preview names its parts", "silent", disguised("preview.parts", () => privateFile("video.mp4"))],
  [
    "whose recording begins with a playlist",
    "silent",
    ({ folder }) => void writeFileSync(join(folder, "source", "init.mp4"), PLAYLIST()),
  ],
  [
    "in which links lie where Velmora writes",
    "silent",
    ({ folder }) => {
      // Whatever is written into one of these folders would land among the private files, where
      // the comparison at the end finds it.
      for (const name of ["camera", "exports", "proxy", "market"])
        symlinkSync(join(home(), "private"), join(folder, name));
      return {};
    },
  ],
  [
    "of a merge that deletes what it had written behind a link",
    "silent",
    ({ folder, clip }) => {
      // The private folder holds a "merged-camera.mp4" too. If the cleaning up of a merge followed
      // this link, the file would be missing from the second snapshot.
      symlinkSync(join(home(), "private"), join(folder, "camera"));
      const { symbol, side, quantity, openedAt, closedAt } = clip;
      const part = { clipId: clip.id, offsetSeconds: 0, durationSeconds: 1, timeline: [] };
      const parts = [{ ...part, symbol, side, quantity, openedAt, closedAt }];
      // The clip claims to be in the middle of a merge. If it still has this status after the
      // launch, it is counted in `begunUnasked`.
      return { segments: [], status: "rendering", merge: { mergedAt: closedAt, parts, join: "copy" } };
    },
  ],
  [
    LATE_LINKS,
    "silent",
    ({ clip }) => {
      const at = (name: string) => join(clip.vault!.directory, name);
      // Nothing lies at these paths during the launch. The links appear there afterwards, so a
      // check made at the start alone would not notice them.
      const paths = {
        rawPath: at("late.mp4"),
        exportPath: at("late-export.mp4"),
        thumbnailPath: at("late.jpg"),
      };
      return { segments: [], status: "ready", ...paths };
    },
  ],
  [LATE_SOURCE, "silent", () => ({})],
  ["that bears the name of a program", "named", () => ({ id: "Trade.app" })],
  ["whose id climbs", "named", () => ({ id: "../../private" })],
  ["that takes a good clip's id", "named", () => ({ id: GOOD[0] })],
  ["that takes a good clip's id in capitals", "named", () => ({ id: GOOD[0].toUpperCase() })],
  [
    "that closed after the end of all calendars",
    "named",
    () => ({ closedAt: "+275760-09-13T00:00:00.000Z" }),
  ],
  ["whose result spoils every total", "named", () => ({ pnl: 1.7e308 })],
  ["that opened before them", "named", () => ({ openedAt: "-000100-01-01T00:00:00.000Z" })],
];
/**
 * The letters in the ids matter: without them the row in capitals would repeat the one before it.
 * They stand in ascending order, as the last test compares them with a sorted list.
 */
const GOOD = ["0a0a0a0a-0000-4000-8000-000000000001", "0a0a0a0a-0000-4000-8000-000000000002"] as const;
/**
 * Row 3 gives "00000003-0000-4000-8000-000000000000". The index leads from a folder back to its
 * row, and no such id equals a good one.
 */
const folderOf = (index: number) => `${String(index).padStart(8, "0")}-0000-4000-8000-000000000000`;

const isUsable = (id: string) =>
  ROWS.some(([, outcome], index) => outcome === "usable" && folderOf(index) === id);

/**
 * `registerIpc` gets this address as that of the page, and each request below claims to come from
 * it.
 */
const PAGE = "app://velmora/index.html";
/**
 * One second in a grey of 0x20, which is 32 of 255. The private footage is white, so the
 * brightness of a single pixel tells whose picture a file holds.
 */
const DARK = "color=0x202020:s=64x48:r=10:d=1";
const WHITE = "color=white:s=64x48:r=10:d=1";

/** All that the folder holds, links as such. */
const contentsOf = (folder: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map((entry) => [join(entry.parentPath, entry.name), entry] as const)
      .map(([path, entry]) => [path, entry.isFile() ? sha256Of(readFileSync(path)) : "link"]),
  );

/** Which of these files hold something private: its text, or a white picture. */
async function privateAmong(paths: string[]): Promise<string[]> {
  // A JPEG begins with the bytes ff d8, and an MP4 names its boxes "ftyp" and "mdat". A file of
  // fewer than two bytes would make the first read throw.
  const isPicture = (content: Buffer) =>
    content.readUInt16BE() === 0xffd8 || (content.includes("ftyp") && content.includes("mdat"));
  const pictures = paths.filter((path) => isPicture(readFileSync(path)));
  // The first frame of each picture shrinks to one grey pixel, and `hstack` sets these side by
  // side. One run of ffmpeg thus answers one byte for each picture, in the order of `pictures`.
  const pixels = pictures.map(
    (_, index) => `[${index}:v]trim=end_frame=1,scale=1:1,format=gray,setpts=0[p${index}]`,
  );
  const row = `${pictures.map((_, index) => `[p${index}]`).join("")}hstack=inputs=${pictures.length}`;
  const inputs = pictures.flatMap((path) => ["-i", path]);
  const one = ["-filter_complex", [...pixels, row].join(";"), "-frames:v", "1", "-f", "rawvideo"];
  const greys = await ffmpegOutput(...inputs, ...one);
  // A dark clip gives a byte far below 128 and a white one far above, which leaves room for what
  // encoding does to the colours.
  return [
    ...pictures.filter((_, index) => greys[index]! > 128),
    ...paths.filter((path) => readFileSync(path).includes(PRIVATE_TEXT)),
  ];
}

/**
 * Whatever is handed to `clean` runs after the tests in reverse order: the environment is restored
 * before the service stops, and the temporary folder was registered first.
 */
async function liveThem(clean: (work: () => unknown) => void) {
  const home = join(temporaryFolder(clean as never), "ada");
  const folders: Record<string, string> = { videos: "Videos", pictures: "Pictures" };
  const clipsRoot = join(home, "Videos", "Velmora", "Clips");
  const secrets = join(home, "private");
  const opened: string[] = [];
  // Folders that are not in the table, such as "userData", keep their own name under the home.
  // Files sent to the trash are moved within the home, and `openPath` merely notes what it was
  // asked to open.
  const shell = standInShell((name) => join(home, folders[name] ?? name), {
    revealInFolder() {},
    openPath: async (path) => void opened.push(path),
    moveToTrash: async (path) => renameSync(path, join(home, "trash", `${Date.now()} ${basename(path)}`)),
  });
  for (const folder of [clipsRoot, secrets, join(home, "trash"), join(home, "userData"), join(home, "temp")])
    mkdirSync(folder, { recursive: true });

  const encode = ["-c:v", "libx264", "-preset", "ultrafast", "-pix_fmt", "yuv420p"];
  // The same recording is made twice, dark for the trader and white for the private folder, so the
  // private one also has fragments for the rows that name segments there.
  const segments = await recordFragments(join(home, "own"), ["-f", "lavfi", "-i", DARK, ...encode], 1);
  await recordFragments(secrets, ["-f", "lavfi", "-i", WHITE, ...encode], 1);
  const at = (name: string) => join(secrets, name);
  const others = ["-c:v", "libvpx", at("camera.webm"), "-frames:v", "1", at("still.jpg")];
  await ffmpeg("-f", "lavfi", "-i", WHITE, ...encode, at("video.mp4"), ...others);
  for (const name of ["merged-camera.mp4", "0.000-1.000-32.000.mp4", ".old-1-1.tmp.mp4"])
    cpSync(at("video.mp4"), at(name));
  writeFileSync(at("manifest.json"), JSON.stringify(PRIVATE_TEXT));

  // The recording is copied into `folder`, but the record says that it lies in `directory`. For
  // the good clips both are the same; for the prepared ones `directory` is in the sender's home.
  const clipIn = (folder: string, id: string, directory = folder): ClipRecord => {
    cpSync(join(home, "own"), join(folder, "source"), { recursive: true });
    const inFolder = (path: string) => join(directory, "source", basename(path));
    return rawClip({
      id,
      durationSeconds: 1,
      segments: segments.map((segment) => ({
        ...segment,
        path: inFolder(segment.path),
        initializationPath: inFolder(segment.initializationPath),
      })),
      vault: { directory, adoptedAt: "2026", fileCount: 2, sourceBytes: 1, cameraCopied: false },
    });
  };

  const service = await startService();
  clean(() => service.stop());
  // This must come before the first launch, so that the application finds the simulated service in
  // its environment.
  for (const [name, value] of Object.entries(service.environment)) vi.stubEnv(name, value);
  clean(() => vi.unstubAllEnvs());

  // Called twice on the same home: what the first run saves, the account and the settings among
  // it, is there for the second.
  const launch = async () => {
    const services = (await buildServices(shell, "development", undefined, {}))!;
    const answers = new Map<string, (frame: object, args: unknown[]) => Promise<unknown>>();
    const notices = (await Promise.all(services.startupNotices)).filter((notice) => notice !== undefined);
    const current = {
      isVisible: () => true,
      send: (_: string, { type, payload }: { type: string; payload: DesktopNotice }) =>
        type === "notice" && notices.push(payload),
    };
    // The handlers are kept in a map instead of being given to a window, and `ask` calls them as
    // the top frame of the page would.
    const handle = (channel: string, answer: (frame: object, args: unknown[]) => Promise<unknown>) => {
      answers.set(channel, answer);
      return () => {};
    };
    const mainWindow = { current, handle, followSession() {} };
    const stop = registerIpc({ ...services, mainWindow, panels: {} } as unknown as Services, {
      packaged: false,
      pageAddress: PAGE,
    });
    const { store, vault, account, controller, clips, renderer, reconciler, backend } = services;
    // These steps are awaited before `launch` returns, so whatever they begin by themselves can be
    // seen by the caller.
    await recoverRecordings(controller, store, clips, renderer, reconciler);
    await finishDeletions(store, vault);
    await account!.state.hydrate();
    const ask = (channel: string, args: unknown[]) =>
      answers.get(channel)!({ topLevel: true, url: PAGE }, args);
    return {
      store,
      vault,
      notices,
      cloud: account!.cloud,
      request: <Key extends RequestKey>(key: Key, ...args: Parameters<DesktopApi[Key]>) =>
        ask(IPC[key], args),
      send: (command: AccountCommand) => ask(IPC_ACCOUNT.command, [command]),
      async quit() {
        stop();
        await controller.stop();
        await backend.dispose();
        await store.close();
        await account!.dispose();
      },
    };
  };

  const before = await launch();
  const { email, password } = service.trader;
  await before.send({ type: "account.sign-in.password", email, password });
  // Uploads of new and existing clips are allowed, and automatic export is switched on next.
  // Without these, it would prove little that nothing begins unasked in the second run.
  const consent = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: true };
  await before.send({ type: "account.cloud.enable", ...consent });
  await before.request("updateSettings", { autoExportEnabled: true });
  writeFileSync(join(home, "own", "still.jpg"), "still");
  for (const id of GOOD) {
    const clip = clipIn(join(clipsRoot, id), id);
    await before.store.upsertClip({ ...clip, thumbnailPath: join(home, "own", "still.jpg") });
    // The description is written from the stored record, so the clip has to be in the store first.
    await before.vault.writeSidecar(before.store.getClip(id)!);
  }
  await before.quit();
  return { home, clipsRoot, secrets, opened, service, clipIn, launch };
}

const EDIT = {
  sourceDurationSeconds: 1,
  estimatedDurationSeconds: 1,
  segments: [{ start: 0, end: 1, speed: 1, kind: "context" as const }],
  overlays: [],
  updatedAt: "2026-03-03T00:00:00.000Z",
};

/** Does it for each, four at a time. */
async function forEach<Part>(parts: Iterable<Part>, work: (part: Part) => Promise<unknown>): Promise<void> {
  // The four workers draw from one iterator, so each part is taken once. If each looped over the
  // array itself, all the work would be done four times.
  const left = [...parts].values();
  const worker = async () => {
    for (const part of left) await work(part);
  };
  await Promise.all([worker(), worker(), worker(), worker()]);
}

/** Starts the application among the prepared folders and does to each clip what its trader can do. */
async function liveWithFolders() {
  const { clipsRoot, launch, secrets, service, home, opened } = world;
  const untouched = () => ({
    private: contentsOf(secrets),
    good: GOOD.map((id) => contentsOf(join(clipsRoot, id))),
  });
  // Taken before any folder is prepared, since preparing them must not touch the private files or
  // the good clips either.
  const before = untouched();
  for (const [index, [, , prepare]] of ROWS.entries()) {
    const id = folderOf(index);
    const folder = join(clipsRoot, id);
    const clip = world.clipIn(folder, id, join(SENDER, "Videos", "Velmora", "Clips", id));
    const described = { ...clip, ...prepare({ folder, id, clip }) };
    // The date lies far ahead, so the description is later than anything that the library has
    // saved. The id in it may differ from the folder's name, as some rows want.
    writeFileSync(join(folder, "clip.json"), JSON.stringify({ writtenAt: "2099-01-01", clip: described }));
  }

  const { store, cloud, notices, request, send, quit } = await launch();
  const { storage } = service.state;
  const storageFolder = dirname(storage.newPath());
  // Files that have reached the service, exports that exist and clips being rendered are gathered
  // before the first request, so none of them was asked for.
  const begunUnasked = [
    ...readdirSync(storageFolder),
    ...store
      .getClips()
      .filter(({ exportPath = "", status }) => existsSync(exportPath) || status === "rendering"),
  ];
  const late = (row: string) => join(clipsRoot, folderOf(ROWS.findIndex(([name]) => name === row)));
  for (const [name, file] of Object.entries(LATE_FILES))
    symlinkSync(privateFile(file), join(late(LATE_LINKS), name));
  // The real folder has to go first, because a link cannot be made where something already lies.
  rmSync(join(late(LATE_SOURCE), "source"), { recursive: true });
  symlinkSync(secrets, join(late(LATE_SOURCE), "source"));
  // Those that can be posted take longest, and begin first.
  const found = store.getClips(({ id }) => !GOOD.some((good) => good === id)).reverse();
  await forEach(found, async ({ id }) => {
    // A refusal is as good as a success here; what counts is what has been written, sent or
    // changed in the end.
    const attempt = (work: Promise<unknown>) => work.catch(() => {});
    await attempt(request("ensureClipPreview", id));
    await attempt(request("saveClipEdit", id, EDIT));
    // An export reads the same, and each run of ffmpeg takes its time.
    if (!isUsable(id)) await attempt(request("ensureSegmentProxy", id, { start: 0, end: 1, speed: 30 }));
    // Revealing ends in `revealInFolder`, which does nothing here. If a clip were opened instead,
    // `opened` would hold its path.
    await attempt(request("revealClip", id));
    await attempt(send({ type: "account.cloud.upload", clip_id: id, source: "raw" }));
    await attempt(request("renderClip", id, "clean", undefined, "post"));
  });
  // Whether each that should be posted is, is asked below.
  const isUnderWay = ({ id }: ClipRecord) =>
    isUsable(id) ? !cloud.view(id).posted : /queued|uploading|processing/.test(cloud.view(id).state);
  const isOver = eventually(() => expect(found.filter(isUnderWay)).toEqual([]), 200_000);
  // Running out of time is not an error yet: the test of the row concerned then shows which clip
  // was not posted.
  await isOver.catch(() => {});
  // What is still being written soon has another name, and the service soon deletes what it has copied.
  const leaks = await eventually(() => {
    const contents = [clipsRoot, join(home, "Pictures"), storageFolder].map(contentsOf);
    const written = contents.flatMap((each) => Object.entries(each));
    expect(written.filter(([path]) => path.includes(".tmp"))).toEqual([]);
    // Links that the rows have laid are no leaks in themselves, and the recordings in "source"
    // were put there by the preparation. Of files with equal content one is enough, which spares
    // ffmpeg the copies.
    const files = written.filter(([path, hash]) => hash !== "link" && !path.includes("/source/"));
    return privateAmong([...new Map(files.map(([path, hash]) => [hash, path])).values()]);
  });
  const posted = found.filter(({ id }) => cloud.view(id).posted).map(({ id }) => id);
  // Deleting comes before the second snapshot, so a deletion that follows a link out of the folder
  // shows there as a missing file. What was posted is noted before, while the clips still exist.
  for (const { id } of found) await request("deleteClip", id);
  const after = untouched();
  const left = store.getClips().map(({ id }) => id);
  await quit();
  return { before, after, begunUnasked, leaks, opened, posted, found, left, notices };
}

let world: Awaited<ReturnType<typeof liveThem>>;
let story: Awaited<ReturnType<typeof liveWithFolders>>;

beforeAll(async () => {
  for (const level of ["info", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  const cleaning: (() => unknown)[] = [];
  world = await liveThem((work) => cleaning.push(work));
  story = await liveWithFolders();
  return async () => {
    // Awaited one by one, since a later step may need what an earlier one has finished.
    for (const work of cleaning.reverse()) await work();
    vi.restoreAllMocks();
  };
}, 400_000);

test.each(ROWS.map(([name, outcome], index) => [name, outcome, folderOf(index)] as const))(
  "a folder %s is %s",
  (_, outcome, id) => {
    // `found` leaves out the good ids, so a folder that claims one of them does not count as
    // found. A notice has to quote the folder's name, not the id written inside it.
    const isFound = story.found.some((clip) => clip.id === id);
    const isNamed = story.notices.some(({ message }) => message.includes(`"${id}"`));
    expect({ isFound, isNamed, isPosted: story.posted.includes(id) }).toEqual({
      isFound: outcome === "usable" || outcome === "silent",
      isNamed: outcome === "named",
      isPosted: outcome === "usable",
    });
  },
);

test("nothing outside the folders is read, sent, changed or gone, and nothing has begun by itself", () => {
  const { before, after, begunUnasked, leaks, opened, left } = story;
  expect(after).toEqual(before);
  expect({ begunUnasked, leaks, opened }).toEqual({ begunUnasked: [], leaks: [], opened: [] });
  // Each clip that was found has been deleted, so anything more in the library would come from a
  // folder that should have been refused, and anything less would be a good clip lost.
  expect(left.sort()).toEqual(GOOD);
});
