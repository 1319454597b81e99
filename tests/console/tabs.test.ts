/*
 * Drives the staff console through its page and checks two sides of each step: what the page
 * shows, and which requests the simulated service received for it. One console is opened before
 * the first test and shared to the end, so the tests run in order on the same page, and what one
 * leaves open or filtered is where the next begins. The fault controls of the service both record
 * requests and hold, fail or replace answers. Helpers turn a recorded address into a comparable
 * query and read a table column from the page.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { command, signIn } from "../driver/bridge.ts";
import { accessibilityFaults } from "../driver/index.ts";
import { type OpenConsole, openConsole } from "../driver/staffConsole.ts";

/**
 * Assigned in beforeAll, so the helpers below may read it only once a test is running, not while
 * the module loads.
 */
let staff: OpenConsole;
beforeAll(async () => {
  staff = await openConsole();
});
afterAll(() => staff.close());
// Faults are healed before the expectation, so a failure here cannot carry a held or broken answer
// into the next test. A test whose own checks held still fails if violations are reported at its
// end.
afterEach(async () => {
  staff.service.faults.heal();
  expect(await staff.violations()).toEqual([]);
});

/**
 * The path is a route pattern, not an address: "accounts" and "accounts/:id" are counted apart,
 * whatever id was asked for.
 */
const requests = (path: string, method = "GET") =>
  staff.service.faults.requests(`${method} /v1/developer/${path}`);

/** The query of the latest read of a path, without the two times of its period. */
function lastQuery(path: string): string {
  // The base is there only because a recorded path without a host cannot be parsed alone. If the
  // path was never requested, at(-1) is undefined and the test stops here.
  const query = new URL(requests(path).at(-1)!.url, "http://service").searchParams;
  // The two times depend on the clock, so only their order is checked before they are removed. A
  // missing time parses to NaN, which fails this comparison too.
  expect(Date.parse(query.get("to")!)).toBeGreaterThan(Date.parse(query.get("from")!));
  for (const key of ["from", "to"]) query.delete(key);
  // A cursor differs from run to run, so "cursor=abc" is cut to "cursor". Expected queries write
  // the bare word too, and sorting turns both into "cursor=".
  return sorted(String(query).replace(/cursor=\w+/, "cursor"));
}

/** The query with its keys in order; the values of one key stay as they were. */
function sorted(query: string): string {
  const parameters = new URLSearchParams(query);
  // This sort is stable, so "status=503&status=500" keeps its two values in that order, and a
  // service call with them swapped would not match.
  parameters.sort();
  return String(parameters);
}

/**
 * Runs inside the page, which is why the header is passed as an argument instead of captured. It
 * reads the first table that is visible, and matches the start of a heading because a sorted
 * column adds an arrow to its name.
 */
const column = (header: string) =>
  staff.page.evaluate((header: string) => {
    const table = [...document.querySelectorAll("table")].find((one) => one.checkVisibility())!;
    const index = [...table.querySelectorAll("th")].findIndex((cell) => cell.textContent.startsWith(header));
    return [...table.tBodies[0]!.rows].map((row) => row.cells[index]!.textContent);
  }, header);

const fill = (name: string | RegExp, text: string) => staff.fill(name, text);

/**
 * The list stays open while several boxes are clicked, and Escape closes it so that it does not
 * cover what is pressed next.
 */
async function tick(field: string, ...choices: string[]) {
  await staff.page.click({ role: "button", name: field });
  for (const name of choices) await staff.page.click({ role: "checkbox", name });
  await staff.page.press("Escape");
}

async function choose(field: string, option: string) {
  await staff.page.click({ role: "combobox", name: field });
  await staff.page.click({ role: "option", name: option });
}

test("the console opens on the platform's figures, and has its tour", async () => {
  await staff.page.waitForText("The last thirty days");
  expect(await staff.page.text()).toMatch(/Accounts\s+423\s+\d+ active/);
  expect(await accessibilityFaults(staff.page)).toEqual([]);
  await staff.page.click("Tutorial");
  await staff.page.waitForText("Eleven views of the platform");
  // The tour is left again because the following tests work on this same page.
  await staff.page.click({ role: "button", name: "Skip tutorial", nth: -1 });
});

