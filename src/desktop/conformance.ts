/*
 * Drives a shell from outside and asserts on what comes back, one named check for each promise the
 * core depends on. A typical check opens a window, registers its handlers, loads a page or
 * document, and then runs script text in it to compare what both sides saw. Effects that arrive by
 * event are polled for. All checks get the same shell, so what one sets on a session stays for the
 * next unless it is put back.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Readable } from "node:stream";
import type { MediaResponse, PageFrame, Shell, ShellWindow, WindowOptions } from "./shell.ts";

export interface ConformanceCheck {
  name: string;
  run(shell: Shell): Promise<void>;
}

export const CONFORMANCE_SCHEME = "velmora-media";
const PATIENCE_MS = 30_000;
const WINDOW: WindowOptions = { title: "Conformance", width: 640, height: 480, show: true };
/**
 * The page sees this as the global `desk`. `ask`, `fail` and `nobody` give promises, `tell` sends
 * without an answer, and `onNews` returns its own unsubscribe. No check may register a handler for
 * "nobody", since one of them needs it to be refused.
 */
const BRIDGE = {
  desk: {
    ask: { request: "ask" },
    fail: { request: "fail" },
    nobody: { request: "nobody" },
    tell: { send: "tell" },
    onNews: { subscribe: "news" },
  },
} as const;

