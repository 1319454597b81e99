/*
 * Works through one staff console, from the live activity feed to the mail composer and its
 * preview, against a service whose sockets, faults and recorded requests the tests can reach. The
 * console is shared, so tests depend on what earlier ones left: frame numbers run on, the open tab
 * carries over, and the message gains sections and addresses as it goes. Text is followed from
 * typing or pasting to what the service receives or the public page shows. The last test replaces
 * the service's preview with markup that must come out inert.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityFaults, waitUntil } from "../driver/index.ts";
import { type OpenConsole, openConsole } from "../driver/staffConsole.ts";

/** Known ways past sanitisers. Each would run `hit`, load a picture from an address that is let through, or cover the page. */
const PICTURE = "https://media.velmora.app/hit.png";
/**
 * The last test serves these one at a time as the preview's html. Keep the entries distinct: the
 * subject it waits for comes from indexOf, so two equal entries would share one subject and the
 * wait could be met by the earlier preview.
 */
const TRICKS = [
  "<script>hit()</script>",
  "<scr<script>ipt>hit()</scr</script>ipt>",
  `<img src=${PICTURE} onerror=hit()>`,
  `<image/src="${PICTURE}"/onerror=hit()>`,
  "<svg><animate onbegin=hit() attributeName=x dur=1s></svg>",
  "<details open ontoggle=hit()>a</details>",
  "<p onmouseover=hit() onfocus=hit() tabindex=0 autofocus id=root class=vl-dialog-layer popover>a</p>",
  '<noscript><p title="</noscript><img src=x onerror=hit()>"></noscript>',
  "<math><mtext><table><mglyph><style><!--</style><img title='--><img src=x onerror=hit()>'></math>",
  "<!--><img src=x onerror=hit()>-->",
  "&lt;img src=x onerror=hit()&gt;",
  "<a href='javascript:hit()'>a</a><a href='jav&#x09;ascript:hit()'>a</a><a href='data:text/html,x'>a</a>",
  "<a href='velmora-media://clip/?path=/etc/passwd'>a</a><a href='//example.com'>a</a>",
  "<iframe srcdoc='<script>parent.hit()</script>'></iframe><object data=x></object>",
  "<base href='https://example.com/'><meta http-equiv=refresh content='0;url=https://example.com'>",
  `<link rel=stylesheet href=${PICTURE}><style>body { display: none }</style>`,
  `<table background=${PICTURE}><tr><td colspan=x style="background: URL(${PICTURE})">a</table>`,
  `<p style='background: image-set("${PICTURE}" 1x)'>a</p><p style='background: u\\72l(${PICTURE})'>a</p>`,
  `<p style='background: &#117;rl(${PICTURE})'>a</p>`,
  `<p style='--x: url(${PICTURE}); background: var(--x)'>a</p><p style='background: url/**/(${PICTURE})'>a</p>`,
  `<p style='background: -webkit-cross-fade(image-set(&quot;${PICTURE}&quot; 1x), red, 50%)'>a</p>`,
  `${"<div>".repeat(120)}<svg><script>hit()</script><a href=javascript:hit()>a</a></svg>`,
  "<div style='position: fixed; inset: 0; z-index: 99; background: red'>a</div>",
  "<div style='margin: -2000px !important; width: 9000px; height: 9000px; background: rgb(1, 2, 3)'>a</div>",
];

let staff: OpenConsole;
beforeAll(async () => {
  staff = await openConsole();
});
afterAll(() => staff.close());
// Runs after each test, so a violation is reported with the test that caused it.
afterEach(async () => expect(await staff.violations()).toEqual([]));

const fill = (name: string | RegExp, text: string) => staff.fill(name, text);
const sockets = () => staff.service.state.backOffice.live.sockets;
/**
 * Compares the streams of all open sockets at once. With no socket the joined text is empty, so
 * watching("") waits for the feed to be closed, and a leftover second socket would add a semicolon
 * and fail the match.
 */
const watching = (streams: string) =>
  waitUntil(`a socket for ${streams}`, () => [...sockets().values()].join(";") === streams);
const frames = () =>
  staff.page.evaluate<string[]>(
    "[...document.querySelectorAll('.feed-frames li')].map((row) => row.textContent)",
  );