test("accounts are filtered, sorted and paged by the service, and stay as they were behind a detail", async () => {
  await staff.press("Accounts", "tab");
  await tick("Status", "Locked", "Active");
  await choose("Developer flag", "No");
  // The digits give the same date whether the browser puts the day or the month first.
  await staff.page.evaluate("document.querySelector('[type=date]').focus()");
  await staff.page.type("01012020");
  // Three filters have been edited by now, yet the only read is the one made when the tab opened:
  // edits wait for Apply.
  expect(requests("accounts")).toHaveLength(1);
  await staff.press("Apply");
  // The first press sorts in descending order and puts the arrow in the heading; the second, on
  // the heading with its arrow, turns it to ascending.
  await staff.press("Email", "button", -1);
  await staff.press("Email ↓");
  // This filter is not applied, so the service must not be asked for it.
  await tick("Plan", "Pro");
  await staff.press("Load more");

  const filter = "status=locked&status=active&developer=false&created_from=2020-01-01T00:00:00.000Z";
  // The figures take the filter but neither the sort nor the cursor. Plan is absent from both
  // queries because it was ticked after Apply.
  expect(lastQuery("accounts/overview")).toBe(sorted(`${filter}&bucket=day`));
  expect(lastQuery("accounts")).toBe(sorted(`${filter}&sort=email&order=asc&cursor`));
  const emails = await column("Email");
  // Equal to its own sorted set means two things at once: the order holds across the page
  // boundary, and no account appears twice.
  expect(emails).toEqual([...new Set(emails)].sort());
  expect(await staff.page.text()).toMatch(/50 shown of \d+ matching/);
  // The five reads are opening, Apply, two sorts and Load more. Apply moves the end of the period
  // forward, and the last three must reuse that end, or rows could shift between pages. Times of
  // this format compare correctly as text.
  const [opened, applied, ...later] = requests("accounts").map(({ url }) => /to=([^&]+)/.exec(url)![1]!);
  expect(applied! > opened!).toBe(true);
  expect(later).toEqual([applied, applied, applied]);
  expect(await accessibilityFaults(staff.page)).toEqual([]);

  await staff.press(emails[30]!);
  for (const section of ["Sessions", "Activity", "Support", "Audit"]) await staff.press(section, "tab");
  expect(await column("Action")).toContain("account.read");
  await staff.press("Back to accounts");
  expect(await column("Email")).toEqual(emails);
  // Still five list reads after the detour, so going back used the rows already held. The account
  // itself was read once for its four sections.
  expect([requests("accounts").length, requests("accounts/:id").length]).toEqual([5, 1]);
});

