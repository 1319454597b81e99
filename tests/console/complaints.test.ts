/*
 * Opens two staff consoles on one service, makes chosen requests fail, and compares what the
 * screens say with what the service has booked or sent. The refund tests pick a customer without
 * refunds, so their counts start at zero. The mail tests build on one another: drafts stay in the
 * two consoles from test to test, and a later test expects a subject that an earlier one typed.
 * Keep their order, and don't run one of them alone.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { signIn } from "../driver/bridge.ts";
import { accessibilityFaults } from "../driver/index.ts";
import { type OpenConsole, openConsole } from "../driver/staffConsole.ts";

/**
 * Support answers complaints at two consoles, on a bad network. What counts is the ledger and the mails at the service.
 */

const ACTION = "POST /v1/developer/accounts/:id/actions";
const ACCOUNT = "GET /v1/developer/accounts/:id";
const BROADCAST = "POST /v1/developer/email/broadcasts";
const HISTORY = "GET /v1/developer/email/broadcasts";
/**
 * Both the button that opens the dialog and the one that confirms it carry this label, which is
 * why the helpers below tell them apart by position.
 */
const REFUND = "Refund an invoice";

let first: OpenConsole;
let second: OpenConsole;
beforeAll(async () => {
  first = await openConsole();
  second = await openConsole(first.service);
});
// Closed in reverse order, because the second console runs on the service that came with the
// first.
afterAll(async () => {
  await second.close();
  await first.close();
});
// Some faults are set for 99 requests and would otherwise spill into the next test.
afterEach(() => first.service.faults.heal());

/**
 * Read on each call, because first has no value until beforeAll has run.
 */
const world = () => first.service.state.backOffice.world;

const refundsOf = ({ id }: { id: string }) =>
  world().ledger.filter(({ account_id, kind }) => account_id === id && kind === "refund_created").length;

/** A customer who was charged at least twice, and has had nothing back. */
const chargedTwice = () =>
  world().state.accounts.all.find((account) => {
    // Two paid invoices are needed so that one charge is left to pay back after the other was
    // refunded. A customer with a refund on the ledger no longer qualifies, so a later test can't
    // pick one up with a count above zero.
    const paid = world().invoices.filter((one) => one.account_id === account.id && one.status === "paid");
    return paid.length > 1 && refundsOf(account) === 0;
  })!;

/**
 * Leaves the dialog filled in but unconfirmed, so that a test can set up faults or a colleague's
 * action before the decisive press. The account must be open already.
 */
async function askForRefund({ press, fill }: OpenConsole, email: string) {
  await press(REFUND);
  await fill(/^Reason/, "Charged twice");
  await fill(/to confirm$/, email);
}

/**
 * Position -1 takes the last button with this label, the dialog's own, and not the one on the page
 * that opened it.
 */
const confirm = ({ press }: OpenConsole, label: string) => press(label, "button", -1);

/**
 * Looks at the first button whose text matches exactly, so with a refund this is the page's
 * button. If there is none, the evaluation throws and doesn't report it as disabled.
 */
const isEnabled = ({ page }: OpenConsole, label: string) =>
  page.evaluate<boolean>(
    `![...document.querySelectorAll("button")].find((one) => one.textContent === "${label}").disabled`,
  );

/** A double click whose second press comes when the news is there, in a low window: there the button stays in its place. */
async function confirmTwice({ page }: OpenConsole, label: string) {
  await page.resize(1280, 640);
  // The callback runs between the two presses and holds the second back until the warning shows.
  // That second press must not count as consent to the warning, so callers check that their count
  // has not moved.
  await page.doubleClick({ role: "button", name: label, nth: -1 }, () =>
    page.waitForText("something new has come in meanwhile"),
  );
}

