import type { BridgeDefinition } from "../shell.ts";

/**
 * What page and core say to each other. Values travel as JSON in which whatever JSON cannot hold stands as a
 * tagged record, so that bytes, dates and absent arguments arrive as they were sent.
 */
export type PageMessage =
  | { type: "request"; id: number; channel: string; args: unknown }
  | { type: "send"; channel: string; args: unknown }
  | { type: "open"; url: string }
  /** A press on a link to an address that Chromium cannot show, such as one for another program. */
  | { type: "navigate"; url: string }
  | { type: "focus"; focused: boolean }
  | { type: "visibility" };

/** The part of a click's event that the bridge reads. */
interface LinkEvent {
  defaultPrevented: boolean;
  button: number;
  ctrlKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
  preventDefault(): void;
  composedPath(): { href?: string; target?: string; localName?: string }[];
}

/** The binding through which the page's side of the bridge speaks; gone from `window` before the page runs. */
export const BRIDGE_BINDING = "velmoraShellSend";
/** Where the core finds the page's side of the bridge. */
export const BRIDGE_RECEIVER = "velmoraShellReceive";

/**
 * Chromium fetches no address of a scheme that it does not know, such as that of the clips' media. So the page asks its
 * own origin for this path, with the address behind it.
 */
export const MEDIA_DETOUR = "/.velmora-media?";

/** Uses nothing from outside, as its source also runs in the page. */
export function pack(value: unknown): unknown {
  if (value === undefined) return { $: "undefined" };
  if (typeof value === "function" || typeof value === "symbol") throw new Error("A function cannot be sent.");
  if (typeof value === "number" && !Number.isFinite(value)) return { $: "number", value: String(value) };
  if (typeof value !== "object" || value === null) return value;
  if (value instanceof Date) return { $: "date", value: value.getTime() };
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    const bytes =
      value instanceof ArrayBuffer
        ? new Uint8Array(value)
        : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    let text = "";
    for (let at = 0; at < bytes.length; at += 0x8000)
      text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
    return { $: "bytes", value: btoa(text) };
  }
  if (Array.isArray(value)) return value.map(pack);
  const fields: Record<string, unknown> = {};
  for (const [key, field] of Object.entries(value)) if (field !== undefined) fields[key] = pack(field);
  return "$" in fields ? { $: "record", value: fields } : fields;
}

/** Uses nothing from outside, as its source also runs in the page. */
export function unpack(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(unpack);
  const record = value as Record<string, unknown>;
  switch (record.$) {
    case "undefined":
      return undefined;
    case "number":
      return Number(record.value);
    case "date":
      return new Date(record.value as number);
    case "bytes":
      return Uint8Array.from(atob(record.value as string), (character) => character.charCodeAt(0));
  }
  const fields = record.$ === "record" ? (record.value as Record<string, unknown>) : record;
  return Object.fromEntries(Object.entries(fields).map(([key, field]) => [key, unpack(field)]));
}

