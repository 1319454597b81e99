import type { CSSProperties } from "react";
import { HEX_COLOUR } from "#contract/account/profile.ts";

/** The creator's own colour, drawn as the public page draws it. */

export const DEFAULT_ACCENT = "#6d5efc";
export const ACCENT_SWATCHES = [
  DEFAULT_ACCENT,
  "#3e63dd",
  "#00a2c7",
  "#30a46c",
  "#ffb224",
  "#f76b15",
  "#e5484d",
  "#e93d82",
];
const GRADIENT_BASE = "#0b0b0d";

export function normalizeAccent(typed: string): string | undefined {
  const digits = typed.trim().toLowerCase().replace(/^#/, "");
  const colour = `#${digits.length === 3 ? digits.replace(/./g, "$&$&") : digits}`;
  return HEX_COLOUR.test(colour) ? colour : undefined;
}

export const accentOf = (typed = ""): string => normalizeAccent(typed) ?? DEFAULT_ACCENT;

export function accentStyle(typed: string | undefined): CSSProperties {
  const accent = accentOf(typed);
  const mixedWith = (other: string) => `color-mix(in oklab, ${accent} 55%, ${other})`;
  return {
    "--profile-accent": accent,
    "--profile-accent-soft": `${accent}33`,
    "--profile-gradient": `linear-gradient(160deg, ${accent} 0%, ${mixedWith(GRADIENT_BASE)} 55%, ${GRADIENT_BASE} 100%)`,
    "--profile-glow": `radial-gradient(48rem 24rem at 18% -20%, ${mixedWith("transparent")}, transparent 70%)`,
  } as CSSProperties;
}
