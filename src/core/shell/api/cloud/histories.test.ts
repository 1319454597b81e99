/*
 * Lives through written and random histories of deeds on one or two simulated computers, and
 * reports each contradiction as a sentence, so a history passes with an empty list. `live` splits
 * a history into steps, starts the deeds without waiting for them, and lets `turns` decide how far
 * the service gets in between. Meanwhile `presses` models which edits somebody wants public,
 * `told` gathers the reasons shown to the trader, and `watch` compares the computers and the cloud
 * copy after each step. At the end the faults stop, hours pass until nothing changes, and the
 * public video is held against that model.
 */
import { existsSync, readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { isPassing } from "#core/account/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { type ClipRecord, remoteClipNeedsDownload } from "#model/clip.ts";
import { startService } from "#simulators/service/index.ts";
import { takeTurns } from "./testing/turns.ts";
import {
  editIn,
  editOf,
  numberedEdit,
  renderAsTexts,
  type WholeComputer,
  wholeComputer,
} from "./testing/wholeComputer.ts";

/**
 * Two computers of one account live through deeds that overlap. Then the last word is public, or nothing with the reason
 * told, which both know, and no edit has gone back to an earlier one. A voice that was left out ("mute") stays out of every
 * later video.
 *
 * "all" lets the service answer what waits, "9 turns" the next nine steps of that, and "before post" all until the next such
 * request comes, which is then held until "go on". `HISTORY="desk post, before post, desk call off"` lives one of yours, and
 * `SEEDS=100` a hundred new random ones.
 */

const FIXED = [
  "desk post, all, desk edit, desk post, before post, desk call off",
  "desk post, all, desk edit, desk post, before post, desk sync off",
  "desk post, desk edit",
  "desk post, after post, desk kill, desk sign out",
  "desk post, before post, desk call off, failures, go on",
  "desk post, before post, desk delete copy, desk upload",
  "desk delete copy, desk edit, desk upload, all, laptop post",
  "laptop post, all, desk delete copy, desk edit, desk upload, all, laptop export",
  "desk offline or back, desk post, all, laptop edit, laptop post, all, desk offline or back, an hour",
  "laptop post, desk edit, desk post",
  "web delete copy, desk post",
  "laptop post, after look, laptop edit, laptop save, all, laptop edit",
  "desk post, after edit, desk delete copy, desk edit, desk upload, all",
  "desk edit, desk post, before edit, desk quit, all",
  "laptop edit, laptop export, before render, desk edit, desk save, all",
  "laptop post, laptop edit, laptop save, after save, before post",
  "laptop post, before render, failures, desk edit, desk post, all, desk edit",
  "laptop post, before post, laptop call off, desk post, all",
  "desk post, all, laptop post, after post, laptop sign out, an hour",
  "laptop post, after post, laptop call off, laptop post, all",
  "desk post, before post, desk quit, desk edit, desk export, all",
  "desk post, before post, desk kill, desk call off, all",
  "desk post, before post, desk kill, all, desk take down, all",
  "desk offline or back, desk delete copy, all, laptop post",
  "desk edit, desk save, after edit, desk delete copy, all, desk edit, desk upload, all, go on",
  "laptop post, before post, laptop kill, all, failures, laptop delete copy, all, laptop export, all, laptop upload, desk post",
  "laptop export, before render, laptop edit, laptop save, all, laptop edit",
  "desk post, laptop post, after post, failures, go on, desk edit, desk save",
  "desk post, after post, desk delete copy, desk post, laptop edit, laptop post, all",
  "laptop export, all, laptop edit, laptop post, 12 turns, laptop delete copy",
  "desk edit, desk post, laptop export, after render, after look, desk edit, desk call off, desk post",
  "desk mute, all, laptop post",
  "laptop mute, all, desk edit, desk post, all, laptop export",
  "laptop edit, all, desk mute, all, laptop post",
  "desk mute, desk quit, all, desk post",
  "desk mute, all, laptop post, laptop edit, all",
  "desk mute, all, desk delete copy, all, desk edit, desk upload, all, laptop post",
  "laptop export, 5 turns, desk edit, desk save, all",
];
/**
 * The repeats are weights: "edit, post" fills four of the sixteen places, so it is drawn about
 * once in four scenes, and "call off" two of them.
 */
const SCENES = [
  ...Array(4).fill("edit, post"),
  ...["post", "edit, save", "call off", "call off", "take down", "delete copy, edit, upload"],
  ...["sync off, sync on", "sign out, sign in", "offline or back", "export", "quit", "kill"],
];
/**
 * The empty answer lets the next scene start while the service still has requests of this one
 * waiting.
 */
const ANSWERS = ["all", "all", "go on", "before post", "after post", "before look", "failures, go on", ""];
/**
 * Turns the word after "before" or "after" into a route, so the step "before save" waits for
 * "before PUT /v1/clips/:clipId/project". A new word in a history needs an entry here.
 */
const ROUTES: Record<string, string> = {
  post: "POST /v1/clips/:clipId/post",
  look: "GET /v1/clips/:clipId",
  edit: "GET /v1/clips/:clipId/project",
  render: "POST /v1/cloud-renders/:jobId/submit",
  save: "PUT /v1/clips/:clipId/project",
};

function randomHistory(seed: number): string {
  const random = seededRandom(seed);
  const pick = (list: readonly string[]) => list[Math.floor(random() * list.length)]!;
  // Puts the computer in front of every deed of the scene: "edit, post" on the desk becomes "desk
  // edit, desk post".
  const scene = (who: string) => pick(SCENES).replace(/(^|, )/g, `$1${who} `);
  const scenes = Array.from({ length: 7 }, () => [scene(pick(["desk", "laptop"])), pick(ANSWERS)]);
  // Empty picks have to go, because an empty step would not match the pattern by which `live`
  // reads its steps, and the run would throw.
  return [pick(["", "desk mute, all"]), ...scenes.flat()].filter(Boolean).join(", ");
}

interface Press {
  by: string;
  /** What the stage showed, and the newest that another computer may have saved. */
  edits: [from: number, to: number];
  /** Taken back; "perhaps" where the computer could not know of it. */
  isOver?: boolean | "perhaps";
}

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

async function live(history: string): Promise<string[]> {
  const service = await startService();
  const { state, trader, faults } = service;
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  const pass = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);
  const computers: Record<string, WholeComputer> = {
    desk: await wholeComputer(service, history.includes("mute") ? "filmed" : true),
  };
  if (history.includes("laptop")) computers.laptop = await wholeComputer(service, false);
  const { id } = computers.desk!.clip!;
  // Looked up anew on each call, since a deed may delete the copy and a later upload may create
  // another.
  const copy = () => state.clips.find(trader, id);
  const saved = () => (copy()?.project?.recipe as { clip: ClipRecord } | undefined)?.clip;
  const presses: Press[] = [];
  const [told, found] = [new Set<string>(), new Set<string>()];
  // The highest edit seen so far for each holder. The cloud copy is entered under its `cloud_id`,
  // so a copy made after a deletion starts from 0 and is not taken for one that went back.
  const newest = new Map<string, number>();
  // Holds the computers themselves and not their names, so the restarted one under the same name
  // is still listened to.
  const ended = new Set<WholeComputer>();
  let edits = 0;
  /** The videos in which the trader is heard, and those that were when the voice was left out. */
  const voiced = () => {
    const exported = Object.values(computers).map(({ clip }) => clip?.exportPath);
    const isVoiced = (path = "") => existsSync(path) && readFileSync(path, "utf8").includes("voiced");
    return [...exported, copy()?.post?.video.path].filter(isVoiced);
  };
  let heard: ReturnType<typeof voiced> | undefined;

  // Marks the presses of `by` as certainly over and those of others as "perhaps": with one press
  // by each computer, `takeBack("desk")` gives true for the desk's and "perhaps" for the laptop's.
  // Without a name every open press becomes "perhaps". A mark that is already there stays, because
  // "perhaps" counts as set for `||=`.
  const takeBack = (by?: string) => {
    for (const press of presses) press.isOver ||= press.by === by || "perhaps";
  };
  /** Ends what this computer has asked to be posted, and does not know to be public. */
  const endWaiting = (by: string) => {
    if (!computers[by]!.account.cloud.view(id).to_be_posted) return;
    // Looks for the latest press of this computer, since an older one of its own was replaced by
    // it.
    const press = presses.findLast((each) => each.by === by);
    for (const other of presses) if (other !== press) other.isOver ||= "perhaps";
    // A plain assignment, unlike the line before, so it also turns an earlier "perhaps" into a
    // certain end.
    if (press) press.isOver = true;
  };
  /** Each is done only where the page offers it. */
  const deeds: Record<string, (who: string, computer: WholeComputer) => unknown> = {
    // One counter numbers the edits of both computers, so a higher number was asked for later,
    // wherever it was made.
    edit: (_, { request }) => request("saveClipEdit", id, numberedEdit(++edits)),
    post(by, { clip, account, request }) {
      if (account.state.blockedReason() || clip?.status === "rendering") return;
      if (account.cloud.view(id).to_be_posted) return;
      // Forgets the earlier reasons, so that an old message cannot excuse this post if it fails
      // without a word.
      told.clear();
      // If the desk shows edit 2 while the laptop has already made edit 3, the range is 2 to 3 and
      // either may become public.
      presses.push({ by, edits: [editOf(clip), edits] });
      return request("renderClip", id, "clean", undefined, "post");
    },
    export: (_, { request, clip }) =>
      clip?.status !== "rendering" && request("renderClip", id, "clean", undefined),
    mute(_, { request }) {
      // Notes which videos already have the voice before the new render starts. `watch` objects to
      // a voiced video under any other path from then on.
      heard = voiced();
      return request("renderClip", id, "clean", { includeCameraAudio: false });
    },
    save: (_, { request }) => request("saveClipCloudEdits", id),
    upload: (_, { send }) => send({ type: "account.cloud.upload", clip_id: id, source: "export" }),
    "call off"(who, { account, send }) {
      if (!account.cloud.view(id).to_be_posted) return;
      endWaiting(who);
      return send({ type: "account.profile.call-off", clip_id: id });
    },
    "take down"(who, { account, send }) {
      if (!account.cloud.view(id).posted) return;
      takeBack(who);
      return send({ type: "account.profile.unpost", clip_id: id });
    },
    "delete copy"(who, { account, send }) {
      if (account.cloud.view(id).state === "local_only") return;
      takeBack(who);
      return send({ type: "account.cloud.delete-cloud-copy", clip_id: id });
    },
    "sync off"(who, { send }) {
      // The model changes before the message goes out, while the computer's view still tells
      // whether a post is waiting. The waiting press ends for certain, and the others may or may
      // not be withdrawn.
      endWaiting(who);
      takeBack();
      return send({ type: "account.cloud.disable" });
    },
    "sync on": (_, { account, send }) =>
      /consent|sync_off/.test(`${account.state.blockedReason()}`) &&
      send({ type: "account.cloud.enable", ...CONSENT }),
    "sign out"(who, { send }) {
      endWaiting(who);
      return send({ type: "account.logout" });
    },
    "sign in": (_, { account, signIn }) => !account.session.accountId && signIn(),
    "offline or back"(_, { account }) {
      const { installation_id } = account.session.view();
      // `delete` returns false when the computer was not offline, so the same deed switches the
      // connection off and on in turn.
      if (!faults.offline.delete(installation_id)) faults.offline.add(installation_id);
    },
    look: (_, computer) => computer.look(),
  };
  const act = async (who: string, deed: string) => {
    const computer = computers[who]!;
    const isHere = computer.clip && !remoteClipNeedsDownload(computer.clip);
    // Until the clip and its media are on this computer, a deed on the clip is skipped. Signing in
    // or out, sync and looking need no clip.
    if (!isHere && !/sign|sync|look/.test(deed)) return;
    // A rejection is reduced to its message, so a thrown error and an answer that carries an error
    // both reach `told` by the same way.
    const answer = await Promise.resolve(deeds[deed]!(who, computer)).catch(({ message }) => ({ message }));
    const { message, error } = (answer ?? {}) as { message?: string; error?: { message: string } };
    // Nobody hears the answers of a process that has ended.
    if ((message || error) && !ended.has(computer)) told.add(message ?? error!.message);
  };
  const watch = (when: string) => {
    if (heard && voiced().some((path) => !heard!.includes(path))) found.add(`the voice is back at "${when}"`);
    for (const { account, clip, told: notices } of Object.values(computers)) {
      const { error, blocked_reason } = account.cloud.view(id);
      if (error && !isPassing(error)) told.add(error.message);
      if (blocked_reason) told.add(blocked_reason);
      if (clip?.failureReason) told.add(clip.failureReason);
      // Emptying the list while reading it counts each notice once. Otherwise one from before the
      // last post would return after `told` was cleared.
      for (const notice of notices.splice(0)) told.add(notice);
    }
    const clips = Object.entries(computers).map(([name, { clip }]) => [name, clip] as const);
    // The recipe saved in the cloud is checked beside the computers. When there is no clip or no
    // copy, the earlier number stands and nothing is found.
    for (const [name, clip] of [...clips, [`copy ${copy()?.cloud_id}`, saved()] as const]) {
      const before = newest.get(name) ?? 0;
      const edit = clip ? editOf(clip) : before;
      // An export replaces in the cloud what was saved there since it began, until the computer that has saved it looks.
      const isSettled = name in computers || when === "the end";
      // For the cloud copy a lower number is reported only at "the end". For a computer it is
      // reported after any step.
      if (edit < before && isSettled) found.add(`${name} went back to edit ${edit} at "${when}"`);
      // Keeps the maximum, so a holder that went back is measured against its highest edit in
      // later steps too.
      newest.set(name, Math.max(edit, before));
    }
  };

  // One deed after the other and one computer after the other, so these calls do not overlap among
  // themselves.
  const everybody = async (...all: string[]) => {
    for (const deed of all) for (const who of Object.keys(computers)) await act(who, deed);
  };
  // Every history starts from the same place: the computers are signed in with sync on, and the
  // desk has made and exported edit 1. This comes before `takeTurns`, because the preparation
  // awaits answers that would otherwise be held back.
  await everybody("sign in", "sync on");
  await act("desk", "edit");
  await act("desk", "export");
  await computers.desk!.account.cloud.idle();
  pass(60);
  const { laptop } = computers;
  if (laptop) {
    await laptop.look();
    await eventually(() => expect(laptop.clip).toBeDefined());
    // Fetches the media now, as `act` would skip the laptop's deeds on a clip that still needs its
    // download.
    await laptop.request("ensureCloudClipSource", id);
  }
  const turns = takeTurns(service);
  try {
    for (const step of history.split(", ")) {
      pass(1);
      // The first word and the rest have different meanings by step: "desk call off" gives "desk"
      // and "call off", "9 turns" gives "9" and "turns", "before post" gives "before" and "post",
      // and "all" leaves the deed empty.
      const [, who = "", deed = ""] = /^(\S+) ?(.*)/.exec(step)!;
      if (step === "go on") turns.release();
      // "go on" first lifts the hold and then runs as "all" does.
      if (step === "go on" || step === "all") await turns.until();
      else if (deed === "turns") await turns.until(undefined, Number(who));
      else if (who === "before" || who === "after") await turns.until(`${who} ${ROUTES[deed]}`);
      else if (step === "failures") faults.fail("*", { status: 503, code: "service_unavailable", times: 3 });
      else if (step === "an hour") {
        pass(3600);
        // Started without being awaited, because its requests may be answered only in a later
        // step. Awaiting it here could block the history for good.
        void everybody("look");
      } else if (deed === "quit" || deed === "kill") {
        // Marked before the restart, so that answers still on their way to the old process are not
        // counted as something the trader was told.
        ended.add(computers[who]!);
        computers[who] = await computers[who]!.restart(deed);
      } else if (who === "web") {
        takeBack();
        // The copy is removed directly in the service, as from a browser. No computer has taken
        // part, which is why every press is only "perhaps" over.
        const record = copy();
        if (record) state.clips.remove(record);
      } else void act(who, deed);
      // The deed above was started but not awaited, so the turns have to come to rest before
      // `watch` reads the state.
      await turns.calm();
      watch(step);
    }
    // The faults end before the held requests are let go. What is checked from here on is how the
    // computers settle with a service that answers.
    faults.heal();
    turns.release();
    await turns.until();
    watch("the last answer");
    // Whatever has failed is tried again within the hour, so one that changes nothing is the last that could.
    const knownTo = ({ account, clip }: WholeComputer) => [account.cloud.journal.get(id), clip];
    // Takes in the time of the cloud copy together with each computer's journal entry and clip.
    // Two equal texts mean that a whole hour has changed none of them.
    const known = () => JSON.stringify([copy()?.updated_at, Object.values(computers).map(knownTo)]);
    // The first hour is always lived, as `before` starts empty and no snapshot is. It ends after
    // four hours at the latest, even if the state still changes.
    for (let hour = 0, before = ""; hour < 4 && known() !== before; hour++) {
      before = known();
      pass(3600);
      void everybody("sign in", "sync on", "look");
      await turns.until();
      watch("the end");
    }
    const edit = editIn(copy()?.post?.video);
    const isOf = ({ edits: [from, to] }: Press) => edit !== undefined && from <= edit && edit <= to;
    // A press marked "perhaps" is left out here: nobody can demand that it became public.
    const last = presses.findLast(({ isOver }) => !isOver);
    // Here "perhaps" does count, so such a press allows its edits to be public without requiring
    // it. With a single press for edits 2 to 3, a public edit 1 is an error, while nothing public
    // is accepted if a reason was told.
    if (edit !== undefined && !presses.some((press) => isOf(press) && press.isOver !== true))
      found.add(`public is edit ${edit}, which nobody wants to be`);
    else if (last && !isOf(last) && told.size === 0)
      found.add(`public is ${edit === undefined ? "nothing" : `edit ${edit}`}, without a word`);
    // Checked just for a deletion in the last step, since anything after it might have uploaded
    // the clip again.
    if (history.endsWith("delete copy") && copy()) found.add("the deleted copy is back");
    // A computer without a journal entry for the clip makes no claim about the post, so it is not
    // asked.
    for (const [name, { account }] of Object.entries(computers))
      if (account.cloud.journal.get(id) && account.cloud.view(id).posted !== (edit !== undefined))
        found.add(`${name} is wrong about the post`);
    return [...found];
  } finally {
    turns.end();
    // The computers end before the service that they talk to.
    await Promise.all(Object.values(computers).map(({ end }) => end()));
    await service.stop();
  }
}

const { HISTORY, SEEDS } = process.env;
/**
 * `SEEDS` draws new seeds on each run, and without it the same three are used. The test's title
 * prints the whole history, so a random one that failed can be repeated through `HISTORY`.
 */
const seeds = SEEDS
  ? Array.from({ length: Number(SEEDS) }, () => Math.floor(Math.random() * 2 ** 31))
  : [1, 2, 3];

test.each(HISTORY ? [HISTORY] : [...FIXED, ...seeds.map(randomHistory)])(
  "the last word is public, or nothing: %s",
  async (history) => {
    expect(await live(history)).toEqual([]);
  },
);
