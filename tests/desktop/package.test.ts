/*
 * Stages a release for Windows and the helper for macOS in a temporary folder, and tests them as
 * they would be shipped. Both stagings start when the file is loaded, and a test or group awaits
 * the one that it needs. The first tests read the staged files; later ones start the programs in
 * them, with a local update feed or a real chart at their side. The test of the installed build
 * adds files to the Windows release, so it comes after those that inspect it.
 */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import { createRequire, isBuiltin } from "node:module";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { createCaptureBackend, resolveMediaBinaries } from "#core/capture/index.ts";
import type { ShellInfo } from "#desktop/shell.ts";
import { watchChart } from "../driver/helperProcess.ts";
import { openRealChart } from "../driver/realChart.ts";
import { waitUntil } from "../driver/waiting.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-package-"));

const run = promisify(execFile);
/**
 * The script sees PATH and the given settings but nothing else of the environment, so release
 * settings on a developer's machine cannot change a result. A failing script rejects, and the
 * error carries its stderr.
 */
const pack = (args: string[], settings: Record<string, string> = {}) =>
  run(process.execPath, [join(import.meta.dirname, "../../scripts/package.mjs"), ...args], {
    env: { PATH: process.env.PATH, ...settings },
  });
const read = (...path: string[]) => readFileSync(join(...path), "utf8");
const scriptsIn = (folder: string) =>
  readdirSync(folder)
    .filter((name) => /\.c?js$/.test(name))
    .map((name) => read(folder, name))
    .join("\n");
/**
 * Returns what the pattern's first group caught, each text once, in the order of its first
 * appearance. The pattern needs the g flag, without which matchAll throws.
 */
const matches = (text: string, pattern: RegExp) => [
  ...new Set([...text.matchAll(pattern)].map(([, name]) => name!)),
];
/**
 * Catches packages and built-in modules but not relative files: a line that imports from "zod"
 * gives zod, one that imports from "./shell.js" gives nothing.
 */
