import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { Fault } from "#simulators/service/faults.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { command, signIn } from "../driver/bridge.ts";
import { writeLibrary } from "../driver/clips.ts";
import { clipOfSize, giveConsent, STORAGE } from "../driver/cloud.ts";
import { skipGuides } from "../driver/guides.ts";
import {
  accessibilityFaults,
  type DrivenApplication,
  type DrivenWindow,
  startApplication,
  waitUntil,
} from "../driver/index.ts";
import { systemBrowser } from "../driver/systemBrowser.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-test-"));
const browser = systemBrowser(home);
const clips = [1, 2, 3].map(() => clipOfSize(home, 1000));
let service: Service;
let application: DrivenApplication;
let page: DrivenWindow;

beforeAll(async () => {
  service = await startService();
  service.state.deviceCodes.intervalSeconds = 1;
  writeLibrary(home, clips);
  application = await startApplication({
    home,
    environment: { ...service.environment, ...browser.environment },
  });
  page = await application.window("Velmora");
  await skipGuides(page, service.trader, service.staff);
});

afterAll(async () => {
  await application.quit();
  await service.stop();
  await removeFolder(home);
});

const button = (name: string | RegExp) => ({ role: "button", name });
const field = (name: string) => ({ role: "textbox", name });

async function see(text: string) {
  await page.waitForText(text);
  expect(await accessibilityFaults(page)).toEqual([]);
}

async function seeNoBanner() {
  await page.waitFor("no banner", '!document.querySelector(".account-banners, .account-rail :disabled")');
}

/** Leaves the sign-in and comes back: whatever became of it, the workspace shows no error and offers to sign in. */
async function goOnWithoutAndReturn() {
  await page.click(button("Continue without an account"));
  await page.waitForText("Not signed in");
  await seeNoBanner();
  await page.click(button("Sign in"));
  await page.waitForText(
    "This computer's keychain is unavailable, so Velmora keeps your sign-in only until you quit.",
  );
}

async function typeSignIn() {
  await page.fill(field("Email"), service.trader.email);
  await page.fill(field("Password"), service.trader.password);
  await page.press("Enter");
}

async function decide(decision: string) {
  const code = await waitUntil("the shown code in the browser", async () => {
    const opened = new URL(browser.opened().at(-1)!).searchParams.get("code")!;
    return (await page.text()).includes(opened) && opened;
  });
  const { email, password } = service.trader;
  const body = new URLSearchParams({ code, email, password, decision });
  await fetch(`${service.state.origins.site}/device`, { method: "POST", body });
}

async function signOut() {
  await page.click(button("Sign out"));
  await see("You are signed out");
}

test("a start without an account is calm, also after a sign-in that did not reach the service", async () => {
  await goOnWithoutAndReturn();
  expect(service.faults.requests()).toEqual([]);

  service.faults.fail("*", { drop: true });
  await typeSignIn();
  await see("Velmora could not reach the account service. Nothing changed on this computer.");
  await goOnWithoutAndReturn();
});

test("the password form says what is missing, what was refused and when to try again", async () => {
  const signIns = () => service.faults.requests("POST /v1/auth/login");
  const asked = signIns().length;
  await page.click(button("Sign in"));
  await see("Enter the email address on your account.");
  await page.type("trader");
  await page.press("Enter");
  await page.waitForText("Enter a valid email address.");
  await page.type("@example.com");
  await page.press("Enter");
  await page.waitForText("Enter your password.");
  expect(signIns()).toHaveLength(asked);

  await page.type("wrong");
  await page.press("Enter");
  await see("Sign-in was refused. Nothing on this computer changed.");
  await page.type("another");
  await page.press("Enter");
  const tried = () => signIns().at(-1)?.body;
  await waitUntil("the next try", () => (tried() as { password: string }).password === "another");
  await see("Sign-in was refused. Nothing on this computer changed.");
  await goOnWithoutAndReturn();

  service.faults.fail("*", { status: 429, code: "rate_limited", headers: { "retry-after": "12.2" } });
  await typeSignIn();
  await see("Try again in 13 seconds.");

  await page.click(button("Sign in"));
  await see("Cloud sync off — clips stay on this computer");
  await waitUntil("the profile", () => service.faults.requests("GET /v1/me/profile")[0]?.status);
  await seeNoBanner();
  await signOut();
});

const UNREACHABLE = "Velmora could not reach its servers.";

