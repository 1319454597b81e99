/**
 * Installs what is missing: npm packages, and the programs and fonts that the application calls.
 * Runs before anything else is installed, so it uses Node alone. A second run finds everything in place.
 */
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { accessSync, constants, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

export const onWindows = process.platform === "win32";
const onMac = process.platform === "darwin";
/** On Linux the application shows its windows in the installed Chromium. */
export const runsInElectron = process.platform !== "linux";

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", shell: onWindows, ...options });
  return result.status ?? 1;
}

/** Homebrew keeps the FFmpeg that can draw text off the search path, since another one may stand there. */
if (onMac)
  process.env.PATH = ["/opt/homebrew", "/usr/local"]
    .map((brew) => join(brew, "opt/ffmpeg-full/bin"))
    .concat(process.env.PATH ?? [])
    .join(delimiter);

export function findOnPath(program) {
  const folders = (process.env.PATH ?? "").split(delimiter);
  return folders.map((folder) => join(folder, onWindows ? `${program}.exe` : program)).find(isProgram);
}
const onPath = (program) => findOnPath(program) !== undefined;

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

const hasBrowser = () =>
  Boolean(process.env.VELMORA_CHROMIUM) || ["chromium", "chromium-browser", "google-chrome"].some(onPath);

const isDebian = () => /^ID=debian$/m.test(readFileSync("/etc/os-release", "utf8"));

const FONT_FOLDERS = ["/usr/share/fonts", "/usr/local/share/fonts", join(homedir(), ".local/share/fonts")];
const hasFont = (file) =>
  FONT_FOLDERS.filter((folder) => existsSync(folder)).some((folder) =>
    readdirSync(folder, { recursive: true }).some((path) => basename(path) === file),
  );

/** Which abilities this ffmpeg was built without, of those that exports need. */
export function lackingAbilities(ffmpeg) {
  const run = (...args) => spawnSync(ffmpeg, args, { encoding: "utf8", timeout: 60_000 });
  const known = ["-encoders", "-filters", "-protocols"].flatMap((kind) => run(kind).stdout?.split(/\s+/));
  const lacking = ["libx264", "aac", "drawtext", "subtitles", "concatf", "http"].filter(
    (name) => !known.includes(name),
  );
  // Some builds have the filter and no means to find a font.
  const draw = "-f lavfi -i color=s=64x64 -vf drawtext=font=Arial:text=A -frames:v 1 -f null -".split(" ");
  if (lacking.length === 0 && run(...draw).status !== 0) lacking.push("fonts by name");
  return lacking;
}

/** What the application calls, with the Debian packages that bring it. */
const NEEDS = [
  {
    name: "an FFmpeg that can draw text",
    packages: [onMac ? "ffmpeg-full" : "ffmpeg"],
    present: () => onPath("ffprobe") && onPath("ffmpeg") && lackingAbilities("ffmpeg").length === 0,
  },
  ...(process.platform === "linux"
    ? [
        // Where users may not start sandboxes themselves, Chromium needs the second package.
        { name: "Chromium", packages: ["chromium", "chromium-sandbox"], present: hasBrowser },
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
        {
          name: "the emoji font",
          packages: ["fonts-noto-color-emoji"],
          present: () => hasFont("NotoColorEmoji.ttf"),
        },
      ]
    : []),
];
/** The tests open real windows on a display that nobody looks at, and keep sign-ins in a real secret store. */
const NEEDED_BY_TESTS =
  process.platform === "linux"
    ? [
        {
          name: "Chromium for pages without a window",
          packages: ["chromium-headless-shell"],
          // Only Debian has it; elsewhere the tests use the other Chromium.
          present: () => onPath("chromium-headless-shell") || !isDebian(),
        },
        { name: "Xvfb", packages: ["xvfb"], present: () => onPath("Xvfb") },
        { name: "a window manager", packages: ["openbox"], present: () => onPath("openbox") },
        {
          name: "a secret store",
          packages: ["gnome-keyring", "libsecret-tools", "dbus-daemon"],
          present: () => ["gnome-keyring-daemon", "secret-tool", "dbus-daemon"].every(onPath),
        },
      ]
    : onMac
      ? // On Windows, Edge serves for this.
        [
          {
            name: "a browser for the page's own tests",
            packages: ["google-chrome"],
            present: () => existsSync("/Applications/Google Chrome.app"),
          },
        ]
      : [];