/** The sign-in ends with the next request, and the same person signs in again. */
async function signInAgain({ page, service }: OpenConsole, interrupted: () => Promise<unknown>) {
  // The access token is expired and the refresh refused before the action runs, so the action's
  // request can't quietly renew the session. The old console has to disappear before signing in;
  // otherwise the last wait would be met by the console that was there before.
  service.state.sessions.expireAccessTokens();
  service.faults.fail("POST /v1/auth/refresh", { status: 401, code: "token_invalid" });
  await interrupted();
  await page.waitFor("the sign-in screen", "!document.querySelector('.console')");
  await signIn(page, service.staff);
  await page.waitFor("the console", "document.querySelector('.console') !== null");
}

test.each(["before", "after"])(
  "a refund that a colleague made %s this dialog was opened is named before the other charge is paid back",
  async (when) => {
    const customer = chargedTwice();
    const { email } = customer;
    const askForOther = async () => {
      await askForRefund(second, email);
      await second.page.click({ role: "combobox", name: "Invoice" });
      await second.page.click({ role: "option", nth: 2 });
    };
    // Both consoles load the account before any money moves, so the second holds an outdated
    // ledger in both variants. They differ in whether its dialog is filled in before or after the
    // first console's refund.
    for (const console of [first, second]) await console.openAccount(email);
    if (when === "after") await askForOther();
    await askForRefund(first, email);
    await confirm(first, REFUND);
    await first.page.waitForText("Refunded all of $");

    if (when === "before") await askForOther();
    await confirmTwice(second, REFUND);
    await second.page.waitForText("Refunded since then, of this or other invoices: $");
    expect(await accessibilityFaults(second.page)).toEqual([]);
    // Still 1, that of the first console: neither press of the double click has paid anything. The
    // deliberate press that follows makes it 2.
    expect(refundsOf(customer)).toBe(1);

    // The operator knows now, and goes on all the same.
    await confirm(second, REFUND);
    await second.page.waitForText("Refunded up to $");
    expect(refundsOf(customer)).toBe(2);
  },
);

test("after a lost answer nothing more is refunded until the account could be read again", async () => {
  const { page, press, service } = first;
  const customer = chargedTwice();
  await first.openAccount(customer.email);
  await askForRefund(first, customer.email);
  // The refund is carried out and only its answer is lost. The account can be read one more time;
  // after that its readings fail, so the console can't find out what became of the refund.
  service.faults.fail(ACTION, { when: "after", drop: true });
  service.faults.fail(ACCOUNT, { skip: 1, times: 99, status: 500 });
  await confirm(first, REFUND);
  await page.waitForText("this refund may have gone through");
  await press("Back to accounts");
  await press(customer.email);
  await press("Audit", "tab");
  // The reopened account shows what was read earlier, with its time and a way to retry. The s flag
  // lets the dots run across line breaks.
  expect(await page.text()).toMatch(/What is shown here was read on .*Try again.*As of /s);
  expect(await accessibilityFaults(page)).toEqual([]);
  expect(await isEnabled(first, REFUND)).toBe(false);

  service.faults.heal();
  await press("Try again");
  await press("I have checked");
  // An answer without the ledger is no better than none.
  const withoutBilling = { account: customer, warnings: ["billing"], billing: { invoices: [], ledger: [] } };
  await askForRefund(first, customer.email);
  service.faults.fail(ACCOUNT, { status: 200, body: withoutBilling });
  await confirm(first, REFUND);
  await page.waitForText("something new has come in meanwhile");
  await page.waitForText("Choose an invoice");
  await press("Cancel");
  // The single refund is the one whose answer was lost.
  expect(refundsOf(customer)).toBe(1);
});