const IMPORTS = /^import (?:.* from )?"([^."][^"]*)";$/gm;

const programs = join(home, "programs");
mkdirSync(join(programs, "licences"), { recursive: true });
writeFileSync(join(programs, "licences/ffmpeg.txt"), "The licence of ffmpeg");
/**
 * The first folder in PATH with ffmpeg has to hold ffprobe too, because both links point into it.
 */
const systemPrograms = process.env.PATH!.split(":").find((path) => existsSync(join(path, "ffmpeg")))!;
for (const name of ["ffmpeg", "ffprobe"]) symlinkSync(join(systemPrograms, name), join(programs, name));

/** The releases are put together side by side, and while the first test runs. */
const staged = {
  win32: pack(["--stage", join(home, "win32"), "--layout", "win32"], {
    VELMORA_RELEASE_PROGRAMS: programs,
    VELMORA_RELEASE_FEED: "https://releases.example.com/desktop/",
    VELMORA_RELEASE_API_ORIGIN: "https://api.example.com",
    VELMORA_RELEASE_MEDIA_ORIGINS: "https://pictures.example.com",
    VELMORA_RELEASE_AZURE_SIGNING: "Velmora, Inc., https://signing.example.com, account, profile",
  }),
  darwin: run(process.execPath, [
    "-e",
    'import(process.argv[1]).then((stage) => stage.stageResources(process.argv[2], "darwin", "1.0.0"))',
    join(import.meta.dirname, "../../scripts/packaging/stage.mjs"),
    join(home, "darwin/resources"),
  ]),
};
/**
 * Waits for both stagings even if one fails, so that the folder is not deleted while a script
 * still writes to it. It also handles a rejection that comes before any test awaits it.
 */
const stagingEnded = Promise.allSettled(Object.values(staged));
afterAll(async () => {
  await stagingEnded;
  rmSync(home, { recursive: true, force: true });
}, 240_000);

// Both settings are wrong on purpose: the folder holds no programs at its top, and the origin is
// not https. The list is compared whole, so one complaint more, one less or another order fails
// the test.
test("all that is missing is said before anything is built", async () => {
  const folder = join(home, "refused");
  const settings = { VELMORA_RELEASE_PROGRAMS: home, VELMORA_RELEASE_API_ORIGIN: "http://api.example.com" };
  const { stderr } = await pack(["--stage", folder, "--layout", "darwin"], settings).catch((error) => error);
  // A complaint about the Node that runs the test does not count.
  expect(
    stderr
      .replace(/^Package with Node.*\n/m, "")
      .trim()
      .split("\n"),
  ).toEqual(
    [
      "API_ORIGIN must",
      "ffmpeg is missing",
      "ffprobe is missing",
      "licence texts",
      "FEED",
      "CSC_LINK",
      "notary",
      "--trial",
    ].map((part) => expect.stringContaining(part)),
  );
  expect(existsSync(folder)).toBe(false);
});

// "20.11.1" is read as 20.11 and runs the test; "22.3.0" is read as 22.3 and skips it.
test.runIf(Number.parseFloat(process.versions.node) < 22)(
  "no installer is made with a Node that gets no more security fixes",
  async () => {
    await expect(pack(["--trial"])).rejects.toMatchObject({
      stderr: expect.stringMatching(/^Package with Node 22 or newer, .*\n$/),
    });
  },
);

describe("a release for Windows", () => {
  const folder = join(home, "win32");
  const resourcesPath = join(folder, "resources");
  beforeAll(async () => void (await staged.win32), 240_000);

  test("knows its service, needs no packages, and holds nothing that serves development", () => {
    const core = scriptsIn(join(folder, "app/dist/node"));
    expect(core).toContain("https://api.example.com");
    // Only Electron may be left to import, since the application is shipped without other packages
    // for its core.
    expect(matches(core, IMPORTS).filter((name) => !isBuiltin(name))).toEqual(["electron"]);
    expect(
      matches(
        core,
        /(VELMORA_(?:DRIVER|HOME|DESKTOP|KEYCHAIN|PAGE_SERVER|SIMULATED|CAPTURE_HELPER|SCENARIO|CHROMIUM)|fastify)/g,
      ),
    ).toEqual([]);
    expect(matches(read(folder, "app/dist/node/preload.cjs"), /(?:require\(|import .*)"(.+?)"/g)).toEqual([
      "electron",
    ]);
    expect(existsSync(join(folder, "app", JSON.parse(read(folder, "app/package.json")).main))).toBe(true);

    // React's build for developers names every source file.
    expect(scriptsIn(join(folder, "app/dist/page/assets")).includes("/src/page/")).toBe(false);
    const page = read(folder, "app/dist/page/index.html");
    expect(page).toContain("velmora-media: https://pictures.example.com;");
    expect(page).not.toMatch(/localhost|127\.0\.0\.1/);
    // On an x64 machine the feed's address ends in /desktop/x64. The publisher's name has a comma
    // of its own, so the signing setting has five pieces between commas but four values, of which
    // "profile" is the last.
    expect(JSON.parse(read(folder, "configuration.json"))).toMatchObject({
      publish: { url: `https://releases.example.com/desktop/${process.arch}` },
      forceCodeSigning: true,
      win: { azureSignOptions: { publisherName: "Velmora, Inc.", certificateProfileName: "profile" } },
    });
    expect(read(resourcesPath, "licences/ffmpeg.txt")).toContain("ffmpeg");
    expect(read(resourcesPath, "licences/packages-page.md")).toContain("react-dom");
    expect(read(resourcesPath, "licences/packages-node.md")).toContain("zod");
  });

  test("has its programs where the core looks for them, and its helper answers", async () => {
    const installed = { packaged: true, resourcesPath };
    // The staged programs are links to those of this machine, so they are looked up for its
    // platform and not for Windows.
    expect(
      resolveMediaBinaries({ ...installed, platform: process.platform, arch: process.arch }).problems,
    ).toEqual([]);
    const info = { ...installed, platform: "win32" } as ShellInfo;
    const backend = createCaptureBackend({ info, folder: () => join(home, "logs") });
    onTestFinished(() => backend.dispose());
    expect(await backend.start()).toMatchObject({ health: "ready" });
  });

  test("gives its helper every package that it loads", () => {
    const code = join(resourcesPath, "native/helper");
    expect(matches(scriptsIn(code), IMPORTS).filter((name) => !isBuiltin(name))).toEqual([]);
    // Finds require("name"), require.resolve("name") and numbered forms such as require$1("name").
    const loaded = matches(scriptsIn(code), /\brequire(?:\$\d)?(?:\.resolve)?\("([^"]+)"\)/g).filter(
      (name) => !isBuiltin(name),
    );
    // Resolves names as helper.js itself would, starting from its folder.
    const require = createRequire(join(code, "helper.js"));
    // Shows that the pattern found something; with an empty list the loop below would pass without
    // a check.
    expect(loaded).toContain("node-screenshots");
    // Node also searches the folders above, so a package counts only if it is found within the
    // helper's own folder.
    for (const name of loaded) expect(require.resolve(name)).toContain(code);
    expect(require("node-screenshots")).toHaveProperty("Monitor");
  });
});

test("an installed build starts, installs an update and ends, and does not insist again on one that was refused", async () => {
  await staged.win32;
  const [app, resources] = [join(home, "win32/app"), join(home, "win32/resources")];
  const installer = "the new version";
  const sha512 = createHash("sha512").update(installer).digest("base64");
  // The checksum and the size belong to the text that the feed serves as setup.exe: "the new
  // version" has 15 characters, so the size is 15.
  const release = `version: 9.9.9\nfiles:\n  - { url: setup.exe, sha512: "${sha512}", size: ${installer.length} }\n`;
  const feed = createServer(({ url }, answer) => {
    // The release file may be asked for with a query behind its name, the installer only by its
    // exact path. Anything else gets 404.
    const known = url?.startsWith("/latest.yml") ? release : url === "/setup.exe" ? installer : undefined;
    answer.writeHead(known ? 200 : 404).end(known);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens. The
  // update configuration below needs it.
  await once(feed.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void feed.close());
  const { port } = feed.address() as AddressInfo;
  writeFileSync(
    join(resources, "app-update.yml"),
    `provider: generic\nurl: http://127.0.0.1:${port}\nupdaterCacheDirName: updates\n`,
  );
  // Stands in for the program that runs the installer where Windows does not let the application do so.
  writeFileSync(
    join(resources, "elevate.exe"),
    `#!/bin/sh\ncat "$1" > "${home}/installed"; shift; echo " $*" >> "${home}/installed"\n`,
    { mode: 0o755 },
  );
  // The targets are relative to the links, so ffmpeg.exe leads to the ffmpeg beside it.
  for (const program of ["ffmpeg", "ffprobe"]) symlinkSync(program, join(resources, "bin", `${program}.exe`));
  cpSync(join(import.meta.dirname, "electronStandIn.cjs"), join(app, "node_modules/electron/index.js"));
  // Without a "main" Node loads index.js, and without a "type" it takes it for CommonJS, whatever
  // the application's own package.json says. The copy above has made the folder.
  writeFileSync(join(app, "node_modules/electron/package.json"), "{}");

  const start = () =>
    run(process.execPath, [join(app, "dist/node/electron.js")], {
      env: { PATH: process.env.PATH, LOCALAPPDATA: home, STAND_IN_HOME: home, STAND_IN_RESOURCES: resources },
      timeout: 60_000,
    });
  const { stdout } = await start();
  expect(stdout).toContain("Velmora 0.1.0 answers its page");
  expect(stdout).toContain("Velmora needs to update");
  // The script writes the installer's content and then the arguments that follow its path. The
  // file may come after the application has ended, so it is polled.
  await expect.poll(() => read(home, "installed")).toBe("the new version --updated /S --force-run\n");

  // The installer has changed nothing, so the version is still 0.1.0 and the update is still on
  // offer. This run stays open and is killed below, which rejects its promise; the empty catch
  // takes that.
  const again = start();
  again.catch(() => {});
  let told = "";
  again.child.stdout?.on("data", (text) => {
    told += text;
  });
  await waitUntil("the tray's offer", () => told.includes("Restart and install Velmora 9.9.9"), 60_000);
  again.child.kill();
  expect(told).not.toContain("Velmora needs to update");
});

test("the helper for macOS is an application of its own that reads a chart and records it", async () => {
  await staged.darwin;
  const contents = join(home, "darwin/resources/native/VelmoraMacHelper.app/Contents");
  const chart = await openRealChart({ width: 900, height: 560 });
  onTestFinished(chart.close);
  // Two contracts short: the target lies 22 points below the entry, and the stop 14 points above
  // it.
  await chart.move({ size: -2, entry: 6004, takeProfit: 5982, stopLoss: 6018 });
  const { latest, ask, pid, stop } = await watchChart(chart.display, home, "on-trade", {
    program: join(contents, "MacOS/VelmoraMacHelper"),
    args: ["--token", "knock"],
    // It finds no ffmpeg but the staged one.
    env: { PATH: home },
  });
  onTestFinished(stop);
  expect(latest.hello).toMatchObject({ token: "knock", processId: pid });
  expect(read(contents, "Info.plist")).toContain(`<string>${latest.hello?.bundleId}</string>`);

  const until = <T>(what: string, holds: () => T | undefined) => waitUntil(what, holds, 90_000);
  await ask("markTrade", { sessionId: "one", occurredAt: Date.now(), preRollSeconds: 0 });
  await until("the position", () => latest.position?.position === -2);
  // With no seconds before or after the trade, the clip holds only what is recorded between the
  // two calls. Ending it before there is footage could leave nothing to count.
  await until("footage", () => latest["capture-status"]?.retainedSeconds);
  await ask("endTrade", { sessionId: "one", occurredAt: Date.now(), postRollSeconds: 0 });
  const { segments } = await until("the trade's end", () => latest["trade-completed"]);
  const entries = [
    "-v",
    "error",
    "-show_entries",
    "stream=nb_read_frames",
    "-count_frames",
    "-of",
    "csv=p=0",
  ];
  // A segment cannot be decoded without its initialization, so concat joins the two. ffprobe
  // prints the bare number of decoded frames, and the pattern refuses 0 and "N/A".
  expect(
    (await run("ffprobe", [...entries, `concat:${segments[0]!.initializationPath}|${segments[0]!.path}`]))
      .stdout,
  ).toMatch(/^[1-9]/);
});