const namesOf = (needs) => new Intl.ListFormat("en").format(needs.map((need) => need.name));
const packagesOf = (needs) => needs.flatMap((need) => need.packages);

async function installPackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const stamp = join(root, "node_modules", ".installed-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing packages…");
  const options = { cwd: root, stdio: "inherit", shell: onWindows };
  const npm = spawn("npm", ["ci", "--no-fund", "--no-audit", "--loglevel=error"], options);
  // Left to end by itself, npm would later take away what the next try has installed.
  const giveUp = () => {
    npm.kill("SIGKILL");
    process.exit(130);
  };
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
  for (const signal of signals) process.on(signal, giveUp);
  const [code] = await once(npm, "close");
  for (const signal of signals) process.off(signal, giveUp);
  if (code !== 0) {
    fail("The packages could not be installed. Check the connection and run the same command again.");
  }
  writeFileSync(stamp, lock);
}

function installPrograms(needs) {
  const missing = needs.filter((need) => !need.present());
  if (missing.length === 0) return;
  const isRoot = process.getuid?.() === 0;
  if (onPath("apt-get") && (isRoot || maySudo(missing))) {
    console.log(`Installing ${namesOf(missing)}. This can take a few minutes…`);
    const [program, ...before] = [...(isRoot ? [] : ["sudo"]), "env", "DEBIAN_FRONTEND=noninteractive"];
    const asRoot = (complaints, ...command) =>
      run(program, [...before, ...command], { stdio: ["ignore", "ignore", complaints] });
    // Waits for an earlier apt-get that Ctrl+C has left working.
    const apt = (...args) => asRoot("inherit", "apt-get", "-qq", "-o", "DPkg::Lock::Timeout=600", ...args);
    apt("update");
    // What a closed terminal left half installed would keep apt from everything else.
    asRoot("ignore", "dpkg", "--configure", "-a");
    apt("install", "-y", "--no-install-recommends", ...packagesOf(missing));
  } else if (onMac && onPath("brew")) {
    run("brew", ["install", ...packagesOf(missing)]);
  } else if (onWindows) {
    run("winget", ["install", "--exact", "--id", "Gyan.FFmpeg"]);
    // Only terminals that are opened from now on have the new search path.
    const ask = "[Environment]::GetEnvironmentVariable('Path', 'User')";
    const answer = spawnSync("powershell", ["-NoProfile", "-Command", ask], { encoding: "utf8" });
    process.env.PATH += delimiter + (answer.stdout ?? "").trim();
  }
  const still = needs.filter((need) => !need.present());
  if (still.length === 0) return;
  const remedy = onPath("apt-get")
    ? `Have root run "apt-get update && apt-get install --no-install-recommends ${packagesOf(still).join(" ")}"`
    : "Install what is missing";
  fail(`Velmora needs ${namesOf(still)}. ${remedy}, then run the same command again.`);
}

/** In a terminal, sudo may ask for the password. */
function maySudo(missing) {
  if (!onPath("sudo")) return false;
  if (run("sudo", ["-n", "true"], { stdio: "ignore" }) === 0) return true;
  return (
    process.stdin.isTTY &&
    run("sudo", ["-p", `Your password, to install ${namesOf(missing)}: `, "true"]) === 0
  );
}

/** Answers the path of Electron's program, which its package fetches the first time. */
export function installElectron() {
  const folder = join(root, "node_modules/electron");
  const pathFile = join(folder, "path.txt");
  if (!existsSync(pathFile)) console.log("Fetching Electron…");
  const { status, stderr } = spawnSync(process.execPath, [join(folder, "install.js")], { encoding: "utf8" });
  if (status !== 0) {
    const reason = /^\w*Error\b.*/m.exec(stderr)?.[0] ?? `exit code ${status}`;
    fail(
      `Electron's program could not be fetched (${reason}). Check the connection and run the same command again.`,
    );
  }
  return join(folder, "dist", readFileSync(pathFile, "utf8"));
}

export function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

export async function setUp({ programs = true, forTests = false } = {}) {
  if (!process.features.require_module)
    fail("Velmora needs Node 20.19, 22.12 or newer, from https://nodejs.org.");
  // First what may ask for a password, or for somebody else's help.
  if (programs) installPrograms(forTests ? [...NEEDS, ...NEEDED_BY_TESTS] : NEEDS);
  await installPackages();
}