test("a refund that may still reach the service bars every other until staff have looked again", async () => {
  const { page, press, service } = first;
  const customer = chargedTwice();
  await first.openAccount(customer.email);
  await askForRefund(first, customer.email);
  await first.fill(/^Amount in cents/, "250");
  // This request gets a 504 and books nothing, as the final count of 1 shows. The refund is booked
  // by hand further down, as if the request had arrived late.
  service.faults.fail(ACTION, { status: 504 });
  await confirm(first, REFUND);
  await page.waitForText("this refund may have gone through, or may still do so");
  await press("Back to accounts");
  await press(customer.email);
  // The 250 cents typed above appear as 2.50, and the dot before the 2 stands for the currency
  // sign.
  expect(await page.text()).toMatch(/Refund of .2\.50 of .* may still do so/s);

  expect(await isEnabled(first, REFUND)).toBe(false);
  const { currency } = world().invoices.find(({ account_id }) => account_id === customer.id)!;
  // Booked between the doubt and the next attempt, in the currency of the customer's own invoice.
  // The next confirmation must therefore stop and name it.
  world().book(customer, "refund_created", world().now, { amount_cents: 250, currency });
  await press("I have checked");
  await askForRefund(first, customer.email);
  await confirm(first, REFUND);
  await page.waitForText("Refunded since then, of this or other invoices: ");
  await press("Cancel");
  expect(refundsOf(customer)).toBe(1);
  expect(await page.text()).not.toContain("may still do so");
});

test("a lock whose answer was lost is repeated at once, and a colleague's is told", async () => {
  const { trader, faults } = first.service;
  for (const console of [first, second]) await console.openAccount(trader.email);
  // Both dialogs are filled in while the account is still active, so the second one is out of date
  // once the first has locked it.
  for (const { press, fill } of [first, second]) {
    await press("Lock the account");
    await fill(/^Reason/, "Stolen clips");
    await fill(/to confirm$/, trader.email);
  }
  faults.fail(ACTION, { status: 500 });
  await first.page.click({ role: "button", name: "Lock the account", nth: -1 });
  await first.page.waitForText("this action may have been carried out");
  // Unlike a refund, a lock can be confirmed again from the same dialog without looking at the
  // account first, as repeating it does no further harm.
  await confirm(first, "Lock the account");
  await first.page.waitForText("Unlock the account");
  expect(trader.status).toBe("locked");

  await confirm(second, "Lock the account");
  await second.page.waitForText("the state changed underneath the request");
  await second.press("Cancel");
  await second.press("Unlock the account");
  await second.fill(/^Reason/, "Cleared up");
  await confirm(second, "Unlock the account");
  await second.page.waitForText("Lock the account");
  expect(trader.status).toBe("active");
});

test("a sign-in that ends at the refund costs no money", async () => {
  const customer = chargedTwice();
  await first.openAccount(customer.email);
  await askForRefund(first, customer.email);
  await signInAgain(first, () => first.page.click({ role: "button", name: REFUND, nth: -1 }));
  // Signing in again must not replay the interrupted refund.
  expect(refundsOf(customer)).toBe(0);
});

/** How many mails from staff the trader has received. */
const wentOut = () =>
  world().outbox.filter(
    ({ account_id, template }) => account_id === first.service.trader.id && template === "broadcast",
  ).length;

/**
 * The trader is the recipient because wentOut counts that account's mails.
 */
async function write({ press, fill }: OpenConsole, subject: string) {
  await press("Email", "tab");
  await fill("Subject", subject);
  await fill("Notice", "We are back.");
  await fill(/^Addresses/, "@trader");
}

/**
 * Returns after the last press without waiting for an outcome, so each caller waits for the text
 * it expects.
 */
async function send({ press, fill }: OpenConsole) {
  await press("Send");
  await fill("Reason", "Outage");
  await press("Send it");
}

const typed = ({ page }: OpenConsole) =>
  page.evaluate<string[]>("[...document.querySelectorAll('input, textarea')].map(({ value }) => value)");

