/** What is typed on an Arabic or Persian keyboard, with the digits and the decimal point that a number needs. */
export const plainDigits = (typed: string): string =>
  typed
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replaceAll("\u066b", ".");
