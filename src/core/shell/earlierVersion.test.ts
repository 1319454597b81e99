import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { type CloudRenderHooks, CloudRenderService } from "#core/cloud/index.ts";
import { ClipStore } from "#core/library/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { buildServices } from "./start.ts";
import { ampleRoom } from "./testing/ampleRoom.ts";
import { standInShell } from "./testing/standInShell.ts";

/** A library of schema 4, and all else that was stored of a trader's work when the power failed. These files are never changed. */
const STORED = join(import.meta.dirname, "testing/earlierVersion");
const HOME = "/home/ada";
const STATE = "userData/velmora-state.json";
/** Each version writes these anew. */
const NOT_KEPT = /\/(schemaVersion|writtenAt|installation\.json\/label|thumbnail_uploaded)$/;

const membersOf = (value: object): [string, unknown][] =>
  Array.isArray(value)
    ? value.map((entry, index) => [entry?.id ?? `${index}`, entry])
    : Object.entries(value);

/** Where `now` lacks or changes something of `before`. It may hold more. */
function losses(before: unknown, now: unknown, place = ""): string[] {
  if (before === now || NOT_KEPT.test(place)) return [];
  if (!(before instanceof Object && now instanceof Object)) return [`${place}: ${before} became ${now}`];
  const members = new Map(membersOf(now));
  return membersOf(before).flatMap(([name, value]) => losses(value, members.get(name), `${place}/${name}`));
}

test("a library of schema 4 is all there after a start, also once it is written again", async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Without a connection, and with a sign-in that has run out, nothing but the start itself changes what is stored.
  vi.stubGlobal("fetch", () => Promise.reject(new Error("There is no connection.")));
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2028-01-01") });

  const home = temporaryFolder(onTestFinished);
  cpSync(STORED, home, { recursive: true });
  const files = readdirSync(home, { recursive: true, encoding: "utf8" }).filter((name) =>
    name.endsWith(".json"),
  );
  const textOf = (name: string) =>
    existsSync(join(home, name)) ? readFileSync(join(home, name), "utf8") : "null";
  for (const name of files) writeFileSync(join(home, name), textOf(name).replaceAll(HOME, home));
  const contents = () => Object.fromEntries(files.map((name) => [name, JSON.parse(textOf(name))]));
  /** As `contents`, with the clips and the open trade where schema 4 has them. */
  const contentsNow = async () => {
    const stored = new ClipStore(join(home, STATE));
    await stored.load();
    const now = contents();
    const [clips, openTrade] = [stored.getClips(), stored.getOpenTrade()];
    return { ...now, [STATE]: { ...now[STATE], clips, openTrade } };
  };
  const before = contents();

  const shell = standInShell((name) => join(home, name));
  const services = (await buildServices(shell, "development", undefined, {}))!;
  const { store, vault, layouts, controller } = services;
  const account = services.account!;
  onTestFinished(() => account.dispose());
  const renders = new CloudRenderService({
    ...{ account, appVersion: "9.0.0", room: ampleRoom },
    hooks: {} as CloudRenderHooks,
  });
  await Promise.all([account.state.hydrate(), account.activity.load(), renders.isSaved("any clip")]);
  await account.cloud.journal.load();
  expect(losses(before, await contentsNow())).toEqual([]);
  expect(account.session.accountId).toBe("acct_ada");
  // One of them has only its folder to tell of it.
  expect(store.getClips()).toHaveLength(4);

  await Promise.all(store.getClips().map((clip) => vault.writeSidecar(clip)));
  await store.flush();
  await layouts.flush();
  await account.state.updateCloudConsent({});
  await account.cloud.journal.remove("any clip");
  expect(losses(before, await contentsNow())).toEqual([]);

  const { clipId, symbol, takeProfit } = store.getOpenTrade()!;
  expect(await controller.recoverOrphanedCaptures()).toBe(1);
  expect(store.getClip(clipId)).toMatchObject({ symbol, takeProfit, segments: [{ durationSeconds: 1 }] });
});
