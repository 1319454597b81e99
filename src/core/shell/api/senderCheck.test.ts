import { expect, test } from "vitest";
import { describeRejectedSender, type FrameRules, isTrustedFrame } from "./senderCheck.ts";

const page = "file:///opt/Velmora%20App/page/index.html";
const rules: FrameRules = { packaged: false, pageAddress: page, pageServer: "http://localhost:5173/" };

test.each<[string, string, Partial<FrameRules>, boolean]>([
  ["the page", `${page}?tour=1#clip`, {}, true],
  ["the page, written without encoding", "file:///opt/Velmora App/page/index.html", {}, true],
  ["the page's path on another host", "file://server/opt/Velmora%20App/page/index.html", {}, false],
  ["another page of the application", "file:///opt/Velmora%20App/page/card.html", {}, false],
  ["a path that cannot be decoded", "file:///opt/%E0%A4%A", {}, false],
  ["the development page server", "http://localhost:5173/index.html", {}, true],
  ["that server, asked by an installed build", "http://localhost:5173/index.html", { packaged: true }, false],
  ["a web site", "https://example.com/index.html", {}, false],
  ["no address", "", {}, false],
])("%s", (_, url, change, trusted) => {
  expect(isTrustedFrame({ url, topLevel: true }, { ...rules, ...change })).toBe(trusted);
});

test("a frame inside the page is refused although its address is the page's own", () => {
  const frame = { url: page, topLevel: false };
  expect(isTrustedFrame(frame, rules)).toBe(false);
  expect(isTrustedFrame(undefined, rules)).toBe(false);
  expect(describeRejectedSender(frame)).toBe("file:// (subframe)");
  expect(describeRejectedSender({ url: "https://example.com/a?b", topLevel: true })).toBe(
    "https://example.com",
  );
});
