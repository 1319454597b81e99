/*
 * Runs the session layer against a simulated service and checks status, reason, files on disk and
 * the requests that were sent. Each test builds its own rig, and `rig.pass` moves its clock by
 * seconds. A second launch on the same rig plays a restart, because it finds the files that the
 * first one left. A fault replaces or loses an answer, while a hold stops a request before or
 * after the service has dealt with it. Tests of a race wait for `reached`, let the other event
 * happen, and only then call `release`.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { describe, expect, test, vi } from "vitest";
import { silentLogger } from "#core/common/index.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { Fault } from "#simulators/service/index.ts";
import { loadInstallation } from "./installation.ts";

const LOGIN = "POST /v1/auth/login";
const REFRESH = "POST /v1/auth/refresh";
const POLL = "POST /v1/auth/device/token";
const EXPIRED = "Your sign-in expired. Sign in again to continue.";
const DAY_SECONDS = 86_400;

async function signedIn() {
  const rig = await accountRig();
  const layer = await rig.launch();
  await layer.signIn();
  return { rig, ...layer };
}

describe("a password", () => {
  // Each of these answers fails before `completeSignIn` is reached, so there is no record to hold
  // and the account stays signed out.
  test.each<[Fault, string]>([
    [{ status: 401 }, "Email or password is incorrect."],
    [{ status: 403, code: "email_unverified" }, "Verify your email first."],
    [{ status: 403, code: "profile_incomplete" }, "Finish setting up your profile in the browser."],
    [{ status: 429 }, "Too many sign-in attempts. Try again in a moment."],
    [{ status: 200, body: { client_type: "web" } }, "The sign-in answer was not a desktop token."],
    [{ status: 200, body: null }, "The sign-in answer was not a desktop token."],
    [{ drop: true }, "Velmora could not reach its servers."],
  ])("answered with %j", async (fault, message) => {
    const rig = await accountRig();
    rig.faults.fail(LOGIN, fault);
    expect(await (await rig.launch()).signIn()).toMatchObject({
      error: { message },
      account: { account: { status: "signed_out" } },
    });
  });

  test("signs in for this launch when the credentials cannot be written, and leaves no older ones behind", async () => {
    const { rig, signIn } = await signedIn();
    // The first sign-in is already on disk when encryption starts to fail. The second one, for
    // another account, can then be held in memory only.
    rig.keychain.encrypt = () => Promise.reject(new Error("locked"));
    expect(await signIn(rig.staff)).toMatchObject({
      type: "state",
      account: {
        account: { status: "active", safe_profile: { id: rig.staff.id } },
        session: { persistence: "session_only" },
      },
    });
    // `hold` clears the file after a failed save. Without that, this restart would come up with
    // the first account's tokens.
    expect((await rig.launch()).session.currentStatus).toBe("signed_out");
  });
});

describe("tokens", () => {
  test("are renewed 30 s before their end, and the renewed ones survive a restart", async () => {
    const { rig, session } = await signedIn();
    const first = await session.getAccessToken();
    // The access token lives 900 s. At 869 s the 30 s margin reaches 899, so the token is still
    // used; one second later it reaches 900, and an end that is exactly met counts as passed.
    rig.pass(15 * 60 - 31);
    expect(await session.getAccessToken()).toBe(first);
    rig.pass(1);
    expect(await session.getAccessToken()).not.toBe(first);
    rig.pass(DAY_SECONDS);
    expect((await rig.launch()).state.section()).toMatchObject({
      account: { status: "active" },
      last_error: null,
    });
    // One renewal came at 870 s, the other after the restart a day later. Neither carries an
    // authorization header, since the refresh token travels in the body.
    expect(
      rig.faults.requests(REFRESH).map(({ status, headers }) => [status, headers.authorization]),
    ).toEqual([
      [200, undefined],
      [200, undefined],
    ]);
  });

  // Only the two 401 rows end the sign-in, and only `token_invalid` is told as a revocation. The
  // other answers say nothing about the refresh token, so the record is kept for a later attempt.
  test.each<[Fault, string, string | null]>([
    [{ status: 401 }, "expired", EXPIRED],
    [{ status: 401, code: "token_invalid" }, "signed_out", expect.stringContaining("sign-in was revoked")],
    [{ status: 503 }, "active", null],
    [{ status: 200, body: {} }, "active", null],
    [{ drop: true }, "active", null],
  ])("whose renewal is answered with %j leave the session %s", async (fault, status, reason) => {
    const { rig, session, state } = await signedIn();
    rig.faults.fail(REFRESH, fault);
    // A deferred renewal rejects, while a refused one resolves to false. Swallowing the rejection
    // lets all rows reach the same checks.
    await session.refreshAccessToken().catch(() => {});
    expect(state.section().account).toMatchObject({ status, reason });
    expect(existsSync(rig.file("credentials.bin"))).toBe(status === "active");
  });

  test.each<[string, Fault]>([
    ["service_unavailable", { status: 503, code: "service_unavailable" }],
    ["invalid_response", { status: 200, body: "<html>" }],
  ])("that cannot be renewed just now (%s) are no reason to sign in again", async (code, fault) => {
    const { rig, send, state } = await signedIn();
    // The tokens lapse at the service alone, so this side still thinks them good and learns of it
    // from the refused request, which then leads to the renewal.
    rig.state.sessions.expireAccessTokens();
    rig.faults.fail(REFRESH, fault);
    expect(await send({ type: "account.profile.get" })).toMatchObject({ error: { code, verdict: "away" } });
    // The fault served one renewal. This second request renews with the same refresh token, which
    // works only because the failure before it did not wipe the record.
    expect(await send({ type: "account.profile.get" })).toMatchObject({ type: "profile" });
    expect(state.section().account.status).toBe("active");
  });

  test("that are renewed bring back a sign-in that a wrong clock had called expired", async () => {
    const { rig } = await signedIn();
    // Restoring a record past its end only marks it expired and leaves the file alone, so the
    // tokens are still there when the clock is put right.
    rig.pass(400 * DAY_SECONDS);
    const { session } = await rig.launch();
    expect(session.currentStatus).toBe("expired");
    rig.pass(-400 * DAY_SECONDS);
    // The renewal is called directly because `getAccessToken` answers null while the status is
    // expired. A successful rotation works out the standing again from the new record.
    expect([await session.refreshAccessToken(), session.currentStatus]).toEqual([true, "active"]);
  });

  test("whose answer is lost, and that are asked for again, end the sign-in without an alarm", async () => {
    const { rig, session, state } = await signedIn();
    // The service has already spent the refresh token when the connection drops, so this side
    // keeps one that no longer works.
    rig.faults.fail(REFRESH, { when: "after", drop: true });
    // The first round notes the token as unanswered. The second sends it again and is refused, and
    // because it is that same token, the end is shown as expired and not as revoked.
    for (const _ of ["lost", "late"]) {
      await session.refreshAccessToken().catch(() => {});
      rig.pass(DAY_SECONDS);
    }
    expect(state.section().account).toMatchObject({ status: "expired", reason: EXPIRED });
  });

  test("that come late are still taken, and not asked for twice", async () => {
    const { rig, session } = await signedIn();
    rig.pass(DAY_SECONDS);
    const answer = rig.faults.hold(REFRESH, "after");
    // The spy exposes the callback of the 15 s limit, so the test can let the caller give up
    // without waiting that long.
    const timers = vi.spyOn(globalThis, "setTimeout");
    const renewal = session.refreshAccessToken();
    const [giveUp] = timers.mock.calls.find(([, delay]) => delay === 15_000)!;
    timers.mockRestore();
    await answer.reached;
    giveUp();
    // The limit ends only the caller's wait. The rotation itself runs on and stays in `rotation`.
    await expect(renewal).rejects.toMatchObject({ code: "timeout" });
    // This call joins the rotation that is still running. A second request would send a refresh
    // token that the service has already spent.
    const later = session.getAccessToken();
    answer.release();
    expect(rig.state.sessions.tokens()).toContain(await later);
    expect(rig.faults.requests(REFRESH)).toHaveLength(1);
  });

  test("are not renewed by what still runs while the application ends", async () => {
    const { rig, session, dispose } = await signedIn();
    await dispose();
    rig.pass(DAY_SECONDS);
    // A closed session throws in `rotate` before anything is sent, and `getAccessToken` turns that
    // into null.
    expect(await session.getAccessToken()).toBeNull();
    expect(rig.faults.requests(REFRESH)).toEqual([]);
  });

  test("that were revoked elsewhere end the sign-in with the first request that hears of it", async () => {
    const { rig, send } = await signedIn();
    rig.state.sessions.revokeAll(rig.trader);
    expect(await send({ type: "account.profile.get" })).toMatchObject({
      error: { code: "token_invalid" },
      account: { account: { status: "signed_out", reason: expect.stringContaining("sign-in was revoked") } },
    });
    // A revoked sign-in is ended at once; trying to renew it would be a pointless request.
    expect(rig.faults.requests(REFRESH)).toEqual([]);
  });

  test("that were revoked do not end a sign-in that came meanwhile", async () => {
    const { rig, send, session, signIn } = await signedIn();
    const meanwhile = async () => {
      await session.logout();
      await signIn();
    };
    // The sign-out and the new sign-in happen while this request waits for its 401. The refusal
    // therefore speaks of tokens that are no longer held and must not touch the new ones.
    rig.faults.fail("GET /v1/me/profile", { status: 401, code: "token_invalid", wait: meanwhile });
    await send({ type: "account.profile.get" });
    expect(session.currentStatus).toBe("active");
  });

  test("that arrive after a sign-out are dropped", async () => {
    const { rig, session } = await signedIn();
    const answer = rig.faults.hold(REFRESH, "after");
    const rotation = session.refreshAccessToken();
    await answer.reached;
    await session.logout();
    answer.release();
    // The record is gone when the answer comes, so `stillHeld` finds nothing and the rotation
    // reports false. Saving the tokens here would undo the sign-out, which the restart below would
    // show.
    expect([await rotation, await session.getAccessToken()]).toEqual([false, null]);
    expect((await rig.launch()).session.currentStatus).toBe("signed_out");
  });

  test("of an earlier sign-in that are refused do not end the next one", async () => {
    const { rig, session, signIn } = await signedIn();
    // Held before the service sees it, the renewal arrives only after its sign-in was ended, and
    // is refused. The record then holds another refresh token, so `rotate` returns without calling
    // `endRefused`.
    const request = rig.faults.hold(REFRESH);
    const rotation = session.refreshAccessToken();
    await request.reached;
    await session.logout();
    await signIn(rig.staff);
    request.release();
    await rotation;
    expect([session.currentStatus, session.accountId]).toEqual(["active", rig.staff.id]);
  });

  test("of the next account are never put on a repeat of the last one's request", async () => {
    const { rig, signIn, send } = await signedIn();
    const request = rig.faults.hold("DELETE /v1/me/profile/avatar");
    const clearing = send({ type: "account.profile.avatar.clear" });
    await request.reached;
    // The held request will be refused for its expired token, which normally leads to a repeat
    // with a fresh one. By then the fresh one belongs to another account, whose avatar would be
    // deleted.
    rig.state.sessions.expireAccessTokens();
    await signIn(rig.staff);
    request.release();
    expect(await clearing).toMatchObject({ error: { code: "aborted" } });
    expect(rig.faults.requests("DELETE /v1/me/profile/avatar")).toHaveLength(1);
  });

  test("are gone before the service has answered a sign-out, which then looks like no theft", async () => {
    const { rig, session, send } = await signedIn();
    rig.pass(DAY_SECONDS);
    const answer = rig.faults.hold("POST /v1/auth/logout", "after");
    let hasGivenUp = false;
    const leaving = session.logout().finally(() => {
      hasGivenUp = true;
    });
    await answer.reached;
    // `logout` clears the file before it waits for the service, so quitting at this point cannot
    // bring the sign-in back.
    await expect.poll(() => existsSync(rig.file("credentials.bin"))).toBe(false);
    rig.pass(DAY_SECONDS);
    await send({ type: "account.profile.get" });
    // The access token has lapsed, and the service has already ended the sign-in. `wipe` sees that
    // the user is leaving and drops the reason, which would otherwise speak of a revoked sign-in.
    expect([session.currentStatus, session.statusReason]).toEqual(["signed_out", null]);
    // This proves that the status above did not come from the last step of `logout`, which runs
    // only after the answer.
    expect(hasGivenUp, "the sign-out still waits for the answer").toBe(false);
    answer.release();
    await leaving;
  });

  test("are wiped by a sign-out that the service does not hear", async () => {
    const { rig, session } = await signedIn();
    // A failed remote call is logged and no more; the local wipe follows in either case.
    rig.faults.fail("*", { drop: true });
    await session.logout();
    expect([session.currentStatus, existsSync(rig.file("credentials.bin"))]).toEqual(["signed_out", false]);
  });
});

describe("a device code", () => {
  async function waiting() {
    const rig = await accountRig();
    rig.state.deviceCodes.intervalSeconds = 5;
    const layer = await rig.launch();
    const { user_code: code } = await layer.session.startSignIn();
    const { email, password } = rig.trader;
    const body = new URLSearchParams({ code, email, password, decision: "approve" });
    // Posts the form of the approval page in place of a browser. It is a function so that each
    // test chooses when, or whether, the approval happens.
    const approve = () => fetch(`${rig.state.origins.site}/device`, { method: "POST", body });
    return { rig, approve, ...layer };
  }

  // The numbers are the seconds at which the service is asked. The first question comes one full
  // interval after the start. A slow-down to 10 s gives 5, 15, 25, 35; a proposed 3 s loses
  // against the 5 s in force; a retry-after of 30 s gives 5 and 35, as the longer of pause and
  // interval counts.
  test.each<[string, Fault, number[]]>([
    ["as the service named it", {}, [5, 10, 15, 20, 25, 30, 35]],
    ["when it cannot be reached", { drop: true }, [5, 10, 15, 20, 25, 30, 35]],
    ["when it is unavailable", { status: 503, code: "service_unavailable" }, [5, 10, 15, 20, 25, 30, 35]],
    ["when something odd answers", { status: 418 }, [5, 10, 15, 20, 25, 30, 35]],
    ["slowed down", { status: 400, body: { error: "slow_down" } }, [5, 15, 25, 35]],
    [
      "never sped up",
      { status: 400, body: { error: "slow_down", interval: 3 } },
      [5, 10, 15, 20, 25, 30, 35],
    ],
    ["after a 429", { status: 429, headers: { "retry-after": "30" } }, [5, 35]],
  ])("is asked for once per interval, %s", async (_, fault, seconds) => {
    const { rig, session } = await waiting();
    rig.faults.fail(POLL, fault);
    const askedAt: number[] = [];
    for (let second = 1; second <= 35; second++) {
      rig.pass(1);
      // Two polls at once check that the second is answered with pending while the first one's
      // request is under way.
      expect(await Promise.all([session.pollSignIn(), session.pollSignIn()])).toEqual(["pending", "pending"]);
      // Adds the current second once for each new request, so two requests in one second would
      // show up as a repeated number.
      while (askedAt.length < rig.faults.requests(POLL).length) askedAt.push(second);
    }
    expect(askedAt).toEqual(seconds);
  });

  test("signs in with tokens that do not say for whom they are", async () => {
    const { rig, session } = await waiting();
    // There is no `client_type` here. The flow supplies "desktop" for a missing one, whereas a
    // password answer that names another type is refused.
    const body = { access_token: "a", refresh_token: "r", expires_in: 900 };
    rig.faults.fail(POLL, { status: 200, body });
    rig.pass(5);
    expect([await session.pollSignIn(), session.currentStatus]).toEqual(["approved", "active"]);
  });

  test("that is cancelled while its approval is on the way signs nobody in", async () => {
    const { rig, session, approve } = await waiting();
    await approve();
    rig.pass(5);
    const answer = rig.faults.hold(POLL, "after");
    const poll = session.pollSignIn();
    await answer.reached;
    // Cancelling aborts the request and forgets the flow, so the tokens that were on their way are
    // never made into a record.
    session.cancelSignIn();
    answer.release();
    expect([await poll, session.currentStatus, await session.getAccessToken()]).toEqual([
      "cancelled",
      "signed_out",
      null,
    ]);
  });

  test("that was approved signs in although the clock was set back, and however slowly the answer comes", async () => {
    const { rig, session, approve } = await waiting();
    await approve();
    // The distance to the last poll counts in both directions: an hour back is more than 5 s, so
    // the service is asked at once. A signed difference would stay below the interval for over an
    // hour.
    rig.pass(-3600);
    const answer = rig.faults.hold(POLL, "after");
    const poll = session.pollSignIn();
    await answer.reached;
    // A whole interval passes while the answer is held. The pause is infinite until then, so the
    // next poll stays pending and does not use the code twice.
    rig.pass(5);
    expect(await session.pollSignIn()).toBe("pending");
    answer.release();
    expect(await poll).toBe("approved");
  });

  test("runs out by this computer's clock, and cannot be opened again", async () => {
    const { rig, session, send } = await waiting();
    expect(await send({ type: "account.sign-in.open-browser" })).toMatchObject({
      type: "opened",
      target: "sign-in",
    });
    rig.pass(600);
    expect(await send({ type: "account.sign-in.open-browser" })).toMatchObject({
      error: { code: "sign_in_not_active" },
    });
    // The first poll reports the end and drops the flow; the second finds neither a flow nor a
    // sign-in.
    expect([await session.pollSignIn(), await session.pollSignIn()]).toEqual(["expired", "idle"]);
    // The browser opened at the start and at the first request to reopen. Expiry is checked before
    // the service is asked, hence no polls.
    expect([rig.opened.length, rig.faults.requests(POLL).length]).toEqual([2, 0]);
  });

  test("whose approval never arrived has run out, and nobody is told of a revoked sign-in", async () => {
    const { rig, session, approve } = await waiting();
    await approve();
    // The service has handed out the tokens, but they are lost on the way. To this side that looks
    // like an unreachable service, so the code goes on waiting.
    rig.faults.fail(POLL, { when: "after", drop: true });
    rig.pass(5);
    expect(await session.pollSignIn()).toBe("pending");
    rig.pass(5);
    // The code has been used, and the service now calls it expired. No record was ever held, so no
    // reason is left to show.
    expect([await session.pollSignIn(), session.statusReason]).toEqual(["expired", null]);
  });

  // Waiting longer cannot mend such answers. `poll` throws, and `pollSignIn` drops the flow before
  // passing the error on, so the view no longer offers a code.
  test.each<Fault>([
    { status: 400, body: { error: "unsupported_grant_type" } },
    { status: 200, body: [] },
  ])("answered with %j ends", async (fault) => {
    const { rig, send } = await waiting();
    rig.faults.fail(POLL, fault);
    rig.pass(5);
    expect(await send({ type: "account.sign-in.poll" })).toMatchObject({
      type: "error",
      account: { account: { status: "signed_out", reason: null }, session: { sign_in: null } },
    });
  });

  test("that is cancelled over an expired session leaves it expired; a new sign-in has a life of its own", async () => {
    const { rig } = await signedIn();
    rig.pass(91 * DAY_SECONDS);
    const { session, signIn } = await rig.launch();
    await session.startSignIn();
    // Ending the flow works out the standing from the old record again, which is still there and
    // still past its end.
    session.cancelSignIn();
    expect([session.currentStatus, session.statusReason]).toEqual(["expired", EXPIRED]);
    // The answer names no refresh lifetime. A renewal would take the end from the old record, but
    // a new sign-in gets the default of 365 days; with the old end it would be expired at once.
    const tokens = { client_type: "desktop", access_token: "a", refresh_token: "r", expires_in: 900 };
    rig.faults.fail(LOGIN, { status: 200, body: tokens });
    // The service cannot say whose tokens these are, so the account id must be null and not the
    // one of the expired sign-in.
    rig.faults.fail("GET /v1/me", { status: 503 });
    await signIn();
    expect([session.currentStatus, session.accountId]).toEqual(["active", null]);
  });

  test.each(["http://example.com/device?code=BCDF", "file:///BCDF", "https://example.com/BCDF"])(
    "at %s is shown though no browser opens, and stays out of the log",
    async (address) => {
      const rig = await accountRig();
      const addresses = { verification_uri: address, verification_uri_complete: address };
      // An interval of 0 is raised to 1 s, which the prompt below shows.
      const body = { device_code: "d", user_code: "BCDF", expires_in: 60, interval: 0, ...addresses };
      rig.faults.fail("POST /v1/auth/device/start", { status: 200, body });
      rig.opener.openExternal = async (asked) => {
        rig.opened.push(asked);
        // The error quotes the address, and with it the code. The log must carry a fixed sentence
        // instead.
        throw new Error(`Nothing could open ${asked}.`);
      };
      const { send } = await rig.launch();
      expect(await send({ type: "account.sign-in.start" })).toMatchObject({
        prompt: { user_code: "BCDF", interval_seconds: 1 },
      });
      // Only the https address gets as far as the opener. The other two are turned down earlier,
      // yet leave the same event in the log.
      expect(rig.opened).toEqual(address.startsWith("https") ? [address] : []);
      expect(rig.log).toEqual([expect.stringContaining("sign_in_browser_open_failed")]);
      expect(rig.log.join()).not.toContain("BCDF");
    },
  );
});

describe("on disk", () => {
  // Builds a file as the rig's keychain would seal it: the header line, then the text reversed.
  // This way a row can get past the header, or past decryption, and fail at the next check.
  const sealed = (text: string) => `VLCRED1\n${[...text].reverse().join("")}`;
  test.each([
    ["VLCRE", "does not carry the expected header"],
    [sealed("{secret"), "did not decrypt to JSON"],
    [sealed('{"version":1}'), "has a shape this version does not understand"],
  ])("credentials like %j are moved aside", async (content, reason) => {
    const { rig } = await signedIn();
    writeFileSync(rig.file("credentials.bin"), content);
    expect((await rig.launch()).session.currentStatus).toBe("signed_out");
    const aside = readdirSync(rig.file("")).filter((name) => name.startsWith("credentials.bin"));
    // The one name left carries the suffix, so the file was moved and not copied.
    expect(aside).toEqual([expect.stringMatching(/\.corrupt-/)]);
    expect(rig.log.at(-1)).toContain(reason);
  });

  test.each([
    [{ backend: () => "basic_text" }, /^No system keyring is available/],
    [
      {
        isAvailable() {
          throw new Error("no answer");
        },
      },
      /^The system keychain could not be queried: no answer$/,
    ],
  ])("credentials outlast a launch at which the keychain is of no use", async (broken, reason) => {
    const { rig } = await signedIn();
    // The keychain is changed in place, because later launches use the same object. The copy taken
    // here puts its members back.
    const sound = { ...rig.keychain };
    Object.assign(rig.keychain, broken);
    const { session, problems } = await rig.launch();
    expect(session.statusReason).toMatch(reason);
    expect(problems).toEqual([session.statusReason]);
    Object.assign(rig.keychain, sound);
    // An unusable keychain signs out for that launch only. Had it been treated like a corrupt
    // file, the credentials would be gone by now.
    expect((await rig.launch()).session.accountId).toBe(rig.trader.id);
  });

  test("the installation keeps its id under a new name, and gets a new one when its file is damaged", async () => {
    const { file } = await accountRig();
    const load = (hostname: string) =>
      loadInstallation(file(""), { hostname, platform: "freebsd" }, silentLogger);
    const first = await load("Studio.LOCAL");
    expect(first).toMatchObject({ label: "Studio (Linux)", platform: "linux" });
    await load("x".repeat(130));
    // The id and creation time are those of the first load; only the label follows the hostname.
    expect(JSON.parse(readFileSync(file("installation.json"), "utf8"))).toEqual({
      ...first,
      label: `${"x".repeat(117)}...`,
    });
    // The damaged file is not JSON, so nothing of the old record can be carried over. The blank
    // hostname also shows the fallback name.
    writeFileSync(file("installation.json"), "{");
    const next = await load(" ");
    expect([next.id === first.id, next.label]).toEqual([false, "This computer (Linux)"]);
  });
});
