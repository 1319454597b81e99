import type { ChartTextCandidate } from "#contract/capture.ts";
import { type Box, heightOf, type Surface, widthOf } from "../picture/surface.ts";
import type { Roles } from "../roles/roles.ts";
import type { Text } from "../text/textReader.ts";
import type { Row } from "./rowReader.ts";

export function candidatesOf(surface: Surface, row: Row, roles: Roles): ChartTextCandidate[] {
  const { label } = row;
  const named = { position: roles.position, "take-profit": roles.takeProfit, "stop-loss": roles.stopLoss };
  const role = Object.entries(named).find(([, entry]) => entry?.row === row)?.[0];
  const rejectionReason =
    typeof label === "string" ? label : role ? undefined : "it is neither the position nor one of its levels";
  return row.cells.map((cell, index) => ({
    ...candidateOf(surface, cell, role),
    quantityHint: typeof label !== "string" && label.size?.cell === index ? label.size.value : undefined,
    rejectionReason,
  }));
}

export function candidateOf({ page }: Surface, cell: Box & Text, visualRole?: string): ChartTextCandidate {
  const { width, height, left } = page;
  return {
    text: cell.text,
    confidence: cell.confidence,
    x: (cell.left + left) / width,
    y: 1 - cell.bottom / height,
    width: widthOf(cell) / width,
    height: heightOf(cell) / height,
    visualRole,
  };
}
