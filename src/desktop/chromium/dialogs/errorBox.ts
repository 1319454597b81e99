import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBoxOptions } from "../../shell.ts";
import { commonArguments } from "../browser.ts";
import { findChromium } from "../findChromium.ts";
import { MESSAGE_BOX_HEIGHT, MESSAGE_BOX_WIDTH, messageBoxPage } from "./messageBox.ts";

/**
 * Shows a box and waits until it is dismissed, with nothing else of the shell running. It is a Chromium of its own
 * that ends with its only window.
 */
export function showBlockingBox(title: string, message: string): void {
  const program = findChromium();
  if (!program) return;
  const box: MessageBoxOptions = { type: "error", title, message: title, detail: message, buttons: ["OK"] };
  const page = messageBoxPage(box, "() => window.close()");
  const profile = mkdtempSync(join(tmpdir(), "velmora-box-"));
  try {
    const address = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
    const size = `--window-size=${MESSAGE_BOX_WIDTH},${MESSAGE_BOX_HEIGHT + 60}`;
    spawnSync(program, [...commonArguments(profile), `--app=${address}`, size], { stdio: "ignore" });
  } finally {
    rmSync(profile, { recursive: true, force: true });
  }
}