// A row names a tab, the route it reads, an edit of its filters, the query that must result, and a
// column with the pattern its cells must match on the second page. Inputs are untidy on purpose
// where the page has to normalise them.
test.each([
  {
    tab: "Revenue",
    path: "revenue/invoices",
    edit: () => fill("Currency", "usd").then(() => tick("Invoice status", "Paid")),
    query: "currency=USD&invoice_status=paid&cursor",
    shows: ["Status", /^Paid$/],
  },
  {
    tab: "Clips posted",
    path: "clips",
    edit: () => choose("P&L", "Losers").then(() => staff.press("Views")),
    query: "pnl=negative&sort=views&order=desc&limit=50&cursor",
    shows: ["P&L", /^-/],
  },
  {
    tab: "Storage",
    path: "storage/objects",
    // The fraction is dropped: 12.7 must be sent as min_bytes=12.
    edit: () => staff.page.fill({ role: "spinbutton" }, "12.7").then(() => staff.press("By clip", "tab")),
    query: "min_bytes=12&limit=50&cursor",
    shows: ["Buckets", /^source in media/],
  },
  {
    tab: "Events",
    path: "events",
    // The text is split at commas, trimmed, and emptied of blank parts, so four pieces become two
    // kinds.
    edit: () => staff.page.fill({ role: "textbox", name: "Kinds" }, "trade_started, email.sent,, "),
    query: "kinds=trade_started&kinds=email.sent&limit=50&cursor",
    shows: ["Kind", /^(trade_started|email\.sent)$/],
  },
  {
    tab: "UTM",
    path: "utm",
    // The spaces around the source are trimmed, and "New" is sent as returning=false.
    edit: () => fill("Source", " tiktok ").then(() => choose("Visitor", "New")),
    query: "utm_source=tiktok&returning=false&limit=50&cursor",
    shows: ["Visitor", /^\w{8} new$/],
  },
  {
    tab: "Errors",
    path: "errors",
    edit: () => tick("Status", "503", "500"),
    query: "status=503&status=500&limit=50&cursor",
    shows: ["Status", /^50[03]$/],
  },
] as const)(
  "$tab is filtered and paged by the service",
  async ({ tab, path, edit, query, shows: [header, cell] }) => {
    await staff.press(tab, "tab");
    // The longer period also changes the grouping: the figures are asked for by week here, where
    // the accounts test expects days.
    await staff.press("12 months");
    await edit();
    await staff.press("Apply");
    const firstPage = await column(header);

    await staff.page.evaluate("document.querySelector('tbody button').click()");
    // An error opens on a readable view first, and its raw record is one press further. The other
    // tabs show the record straight away.
    if (tab === "Errors") {
      await staff.page.waitForText("at server/router");
      await staff.press("Copy request id");
      await staff.page.waitForText("Request id copied");
      await staff.press("Show record");
    }
    await staff.page.waitForText('"id": "');
    expect(await accessibilityFaults(staff.page)).toEqual([]);
    await staff.page.click({ role: "button", name: "Close", nth: -1 });

    await staff.press("Load more");

    expect(lastQuery(path)).toBe(sorted(query));
    // The first part of the path leads to the figures, so "revenue/invoices" becomes
    // "revenue/overview". Only limit and cursor are taken off the expected query: for clips the
    // sort stays in it.
    expect(lastQuery(`${path.split("/")[0]}/overview`)).toBe(
      sorted(`bucket=week&${query.replace(/(&limit=50)?&cursor/, "")}`),
    );
    // The first page must stand unchanged, followed by exactly as many new rows. The new ones are
    // checked by pattern, since their values are not known beforehand.
    expect(await column(header)).toEqual([...firstPage, ...firstPage.map(() => expect.stringMatching(cell))]);
  },
);

test("a revenue table is read when first chosen on a visit, and again only after the filter was applied", async () => {
  await staff.press("Revenue", "tab");
  // Ledger is chosen twice here but read once, because its rows are kept for as long as the
  // Revenue tab stays open.
  for (const table of ["Ledger", "Subscriptions", "Ledger", "Invoices"]) await staff.press(table, "tab");
  expect(requests("revenue/ledger")).toHaveLength(1);
  // Leaving the tab ends the visit, so coming back and choosing Ledger costs a second read.
  await staff.press("Events", "tab");
  await staff.press("Revenue", "tab");
  await staff.press("Ledger", "tab");
  expect(requests("revenue/ledger")).toHaveLength(2);
  // Reset takes effect without Apply. The third read has an empty query, meaning that nothing but
  // the period was sent.
  await staff.press("Reset");
  await staff.press("Ledger", "tab");
  expect([requests("revenue/ledger").length, lastQuery("revenue/ledger")]).toEqual([3, ""]);
});

test("sums of money say which currency they cover", async () => {
  await staff.press("Revenue", "tab");
  // The page is shared, so the test clears whatever filter was left before it and clears its own
  // at the end.
  await staff.press("Reset");
  expect(await staff.page.text()).toMatch(/Net\s+\$[\d,.]+\s+USD only/);
  // With no currency chosen the sums cover dollars alone. Typed in lower case, the code must still
  // select euros and be shown in capitals.
  await fill("Currency", "eur");
  await staff.press("Apply");
  expect(await staff.page.text()).toMatch(/Net\s+€[\d,.]+\s+EUR only/);
  await staff.press("Reset");
});

test("a filter that is not applied yet, and figures that are being read anew, are marked as such", async () => {
  const { page, service } = staff;
  await staff.press("Revenue", "tab");
  await staff.press("24 hours");
  await page.waitForText("Not applied yet");
  // The hold must be set before Apply is clicked. Waiting for "reached" then proves that the
  // request is out and unanswered while the next two checks run.
  const answer = service.faults.hold("GET /v1/developer/revenue/overview");
  await page.click({ role: "button", name: "Apply" });
  await answer.reached;
  // The mark goes when the filter is applied, not when the answer arrives. The busy state covers
  // the time between.
  expect(await page.text()).not.toContain("Not applied yet");
  expect(await page.evaluate("document.querySelector('.kpis').ariaBusy")).toBe("true");
  answer.release();
  await page.waitFor("the figures", "document.querySelector('.kpis').ariaBusy === 'false'");
});

