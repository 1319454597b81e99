import type { ReactNode } from "react";
import { humanLabel, type Maybe, NOT_RECORDED } from "../formats.ts";

export type ChipTone =
  "default" | "secondary" | "outline" | "info" | "success" | "warning" | "destructive" | "muted";

export function Chip({ tone = "muted", children }: { tone?: ChipTone; children: ReactNode }) {
  return <span className={`vl-badge vl-badge--${tone}`}>{children ?? NOT_RECORDED}</span>;
}

/** Makes the chip of one kind of state from the keys that each tone stands for. */
export function stateChip(
  keysByTone: Partial<Record<ChipTone, string[]>>,
  { otherwise = "muted", label = humanLabel }: { otherwise?: ChipTone; label?: (key: string) => string } = {},
) {
  const tones = Object.keys(keysByTone) as ChipTone[];
  return (key: Maybe<string>) =>
    key ? (
      <Chip tone={tones.find((tone) => keysByTone[tone]?.includes(key)) ?? otherwise}>{label(key)}</Chip>
    ) : null;
}
