/*
 * Talks to a real server over HTTP on the loopback interface: first with the full address, then
 * with damaged or missing tokens. One server is shared by the module and closed after the test.
 */
import { Readable } from "node:stream";
import { afterEach, expect, test } from "vitest";
import { PageFiles } from "../common/pageFiles.ts";
import { LoopbackServer } from "./loopbackServer.ts";

const server = new LoopbackServer(
  new PageFiles(import.meta.dirname, "https://page.invalid", "https://document.invalid"),
);
afterEach(() => server.close());

test("streams to whoever knows the token and answers nobody else", async () => {
  // Echoes the address and the range, so the body shows that both reached the handler unchanged,
  // `%2F` and `%26` still encoded.
  server.handlers.set("velmora-media", async ({ url, headers }) => ({
    status: 206,
    headers: { "content-range": "bytes 0-3/9" },
    body: Readable.from([`${url} ${headers.range}`]),
  }));
  await server.start();
  const address = server.addressFor("velmora-media://clip/?path=%2Fa%26b");
  const answer = await fetch(address, { headers: { range: "bytes=0-3" } });
  expect([answer.status, answer.headers.get("content-range"), await answer.text()]).toEqual([
    206,
    "bytes 0-3/9",
    "velmora-media://clip/?path=%2Fa%26b bytes=0-3",
  ]);

  const { origin, pathname, search } = new URL(address);
  // Changes just the last hex digit, so the length still matches and the byte comparison itself
  // has to refuse it.
  const otherToken = pathname.replace(/.$/, (last) => (last === "0" ? "1" : "0"));
  for (const path of ["/", "/velmora", pathname.slice(0, -1), `${pathname}0`, otherToken])
    expect((await fetch(origin + path + search)).status).toBe(403);
  // The blank document needs no token, and opens the way to nothing else.
  expect(await (await fetch(server.blankAddress + search)).text()).toContain("<title>Velmora</title>");
});
