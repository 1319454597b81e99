import { expect, test } from "vitest";
import {
  accountDirectoryFor,
  apiOriginFor,
  DEFAULT_API_ORIGIN,
  resolveApiOrigin,
  siteOriginFor,
} from "./index.ts";

const REFUSED =
  "must be an HTTPS origin, or HTTP on localhost, without credentials, paths, queries or fragments.";

test("an installed build is production, whatever the variables say", () => {
  const input = { packaged: true, env: { VELMORA_APP_ENV: "development", VELMORA_API_ORIGIN: "nonsense" } };
  expect(apiOriginFor(input)).toBe(DEFAULT_API_ORIGIN);
  expect(accountDirectoryFor({ ...input, userDataPath: "/data" })).toBe("/data/account-production");
});

test("a development run has files and services of its own", () => {
  const input = { packaged: false, env: {} };
  expect(accountDirectoryFor({ ...input, userDataPath: "/data" })).toBe("/data/account");
  expect([apiOriginFor(input), siteOriginFor(input)]).toEqual([
    "http://localhost:8080",
    "http://localhost:3000",
  ]);
});

test.each(["", "Production", "staging"])("the environment name %j is refused", (name) => {
  expect(() => apiOriginFor({ packaged: false, env: { VELMORA_APP_ENV: name } })).toThrow(
    "VELMORA_APP_ENV must be development or production.",
  );
});

test.each([
  ["https://API.example.com:443/", "https://api.example.com"],
  ["http://127.0.0.1:9000/", "http://127.0.0.1:9000"],
  ["http://example.com", REFUSED],
  ["http://[::1]:80", REFUSED],
  ["https://me:secret@example.com", REFUSED],
  ["https://example.com/v1", REFUSED],
  ["https://example.com/?a=1", REFUSED],
  ["localhost:8080", REFUSED],
  ["", "must be a valid HTTP(S) origin."],
])("the development override %j", (origin, expected) => {
  const ask = () => apiOriginFor({ packaged: false, env: { VELMORA_API_ORIGIN: origin } });
  if (expected.startsWith("http")) expect(ask()).toBe(expected);
  else expect(ask).toThrow(`VELMORA_API_ORIGIN ${expected}`);
});

test("the client refuses what is no plain origin of the web", () => {
  expect(() => resolveApiOrigin({ baseUrl: "ftp://example.com" })).toThrow(
    "VELMORA_API_ORIGIN must be http(s): ftp://example.com",
  );
  expect(() => resolveApiOrigin({ baseUrl: "http://example.com" })).toThrow(
    "must be https except for localhost",
  );
});
