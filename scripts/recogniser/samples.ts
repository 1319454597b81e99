/*
 * Makes labelled training samples by letting Chromium draw random texts under one chosen
 * smoothing. A page with the font faces and a fontconfig file are written first, because the
 * browser reads both when it starts and loads. Then each round draws a sheet, takes a screenshot,
 * cuts out every label with the reader's own code and appends the records to the file.
 */
import { appendFileSync, existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { chromium } from "playwright-core";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import { Surface } from "#helper/reader/picture/surface.ts";
import { inkOf } from "#helper/reader/text/ink.ts";
import { ALPHABET, lineOf } from "#helper/reader/text/network.ts";
import { drawSheet } from "./sheet.ts";
import { randomText } from "./texts.ts";

/**
 * Page canvas, viewport and decoded picture share this size, so a label's place on the page is
 * also its place in the pixels.
 */
const SHEET = { width: 2000, height: 2000 };

/** How a system smooths its text. */
export interface Smoothing {
  hinting: "none" | "slight" | "full";
  kind: "grey" | "subpixel" | "off";
}

/**
 * Has a browser draw texts, cuts them out as the reader would, and appends them to `file`: each as its width (two
 * bytes), its number of characters, their places in the alphabet, and its pixels.
 */
export async function makeSamples(
  file: string,
  count: number,
  packages: string,
  faces: string[],
  { hinting, kind }: Smoothing,
) {
  // A face or weight without a file in the packages gets no rule, which lets names of installed
  // system fonts stand in the same list.
  const rules = faces.flatMap((face) =>
    [400, 500, 600, 700].flatMap((weight) => {
      const path = join(packages, `@fontsource/${face}/files/${face}-latin-${weight}-normal.woff2`);
      return existsSync(path)
        ? `@font-face{font-family:"${face}";font-weight:${weight};src:url(${pathToFileURL(path)})}`
        : [];
    }),
  );
  writeFileSync(
    `${file}.html`,
    `<style>${rules.join("")}</style><body style="margin:0"><canvas width=${SHEET.width} height=${SHEET.height}>`,
  );
  const settings = [
    `<edit name="rgba"><const>${kind === "subpixel" ? "rgb" : "none"}</const></edit>`,
    `<edit name="hintstyle"><const>hint${hinting}</const></edit>`,
    `<edit name="antialias"><bool>${kind !== "off"}</bool></edit>`,
  ];
  writeFileSync(
    `${file}.conf`,
    `<fontconfig><include>/etc/fonts/fonts.conf</include><match target="font">${settings.join("")}</match></fontconfig>`,
  );
  // The environment belongs to this browser alone, so several calls with different smoothing can
  // run at once if their files differ.
  const browser = await chromium.launch({
    executablePath: findChromium(),
    env: { ...process.env, FONTCONFIG_FILE: `${file}.conf` },
    args: [
      "--disable-gpu",
      `--font-render-hinting=${hinting}`,
      kind === "subpixel" ? "--enable-lcd-text" : "--disable-lcd-text",
    ],
  });
  try {
    const page = await browser.newPage({ viewport: SHEET });
    await page.goto(pathToFileURL(`${file}.html`).href);
    // Text on a canvas does not wait for fonts: undrawn faces would be replaced by a fallback. The
    // empty result spares sending the faces back from the page.
    await page.evaluate(() => Promise.all([...document.fonts].map((face) => face.load())).then(() => {}));
    const protocol = await page.context().newCDPSession(page);
    const canvas = createCanvas(SHEET.width, SHEET.height);
    // Counts the labels drawn, and keeps the last sheet whole, so the file may hold more than
    // `count` samples.
    for (let made = 0; made < count; ) {
      const texts = Array.from({ length: 1_500 }, randomText).filter((text) => text.trim());
      const drawn = await page.evaluate(drawSheet, { texts, faces });
      const { data } = await protocol.send("Page.captureScreenshot", { optimizeForSpeed: true });
      canvas.getContext("2d").drawImage(await loadImage(Buffer.from(data, "base64")), 0, 0);
      const surface = new Surface({ ...SHEET, pixels: canvas.data() });
      const records = drawn.flatMap((label) => {
        // The factor lies between 0.88 and 1.15 and is drawn anew for each label.
        const { width, values } = lineOf(inkOf(surface, label), 0.88 + Math.random() * 0.27);
        const places = [...label.text].map((character) =>
          ALPHABET.indexOf(ALPHABET.includes(character) ? character : "?"),
        );
        // The width's low byte comes first: 300 becomes 44, 1. The number of characters has a
        // single byte, so a text may have at most 255.
        return [Uint8Array.of(width & 255, width >> 8, places.length, ...places), values];
      });
      appendFileSync(file, Buffer.concat(records));
      made += drawn.length;
    }
  } finally {
    await browser.close();
  }
}