test("by keyboard a record is read at once, and left for the row that it was opened from", async () => {
  const { page } = staff;
  await staff.press("Events", "tab");
  await page.evaluate("document.querySelectorAll('tbody button')[3].focus()");
  // Focus is compared by text, so a row counts as the same one when its button reads the same as
  // before.
  const focused = () => page.evaluate<string>("document.activeElement.textContent");
  const row = await focused();
  await page.press("Enter");
  // For an event, Enter moves the focus into the record itself, so that it can be read without
  // another key.
  expect(await focused()).toContain('"id": "');
  await page.press("Escape");
  expect(await focused()).toBe(row);

  await staff.press("Errors", "tab");
  await page.evaluate("document.querySelectorAll('tbody button')[3].focus()");
  const failure = await focused();
  await page.press("Enter");
  await page.waitForText("Copy request id");
  await page.press("Tab");
  expect(await focused()).toBe("Show record");
  await staff.press("Close");
  expect(await focused()).toBe(failure);
  // Having the focus is not enough: the row must also not have been scrolled off above the top of
  // the window.
  expect(await page.evaluate("document.activeElement.getBoundingClientRect().top")).toBeGreaterThan(0);

  // An account opens as a view with a way back instead of a record to close, and the focus must
  // survive that route too.
  await staff.press("Accounts", "tab");
  await page.evaluate("document.querySelectorAll('tbody tr')[5].querySelector('button').focus()");
  const email = await focused();
  await page.press("Enter");
  await page.waitForText("Registered");
  await staff.press("Back to accounts");
  expect(await focused()).toBe(email);
});

test("a record that arrives late leaves the keyboard to whoever types by then", async () => {
  const { page, service } = staff;
  await staff.press("Email", "tab");
  await staff.press("History", "tab");
  // The record is held back so that the move to Compose and the first typed word happen before it
  // arrives.
  const answer = service.faults.hold("GET /v1/developer/email/broadcasts/:id");
  await page.evaluate("document.querySelector('tbody button').focus()");
  await page.press("Enter");
  await answer.reached;
  await staff.press("Compose", "tab");
  await fill("Subject", "Your ");
  answer.release();
  await page.waitForText('"id": "');
  // Typed with no field named, so the text goes wherever the focus is. Had the record taken it on
  // arrival, Subject would still read "Your ".
  await page.type("refund");
  expect(await page.evaluate("document.activeElement.value")).toBe("Your refund");
  await page.press("Escape");
});

test("a failed read keeps the rows and can be tried again", async () => {
  await staff.press("Events", "tab");
  const rows = await column("Summary");
  // Given without a number of times, the fault is used up by the one read of Load more: Try again
  // succeeds with no heal in between.
  staff.service.faults.fail("GET /v1/developer/events", { status: 500 });
  await staff.press("Load more");
  expect(await column("Summary")).toEqual(rows);
  await staff.press("Try again");
  expect(await staff.page.has({ role: "button", name: "Try again" })).toBe(false);
});

test("answers with whole groups missing read 'not recorded', and one of another shape costs only its tab", async () => {
  // Three kinds of gap in one answer: a summary without its groups, a row with nothing but an id,
  // and a row that is null. The star applies it to whichever route is read.
  const hollow = { summary: {}, rows: [{ id: "hollow" }, null] };
  staff.service.faults.fail("*", { status: 200, body: hollow, times: 99 });
  for (const tab of [
    "Overview",
    "Revenue",
    "Clips posted",
    "Storage",
    "Events",
    "UTM",
    "Errors",
    "Accounts",
  ]) {
    await staff.press(tab, "tab");
    await staff.page.waitFor(`the tiles of ${tab}`, () => {
      const values = [...document.querySelectorAll(".kpi-value")].map((value) => value.textContent);
      // The length is checked because every() is true for an empty list, which would pass before a
      // single tile was drawn.
      return values.length > 0 && values.every((value) => value === "not recorded");
    });
    expect(await staff.page.text()).not.toMatch(/undefined|NaN|null/);
  }
  // The hollow answer is still in force, so the view opened from here is built from it as well and
  // must fall back to its empty text.
  await staff.press("not recorded");
  await staff.page.waitForText("No invoice has been issued.");

  staff.service.faults.heal();
  // Here the summary is an object where text belongs. The fault serves one read, so Try again gets
  // a proper answer of 50 rows.
  staff.service.faults.fail("GET /v1/developer/events", {
    status: 200,
    body: { rows: [{ summary: { no: "text" } }] },
  });
  await staff.press("Events", "tab");
  await staff.press("Try again");
  expect(await column("Summary")).toHaveLength(50);
});

