const CHARACTER_REFERENCES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** A text as markup that shows it letter for letter. */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, (character) => CHARACTER_REFERENCES[character]!);