test.each<[string, Fault, string]>([
  [
    "is no JSON",
    { status: 200, body: "<html>" },
    "Velmora's servers sent an answer this version of the app could not read.",
  ],
  ["never ends", { endless: true }, UNREACHABLE],
  ["has another shape", { status: 200, body: [] }, "The sign-in answer was not a desktop token."],
  ["points elsewhere", { status: 307, headers: { location: "/v1/auth/login" } }, UNREACHABLE],
])("an answer that %s ends the sign-in with a sentence", async (_, fault, sentence) => {
  service.faults.fail("POST /v1/auth/login", fault);
  await typeSignIn();
  await page.waitForText(sentence);
});

test("a code is copied, declined, runs out, and is approved in the browser", async () => {
  const fromBrowser = button("Sign in from your browser instead");

  await page.click(fromBrowser);
  await page.waitForText("Enter this code at");
  await goOnWithoutAndReturn();

  await page.click(button("Show password"));
  await page.click(fromBrowser);
  await page.click(button("Copy code"));
  await see("Code copied to the clipboard.");
  await decide("deny");
  await see("That sign-in was declined in the browser.");
  expect(await page.has(button("Hide password"))).toBe(true);

  await page.click(fromBrowser);
  await page.waitForText("Enter this code at");
  service.state.clock.advance(601_000);
  await see("That code expired. Start over to get a new one.");

  service.faults.fail("POST /v1/auth/device/start", { status: 500, code: "internal" });
  await page.click(button("Start over"));
  await page.waitForText("Sign-in did not finish.");
  expect(await page.evaluate("document.activeElement.type")).toBe("email");
  await page.click(fromBrowser);
  await page.waitForText("Enter this code at");
  service.state.clock.advance(601_000);
  await page.waitForText("That code expired.");

  await page.click(button("Start over"));
  await page.waitForText("Enter this code at");
  service.state.clock.advance(601_000);
  await page.waitForText("That code expired.");
  await goOnWithoutAndReturn();

  await page.click(fromBrowser);
  await decide("approve");
  await page.waitForText("Cloud sync off — clips stay on this computer");
  await signOut();
});

test("an account that could not be read is signed out to the form, or is read when the service is back", async () => {
  const TROUBLE = "Velmora's servers hit an unexpected problem.";
  service.faults.fail("GET /v1/me", { status: 500, times: Infinity });
  await typeSignIn();
  await see(TROUBLE);
  await signOut();

  await typeSignIn();
  await page.waitForText(TROUBLE);
  await page.click(button("Profile"));
  await page.waitForText("Loading your page…");
  service.faults.heal();
  // The next try is half a minute away.
  await page.waitForText("@trader", 60_000);
  await seeNoBanner();
  await signOut();
});

test("the banner of an expired sign-in leads to a code, and its approval to the account", async () => {
  await signIn(page, service.trader);
  await page.waitForText(service.trader.first_name!);
  service.state.clock.advance(100 * 24 * 60 * 60 * 1000);
  await command(page, { type: "account.profile.get" });
  await see("Your sign-in expired. Sign in again to continue.");
  await page.click(button("Continue without an account"));
  await see("Your sign-in has expired");

  await page.click(button("Sign in"));
  await decide("approve");
  await page.waitForText("Cloud sync off — clips stay on this computer");
  await seeNoBanner();
  await signOut();
});

test("cloud sync is turned on by consent alone, and the next account is asked for its own", async () => {
  await signIn(page, service.trader);
  await page.click(button("Settings"));
  await page.click({ role: "tab", name: "Account" });
  await page.click(button("Turn on cloud sync"));
  await see("What is never sent");
  await page.press("Escape");
  expect(service.trader.cloud_sync_enabled).toBe(false);
  await page.click({ ...button("Turn on cloud sync"), nth: 1 });
  await see("On — 0 synced, 0 queued, 0 uploading, 0 need attention.");
  expect(service.trader.cloud_sync_enabled).toBe(true);
  await signOut();

  service.staff.cloud_sync_enabled = true;
  await signIn(page, service.staff);
  await page.waitForText("Off — finished clips are not added to your cloud library.");
  await signOut();
});