test("the live feed holds 2,000 frames, draws 500, filters and pauses", async () => {
  const { page, press, publish } = staff;
  await press("Live activity", "tab");
  await watching("accounts,activity,errors");
  // Of 2,100 frames the newest 2,000 are held, numbers 101 to 2100. The newest 500 are drawn from
  // the top down, 2100 to 1601, so the list must end with 1601.
  publish(2_100);
  await page.waitForText("trade number 2100.");
  await page.waitForText("Showing the newest 500 of 2,000 held frames.");
  await page.evaluate("document.querySelector('.feed').scrollTop = 1e6");
  await waitUntil("the list's end", async () => (await frames()).at(-1)?.includes("number 1601."));

  // Asks for whatever is painted 9 px inside the feed's corner, so it tells what a reader sees and
  // not merely what is in the document.
  const rowAtTop = () =>
    page.evaluate<string>(() => {
      const { left, top } = document.querySelector(".feed")!.getBoundingClientRect();
      return document.elementFromPoint(left + 9, top + 9)!.textContent;
    });
  // Number 1900 lies 200 rows below 2100, and 5600 px over 200 rows is 28 px a row.
  await page.evaluate("document.querySelector('.feed').scrollTop = 5600");
  await waitUntil("the row scrolled to", async () => (await rowAtTop()).includes("number 1900."));
  // Thirty newer frames must not push the text away from someone who has scrolled down. The set
  // size waited for, 470, is the 500 of before less these 30, and 1900 must still be at the top.
  publish(30);
  await page.waitFor("them", "document.querySelector('.feed-frames li').ariaSetSize === '470'");
  expect(await rowAtTop()).toContain("number 1900.");
  // The feed now holds 131 to 2130, so 130 has just dropped out and 131 is the oldest. The filter
  // ignores case and searches held frames that aren't drawn. The closing dot keeps 130 from
  // matching 1300.
  await fill("Contains", "NUMBER 130.");
  await page.waitForText("No held frame matches this filter.");
  await fill("Contains", "NUMBER 131.");
  await press(/number 131\./);
  await page.waitForText("activity: trade_exited");
  expect(await accessibilityFaults(page)).toEqual([]);
  await press("Close");
  await fill("Contains", "");

  await press("Clear");
  await page.waitForText("Nothing has come through yet.");
  // The four frames sent during the pause, 2131 to 2134, are counted but not kept. After Resume
  // the next is 2135, and it is the only one in the list.
  await press("Pause");
  publish(4);
  await page.waitForText("4 arrived while paused.");
  await press("Resume");
  publish(1);
  await page.waitForText("1 per minute, 1 held");
  expect(await frames()).toEqual([expect.stringContaining("number 2135.")]);
});

test("the feed comes back after a drop, rests after a final error, and follows the tab", async () => {
  const { page, press } = staff;
  // Holding back the ticket keeps the feed disconnected until the message has been noticed. The
  // observer leaves a mark on the window, so the wait succeeds even if the text has changed again
  // by then. It has to be in place before the sockets are cut.
  const ticket = staff.service.faults.hold("POST /v1/developer/live/tickets");
  await page.evaluate(() => {
    const note = () => Object.assign(window, { sawDrop: true });
    new MutationObserver(
      () => document.body.textContent.includes("The live feed disconnected. Reconnecting.") && note(),
    ).observe(document.body, { subtree: true, childList: true });
  });
  for (const socket of sockets().keys()) socket.terminate();
  await ticket.reached;
  await page.waitFor("the word of the drop", "'sawDrop' in window");
  ticket.release();
  await watching("accounts,activity,errors");

  // After this error the console must not reconnect by itself: the sockets stay closed until
  // Reconnect is pressed. The one frame left from the previous test survives both interruptions.
  for (const socket of sockets().keys())
    socket.send(JSON.stringify({ type: "error", code: "feed_unavailable" }));
  await page.waitForText("The live feed is unavailable on the server right now.");
  await watching("");
  await press("Reconnect");
  await watching("accounts,activity,errors");
  expect(await frames()).toHaveLength(1);

  // The other tab asks for different streams and starts with an empty list of its own. Leaving the
  // live tabs closes the socket.
  await press("Live audit", "tab");
  await watching("audit,billing,email");
  await page.waitForText("Nothing has come through yet.");
  await press("Email", "tab");
  await watching("");
});