/** Settles when the condition holds, and fails when it does not in time. */
async function until(what: string, holds: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  // The condition is tried before the clock is read, so it gets at least one try. The time limit
  // counts only between tries: a condition whose promise never settles is not cut off, and one
  // that rejects ends the wait with its own error.
  while (!(await holds())) {
    if (Date.now() > end) throw new Error(`Waited in vain until ${what}.`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

async function withWindow(
  shell: Shell,
  options: Partial<WindowOptions>,
  use: (window: ShellWindow) => Promise<void>,
): Promise<void> {
  // Later spreads win, so a check can replace the size, the visibility or even the bridge.
  const window = shell.createWindow({ ...WINDOW, bridge: BRIDGE, ...options });
  try {
    await use(window);
  } finally {
    // Runs after a failed assertion too, so that no window is left over for the checks that
    // follow.
    window.destroy();
  }
}

/**
 * What the core relies on, whatever draws the windows. Every kind of desktop proves itself by these checks; they
 * want a shell that is ready and whose page folder holds an "index.html".
 */
export const CONFORMANCE: ConformanceCheck[] = [
  {
    name: "moves a folder to the trash with all that it holds",
    async run(shell) {
      // The space and brackets matter: where a path is read as a pattern, "[1]" would match "1"
      // and miss this folder.
      const folder = join(shell.folder("userData"), "Conformance [1]");
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, "clip.json"), "{}");
      await shell.moveToTrash(folder);
      // There is no polling here: the folder must be gone by the time the promise resolves.
      assert.ok(!existsSync(folder));
    },
  },
  {
    name: "carries a request, its sender and its answer",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const heard: { frame: PageFrame | undefined; args: unknown[] }[] = [];
        window.handle("ask", (frame, args) => {
          heard.push({ frame, args });
          // Each field tests one rule of the way back: a property that is undefined disappears,
          // bytes stay bytes, and a date stays a date. In the page, `"none" in answer` is
          // therefore false and `getTime()` gives 5.
          return { text: "heard", none: undefined, bytes: new Uint8Array([7, 8]), at: new Date(5) };
        });
        await window.loadPage("index.html");
        const answer =
          await window.run(`desk.ask("a", undefined, new Uint8Array([1, 2, 3]), { b: [null] }).then(
          (answer) => [answer.text, "none" in answer, [...answer.bytes], answer.at.getTime()])`);
        assert.deepEqual(answer, ["heard", false, [7, 8], 5]);
        assert.deepEqual(heard[0]?.frame, { url: shell.info.pageAddress, topLevel: true });
        const [text, absent, bytes, record] = heard[0]?.args ?? [];
        // An undefined argument must keep its place in the list, otherwise the bytes would move up
        // to second position.
        assert.deepEqual([text, absent, record], ["a", undefined, { b: [null] }]);
        assert.deepEqual([...(bytes as Uint8Array)], [1, 2, 3]);
      }),
  },
  {
    name: "carries answers of any size, each to its request, in the order in which they were given",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        // Six characters repeated 15,728,640 times give 94,371,840 characters. As "ü" takes two
        // bytes in UTF-8, that is 105 MiB of text, and a cut in the middle of a character would
        // show.
        const library = "Zürich".repeat(15 * 1024 ** 2);
        window.handle("ask", (_, [text]) => (text === "library" ? library : text));
        await window.loadPage("index.html");
        // The large answer is asked for first and must also settle first, although the short one
        // is ready sooner to travel. Only the length and the last six characters return from the
        // page, not the whole text again.
        const answers = await window.run(`(async () => {
          const order = [];
          const ask = (name) => desk.ask(name).then((answer) => (order.push(name), answer));
          const [library, clip] = await Promise.all(["library", "a clip"].map(ask));
          return [library.length, library.slice(-6), clip, order.join()];
        })()`);
        assert.deepEqual(answers, [library.length, "Zürich", "a clip", "library,a clip"]);
      }),
  },
  {
    name: "rejects with the handler's own words, and refuses a channel that nobody handles",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        window.handle("fail", () => {
          throw new TypeError("The clip is gone.");
        });
        await window.loadPage("index.html");
        const message = (call: string) =>
          window.run(`${call}.then(() => "answered", (error) => error.message)`);
        assert.equal(await message("desk.fail()"), "The clip is gone.");
        // The refusal must name the channel, as the error of `answerRequest` does.
        assert.match(String(await message("desk.nobody()")), /nobody/);
      }),
  },
  {
    name: "never lets a frame inside the page pass as the page",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const senders: (PageFrame | undefined)[] = [];
        window.handle("ask", (frame) => void senders.push(frame));
        await window.loadPage("index.html");
        // The pause gives the shell time to reach the new frame with its bridge. Either outcome is
        // allowed: the frame has no `desk`, or its request arrives marked as not top level. With
        // no request at all the list stays empty and `every` holds.
        await window.run(`new Promise((resolve) => {
          const frame = document.body.appendChild(document.createElement("iframe"));
          setTimeout(() => resolve(frame.contentWindow.desk?.ask()), 300);
        })`);
        assert.ok(senders.every((sender) => !sender?.topLevel));
      }),
  },
  {
    name: "pushes to every listener until it unsubscribes",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const told: unknown[] = [];
        window.receive("tell", (...args) => told.push(args));
        await window.loadPage("index.html");
        // `void 0` makes the script's value undefined instead of the unsubscribe function, which
        // stays in the page as `window.stop`.
        await window.run(`window.stop = desk.onNews((news) => desk.tell("first", news)); void 0`);
        await window.run(`desk.onNews((news) => desk.tell("second", news)); void 0`);
        window.send("news", { n: 1 });
        await until("both listeners heard it", () => told.length === 2);
        await window.run("window.stop()");
        window.send("news", { n: 2 });
        // Two messages from the first round and one from the second make three. Were the first
        // listener still subscribed, its line for `n: 2` would come third, ahead of the second
        // listener's, and the comparison below would fail.
        await until("the second listener heard more", () => told.length === 3);
        assert.deepEqual(told, [
          ["first", { n: 1 }],
          ["second", { n: 1 }],
          ["second", { n: 2 }],
        ]);
      }),
  },
  {
    name: "runs scripts in a document in memory, and tells its console lines",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const lines: string[] = [];
        window.on("console", (line) => lines.push(line));
        await window.loadDocument(
          `<style>body { background: rgb(1, 2, 3) }</style><script>console.log("intent:", 5)</script>`,
        );
        assert.equal(await window.run("getComputedStyle(document.body).backgroundColor"), "rgb(1, 2, 3)");
        await assert.rejects(window.run(`Promise.reject(new Error("No such clip."))`), /No such clip\./);
        // Console arguments arrive as one line joined by a space, so "intent:" and 5 become
        // "intent: 5".
        await until("the line arrived", () => lines.includes("intent: 5"));
      }),
  },
  {
    name: "goes nowhere and opens nothing that a page asks for, and says so",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const asked: string[] = [];
        window.onNavigate((address) => {
          asked.push(address);
          return "deny";
        });
        // Both kinds of request share one list, and the prefix tells a new window from a
        // navigation.
        window.onOpenRequest((address) => asked.push(`open ${address}`));
        // A document before the real one gives the history something to keep. The last assertion
        // wants a length of 1, so replacing a document must leave no entry to go back to.
        await window.loadDocument("<title>Earlier</title>");
        await window.loadDocument(`<a id="card" href="velmora-test://open">x</a>
          <a id="link" href="https://example.invalid/link">x</a>
          <a id="other" target="_blank" href="https://example.invalid/other">x</a>`);
        const before = window.url();
        const press = async (script: string, address: string) => {
          // Browsers block `window.open` without a user's action, so each press is run as a
          // gesture.
          await window.run(`${script}; void 0`, { userGesture: true });
          await until(`${address} was told`, () => asked.includes(address));
        };
        await press(`document.getElementById("card").click()`, "velmora-test://open");
        await press(`document.getElementById("link").click()`, "https://example.invalid/link");
        await press(`document.getElementById("other").click()`, "open https://example.invalid/other");
        await press(`window.open("https://example.invalid/new")`, "open https://example.invalid/new");
        // Another program on this machine, dressed as the empty document with which a window opens.
        const impostor = "http://127.0.0.1:8080/velmora-blank/";
        await press(`location.href = "${impostor}"`, impostor);
        assert.equal(window.url(), before);
        // Five presses must leave exactly five entries, so nothing may be told twice, for instance
        // both as a navigation and as a new window.
        assert.equal(asked.length, 5);
        await until("there is no way back", async () => (await window.run("history.length")) === 1);
      }),
  },
  {
    name: "answers the media scheme with streams and byte ranges",
    run: (shell) =>
      withWindow(shell, {}, async (window) => {
        const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>`;
        const asked: string[] = [];
        shell.handleMediaScheme(CONFORMANCE_SCHEME, async ({ url, headers }): Promise<MediaResponse> => {
          // Without a range the entry ends in a space, which the expected list below repeats.
          asked.push(`${url} ${headers.range ?? ""}`);
          if (url.endsWith("gone")) return { status: 404, headers: {}, body: "Not found" };
          return {
            status: 200,
            headers: { "content-type": "image/svg+xml" },
            body: Readable.from([picture]),
          };
        });
        await window.loadPage("index.html");
        const load = (element: string, address: string) =>
          window.run(`new Promise((resolve) => {
            const element = document.createElement("${element}");
            element.onload = () => resolve(element.naturalWidth);
            element.onerror = () => resolve("refused");
            element.src = "${CONFORMANCE_SCHEME}://clip/?path=${address}";
          })`);
        // The width of 30 comes from the SVG itself, so the streamed body really was decoded.
        // "%2Fa%2Bb" must reach the handler still encoded, or a plus sign in a file name would be
        // lost.
        assert.equal(await load("img", "%2Fa%2Bb"), 30);
        assert.equal(await load("img", "gone"), "refused");
        // The picture is no film, so this resolves through `onerror` and the result is not looked
        // at. What counts is the request, which must carry the range "bytes=0-".
        await load("video", "film");
        const fetched = `fetch("${CONFORMANCE_SCHEME}://clip/?path=part", { headers: { range: "bytes=2-" } })`;
        // The handler ignores the range and answers 200, so the page gets the whole picture. Only
        // the arrival of the header is tested.
        assert.equal(await window.run(`${fetched}.then((answer) => answer.text())`), picture);
        assert.deepEqual(asked, [
          `${CONFORMANCE_SCHEME}://clip/?path=%2Fa%2Bb `,
          `${CONFORMANCE_SCHEME}://clip/?path=gone `,
          `${CONFORMANCE_SCHEME}://clip/?path=film bytes=0-`,
          `${CONFORMANCE_SCHEME}://clip/?path=part bytes=2-`,
        ]);
      }),
  },
  {
    name: "grants a page only what its session's rule grants",
    run: async (shell) => {
      shell.session("conformance").setPermissionRule((permission) => permission === "camera");
      const states = `Promise.all(["camera", "microphone"].map(async (name) =>
        (await navigator.permissions.query({ name })).state))`;
      const ask = (options: Partial<WindowOptions>, expected: string[]) =>
        withWindow(shell, options, async (window) => {
          await window.loadDocument("<title>Asks</title>");
          // Browsers offer `mediaDevices` only in a secure context, so a document in memory has to
          // count as one.
          assert.equal(await window.run("isSecureContext && !!navigator.mediaDevices"), true);
          assert.deepEqual(await window.run(states), expected);
        });
      // A window without a partition must not profit from the rule of the "conformance" session,
      // so even the camera is denied here.
      await ask({}, ["denied", "denied"]);
      await ask({ partition: "conformance", hiddenPage: true, show: false }, ["granted", "denied"]);
    },
  },
  {
    name: "lays a session's headers over every response",
    run: async (shell) => {
      const server = createServer((_, response) => {
        const headers = { "content-type": "text/html", "content-security-policy": "default-src 'none'" };
        response.writeHead(200, headers).end("<script>window.ran = true</script>");
      });
      await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
      const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
      // The server's own policy forbids the inline script. If both policies applied, the stricter
      // one would still block it, so `ran` is true only when the session's header replaces the
      // server's, despite the different case of its name.
      shell.session().setResponseHeaders({ "Content-Security-Policy": "script-src 'unsafe-inline'" });
      try {
        await withWindow(shell, {}, async (window) => {
          await window.loadUrl(address);
          assert.equal(await window.run("window.ran"), true);
        });
      } finally {
        // The default session serves the windows of other checks too, so its headers must be
        // emptied again.
        shell.session().setResponseHeaders({});
        server.close();
        // `close` only stops new connections, and one that the browser keeps open would hold the
        // server up.
        server.closeAllConnections();
      }
    },
  },
  {
    name: "tells of a window's life",
    run: async (shell) => {
      const events: string[] = [];
      const window = shell.createWindow({ ...WINDOW, show: false });
      // Registered before anything loads, so that no early event is missed.
      for (const event of ["ready-to-show", "load-finished", "closed"] as const)
        window.on(event, () => events.push(event));
      await window.loadDocument("<title>Lives</title>Hello");
      await until("it was ready", () => events.includes("ready-to-show") && events.includes("load-finished"));
      // Being ready must not show a window that was created hidden.
      assert.equal(window.isVisible(), false);
      window.showInactive();
      await until("it was visible", () => window.isVisible());
      // macOS keeps a window's frame below the menu bar.
      const { x, y } = shell.displays()[0]!.workArea;
      const place = { x: x + 40, y: y + 60, width: 500, height: 400 };
      window.setBounds(place);
      // The page learns its size later than the window does, so the width is polled, while
      // `bounds()` is compared directly.
      await until("the page has the new size", async () => (await window.run("innerWidth")) === 500);
      assert.deepEqual(window.bounds(), place);
      assert.ok(shell.windows().includes(window));
      // This script never settles by itself. Closing the window has to reject it, or whoever
      // awaits such a script would hang for good.
      window.run("new Promise(() => {})").catch(() => events.push("script given up"));
      window.close();
      await until("it was closed", () => events.includes("closed") && events.includes("script given up"));
      assert.ok(window.isDestroyed() && !shell.windows().includes(window));
      assert.equal(events.filter((event) => event === "closed").length, 1);
    },
  },
  {
    name: "lays a window without a frame over a whole display",
    run: (shell) => {
      // With several displays the last one often does not start at 0, 0, which puts the position
      // to the test. Its bounds replace the default 640 by 480 in the window's options.
      const { bounds } = shell.displays().at(-1)!;
      return withWindow(shell, { ...bounds, frame: false, resizable: false }, async (window) => {
        await window.loadDocument("<title>Covers</title>");
        // A difference of one pixel is accepted.
        const covers = async () => Math.abs(Number(await window.run("innerHeight")) - bounds.height) <= 1;
        await until("the page is as high as the display", covers);
        assert.deepEqual([window.bounds().x, window.bounds().y], [bounds.x, bounds.y]);
      });
    },
  },
  {
    name: "tells its displays, and keeps a secret or says that it cannot",
    run: async (shell) => {
      assert.ok(shell.displays().every(({ bounds }) => bounds.width > 0 && bounds.height > 0));
      assert.ok(shell.displays().length > 0);
      // Availability may be known only after the store has answered. A keychain without this
      // promise gives undefined, and the wait ends at once.
      await shell.keychain.opened;
      // Without a key, `encrypt` must reject, never hand the text back unencrypted.
      if (!shell.keychain.isAvailable()) return void (await assert.rejects(shell.keychain.encrypt("secret")));
      // The umbrella lies outside ASCII, so the way back also proves that the text is encoded and
      // decoded alike.
      const sealed = await shell.keychain.encrypt("secret ☂");
      assert.ok(!sealed.includes("secret"));
      assert.equal(await shell.keychain.decrypt(sealed), "secret ☂");
    },
  },
];
