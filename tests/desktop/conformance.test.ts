/*
 * Runs the shared conformance cases against the Chromium shell twice, once headless and once on a
 * virtual display. Each round prepares a page folder and the environment before it creates the
 * shell, and its cases then share that one shell. Afterwards the shell has to end before its
 * folder is removed.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, test, vi } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { createChromiumShell } from "#desktop/chromium/index.ts";
import { CONFORMANCE, CONFORMANCE_SCHEME } from "#desktop/conformance.ts";
import type { Shell } from "#desktop/shell.ts";
import { startDisplay, type VirtualDisplay } from "../driver/display.ts";

const KINDS = [["headless"], ["on a display"]] as const;

describe.each(KINDS)("Chromium as the desktop, %s", (kind) => {
  const home = mkdtempSync(join(tmpdir(), "velmora-desktop-"));
  let shell: Shell;
  let display: VirtualDisplay | undefined;

  beforeAll(async () => {
    const pageFolder = join(home, "page");
    mkdirSync(pageFolder);
    writeFileSync(join(pageFolder, "index.html"), "<!doctype html><title>Velmora</title><body>Hello");
    if (kind === "on a display") display = await startDisplay();
    // A headless round leaves display undefined, which unsets DISPLAY, so a developer's own
    // desktop is not used.
    vi.stubEnv("DISPLAY", display?.name);
    vi.stubEnv("WAYLAND_DISPLAY", undefined);
    vi.stubEnv("VELMORA_HOME", home);
    vi.stubEnv("XDG_DATA_HOME", join(home, "data"));
    shell = createChromiumShell({ name: "Velmora", version: "1.0.0", packaged: false, pageFolder });
    shell.registerMediaScheme(CONFORMANCE_SCHEME);
    await shell.whenReady();
    // Chromium runs as long as a window is open.
    shell.createWindow({ title: "Stays", width: 320, height: 240 });
  });

  afterAll(async () => {
    // Quitting the shell ends in process.exit, which would end the test runner. The spy has to
    // stand before quit is called, and its call tells that the cleaning can go on.
    const ended = new Promise<void>((resolve) => {
      vi.spyOn(process, "exit").mockImplementation((() => resolve()) as () => never);
    });
    shell.quit();
    await ended;
    display?.stop();
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    await removeFolder(home);
  });

  test.each(CONFORMANCE)("$name", ({ run }) => run(shell));
});
