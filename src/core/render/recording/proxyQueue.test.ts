import { expect, test, vi } from "vitest";
import { ProxyQueue, type ProxyQueueReport } from "./proxyQueue.ts";

test("jobs run two at a time in their order, and reports come before results", async () => {
  const log: string[] = [];
  const queue = new ProxyQueue({
    concurrency: 2,
    onChange: ({ pending, done, total }: ProxyQueueReport) => log.push(`${pending} ${done} ${total}`),
  });
  const finish: Record<string, () => void> = {};
  const ask = (key: string) =>
    queue.enqueue("clip", key, () => {
      log.push(`start ${key}`);
      return new Promise<string>((resolve) => {
        finish[key] = () => resolve(key);
      });
    });

  const jobs = ["a", "b", "c"].map(ask);
  expect(ask("a")).toBe(jobs[0]);
  await Promise.resolve();
  finish.a!();
  log.push(`got ${await jobs[0]}`);
  finish.b!();
  await jobs[1];
  finish.c!();
  await jobs[2];
  expect(log).toEqual([
    "1 0 1",
    "2 0 2",
    "3 0 3",
    "start a",
    "start b",
    "2 1 3",
    "start c",
    "got a",
    "1 2 3",
    "0 3 3",
  ]);
});

test("a failed job counts as done and can be asked for again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const reports: ProxyQueueReport[] = [];
  const queue = new ProxyQueue({
    concurrency: 0,
    onChange: (report) => {
      reports.push(report);
      throw new Error("a listener's own fault");
    },
  });
  const fail = () => Promise.reject(new Error("no film"));
  await expect(queue.enqueue("clip", "a", fail)).rejects.toThrow("no film");
  await expect(queue.enqueue("clip", "a", async () => "film")).resolves.toBe("film");
  expect(reports.map(({ pending, total }) => [pending, total])).toEqual([
    [1, 1],
    [0, 1],
    [1, 1],
    [0, 1],
  ]);
});