test("a broadcast is written, previewed, tried, sent and found in the history", async () => {
  const { page, press, service } = staff;
  await page.waitForText("A message needs a subject.");
  await fill("Subject", "Auto Edit is here");
  await fill("Section 1 body", "It cuts  to ");
  // Nothing is selected, so nothing is linked, the next letter least of all.
  await press("Link");
  await fill("Link address", "https://example.com");
  await press("Apply");
  // Bold is switched on before typing, so both words become bold. Control+Shift+ArrowLeft then
  // selects just the last word, and only trade gets the link.
  await press("Bold");
  await page.type("the trade");
  await page.press("Control+Shift+ArrowLeft");
  await press("Link");
  await fill("Link address", "ftp://example.com");
  await press("Apply");
  await page.waitForText("A link must start with https:// or mailto:.");
  await fill("Link address", "https://example.com/news");
  await press("Apply");
  await press("Add a section");
  await page.fill({ role: "textbox", name: "Section 2 body" }, "- First");
  await page.press("Control+A");
  // The 1 aims at the second section's tools. The section must come through the switching as a
  // bullet list with First in it, and Move down then puts the first section below it.
  for (const tool of ["Quote", "Quote", "Bullets", "Bullets"]) await press(tool, "button", 1);
  await press("Move down");

  await fill(/^Addresses/, "@trader, nobody@example.com");
  await press("Look up recipients");
  await page.waitForText("1 will receive it, 0 skipped, 1 not found.");
  // Changing the addresses and changing them back still discards the result, so recipients have to
  // be looked up again.
  for (const typed of ["@trader", "@trader, nobody@example.com"]) await fill(/^Addresses/, typed);
  expect(await page.text()).not.toContain("will receive it,");
  await press("Look up recipients");
  await page.waitForText("1 will receive it, 0 skipped, 1 not found.");
  await press("Render preview");
  expect(
    await page.evaluate("getComputedStyle(document.querySelector('.email-rendered table')).backgroundColor"),
  ).toBe("rgb(243, 243, 245)");
  expect(await accessibilityFaults(page)).toEqual([]);
  // The switch marks the message as essential, as the document expected below shows, and a preview
  // rendered before it no longer counts as current.
  await page.click({ role: "switch" });
  await page.waitForText("The message has changed since this was rendered.");

  await press("Send a test to me");
  await fill("Reason", "Checking");
  await press("Send the test");
  await page.waitForText("1 recipient, 0 skipped. Delivery so far: 1 queued");
  await press("Send");
  await page.waitForText("1 of 2 entries will receive it. The rest are skipped");
  // Typed without choosing a field: the dialog must have put the focus on the reason. The spaces
  // around the ticket id are dropped before it is sent.
  await page.type("Launch");
  await fill("Ticket id", " T-7 ");
  await press("Send it");
  await page.waitForText("1 recipient, 1 skipped.");
  expect(await page.evaluate("document.querySelector('[aria-label=Sent] ul').textContent")).toBe(
    "nobody@example.com No account matches this entry.",
  );

  // The double space and the space at the end must arrive as typed. The bold words are split in
  // two because the link covers only the second.
  const runs = [
    { text: "It cuts  to " },
    { text: "the ", bold: true },
    { text: "trade", bold: true, link: "https://example.com/news" },
  ];
  const sections = [
    { blocks: [{ type: "bullets", items: [[{ text: "First" }]] }] },
    { blocks: [{ type: "paragraph", runs }] },
  ];
  const document = { subject: "Auto Edit is here", essential: true, sections };
  // Compares the complete list in order, so an extra request fails as well. The test goes to the
  // staff member alone and carries no ticket id.
  expect(service.faults.requests("POST /v1/developer/email/broadcasts").map(({ body }) => body)).toEqual([
    { document, recipients: [service.staff.email], test_only: true, reason: "Checking" },
    {
      document,
      recipients: ["@trader", "nobody@example.com"],
      test_only: false,
      reason: "Launch",
      ticket_id: "T-7",
    },
  ]);

  // Thirteen characters eleven times give a subject of 143, long enough to try the width of the
  // first column. It has to be set before the history is opened.
  service.state.backOffice.world.broadcasts[0]!.subject = "What changed ".repeat(11);
  await press("History", "tab");
  await press("Load more");
  expect(await page.evaluate("document.querySelector('.data-table tbody').rows.length")).toBe(34);
  // The first column stays in sight, and must leave room for the others.
  const share =
    "document.querySelector('.data-table td').offsetWidth / document.querySelector('.data-table').offsetWidth";
  expect(await page.evaluate(share)).toBeLessThan(0.5);
  await press("Auto Edit is here");
  await page.waitForText('"ticket_id": "T-7"');
  await press("Close");
  await press("Compose", "tab");
});

