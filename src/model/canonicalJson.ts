import { isRecord } from "./isRecord.ts";

/** The same text for values that differ only in key order or absent keys. It is stored: keep its form. */
export const canonicalJson = (value: unknown): string =>
  JSON.stringify(value, (_, member) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([one], [other]) => (one < other ? -1 : 1)))
      : member,
  );
