import { useEffect, useState } from "react";
import { copyToClipboard } from "../store/index.ts";

const CONFIRMATION_MS = 2000;

/** The text that was copied a moment ago, and the way to copy one; it tells whether that worked. */
export function useCopied(): [copied: string | undefined, copy: (text: string) => Promise<boolean>] {
  const [copied, setCopied] = useState<{ text: string }>();

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(undefined), CONFIRMATION_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy(text: string) {
    try {
      await copyToClipboard(text);
      setCopied({ text });
      return true;
    } catch {
      return false;
    }
  }
  return [copied?.text, copy];
}
