import { z } from "zod";
import {
  CAPTURE_REGION_PRESETS,
  REGION_HANDLES,
  type RegionDrag,
  type RegionIntent,
} from "#contract/panels.ts";
import { readLine } from "../readLine.ts";

/** Reads what the region picker's page tells. A malformed line gives nothing. */

const position = { x: z.number(), y: z.number() };
const intent = z.union([
  z.object({ type: z.enum(["confirm", "cancel"]) }),
  z.object({ type: z.literal("preset"), preset: z.enum(CAPTURE_REGION_PRESETS) }),
]);
const drag = z.discriminatedUnion("phase", [
  z.object({ phase: z.literal("start"), gesture: z.enum([...REGION_HANDLES, "move", "draw"]), ...position }),
  z.object({ phase: z.literal("move"), ...position }),
  z.object({ phase: z.literal("end") }),
]);

export const parseRegionIntent = (text: string): RegionIntent | undefined => readLine(intent, text);
export const parseRegionDrag = (text: string): RegionDrag | undefined => readLine(drag, text);