test("locking needs the typed address and a reason", async () => {
  const { trader } = staff.service;
  // Sixty letters without a break cannot wrap between words, which would widen the dialog if its
  // body did not deal with them. The overhang of zero shows that it does.
  trader.username = "x".repeat(60);
  await staff.openAccount(trader.email);
  await staff.press("Lock the account");
  const overhang = await staff.page.evaluate(() => {
    const body = document.querySelector(".vl-dialog-body")!;
    return body.scrollWidth - body.clientWidth;
  });
  expect(overhang).toBe(0);
  const mayConfirm = () =>
    staff.page.evaluate("!document.querySelector('dialog footer button:last-child').disabled");
  await fill(/to confirm$/, "trader@example.org");
  // A drag from a point to itself is a press and release beside the dialog. The dialog must
  // survive it: if it had closed, mayConfirm would find no button and throw.
  const beside = { x: 500, y: 8 };
  await staff.page.drag(beside, beside);
  expect(await mayConfirm()).toBe(false);
  // The address counts in spite of a leading space and different capitals, whereas the one ending
  // in "org" above did not.
  await fill(/to confirm$/, " Trader@Example.com");
  await staff.page.click({ role: "button", name: "Lock the account", nth: -1 });
  await staff.page.waitForText("Give a reason of at least three characters.");
  expect(await accessibilityFaults(staff.page)).toEqual([]);
  await fill(/^Reason/, " Stolen clips ");
  await staff.page.click({ role: "button", name: "Lock the account", nth: -1 });
  await staff.page.waitForText("Unlock the account");

  // Confirm was pressed twice but one request was sent, as the press without a reason stopped in
  // the page. The reason arrives trimmed.
  expect(requests("accounts/:id/actions", "POST").map(({ body }) => body)).toEqual([
    { action: "lock", reason: "Stolen clips" },
  ]);
  expect(trader.status).toBe("locked");
  await staff.press("Back to accounts");
  expect(await column("Status")).toEqual(["Locked"]);
  // Undone directly at the service, because the last test signs in as this same trader.
  trader.status = "active";
});

test("a refund is whole cents, may have happened when its answer is lost, and counts in the next one", async () => {
  const { invoices } = staff.service.state.backOffice.world;
  // An invoice with no refund yet keeps the total at the end of this test predictable.
  const invoice = invoices.findLast(
    ({ status, refunded_cents }) => status === "paid" && refunded_cents === 0,
  )!;
  await staff.openAccount(invoice.account_email!);
  const refund = async (amount: string) => {
    await fill(/^Amount in cents/, amount);
    await staff.page.click({ role: "button", name: "Refund an invoice", nth: -1 });
  };
  // A small window makes the later check on the place of the alert meaningful.
  await staff.page.resize(1093, 614);
  await staff.press("Refund an invoice");
  await fill(/^Reason/, "Goodwill");
  await fill(/to confirm$/, invoice.account_email!);
  await refund("2.50");
  await staff.page.waitForText("A partial refund is a whole number of cents above zero.");
  // The service carries out the refund and only its answer is lost, so the page cannot know
  // whether the money moved.
  staff.service.faults.fail("POST /v1/developer/accounts/:id/actions", { when: "after", drop: true });
  await refund("100");
  await staff.page.waitFor("the doubt, within sight", () => {
    const [alert] = document.querySelectorAll("main [role=alert]");
    // Without an alert, top falls back to -1 and the condition stays false, so the wait goes on
    // instead of failing on a missing element.
    const { top = -1, bottom = 0 } = alert?.getBoundingClientRect() ?? {};
    return (
      /this refund may have gone through/.test(alert?.textContent ?? "") && top > 0 && bottom < innerHeight
    );
  });
  await staff.press("I have checked");
  await staff.press("Refund an invoice");
  await fill(/^Reason/, "Goodwill");
  await fill(/to confirm$/, invoice.account_email!);
  await refund("250");
  await staff.page.waitForText("Refunded $2.50 of $");
  expect(await staff.page.text()).toContain(`from ${invoice.number}.`);
  expect(requests("accounts/:id/actions", "POST").at(-1)!.body).toEqual({
    action: "refund_invoice",
    invoice_id: invoice.id,
    amount_cents: 250,
    reason: "Goodwill",
  });

  await staff.press("Refund an invoice");
  // The lost refund of 100 cents did take place and is counted with the 250 after it: $1.00 +
  // $2.50 = $3.50.
  await staff.page.waitForText("Refunded since then, of this or other invoices: $3.50.");
  await staff.press("Cancel");
});

