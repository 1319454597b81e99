/** Arabic and Hebrew texts have figures and signs, which a line that ran from left to right would put in the wrong places. */

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;

const isolated = (text: string) => `\u2068${text}\u2069`;

/** A value for a place in such a text, where "+$12" would read "12$+". */
export const setApart = (value: string, text: string): string =>
  RIGHT_TO_LEFT.test(text) ? isolated(value) : value;

/** Lets each line run the way of its first letter. */
export const inReadingOrder = (text: string): string =>
  RIGHT_TO_LEFT.test(text) ? text.replace(/.+/g, isolated) : text;
