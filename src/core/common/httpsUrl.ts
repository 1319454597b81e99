/**
 * Parses an absolute URL, and throws an error quoting the text unless it is https.
 */
export function assertHttpsUrl(text: string): URL {
  if (!URL.canParse(text)) throw new Error(`assertHttpsUrl: ${text} is not a valid URL`);
  const url = new URL(text);
  if (url.protocol !== "https:") throw new Error(`assertHttpsUrl: ${text} is not an https URL`);
  return url;
}
