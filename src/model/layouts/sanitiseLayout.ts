import type { z } from "zod";
import { clamp } from "../clamp.ts";
import { FULL_SOURCE, type Rect, sizeSchema } from "../geometry.ts";
import { isRecord } from "../isRecord.ts";
import { DEFAULT_LAYOUT_BACKGROUND } from "./builtInLayouts.ts";
import {
  type ClipLayout,
  LAYOUT_ASPECTS,
  LAYOUT_ELEMENT_KINDS,
  type LayoutAspect,
  type LayoutElement,
  type LayoutElementKind,
  layoutElementSchema,
} from "./layout.ts";

/**
 * Makes stored or received layouts drawable: what can be repaired is, and `changed` says so; what cannot is left
 * out.
 */

const MIN_RECT_SIZE = 0.005;
const DEFAULT_FONT_SIZE = 0.03;

const finiteOr = (value: unknown, fallback: number) =>
  Number.isFinite(value) ? (value as number) : fallback;
const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const isOneOf = <T>(list: readonly T[], value: unknown): value is T => list.includes(value as T);

function isoOr<T>(value: unknown, fallback: T): string | T {
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? fallback : new Date(time).toISOString();
}

interface StoredLayouts {
  layouts: ClipLayout[];
  /** Those that cannot be used, as they were stored. */
  rejected: unknown[];
  repaired: number;
}

export function normaliseLayouts(stored: unknown, now: string): StoredLayouts {
  const layouts: ClipLayout[] = [];
  const rejected: unknown[] = [];
  const usedIds = new Set<string>();
  let repaired = 0;
  for (const entry of Array.isArray(stored) ? stored : []) {
    const read = sanitiseLayout(entry, now);
    if (!read) {
      rejected.push(entry);
      continue;
    }
    const id = uniqueId(read.layout.id, usedIds);
    if (read.changed || id !== read.layout.id) repaired += 1;
    usedIds.add(id);
    layouts.push({ ...read.layout, id });
  }
  return { layouts, rejected, repaired };
}

/** The id, or the first of id-2, id-3… that is free. */
function uniqueId(base: string, used: ReadonlySet<string>): string {
  let id = base;
  for (let number = 2; used.has(id); number += 1) id = `${base}-${number}`;
  return id;
}

export function sanitiseLayout(
  value: unknown,
  now: string,
): { layout: ClipLayout; changed: boolean } | undefined {
  if (!isRecord(value)) return undefined;
  const [id, name] = [trimmed(value.id), trimmed(value.name)];
  if (!id || !name || !isOneOf<LayoutAspect>(LAYOUT_ASPECTS, value.aspect)) return undefined;

  const background = trimmed(value.background) || DEFAULT_LAYOUT_BACKGROUND;
  const stored = Array.isArray(value.elements) ? value.elements : [];
  const createdAt = isoOr(value.createdAt, undefined);
  let changed = background !== value.background || stored !== value.elements || createdAt === undefined;

  const elements: LayoutElement[] = [];
  const usedIds = new Set<string>();
  for (const entry of stored) {
    const read = sanitiseElement(entry, usedIds);
    changed ||= read?.changed ?? true;
    if (!read) continue;
    elements.push(read.element);
    usedIds.add(read.element.id);
  }
  const layout: ClipLayout = {
    id,
    name,
    aspect: value.aspect,
    background,
    elements,
    createdAt: createdAt ?? now,
    updatedAt: isoOr(value.updatedAt, createdAt ?? now),
  };
  return { layout, changed };
}

export function sanitiseElement(
  value: unknown,
  usedIds: ReadonlySet<string>,
): { element: LayoutElement; changed: boolean } | undefined {
  if (!isRecord(value) || !isOneOf<LayoutElementKind>(LAYOUT_ELEMENT_KINDS, value.kind)) return undefined;
  const { kind } = value;
  const { shape } = layoutElementSchema;
  let changed = false;
  const mark = <T>(result: T, isRepair: boolean): T => {
    changed ||= isRepair;
    return result;
  };
  const readRect = (stored: unknown) => {
    const { rect, changed: repaired } = sanitiseRect(stored, FULL_SOURCE);
    return mark(rect, repaired);
  };
  const readCrop = (stored: unknown) => {
    const framedIn = isRecord(stored) ? sizeSchema.safeParse(stored.framedIn).data : undefined;
    return { ...readRect(stored), ...(framedIn && { framedIn }) };
  };
  /** An optional field: kept as `usable` gives it, dropped when that gives nothing. */
  const keep = <T>(stored: unknown, usable: (stored: unknown) => T | undefined): T | undefined => {
    const kept = stored === undefined ? undefined : usable(stored);
    return mark(kept, stored !== undefined && kept === undefined);
  };
  const valid =
    <T>(field: z.ZodType<T>) =>
    (stored: unknown) =>
      field.safeParse(stored).data;
  const nearest = (field: z.ZodOptional<z.ZodNumber>, fallback: number) => (stored: unknown) => {
    const { minValue, maxValue } = field.unwrap();
    const number = clamp(finiteOr(stored, fallback), minValue!, maxValue!);
    return mark(number, number !== stored);
  };
  const color = (stored: unknown) => trimmed(stored) || undefined;

  const givenId = trimmed(value.id);
  const id = uniqueId(givenId || `${kind}-${usedIds.size + 1}`, usedIds);
  const element = {
    id: mark(id, id !== givenId),
    kind,
    rect: readRect(value.rect),
    z: mark(finiteOr(value.z, 0), !Number.isFinite(value.z)),
    hidden: value.hidden === true || undefined,
    crop: keep(value.crop, readCrop),
    fit: keep(value.fit, valid(shape.fit)),
    cornerRadius: keep(value.cornerRadius, nearest(shape.cornerRadius, 0)),
    label: keep(value.label, valid(shape.label)),
    text: keep(value.text, valid(shape.text)),
    fontSize: keep(value.fontSize, nearest(shape.fontSize, DEFAULT_FONT_SIZE)),
    color: keep(value.color, color),
    background: keep(value.background, color),
    align: keep(value.align, valid(shape.align)),
    bold: value.bold === false ? undefined : keep(value.bold, (stored) => stored === true || undefined),
  } satisfies Record<keyof LayoutElement, unknown>;
  return { element, changed };
}

function sanitiseRect(value: unknown, fallback: Rect): { rect: Rect; changed: boolean } {
  if (!isRecord(value)) return { rect: { ...fallback }, changed: true };
  const x = clamp(finiteOr(value.x, fallback.x), 0, 1 - MIN_RECT_SIZE);
  const y = clamp(finiteOr(value.y, fallback.y), 0, 1 - MIN_RECT_SIZE);
  const width = clamp(finiteOr(value.width, fallback.width), MIN_RECT_SIZE, 1 - x);
  const height = clamp(finiteOr(value.height, fallback.height), MIN_RECT_SIZE, 1 - y);
  const changed = x !== value.x || y !== value.y || width !== value.width || height !== value.height;
  return { rect: { x, y, width, height }, changed };
}
