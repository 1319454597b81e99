/*
 * Checks JSON lines against zod schemas and returns typed rectangles, drags or intents. Each
 * parser at the end pairs one schema with `readLine`, and keys that a schema does not name are
 * stripped.
 */
import { z } from "zod";
import type { OverlayDrag, OverlayIntent } from "#contract/panels.ts";
import type { Bounds } from "#desktop/shell.ts";
import { readLine } from "../readLine.ts";

/** Reads what the pill's page tells. A malformed line gives nothing. */

const DECIMAL = /^\s*[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?\s*$/i;
/**
 * The pattern must come before `Number`, which would turn empty text into 0.
 */
const decimal = z.union([z.number(), z.string().regex(DECIMAL).transform(Number).pipe(z.number())]);
/**
 * An unreadable price counts as absent, so it does not refuse the levels sent with it.
 */
const price = decimal.optional().catch(undefined);

const rectangles = z.array(z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }));
/**
 * The zeros of an end only fill the type; they are no position to move to.
 */
const drag = z.union([
  z.object({ phase: z.literal("end") }).transform(({ phase }) => ({ phase, x: 0, y: 0 })),
  z.object({ phase: z.enum(["start", "move"]), x: z.number(), y: z.number() }),
]);
/**
 * The first form that fits wins. Levels set to "auto" need no price, "manual" ones must have an
 * entry price.
 */
const intent = z.union([
  z.object({
    type: z.enum([
      "stop",
      "open-app",
      "reset-position",
      "open-settings",
      "close-settings",
      "open-levels",
      "close-levels",
    ]),
  }),
  z.object({ type: z.literal("set-levels"), mode: z.literal("auto") }),
  z.object({
    type: z.literal("set-levels"),
    mode: z.literal("manual"),
    entryPrice: decimal,
    takeProfitPrice: price,
    stopLossPrice: price,
  }),
  z.object({ type: z.enum(["set-pre-roll", "set-post-roll"]), seconds: decimal.transform(Math.round) }),
  z.object({ type: z.literal("open-clip"), clipId: z.string().optional().catch(undefined) }),
  z.object({ type: z.literal("collapse"), collapsed: z.unknown().transform((value) => value === true) }),
]);

export const parseOverlayRects = (text: string): Bounds[] | undefined => readLine(rectangles, text);
export const parseDragMessage = (text: string): OverlayDrag | undefined => readLine(drag, text);
export const parseIntent = (text: string): OverlayIntent | undefined => readLine(intent, text);
