import { ApiError } from "./apiError.ts";

export type Query = Record<string, unknown>;

/** A path in which every placed identifier stays inside its own segment: route`/v1/clips/${id}`. */
export const route = (parts: TemplateStringsArray, ...ids: string[]): string =>
  String.raw(parts, ...ids.map(pathSegment));

export function pathSegment(id: string): string {
  // No encoding keeps these from being read as steps along the path.
  if (id === "" || id === "." || id === "..")
    throw new ApiError({ code: "invalid_request", message: "Invalid identifier" });
  return encodeURIComponent(id);
}

/** A list travels as one parameter, its items joined by commas. */
export const buildQuery = (query: Query = {}): string =>
  serialise(
    Object.entries(query)
      .filter(([, value]) => isGiven(value) && !(Array.isArray(value) && value.length === 0))
      .map(([key, value]) => [key, String(value)]),
  );

/** The staff routes read a list as its key repeated. */
export const developerQuery = (filter: Query = {}): string =>
  serialise(
    Object.entries(filter).flatMap(([key, value]) =>
      [value]
        .flat()
        .filter((item) => isGiven(item) && item !== "")
        .map((item): [string, string] => [key, item instanceof Date ? item.toISOString() : String(item)]),
    ),
  );

const isGiven = (value: unknown) => value !== undefined && value !== null;
const serialise = (pairs: [string, string][]) => (pairs.length > 0 ? `?${new URLSearchParams(pairs)}` : "");
