/** Keeps figures and signs in their places in Arabic and Hebrew texts, which run from right to left. */

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;

const isolated = (text: string) => `\u2068${text}\u2069`;

/** The value as it is put into the text: inside Arabic or Hebrew, a bare "+$12" would read "12$+". */
export const setApart = (value: string, text: string): string =>
  RIGHT_TO_LEFT.test(text) ? isolated(value) : value;

/** Lets each line run in the direction of its first letter. */
export const inReadingOrder = (text: string): string =>
  RIGHT_TO_LEFT.test(text) ? text.replace(/.+/g, isolated) : text;