test("the profile is edited, with a picture cut square, and stands on the public page", async () => {
  const canvas = createCanvas(900, 300);
  const context = canvas.getContext("2d");
  context.fillRect(0, 0, 900, 300);
  context.fillStyle = "#00c8ff";
  context.fillRect(300, 0, 300, 300);
  writeFileSync(join(home, "me.png"), canvas.toBuffer("image/png"));
  service.trader.profile.socials = { twitch: "old" };

  await signIn(page, service.trader);
  await page.click(button("Profile"));
  await see("@trader");
  await page.click(button("Edit profile"));
  await application.chooseFiles(join(home, "me.png"));
  await page.click(button("Add a picture"));
  const { bytes } = await waitUntil("the picture", () => service.trader.profile.avatar);
  const sent = await loadImage(bytes);
  context.drawImage(sent, 0, 0);
  expect([sent.width, sent.height]).toEqual([512, 512]);
  expect(context.getImageData(8, 8, 1, 1).data[2]).toBeGreaterThan(240);
  await page.waitFor("the service's picture", 'document.querySelector(".account-rail img")?.naturalWidth');

  await page.fill(field("Bio"), "Scalping the open.");
  await page.click(button("#30a46c"));
  await see("18/160");
  await page.click({ role: "tab", name: "Links" });
  await page.click(button("Add a link"));
  await see("Give the link a title.");
  await page.fill(field("Link 1 title"), "Journal");
  await page.fill(field("Link 1 address"), "https://www.example.com/journal");
  await page.click({ role: "tab", name: "Socials" });
  await page.fill(field("Twitch"), "");
  await page.fill(field("Discord"), "https://example.com/@opening_bell");
  await see("Just the handle.");
  // Renamed on the web site meanwhile.
  service.trader.profile.display_name = "Opening Bell";
  await page.click(button("Save"));
  await see("Profile saved.");

  await page.click(button("Open profile"));
  const address = await waitUntil("the page", () => browser.opened().find((url) => url.includes("/u/")));
  const published = await (await fetch(address)).text();
  for (const said of ["Opening Bell", "Scalping the open.", "#30a46c", "Journal", "discord: opening_bell"])
    expect(published).toContain(said);
  expect(published).not.toContain("twitch");
});

test("what was saved without an answer can be taken back", async () => {
  const { profile } = service.trader;
  const saveUnanswered = async (bio: string) => {
    await page.click(button("Edit profile"));
    await page.fill(field("Bio"), bio);
    service.faults.fail("PATCH /v1/me/profile/settings", { when: "after", drop: true });
    await page.click(button("Save"));
    await page.waitForText(UNREACHABLE);
    expect(profile.bio).toBe(bio);
  };
  await saveUnanswered("All in on one trade.");
  await page.fill(field("Bio"), "Scalping the open.");
  await page.click(button("Save"));
  await page.waitForText("Profile saved.");
  expect(profile.bio).toBe("Scalping the open.");

  await saveUnanswered("Never again.");
  await page.click(button("Cancel"));
  await see("Never again.");

  await page.click(button("Edit profile"));
  service.faults.fail("DELETE /v1/me/profile/avatar", { when: "after", status: 500 });
  await page.click(button("Remove"));
  await page.waitFor("the doubt in the dialog", "!!document.querySelector('dialog [role=status]')");
  await page.click(button("Cancel"));
  await page.waitFor("the page without a picture", "!document.querySelector('.profile img')");
});

test("a post shows on the page, a double click posts one clip, and a sign-out waits for a take-down", async () => {
  const posts = () => service.state.clips.postedBy(service.trader).length;
  const upload = (index: number, post_when_synced = false) =>
    command(page, {
      type: "account.cloud.upload",
      clip_id: clips[index]!.id,
      source: "raw",
      post_when_synced,
    });
  await giveConsent({ send: (asked) => command(page, asked) });
  await upload(0);
  await upload(1);
  await page.waitForText("2 synced");
  const { release } = service.faults.hold(STORAGE);
  await upload(2, true);
  await page.waitForText("Nothing is public yet.");
  release();
  await page.waitForText("3 synced");
  await page.waitForText("1 clip · 0 views");
  expect(posts()).toBe(1);
  await page.hover(button(/^More for/));

  await page.click(button("Post"));
  await see("everyone would see the whole window");
  await page.doubleClick(button("Post raw footage"), () => page.waitForText("2 clips"));
  await seeNoBanner();
  expect(posts()).toBe(2);

  const takeDown = async () => {
    await page.hover(button(/^More for/));
    await page.click(button(/^More for/));
    await page.click({ role: "menuitem", name: "Delete from profile" });
    await page.click(button("Delete from profile"));
  };
  service.faults.fail("DELETE /v1/clips/:clipId/post", { status: 500 });
  await takeDown();
  await page.waitForText("1 clip ·", 60_000);
  await page.waitFor("no error of the first try", '!document.querySelector(".profile .vl-alert")');

  service.faults.fail("*", { drop: true, times: Infinity });
  await takeDown();
  await see(UNREACHABLE);
  await page.click(button("Sign out"));
  await see("1 clip is still on your public page, waiting to be taken down.");
  expect(posts()).toBe(1);
  service.faults.heal();
  // The next try is half a minute away.
  await page.waitForText("You are signed out", 60_000);
  expect(posts()).toBe(0);
});
