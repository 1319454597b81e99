import type { PageFrame } from "#desktop/shell.ts";

/** Only the application's own page may ask the core for anything. */

export interface FrameRules {
  /** An installed build trusts no page server. */
  packaged: boolean;
  /** The address of the application's page. */
  pageAddress: string;
  /** The development page server. */
  pageServer?: string;
}

export class UntrustedSenderError extends Error {
  override readonly name = "UntrustedSenderError";
  constructor() {
    super("This request did not come from the Velmora window and was refused.");
  }
}

export function isTrustedFrame(frame: PageFrame | undefined, rules: FrameRules): boolean {
  if (!frame?.topLevel || !URL.canParse(frame.url)) return false;
  const sender = new URL(frame.url);
  if (isSameDocument(sender, rules.pageAddress)) return true;
  if (rules.packaged || !rules.pageServer || !URL.canParse(rules.pageServer)) return false;
  return sender.origin === new URL(rules.pageServer).origin;
}

/** Compares without query and fragment. A path may be written with or without percent-encoding. */
function isSameDocument(sender: URL, pageAddress: string): boolean {
  if (!URL.canParse(pageAddress)) return false;
  const page = new URL(pageAddress);
  if (sender.protocol !== page.protocol || sender.host !== page.host) return false;
  try {
    return decodeURIComponent(sender.pathname) === decodeURIComponent(page.pathname);
  } catch {
    return false;
  }
}

/** For the log: where a refused request came from. */
export function describeRejectedSender(frame: PageFrame | undefined): string {
  if (!frame) return "no frame";
  const place = frame.topLevel ? "" : " (subframe)";
  if (!URL.canParse(frame.url)) return `unparseable${place}`;
  const url = new URL(frame.url);
  return `${url.protocol === "file:" ? "file://" : url.origin}${place}`;
}
