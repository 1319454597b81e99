import { plainDigits } from "#model/plainDigits.ts";

const HAS_DECIMAL_COMMA = new Intl.NumberFormat().format(0.5).includes(",");

/**
 * A price as a plain number, however it was typed: "21,050.25", "21.050,25" and "21 050,25" are the same. Whether the sign
 * in "21.050" parts the thousands is told by the position's price or, without one, by how this computer writes numbers.
 */
export function typedPrice(
  typed: string,
  positionPrice: number | undefined,
  hasDecimalComma = HAS_DECIMAL_COMMA,
): string | undefined {
  // An input method may write wide digits.
  const text = plainDigits(typed.normalize("NFKC")).replace(/[\s'’\u066c]/g, "");
  const [, whole = "", sign = "", rest = ""] = /^([-+]?[\d.,]*?)(?:([.,])(\d*))?$/.exec(text) ?? [];
  const mayBeThousands = /^[-+]?[1-9]\d{0,2}$/.test(whole) && rest.length === 3;
  const isFarBelow = positionPrice !== undefined && Number(`${whole}.${rest}`) * 100 < positionPrice;
  const isGroupingSign = positionPrice === undefined && sign === (hasDecimalComma ? "." : ",");
  const partsThousands = whole.includes(sign) || (mayBeThousands && (isFarBelow || isGroupingSign));
  const price = whole.replace(/[.,]/g, "") + (partsThousands ? "" : sign && ".") + rest;
  return /\d/.test(price) ? price : undefined;
}
