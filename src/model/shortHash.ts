const DIGITS = 8;
const [FIRST, SECOND] = [0x01000193, 0x85ebca6b];

/** 16 digits that practically only equal texts share. The page and the core find the same; it is stored: keep its form. */
export function shortHash(text: string): string {
  let [one, other] = [0x811c9dc5, text.length];
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    one = Math.imul(one ^ unit, FIRST);
    // Shifted back, as a product's lower bits know nothing of the upper ones.
    other = Math.imul(other ^ unit, SECOND);
    other ^= other >>> 15;
  }
  return [one, other].map((half) => (half >>> 0).toString(16).padStart(DIGITS, "0")).join("");
}
