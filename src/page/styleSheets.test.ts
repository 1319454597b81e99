import { readdirSync, readFileSync } from "node:fs";
import { join, sep } from "node:path";
import { expect, test } from "vitest";

/** A view's style sheet stays once it is loaded, so a name that two areas use changes how the other one looks. */
test("each class and movement belongs to one area of the page", () => {
  const users = new Map<string, Set<string>>();
  const files = readdirSync(import.meta.dirname, { recursive: true, encoding: "utf8" });
  for (const file of files.filter((name) => name.endsWith(".css"))) {
    const [area = ""] = file.split(sep);
    const sheet = readFileSync(join(import.meta.dirname, file), "utf8");
    for (const [name] of sheet.matchAll(/^(\.(?!vl-)|@keyframes )[\w-]+(?= \{)/gm))
      users.set(name, (users.get(name) ?? new Set()).add(area));
  }
  expect(users.size).toBeGreaterThan(0);
  expect([...users].filter(([, areas]) => areas.size > 1)).toEqual([]);
});
