import type { LandingRow } from "#contract/account/staffAnswers.ts";
import type { Account } from "../../accounts.ts";
import { DAY_MS, iso, type World } from "./world.ts";

/** What the servers see: requests that fail, and visitors to the web site. */

const FAILURES = [
  [504, "timeout", "GET", "/v1/market/bars", "market data provider did not answer within 10 s"],
  [
    500,
    "internal",
    "POST",
    "/v1/clips/{clipId}/uploads",
    "storage refused the upload session: quota exceeded",
  ],
  [503, "service_unavailable", "POST", "/v1/cloud-renders", "no render worker took the job"],
  [500, "internal", "PATCH", "/v1/clips/{clipId}", "deadlock detected while updating the clip"],
  [502, "service_unavailable", "POST", "/v1/auth/refresh", "connection to the session store was reset"],
  [500, "internal", "GET", "/v1/me/profile", "profile row has no theme"],
] as const;

const CAMPAIGNS = [
  ["tiktok_1", "tiktok", "social", "launch", "tiktok.com"],
  ["", "", "", "", ""],
  ["youtube_review", "youtube", "video", "creators", "youtube.com"],
  ["x_thread", "x", "social", "launch", "t.co"],
  ["digest_12", "newsletter", "email", "digest", ""],
  ["discord_pin", "discord", "community", "creators", "discord.com"],
] as const;
const DEVICES = [
  ["mobile", "Safari", "iOS"],
  ["desktop", "Chrome", "Windows"],
  ["desktop", "Safari", "macOS"],
  ["mobile", "Chrome", "Android"],
  ["desktop", "Firefox", "Linux"],
  ["tablet", "Safari", "iOS"],
  ["bot", "unknown", "unknown"],
] as const;
const LOCALES = [
  ["en-US", "America/New_York"],
  ["en-US", "America/Chicago"],
  ["en-GB", "Europe/London"],
  ["de-DE", "Europe/Berlin"],
  ["pt-BR", "America/Sao_Paulo"],
  ["ja-JP", "Asia/Tokyo"],
] as const;

export function seedTraffic(world: World): void {
  const { dice, now } = world;
  const customers = [...world.habits.keys()];
  const sometime = () => now - Math.round(dice.next() ** 1.4 * 180 * DAY_MS);
  for (let count = 0; count < 500; count++) noteFailure(world, dice.pick(customers), sometime());
  // One bad afternoon.
  for (let count = 0; count < 25; count++)
    noteFailure(world, dice.pick(customers), now - 9 * DAY_MS + count * 240_000);
  for (const time of Array.from({ length: 5000 }, sometime).sort((a, b) => a - b))
    world.landings.push(landing(world, time));
}

export function noteFailure(world: World, account: Account, time: number): void {
  const { dice } = world;
  const [status, code, method, route, error] = dice.favour(FAILURES);
  const { ip = "", app_version } = world.habits.get(account) ?? {};
  const isKnown = !route.includes("/auth/") && account.created_at < iso(time);
  const client = dice.chance(0.85) ? "desktop" : "web";
  const area = route.split("/")[2];
  world.fail({
    id: dice.id("err"),
    occurred_at: iso(time),
    status,
    code,
    method,
    route,
    error,
    ...(status === 500 && dice.chance(0.25) && { panic: "read of a missing value" }),
    path: route.replace("{clipId}", dice.id("clip")),
    query: code === "timeout" ? "symbol=NQ&timespan=second" : "",
    account_id: isKnown ? account.id : "",
    request_id: dice.id("req"),
    duration_ms: (code === "timeout" ? 10_000 : 0) + dice.next() * 900,
    session_client: client,
    installation_id: client === "desktop" ? dice.id("inst") : "",
    ip,
    user_agent: client === "desktop" ? `Velmora/${app_version}` : "Mozilla/5.0",
    service: "api",
    version: "1.18.3",
    environment: "production",
    trace: dice.hex(32),
    stack: [`${area}/store`, `${area}/handler`, "server/session", "server/router"]
      .map((place) => `at ${place}:${dice.between(20, 400)}`)
      .join("\n"),
  });
}

function landing({ dice, landings }: World, time: number): LandingRow {
  const [utm, utm_source, utm_medium, utm_campaign, referrer_host] = dice.favour(CAMPAIGNS);
  const [device_type, browser, os] = dice.favour(DEVICES);
  const [language, timezone] = dice.favour(LOCALES);
  const earlier = dice.chance(0.28) ? dice.pick(landings.slice(-400)) : undefined;
  return {
    id: dice.id("land"),
    received_at: iso(time),
    utm,
    utm_source,
    utm_medium,
    utm_campaign,
    path: dice.favour(["/", "/pricing", "/download", "/changelog"]),
    referrer: referrer_host && `https://${referrer_host}/`,
    referrer_host,
    ua: earlier?.ua ?? { device_type, browser, os },
    ip: earlier?.ip ?? dice.address(),
    visitor_id: earlier?.visitor_id ?? dice.hex(20),
    returning: earlier !== undefined,
    client: earlier?.client ?? { language, timezone },
  };
}
