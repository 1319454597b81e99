/*
 * Checks, without starting Electron, what the translations hand to it: window options,
 * permissions, headers and media bodies. Two cases reach into the bridge messages, one by reading
 * back the argument that the window options carry, the other by wrapping handler results. The
 * media case opens real file streams and waits until they have closed.
 */
import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { expect, test } from "vitest";
import { outcomeOf, readBridgeArgument } from "./bridgeMessages.ts";
import { browserWindowOptions, permissionsAskedFor, webResponse, withHeaders } from "./translations.ts";

const WINDOW = { title: "Velmora", width: 800, height: 600 };
const INSTALLED = { preload: "preload.cjs", packaged: true };

test("a window starts hidden, and its page gets neither the system nor tools nor a bridge it was not given", () => {
  const { show, webPreferences } = browserWindowOptions(WINDOW, INSTALLED);
  expect(show).toBe(false);
  expect(webPreferences).toMatchObject({
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    devTools: false,
  });
  expect(webPreferences).not.toHaveProperty("preload");
});

test("a bridge reaches the preload through a command line, without characters that mean something to Windows", () => {
  const bridge = { camera: { send: { send: 'velmora:camera "1"' } } };
  const commandLine =
    browserWindowOptions({ ...WINDOW, bridge }, INSTALLED).webPreferences?.additionalArguments ?? [];
  // The sample channel holds a colon, a space and quotes, so a bridge passed as plain JSON would
  // fail here.
  expect(commandLine.join()).not.toMatch(/[":\s]/);
  expect(readBridgeArgument(["electron", "--type=renderer", ...commandLine])).toEqual(bridge);
});

test("an answer arrives without absent fields, a refusal in the handler's own words", async () => {
  const whole = { bytes: new Uint8Array([1]), at: new Date(5), list: [undefined, null, 0] };
  // `toStrictEqual` tells an absent key from an undefined one, which `toEqual` would not. In a
  // list `undefined` keeps its place, so the indexes do not shift.
  expect(await outcomeOf(async () => ({ ...whole, inner: [{ gone: undefined }] }))).toStrictEqual({
    value: { ...whole, inner: [{}] },
  });
  expect(await outcomeOf(() => Promise.reject(new TypeError("Gone.")))).toEqual({ error: "Gone." });
});

test.each([
  ["media", ["video", "audio"], ["camera", "microphone"]],
  ["media", [], ["camera", "microphone"]],
  ["media", ["unknown"], ["camera", "microphone"]],
  ["clipboard-sanitized-write", undefined, ["clipboard-write"]],
  ["clipboard-read", undefined, ["other"]],
])("the permission %s for %j needs %j", (name, kinds, needed) => {
  expect(permissionsAskedFor(name, kinds)).toEqual(needed);
});

test("a header replaces the response's own, however that is written", () => {
  // The names differ only in case, so a plain spread would keep both policies.
  const own = { "content-security-policy": ["old"], etag: ["1"] };
  expect(withHeaders(own, { "Content-Security-Policy": "new" })).toEqual({
    etag: ["1"],
    "Content-Security-Policy": "new",
  });
});

test("media is streamed, and a player that cancels at once leaves no file open", async () => {
  const answer = webResponse({
    status: 206,
    headers: { "content-range": "bytes 0-1/9" },
    body: Readable.from(["a", "b"]),
  });
  expect([answer.status, answer.headers.get("content-range"), await answer.text()]).toEqual([
    206,
    "bytes 0-1/9",
    "ab",
  ]);

  // The first path opens; the second fails with an error that may come only after the cancel, and
  // must not surface as unhandled.
  for (const path of [process.execPath, "/gone meanwhile"]) {
    const file = createReadStream(path);
    await webResponse({ status: 200, headers: {}, body: file }).body?.cancel();
    // `destroy` closes the file asynchronously, hence the polling.
    await expect.poll(() => file.closed).toBe(true);
  }
});
