/** The capture helper as a program of its own: a copy of this Node that runs nothing but the helper's code. */
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { NtExecutable, NtExecutableResource, Resource } from "resedit";
import { root } from "../setup.mjs";
import { CLOSED_PROGRAM, NODE_FUSE } from "./settings.mjs";

const LAYOUTS = {
  darwin: {
    program: "VelmoraMacHelper.app/Contents/MacOS/VelmoraMacHelper",
    code: "VelmoraMacHelper.app/Contents/Resources/helper",
  },
  win32: { program: "VelmoraWinHelper.exe", code: "helper" },
};

/** Answers the folder in which the program looks for the built helper. */
export async function makeHelperProgram(folder, platform, version) {
  const program = join(folder, LAYOUTS[platform].program);
  const code = join(folder, LAYOUTS[platform].code);
  mkdirSync(dirname(program), { recursive: true });
  if (platform === "darwin") writeFileSync(join(program, "../../Info.plist"), propertyList(version));

  writeFileSync(program, forWindows(readFileSync(process.execPath)), { mode: 0o755 });
  const codesign = (...args) => process.platform === "darwin" && execFileSync("codesign", [...args, program]);
  codesign("--remove-signature");
  const postject = join(root, "node_modules/postject/dist/cli.js");
  const scratch = mkdtempSync(join(tmpdir(), "velmora-package-"));
  const node = (...args) => execFileSync(process.execPath, args, { cwd: scratch, stdio: "pipe" });
  try {
    writeFileSync(join(scratch, "main.cjs"), starter(relative(program, join(code, "start.cjs"))));
    const settings = {
      main: "main.cjs",
      output: "blob",
      disableExperimentalSEAWarning: true,
      ...CLOSED_PROGRAM,
    };
    writeFileSync(join(scratch, "settings.json"), JSON.stringify(settings));
    node("--experimental-sea-config", "settings.json");
    node(
      postject,
      program,
      "NODE_SEA_BLOB",
      "blob",
      "--sentinel-fuse",
      NODE_FUSE,
      "--macho-segment-name",
      "NODE_SEA",
    );
  } finally {
    rmSync(scratch, { recursive: true, force: true });
  }
  codesign("--sign", "-");
  return code;
}

/** What `src/helper/runtime.ts` loads: the screenshots' package, and its addon for each system. */
export function copyHelperPackages(code) {
  const modules = join(root, "node_modules");
  for (const path of readdirSync(modules).filter((name) => name.startsWith("node-screenshots")))
    cpSync(join(modules, path), join(code, "node_modules", path), { recursive: true });
  writeFileSync(join(code, "package.json"), '{ "type": "module" }\n');
  // A script inside a program can require a file, but not import one.
  writeFileSync(join(code, "start.cjs"), 'import("./helper.js");\n');
}

const starter = (path) => `const start = require("node:path").join(process.execPath, ${JSON.stringify(path)});
require("node:module").createRequire(start)(start);
`;

const MANIFEST = 24;
/** Without it Windows pretends that an enlarged screen is at 100 %, and shows the program only a part of it. */
const KNOWS_ENLARGED_SCREENS = `<application xmlns="urn:schemas-microsoft-com:asm.v3"><windowsSettings>
  <dpiAwareness xmlns="http://schemas.microsoft.com/SMI/2016/WindowsSettings">PerMonitorV2, PerMonitor</dpiAwareness>
</windowsSettings></application>`;

/**
 * Gives the copy of a Node for Windows its own name, and lets it see enlarged screens. Node's signature is taken off:
 * it would not survive the change, and a broken one cannot be replaced.
 */
function forWindows(program) {
  if (program.toString("latin1", 0, 2) !== "MZ") return program;
  const executable = NtExecutable.from(program, { ignoreCert: true });
  const resources = NtExecutableResource.from(executable);
  const manifest = resources.entries.find(({ type }) => type === MANIFEST);
  const text = Buffer.from(manifest.bin)
    .toString()
    .replace("</assembly>", `${KNOWS_ENLARGED_SCREENS}</assembly>`);
  manifest.bin = new TextEncoder().encode(text).buffer;
  // The task manager and virus scanners would call it Node, under a name that is not Node's.
  const [about] = Resource.VersionInfo.fromEntries(resources.entries);
  for (const language of about.getAllLanguagesForStringValues())
    about.setStringValues(language, {
      FileDescription: "Velmora Capture",
      ProductName: "Velmora",
      CompanyName: "Velmora",
      InternalName: "VelmoraWinHelper",
      OriginalFilename: "VelmoraWinHelper.exe",
    });
  about.outputToResourceEntries(resources.entries);
  resources.outputResource(executable);
  return Buffer.from(executable.generate());
}

/**
 * What macOS knows of the helper. The user allows this identity to record the screen. As the helper shows no icon in
 * the Dock, nor any window, macOS would slow its recording down unless told not to.
 */
const propertyList = (version) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>CFBundleIdentifier</key><string>com.velmora.capture</string>
  <key>CFBundleName</key><string>Velmora Capture</string>
  <key>CFBundleDisplayName</key><string>Velmora Capture</string>
  <key>CFBundleExecutable</key><string>VelmoraMacHelper</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>LSUIElement</key><true/>
  <key>LSAppNapIsDisabled</key><true/>
  <key>NSScreenCaptureUsageDescription</key><string>Velmora records the chart you choose while you trade.</string>
</dict>
</plist>
`;
