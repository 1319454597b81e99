import { join } from "node:path";
import { DEPLOYMENT } from "#core/common/index.ts";

/** Which service the application talks to and where its account files live. */

export type RuntimeEnvironment = "development" | "production";
export type Environment = Record<string, string | undefined>;
interface EnvironmentInput {
  /** An installed build: always production, whatever the variables say. */
  packaged: boolean;
  env?: Environment;
}

export const DEFAULT_API_ORIGIN = DEPLOYMENT.apiOrigin;
const DEV_API_ORIGIN = "http://localhost:8080";
const DEFAULT_SITE_ORIGIN = DEPLOYMENT.siteOrigin;
const DEV_SITE_ORIGIN = "http://localhost:3000";
/** The sites as sentences for the user name them. */
export const SITE_HOST = new URL(DEFAULT_SITE_ORIGIN).host;
export const STATUS_HOST = `status.${SITE_HOST}`;

export function runtimeEnvironmentFor({ packaged, env = process.env }: EnvironmentInput): RuntimeEnvironment {
  if (packaged) return "production";
  const name = env.VELMORA_APP_ENV ?? "development";
  if (name === "development" || name === "production") return name;
  throw new Error("VELMORA_APP_ENV must be development or production.");
}

export const accountDirectoryFor = (input: EnvironmentInput & { userDataPath: string }): string =>
  join(input.userDataPath, runtimeEnvironmentFor(input) === "production" ? "account-production" : "account");

export const apiOriginFor = (input: EnvironmentInput): string =>
  originFor(input, "VELMORA_API_ORIGIN", DEFAULT_API_ORIGIN, DEV_API_ORIGIN);

export const siteOriginFor = (input: EnvironmentInput): string =>
  originFor(input, "VELMORA_SITE_ORIGIN", DEFAULT_SITE_ORIGIN, DEV_SITE_ORIGIN);

function originFor(input: EnvironmentInput, variable: string, production: string, development: string) {
  if (runtimeEnvironmentFor(input) === "production") return production;
  return developmentOrigin((input.env ?? process.env)[variable] ?? development, variable);
}

/** The candidate's origin; fails, naming the variable it came from, unless it is a bare and safe one. */
function developmentOrigin(candidate: string, variable: string): string {
  if (!URL.canParse(candidate)) throw new Error(`${variable} must be a valid HTTP(S) origin.`);
  const url = new URL(candidate);
  const safeScheme = url.protocol === "https:" || (url.protocol === "http:" && isLocal(url));
  if (!safeScheme || url.username || url.password || !isBare(url)) {
    throw new Error(
      `${variable} must be an HTTPS origin, or HTTP on localhost, without credentials, paths, queries or fragments.`,
    );
  }
  return url.origin;
}

/** The last guard before the API client uses an origin. */
export function resolveApiOrigin({ baseUrl }: { baseUrl: string }): string {
  const refuse = (reason: string) => new Error(`VELMORA_API_ORIGIN ${reason}: ${baseUrl}`);
  if (!URL.canParse(baseUrl)) throw refuse("is not a URL");
  const url = new URL(baseUrl);
  if (url.protocol !== "https:" && url.protocol !== "http:") throw refuse("must be http(s)");
  if (url.protocol === "http:" && !isLocal(url)) throw refuse("must be https except for localhost");
  if (!isBare(url)) throw refuse("must be an origin without a path");
  return url.origin;
}

const isLocal = (url: URL) => url.hostname === "localhost" || url.hostname === "127.0.0.1";
const isBare = (url: URL) => url.pathname === "/" && url.search === "" && url.hash === "";