test("the other seven actions change the account at the service, and the page follows", async () => {
  const { world } = staff.service.state.backOffice;
  // The seven actions need an account on which they all make sense: a posted clip, an active
  // subscription not yet being cancelled, and a session still open.
  const clip = world.clips.find(({ account, posted_at }) => {
    const subscription = world.subscriptionOf(world.state.accounts.byId(account.id)!);
    return (
      posted_at &&
      subscription?.stripe_status === "active" &&
      !subscription.cancel_at_period_end &&
      world.sessions.some(({ account_id, revoked_at }) => account_id === account.id && !revoked_at)
    );
  })!;
  const account = world.state.accounts.byId(clip.account.id)!;
  // Unlocking and resending the verification need a locked, unverified account, so both are set at
  // the service before the page reads it.
  Object.assign(account, { status: "locked", email_verified: false });
  await staff.openAccount(account.email);
  const before = requests("accounts/:id/actions", "POST").length;

  // The order matters: "Keep the subscription" is offered only after the cancellation. The second
  // text, where given, must appear once the dialog has gone.
  for (const [label, shownAfter] of [
    ["Unlock the account", "Lock the account"],
    ["Make a developer", "Remove the developer flag"],
    ["Cancel at period end", "Keep the subscription"],
    ["Keep the subscription", "Cancellation reverted"],
    ["Unpost a clip"],
    ["Resend the verification email"],
    ["Sign out everywhere"],
  ] as const) {
    await staff.press(label);
    await fill(/^Reason/, "Asked");
    if (label === "Unpost a clip") await fill(/^Clip id/, clip.clip_id);
    // The confirming button has the same name as the one that opened the dialog, so the last match
    // is taken.
    await staff.press(label, "button", -1);
    await staff.page.waitFor(`the end of "${label}"`, "!document.querySelector('dialog')");
    if (shownAfter) await staff.page.waitForText(shownAfter);
  }

  expect(await staff.page.text()).not.toContain("Sign out everywhere");
  expect([account.status, account.developer, clip.posted_at]).toEqual(["active", true, null]);
  // Counting from the number noted before the loop leaves out the requests of earlier tests.
  expect(
    requests("accounts/:id/actions", "POST")
      .slice(before)
      .map(({ body }) => body),
  ).toEqual(
    [
      { action: "unlock" },
      { action: "set_developer", developer: true },
      { action: "cancel_subscription" },
      { action: "reactivate_subscription" },
      { action: "unpost_clip", clip_id: clip.clip_id },
      { action: "resend_verification" },
      { action: "revoke_sessions" },
    ].map((request) => ({ ...request, reason: "Asked" })),
  );
});

test("whoever signs in after staff sees no record and causes no staff request", async () => {
  const { page, service } = staff;
  // Starts on the account page that the test before it left open, so it cannot run alone.
  await staff.press("Open the subscription record");
  const staffRequests = () => service.faults.requests().filter(({ url }) => url.includes("/developer/"));
  const before = staffRequests().length;
  await command(page, { type: "account.logout" });
  await signIn(page, service.trader);
  await page.waitForText("Developer tools are not enabled on this account.");
  // The refusal comes without a request: the count of staff requests below is the same as before
  // the sign-out.
  expect(await command(page, { type: "developer.overview" })).toMatchObject({ error: { code: "forbidden" } });
  expect(await page.text()).not.toMatch(/stripe|Live audit/i);
  expect(staffRequests()).toHaveLength(before);
});