test("a mail whose answer was lost stays in doubt through tests and changes, and is named before it goes out again", async () => {
  const { page, press, fill, service } = first;
  const before = wentOut();
  await write(first, "Outage over");
  service.faults.fail(BROADCAST, { when: "after", drop: true });
  await send(first);
  await page.waitForText("this message may have gone out");
  // Neither a successful test nor a new subject may clear the doubt. The warning keeps the old
  // subject, Outage over, although the field now says something else.
  await press("Send a test to me");
  await press("Send the test");
  await page.waitForText("Test sent");
  await fill("Subject", "The outage is over");
  expect(await page.text()).toMatch(/Outage over, .*this message may have gone out/s);

  expect(await isEnabled(first, "Send")).toBe(false);
  await press("History", "tab");
  await page.waitForText("Undeliverable");
  await press("Compose", "tab");
  await press("I have checked");
  expect(await isEnabled(first, "Send")).toBe(true);
  // One more mail, the one whose answer was lost. The test doesn't count, because it went to the
  // staff member and not to the trader.
  expect(wentOut()).toBe(before + 1);
});

test("a mail that a colleague sends while this one is confirmed is named first", async () => {
  const before = wentOut();
  await write(second, "We are back");
  // The second console stops at its open dialog while the first sends the draft left from the
  // previous test, The outage is over. That makes one mail. The double click adds none, and the
  // deliberate press afterwards makes two.
  await second.press("Send");
  await second.fill("Reason", "Outage");
  await send(first);
  await first.page.waitForText("Delivery so far");
  await confirmTwice(second, "Send it");
  await second.page.waitForText("The outage is over · ");
  expect(wentOut()).toBe(before + 1);
  await second.press("Send it");
  await second.page.waitForText("Delivery so far");
  expect(wentOut()).toBe(before + 2);
});

test("an outage can be announced although the history cannot be read", async () => {
  const before = wentOut();
  await write(first, "We are looking into it");
  first.service.faults.fail(HISTORY, { times: 99, status: 500 });
  await first.press("Send");
  await first.page.waitForText("So what went out last is not known.");
  await first.fill("Reason", "Outage");
  // Counted once the dialog has reported the failure. The number must be the same after sending,
  // so the confirmation may not try the history again and be held up by it.
  const readings = first.service.faults.requests(HISTORY).length;
  await first.press("Send it");
  await first.page.waitForText("Delivery so far");
  expect(wentOut()).toBe(before + 1);
  expect(first.service.faults.requests(HISTORY)).toHaveLength(readings);
});

test("tests that fill the history's first page don't hide that something has gone out", async () => {
  // The page holds nothing but a test, and the cursor says that older rows exist. The dialog may
  // therefore speak of the latest messages only, not claim that nothing was ever sent.
  const rows = [{ id: "bc_1", subject: "We are back", test_only: true }];
  first.service.faults.fail(HISTORY, { status: 200, body: { rows, next_cursor: "older" } });
  await first.press("Send");
  await first.page.waitForText("None of the latest messages.");
  await first.press("Cancel");
});

test("a mail that was sent is kept for its next recipients, and goes once it was left unchanged", async () => {
  // The draft was sent in an earlier test. New addresses after that sending keep it through a
  // change of tab. It is then sent again and left untouched, and this time changing tabs empties
  // the form.
  await second.fill(/^Addresses/, "@staff");
  await second.press("Accounts", "tab");
  await second.press("Email", "tab");
  expect(await typed(second)).toEqual(expect.arrayContaining(["We are back", "@staff"]));
  await send(second);
  await second.page.waitForText("Delivery so far");
  await second.press("Accounts", "tab");
  await second.press("Email", "tab");
  expect(await typed(second)).not.toContain("We are back");
});

test("a mail stays as it was written when the sign-in ends at 'Send it'", async () => {
  const before = wentOut();
  await write(first, "Your invoices");
  await first.press("Send");
  await first.fill("Reason", "Outage");
  await signInAgain(first, () => first.page.click("Send it"));
  expect(await typed(first)).toEqual(expect.arrayContaining(["Your invoices", "@trader", "We are back."]));
  expect(wentOut()).toBe(before);
  await first.press("Send");
  // The reason typed in the dialog outlives the sign-in too, so Send it can follow at once.
  expect(await typed(first)).toContain("Outage");
  await first.press("Send it");
  await first.page.waitForText("Delivery so far");
  expect(wentOut()).toBe(before + 1);
});