/** Pastes into the third section's body and reads it in the mail. */
async function mailWith(pasted: string): Promise<string> {
  // The third section must exist already. It is emptied first, because each case is judged by what
  // the section holds afterwards. The made-up paste event carries HTML only, with no plain text to
  // fall back on. In the rendered mail the first four blocks are skipped as not belonging to this
  // section, and style, target and rel are removed so that the expected markup stays short.
  const { page, press } = staff;
  await page.click({ role: "textbox", name: "Section 3 body" });
  await page.press("Control+A");
  await page.press("Delete");
  await page.evaluate((html: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/html", html);
    document.activeElement!.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  }, pasted);
  await press("Render preview");
  return page.evaluate(() => {
    const blocks = [...document.querySelector(".email-rendered td > div")!.children].slice(4);
    return blocks.map(({ outerHTML }) => outerHTML.replace(/ (style|target|rel)="[^"]*"/g, "")).join("");
  });
}

/** Pastes into the profile's bio and reads the public page. */
async function publicPageWith(pasted: string): Promise<string> {
  // The bio is filled in as plain text, so its angle brackets must reach the public page escaped.
  // Going to the profile leaves the composer, whose message has to survive the visit for the next
  // test.
  const { page, press, service } = staff;
  await press("Profile");
  await press("Edit profile");
  await fill("Bio", pasted);
  await press("Save");
  await page.waitForText("Profile saved.");
  await press("Email");
  return (await fetch(`${service.state.origins.site}/u/${service.staff.username}`)).text();
}

test("pasted content is received word for word, by mail and on the public page", async () => {
  await staff.press("Add a section");
  // The cases fix how structure is reduced: nested lists become one item, table rows become
  // paragraphs, and a line break in preformatted text starts a new paragraph while a br gives a
  // space. Bold follows the computed weight, so a b set to normal is plain and a span of 700 is
  // strong.
  for (const [receivedBy, pasted, received] of [
    [
      mailWith,
      "<blockquote><p>It just works.</p><p>I use it <b>daily</b>.</p></blockquote>",
      "<blockquote>It just works. I use it <strong>daily</strong>.</blockquote>",
    ],
    [
      mailWith,
      "<ul><li>Plans<ul><li>Pro</li></ul></li><ul><li>Free</li></ul></ul>",
      "<ul><li>Plans Pro Free</li></ul>",
    ],
    [
      mailWith,
      "<table><tr><td>Faster exports<td>1.2<tr><td>New layouts<td>1.3</table>",
      "<p>Faster exports 1.2</p><p>New layouts 1.3</p>",
    ],
    [
      mailWith,
      "<dl><dt>One<dd>Two</dl><span style='display: block'>Three</span>Four<br>Five",
      "<p>One</p><p>Two</p><p>Three</p><p>Four Five</p>",
    ],
    [
      mailWith,
      "<pre>Entry\nExit <b>today\nFees</b>\n</pre><span style='white-space: pre-wrap'>Open\nClose</span>",
      "<p>Entry</p><p>Exit <strong>today</strong></p><p><strong>Fees</strong></p><p>Open</p><p>Close</p>",
    ],
    [
      mailWith,
      `<style>p { color: red }</style><b style="font-weight:normal"><p><span style="font-weight:400">my style=</span>
        <span style="font-weight:700">bold</span><span style='font-style:italic'>italic</span></p></b>`,
      "<p>my style= <strong>bold</strong><em>italic</em></p>",
    ],
    [
      mailWith,
      "<h1>News</h1><p>1 &lt; 2, says <a href='https://x.example'>Ada</a></p>",
      '<h2>News</h2><p>1 &lt; 2, says <a href="https://x.example">Ada</a></p>',
    ],
    [publicPageWith, "Scalping\nthe <open>", "<p>Scalping\nthe &lt;open&gt;</p>"],
  ] as const)
    expect(await receivedBy(pasted)).toContain(received);
});

test("recipients beyond 2,000 are named, and a send whose answer is lost says so within sight", async () => {
  const { page, press, service } = staff;
  // The message is still there after the visit to the profile.
  const typed = () =>
    page.evaluate<string[]>("[...document.querySelectorAll('input, textarea')].map(({ value }) => value)");
  expect(await typed()).toEqual(
    expect.arrayContaining(["Auto Edit is here", expect.stringContaining("nobody@example.com")]),
  );
  await fill("Notice", "Try it");
  await fill(/^Addresses/, Array.from({ length: 2_003 }, (_, index) => `@u${index}`).join(" "));
  await page.waitForText("3 more beyond the limit will not be written to, all of them after @u1999.");
  await press("Send");
  await fill("Reason", "Launch");
  service.faults.fail("POST /v1/developer/email/broadcasts", { drop: true, when: "after" });
  await press("Send it");
  // Being in the document isn't enough: the alert's lower edge must lie within the window, both
  // right after sending and after a change of tab.
  const seesDoubt = () =>
    page.waitFor("the doubt, within sight", () => {
      const alerts = [...document.querySelectorAll(".console [role=alert]")];
      const doubt = alerts.find((alert) => alert.textContent.includes("may have gone out"));
      return doubt && doubt.getBoundingClientRect().bottom <= innerHeight;
    });
  await seesDoubt();
  await press("Accounts", "tab");
  await press("Email", "tab");
  await seesDoubt();
  // The first two requests are the test and the broadcast of the earlier test. Exactly one may
  // follow, with the list cut to 2,000, so the lost answer has not led to a second sending.
  const [, , ...sent] = service.faults.requests("POST /v1/developer/email/broadcasts");
  expect(sent.map(({ body }) => (body as { recipients: string[] }).recipients.length)).toEqual([2_000]);
});

test("hostile markup from the service runs nothing, loads nothing and covers nothing", async () => {
  const { page, press, service } = staff;
  // The closing undefined keeps the assigned function from being the result of the evaluation.
  await page.evaluate("window.hits = 0; window.hit = () => hits++; undefined");
  await fill(/^Addresses/, "");
  for (const html of TRICKS) {
    // The subject marks which preview is showing. Its dot keeps Trick 1 from being found in Trick
    // 10.
    const subject = `Trick ${TRICKS.indexOf(html)}.`;
    service.faults.fail("POST /v1/developer/email/preview", {
      status: 200,
      body: { subject, html, text: html },
    });
    await press("Render preview");
    await page.waitForText(subject);
    // Gathers everything that should not be there: tags other than plain layout ones, attributes
    // other than style, and computed background images. It also probes 8 px left of the box, 8 px
    // above it and near the window's corner; a hit inside the box there means that its content has
    // spilled over the page. An empty list passes.
    const found = await page.evaluate(() => {
      const box = document.querySelector(".email-rendered")!;
      const elements = [...box.querySelectorAll("*")];
      const { left, top } = box.getBoundingClientRect();
      const outside = [
        document.elementFromPoint(left - 8, top + 8),
        document.elementFromPoint(left + 8, top - 8),
        document.elementFromPoint(5, 5),
      ];
      return [
        ...elements.map((one) => one.localName).filter((tag) => !/^(p|div|table|tbody|tr|td)$/.test(tag)),
        ...elements.flatMap((one) => one.getAttributeNames()).filter((name) => name !== "style"),
        ...elements.map((one) => getComputedStyle(one).backgroundImage).filter((image) => image !== "none"),
        ...outside.filter((one) => box.contains(one)).map(() => "covered"),
      ];
    });
    expect(found, html).toEqual([]);
  }
  // Read once after the last entry, so it also catches a handler that ran some time after its own
  // preview was checked.
  expect(await page.evaluate("hits")).toBe(0);
});
