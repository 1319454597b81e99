import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const PAGE = join(import.meta.dirname, "..");
/** Their style sheets still reach into widgets. This list only gets shorter. */
const STILL_RESTYLING = ["editor"];

test("a screen chooses among a widget's variants, and never styles its inside", () => {
  const sheets = readdirSync(PAGE, { recursive: true, encoding: "utf8" })
    .filter((path) => path.endsWith(".css"))
    .filter((path) => !["ui", ...STILL_RESTYLING].includes(path.split(/[\\/]/)[0]!));
  expect(sheets).toContain(join("console", "console.css"));
  expect(sheets.filter((path) => readFileSync(join(PAGE, path), "utf8").includes(".vl-"))).toEqual([]);
});
