/** The page's local storage, or nothing where reaching it is refused. */
export function browserStorage(): Storage | undefined {
  try {
    return window.localStorage;
  } catch {
    return undefined;
  }
}

/** Flags are a convenience: without a storage that works, none is set. */
export function readFlag(key: string): boolean {
  try {
    return browserStorage()?.getItem(key) === "1";
  } catch {
    return false;
  }
}

export function setFlag(key: string): void {
  try {
    browserStorage()?.setItem(key, "1");
  } catch {}
}
