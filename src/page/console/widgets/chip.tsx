import type { ReactNode } from "react";
import { Badge, type BadgeTone } from "../../ui/index.ts";
import { humanLabel, type Maybe, NOT_RECORDED } from "../formats.ts";

export const Chip = ({ tone, children }: { tone?: BadgeTone; children: ReactNode }) => (
  <Badge tone={tone}>{children ?? NOT_RECORDED}</Badge>
);

/** Makes the chip for one kind of state. `keysByTone` lists the states that each tone is for. */
export function stateChip(
  keysByTone: Partial<Record<BadgeTone, string[]>>,
  {
    otherwise = "neutral",
    label = humanLabel,
  }: { otherwise?: BadgeTone; label?: (key: string) => string } = {},
) {
  const tones = Object.keys(keysByTone) as BadgeTone[];
  return (key: Maybe<string>) =>
    key ? (
      <Chip tone={tones.find((tone) => keysByTone[tone]?.includes(key)) ?? otherwise}>{label(key)}</Chip>
    ) : null;
}
