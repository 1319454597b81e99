/*
 * Presses each switch that lets recordings leave the computer off and on again in several
 * situations, and compares the files that the simulated service has received for a trade. The
 * table of switches is crossed with a table of places, whose texts are both part of the test's
 * title and the conditions that steer it. One trade is recorded while the switch is on, one while
 * it is off and one after it is on again; the middle one is checked again after each later step.
 * Two further tests cover an upload that is under way and a choice that must not pass to the next
 * account.
 */
import { expect, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { onlineDesk } from "./testing/onlineDesk.ts";

/**
 * "Off" reaches every computer and account, and stays: wherever a switch is pressed, what is recorded from then on stays
 * here, also after the next "on", and for whoever signs in next. Judged by the files that have arrived at the service.
 */

type Desk = Awaited<ReturnType<typeof onlineDesk>>;
type Application = Awaited<ReturnType<Desk["start"]>>;

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
const ALL = ["camera.webm", "export.mp4", "recording.mp4", "still.jpg"];

/**
 * What a switch lets through is listed by file name. The lists are compared whole, so a file too
 * many fails as well as a missing one.
 */
interface Switch {
  on(application: Application): Promise<unknown>;
  off(application: Application): Promise<unknown>;
  /** What still leaves of a trade. */
  leaves: string[];
  /** What leaves once it is on again. */
  returns: string[];
}

/**
 * Sends only the choices that are named, so the other preferences keep their values.
 */
const prefer = (choices: { auto_upload?: boolean; media_tracks_enabled?: boolean }) => (to: Application) =>
  to.send({ type: "account.cloud.preferences", ...choices });

/**
 * The keys are used in the titles and in comparisons within the tests, so renaming one means
 * changing these too.
 */
const SWITCHES: Record<string, Switch> = {
  "cloud sync": {
    on: ({ send }) => send({ type: "account.cloud.enable", ...CONSENT }),
    off: ({ send }) => send({ type: "account.cloud.disable" }),
    leaves: [],
    returns: ALL,
  },
  "Sync new clips automatically": {
    on: prefer({ auto_upload: true }),
    off: prefer({ auto_upload: false }),
    leaves: [],
    returns: ALL,
  },
  "camera and microphone": {
    on: prefer({ media_tracks_enabled: true }),
    off: prefer({ media_tracks_enabled: false }),
    leaves: ["recording.mp4"],
    returns: ALL,
  },
  "cloud rendering": {
    // This row runs without cloud sync being turned on, so what arrives is due to cloud rendering
    // alone: the camera and the recording, but neither export nor still.
    on: ({ rendering }) => rendering.turn(true),
    off: ({ rendering }) => rendering.turn(false),
    leaves: [],
    returns: ["camera.webm", "recording.mp4"],
  },
  "the account": {
    on: ({ signIn }) => signIn(),
    off: ({ send }) => send({ type: "account.logout" }),
    leaves: [],
    returns: ALL,
  },
};

const EVERYWHERE = ["cloud sync", "cloud rendering"];
/**
 * The test picks its steps by searching these texts for "without", "signed out", "restart",
 * "unheard" and "other computer". A new wording has to keep those words, or the step is silently
 * skipped.
 */
const PLACES = {
  "": Object.keys(SWITCHES),
  " without a connection": Object.keys(SWITCHES),
  " without a connection, before a restart": Object.keys(SWITCHES),
  " while signed out": EVERYWHERE,
  " on the other computer": EVERYWHERE,
  " unheard on the other computer": ["cloud sync"],
};

/**
 * Three places with five switches, two with two and one with one make 20 cases.
 */
const cases = Object.entries(PLACES).flatMap(([place, names]) => names.map((name) => [name, place] as const));

test.each(cases)("“%s” is switched off%s, and on again", async (name, place) => {
  const { on, off, leaves, returns } = SWITCHES[name]!;
  const isSync = name !== "cloud rendering";
  const desk = await onlineDesk({ isFilmed: true });
  const { faults, trader, staff, received, pass } = desk;
  // Replaced after a restart. The helpers below read the variable at each call and so act on the
  // running application.
  let application = await desk.start();
  /** All that the application does by itself within some hours, its window being looked at. */
  const live = async () => {
    for (let hour = 0; hour < 2; hour++) {
      pass(3600);
      await application.state.refresh();
      await application.renders.snapshot();
      await application.renders.resume();
      await application.cloud.reconcile();
      await application.cloud.idle();
    }
  };
  /** A trade ends, and is exported by itself. */
  const trade = async () => {
    // Dated by the current time, which decides on which side of a switch the trade falls.
    const now = new Date().toISOString();
    const { id } = await desk.record({ openedAt: now, closedAt: now });
    await application.exporter.export(id, { trigger: "automatic" });
    await live();
    return id;
  };

  await application.signIn();
  if (isSync) await SWITCHES["cloud sync"]!.on(application);
  else await on(application);
  // The consent leaves out existing clips, so a minute passes to date the trade clearly after the
  // switch.
  pass(60);
  expect(received(await trade())).toEqual(returns);

  const isElsewhere = place.endsWith("other computer");
  const other = isElsewhere ? await (await onlineDesk({ service: desk.service })).start() : undefined;
  await other?.signIn();
  if (place.includes("signed out")) await application.send({ type: "account.logout" });
  // The connection fails before the switch is pressed and heals only after a possible restart. The
  // "off" thus has to outlast both without having reached the service.
  if (place.includes("without")) faults.restFor(600, "none");
  await off(other ?? application);
  if (place.endsWith("restart")) {
    await application.quit();
    application = await desk.start();
  }
  faults.heal();
  if (place.includes("signed out")) await application.signIn();
  // The unheard case skips this, so the next trade is recorded before this computer has had a
  // round in which to learn of the "off".
  if (!place.includes("unheard")) await live();
  // Asks the service's own record, which shows that the "off" has arrived there and not just
  // changed this computer.
  const isKnownToBeOn = () => (isSync ? trader.cloud_sync_enabled : trader.cloud_rendering_enabled);
  if (EVERYWHERE.includes(name)) await eventually(() => expect(isKnownToBeOn()).toBe(false));
  // Recorded while the switch is off. It must gain no further file when the switch is on again,
  // nor under the next account.
  const kept = await trade();
  expect(received(kept)).toEqual(leaves);

  await on(other ?? application);
  pass(60);
  await live();
  expect(received(kept)).toEqual(leaves);
  // Cloud sync needs a new consent on each computer that has seen its end.
  const { cloud } = application.state.section();
  expect(cloud.asks_anew).toBe(isSync && isElsewhere);
  // After an "off" from the other computer, its "on" does not count as consent here, so even a new
  // trade sends nothing.
  expect(received(await trade())).toEqual(cloud.asks_anew ? [] : returns);

  await application.send({ type: "account.logout" });
  await application.signIn(staff);
  await SWITCHES["cloud sync"]!.on(application);
  // Exported by hand this time, under another account with its own consent: neither may release a
  // trade that was recorded during the "off".
  await application.exporter.export(kept, {});
  await live();
  expect(received(kept)).toEqual(leaves);
  await eventually(() => expect(desk.store.getSettings().cloudRenderingEnabled).toBe(false));
});

test("an upload hears of “off” on the other computer though nobody looks at this one", async () => {
  // The spy has to be in place before the application starts, as it catches the callback of the
  // one-minute interval. The test can then run that callback itself without waiting.
  const timers = vi.spyOn(globalThis, "setInterval");
  const { clip, faults, service, start } = await onlineDesk();
  const application = await start();
  const [everyMinute] = timers.mock.calls.find(([, delay]) => delay === 60_000)!;
  timers.mockRestore();
  const other = await (await onlineDesk({ service })).start();
  for (const each of [application, other]) await each.signIn();
  await SWITCHES["cloud sync"]!.on(application);

  const CHUNKS = "PUT /storage/uploads/:token";
  // Holds the upload at its first chunk, so that the "off" arrives in the middle of it.
  const { reached, release } = faults.hold(CHUNKS, "after");
  await application.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await reached;
  await SWITCHES["cloud sync"]!.off(other);
  everyMinute();
  await eventually(() => expect(application.state.blockedReason()).toBe("sync_off"));
  release();
  await application.cloud.idle();
  // The chunk that was already sent remains the only one; after the release no other follows.
  expect(faults.requests(CHUNKS)).toHaveLength(1);
});

test("the cloud that one account has chosen for its exports is not the next one's choice", async () => {
  const { clip, state, staff, start, store } = await onlineDesk();
  const { signIn, renderClip } = await start();
  await signIn();
  await renderClip(clip.id, "clean", { exportMode: "cloud" });
  await signIn(staff);
  // Neither missing options nor options that name only a quality may bring back the first
  // account's cloud mode. The one render job counted below is the first account's.
  await renderClip(clip.id, "clean", undefined);
  await renderClip(clip.id, "clean", { quality: "high" });
  await renderClip(clip.id, "clean", undefined);
  expect(state.renders.all).toHaveLength(1);
  expect(store.getClip(clip.id)?.exportPath).not.toContain("-cloud-");
});
