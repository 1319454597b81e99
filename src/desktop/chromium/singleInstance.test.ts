/*
 * Runs three real starts against a temporary folder that a crash seems to have left, and checks
 * who wins and what the winner hears.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openInstance } from "./singleInstance.ts";

test("of several starts after a crash only one goes on, and only its user can reach it", async () => {
  const home = mkdtempSync(join(tmpdir(), "velmora-instance-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  // Eleven characters times 15 make 165, more than a socket path can hold, so this fails if the
  // full path is used to listen.
  const userData = join(home, "a-long-name".repeat(15));
  const sockets = join(userData, "instance");
  mkdirSync(sockets, { recursive: true, mode: 0o755 });
  // A plain file answers no connection, like a dead socket. The newest number is therefore 7, and
  // the winner must take 8 and remove this one.
  writeFileSync(join(sockets, "7"), "");

  const heard: unknown[] = [];
  const starts = await Promise.all([1, 2, 3].map(() => openInstance(userData, (news) => heard.push(news))));
  expect(starts.filter(({ first }) => first)).toHaveLength(1);
  await starts.find(({ first }) => !first)?.handOver({ environment: "production" });
  await expect.poll(() => heard).toEqual([{ environment: "production" }]);
  expect(readdirSync(sockets)).toEqual(["8"]);
  expect(statSync(join(sockets, "8")).isSocket()).toBe(true);
  expect(statSync(sockets).mode & 0o777).toBe(0o700);
});