/** Runs in every document before its own scripts. Uses nothing but its arguments and the page's globals. */
function installBridge(
  definition: BridgeDefinition,
  binding: string,
  receiver: string,
  packValue: typeof pack,
  unpackValue: typeof unpack,
): void {
  const page = globalThis as unknown as Record<string, unknown>;
  const post = page[binding] as ((text: string) => void) | undefined;
  if (!post) return;
  delete page[binding];
  const say = (message: PageMessage) => post(JSON.stringify(message));

  let lastId = 0;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();

  const method = (target: BridgeDefinition[string][string]) => {
    if ("request" in target)
      return (...args: unknown[]) =>
        new Promise((resolve, reject) => {
          const id = ++lastId;
          const message: PageMessage = {
            type: "request",
            id,
            channel: target.request,
            args: packValue(args),
          };
          waiting.set(id, { resolve, reject });
          say(message);
        });
    if ("send" in target)
      return (...args: unknown[]) => say({ type: "send", channel: target.send, args: packValue(args) });
    return (listener: (payload: unknown) => void) => {
      const own = (payload: unknown) => listener(payload);
      const all = listeners.get(target.subscribe) ?? new Set();
      listeners.set(target.subscribe, all.add(own));
      return () => void all.delete(own);
    };
  };

  for (const [name, methods] of Object.entries(definition)) {
    const entries = Object.entries(methods).map(([key, target]) => [key, method(target)]);
    const value = Object.freeze(Object.fromEntries(entries));
    Object.defineProperty(page, name, { value, enumerable: true });
  }

  const open = (url: unknown) => {
    say({ type: "open", url: new URL(String(url ?? ""), String(page.location)).href });
    return null;
  };
  Object.defineProperty(page, "open", { value: open });

  // A link that leads to another window, or to no page at all, is told to the core and followed by nobody.
  const followLink = (event: LinkEvent) => {
    const link = event.composedPath().find((node) => node.localName === "a");
    if (event.defaultPrevented || !link?.href) return;
    const elsewhere = link.target && link.target !== "_self";
    const another = elsewhere || event.ctrlKey || event.shiftKey || event.metaKey || event.button === 1;
    const ours = /^(https?|file|blob):/.test(link.href);
    if (!another && ours) return;
    event.preventDefault();
    say({ type: another ? "open" : "navigate", url: link.href });
  };

  const top = page.top === page.self;
  const listen = page.addEventListener as (event: string, listener: (event: LinkEvent) => void) => void;
  for (const event of ["click", "auxclick"]) listen(event, followLink);
  if (top)
    for (const event of ["focus", "blur"])
      listen(event, () => say({ type: "focus", focused: event === "focus" }));
  if (top && (page.document as { hasFocus(): boolean }).hasFocus()) say({ type: "focus", focused: true });
  if (top) listen("visibilitychange", () => say({ type: "visibility" }));

  const deliver: Record<"answer" | "push", (...message: unknown[]) => void> = {
    answer(id, ok, value, isPlain) {
      const request = waiting.get(id as number);
      waiting.delete(id as number);
      if (ok) request?.resolve(isPlain ? value : unpackValue(value));
      else request?.reject(new Error(String(value)));
    },
    push(channel, payload, isPlain) {
      for (const listener of [...(listeners.get(channel as string) ?? [])])
        listener(isPlain ? payload : unpackValue(payload));
    },
  };
  const fetchLetter = fetch;
  /** Settles when all messages have arrived that were sent so far; absent when none is on its way. */
  let earlier: Promise<void> | undefined;
  const inOrder = (method: "answer" | "push", message: unknown[] | Promise<unknown[]>) => {
    const arrived = Promise.all([message, earlier])
      .then(([values]) => deliver[method](...values))
      .catch((error) => void setTimeout(() => Promise.reject(error)))
      .then(() => {
        if (earlier === arrived) earlier = undefined;
      });
    earlier = arrived;
  };
  const take =
    (method: "answer" | "push") =>
    (...message: unknown[]) =>
      earlier ? inOrder(method, message) : deliver[method](...message);
  const receive = {
    answer: take("answer"),
    push: take("push"),
    /** A long message waits at this address. */
    collect(method: "answer" | "push", address: string) {
      const read = async () => {
        const text = await (await fetchLetter(address)).text();
        // What holds no tagged record is as it was sent. To copy it would take longer than all the rest.
        return [...JSON.parse(text), !text.includes('"$":')];
      };
      inOrder(method, read());
    },
  };
  Object.defineProperty(page, receiver, { value: Object.freeze(receive) });
}

/** Runs in every document: Chromium's own menu and tools are no part of the application. */
function hideBrowser(): void {
  type Press = LinkEvent & { code: string };
  const page = globalThis as unknown as {
    addEventListener(event: string, listener: (event: Press) => void, first: true): void;
  };
  const opensTools = ({ code, ctrlKey, shiftKey }: Press) =>
    code === "F12" || (ctrlKey && (shiftKey ? /^Key[CIJ]$/.test(code) : code === "KeyU"));
  page.addEventListener("contextmenu", (event) => event.preventDefault(), true);
  page.addEventListener("keydown", (event) => opensTools(event) && event.preventDefault(), true);
}

/** Runs in every document, and has the page's scripts fetch media by the detour. */
function fetchMediaByDetour(schemes: string[], detour: string): void {
  const isMedia = (address: string) => schemes.some((scheme) => address.startsWith(`${scheme}:`));
  const byDetour = (address: string) => detour + encodeURIComponent(address);
  const plainFetch = fetch;
  globalThis.fetch = (input, init) => {
    const request = input instanceof Request ? input : undefined;
    const address = request?.url ?? String(input);
    if (!isMedia(address)) return plainFetch(input, init);
    const options = { headers: request?.headers, signal: request?.signal, ...init };
    return plainFetch(byDetour(address), options);
  };

  // A video that is only redirected there counts as another site's, and a script could not read its pictures.
  const media = (globalThis as unknown as { HTMLMediaElement: { prototype: object } }).HTMLMediaElement;
  const { set } = Object.getOwnPropertyDescriptor(media.prototype, "src")!;
  Object.defineProperty(media.prototype, "src", {
    set(address: string) {
      const isServed = (globalThis as { origin?: string }).origin?.startsWith("http");
      set!.call(this, isServed && isMedia(String(address)) ? byDetour(address) : address);
    },
  });
}

/** The script that gives a page its bridge. */
export function bridgeScript(definition: BridgeDefinition, mediaSchemes: string[]): string {
  const names = [definition, BRIDGE_BINDING, BRIDGE_RECEIVER].map((part) => JSON.stringify(part)).join(",");
  return `(() => {
    const pack = ${pack};
    const unpack = ${unpack};
    (${installBridge})(${names}, pack, unpack);
    (${hideBrowser})();
    (${fetchMediaByDetour})(${JSON.stringify(mediaSchemes)}, "${MEDIA_DETOUR}");
  })()`;
}
