/**
 * Installs what is missing: npm packages, and on Linux the programs and fonts that the application calls.
 * Runs before anything else is installed, so it uses Node alone. A second run finds everything in place.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { accessSync, constants, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

const onWindows = process.platform === "win32";
const onMac = process.platform === "darwin";

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", shell: onWindows, ...options });
  return result.status ?? 1;
}

function onPath(program) {
  const names = onWindows ? [`${program}.exe`, `${program}.cmd`] : [program];
  return (process.env.PATH ?? "").split(delimiter).some((folder) =>
    names.some((name) => {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return true;
      } catch {
        return false;
      }
    }),
  );
}

const BROWSERS = {
  darwin: [
    "/Applications/Google Chrome.app",
    "/Applications/Chromium.app",
    "/Applications/Microsoft Edge.app",
  ],
  win32: [
    `${process.env.PROGRAMFILES}\\Google\\Chrome\\Application\\chrome.exe`,
    `${process.env["PROGRAMFILES(X86)"]}\\Microsoft\\Edge\\Application\\msedge.exe`,
  ],
};
const hasBrowser = () =>
  Boolean(process.env.VELMORA_CHROMIUM) ||
  ["chromium", "chromium-browser", "google-chrome"].some(onPath) ||
  (BROWSERS[process.platform] ?? []).some((path) => existsSync(path));

const FONT_FOLDERS = ["/usr/share/fonts", "/usr/local/share/fonts", join(homedir(), ".local/share/fonts")];
const hasFont = (file) =>
  FONT_FOLDERS.filter((folder) => existsSync(folder)).some((folder) =>
    readdirSync(folder, { recursive: true }).some((path) => basename(path) === file),
  );

/** What the application calls, with the Debian packages that bring it. */
const NEEDS = [
  {
    name: "FFmpeg",
    packages: ["ffmpeg"],
    present: () => onPath("ffmpeg") && onPath("ffprobe"),
  },
  // Where users may not start sandboxes themselves, Chromium needs the second package.
  { name: "Chromium", packages: ["chromium", "chromium-sandbox"], present: hasBrowser },
  ...(process.platform === "linux"
    ? [
        {
          name: "the Liberation fonts",
          packages: ["fonts-liberation"],
          present: () => hasFont("LiberationSans-Regular.ttf"),
        },
        {
          name: "the DejaVu fonts",
          packages: ["fonts-dejavu-core"],
          present: () => hasFont("DejaVuSans.ttf"),
        },
      ]
    : []),
];
/** The tests open real windows on a display that nobody looks at, and keep sign-ins in a real secret store. */
const NEEDED_BY_TESTS =
  process.platform === "linux"
    ? [
        { name: "Xvfb", packages: ["xvfb"], present: () => onPath("Xvfb") },
        {
          name: "a secret store",
          packages: ["gnome-keyring", "libsecret-tools", "dbus-daemon"],
          present: () => ["gnome-keyring-daemon", "secret-tool", "dbus-daemon"].every(onPath),
        },
      ]
    : [];
const namesOf = (needs) => new Intl.ListFormat("en").format(needs.map((need) => need.name));
const packagesOf = (needs) => needs.flatMap((need) => need.packages);

function installPackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const stamp = join(root, "node_modules", ".installed-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing packages…");
  if (run("npm", ["ci", "--no-fund", "--no-audit", "--loglevel=error"]) !== 0) {
    fail("The packages could not be installed. Check the connection and run the same command again.");
  }
  writeFileSync(stamp, lock);
}

function installPrograms(needs) {
  const missing = needs.filter((need) => !need.present());
  if (missing.length === 0) return;
  const isRoot = process.getuid?.() === 0;
  const maySudo = !isRoot && onPath("sudo") && run("sudo", ["-n", "true"], { stdio: "ignore" }) === 0;
  if (onPath("apt-get") && (isRoot || maySudo)) {
    console.log(`Installing ${namesOf(missing)}…`);
    const [program, ...before] = [
      ...(isRoot ? [] : ["sudo"]),
      "env",
      "DEBIAN_FRONTEND=noninteractive",
      "apt-get",
      "-qq",
    ];
    const apt = (...args) => run(program, [...before, ...args], { stdio: ["ignore", "ignore", "inherit"] });
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...packagesOf(missing));
  } else if (onMac && onPath("brew")) {
    const named = packagesOf(missing);
    if (named.includes("ffmpeg")) run("brew", ["install", "ffmpeg"]);
    if (named.includes("chromium")) run("brew", ["install", "--cask", "chromium"]);
  }
  const still = needs.filter((need) => !need.present());
  if (still.length === 0) return;
  const how = onPath("apt-get") ? ` with "apt-get install ${packagesOf(still).join(" ")}"` : "";
  fail(
    `Velmora needs ${namesOf(still)}: install ${still.length > 1 ? "them" : "it"}${how} and run the same command again.`,
  );
}

export function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

export function setUp({ forTests = false } = {}) {
  if (Number(process.versions.node.split(".")[0]) < 20) fail("Velmora needs Node 20 or newer.");
  installPackages();
  installPrograms(forTests ? [...NEEDS, ...NEEDED_BY_TESTS] : NEEDS);
}
