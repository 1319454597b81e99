/** What the timeline calls a row of elements, counted from 0. */
export const defaultTrackName = (index: number): string => `Row ${index + 1}`;
