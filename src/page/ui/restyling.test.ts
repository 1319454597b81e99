import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const PAGE = join(import.meta.dirname, "..");

test("a screen chooses among a widget's variants, and never styles its inside", () => {
  const sheets = readdirSync(PAGE, { recursive: true, encoding: "utf8" })
    .filter((path) => path.endsWith(".css"))
    .filter((path) => path.split(/[\\/]/)[0] !== "ui");
  expect(sheets).toContain(join("console", "console.css"));
  expect(sheets.filter((path) => readFileSync(join(PAGE, path), "utf8").includes(".vl-"))).toEqual([]);
});
