import { type DesktopApi, IPC, type RequestKey } from "#contract/desktopApi.ts";
import { describeFaults, type RequestArguments, requestArguments } from "#contract/requests.ts";
import type { Unsubscribe } from "#desktop/shell.ts";
import { assertMayUse } from "./cloudClips.ts";
import {
  describeRejectedSender,
  type FrameRules,
  isTrustedFrame,
  UntrustedSenderError,
} from "./senderCheck.ts";
import type { Services } from "./services.ts";

type Answer<K extends RequestKey> = Awaited<ReturnType<DesktopApi[K]>>;

/** One function per request; it receives checked arguments, and what it throws refuses the request. */
export type Handlers<K extends RequestKey = RequestKey> = {
  [Key in K]: (...args: RequestArguments[Key]) => Answer<Key> | Promise<Answer<Key>>;
};

/** The requests whose first argument names a clip. */
const CLIP_REQUESTS: ReadonlySet<RequestKey> = new Set<RequestKey>([
  "readClip",
  "revealClip",
  "deleteClip",
  "saveClipEdit",
  "setClipSymbol",
  "noteLook",
  "getClipCloudProjectState",
  "saveClipCloudEdits",
  "ensureClipPreview",
  "ensureCloudClipSource",
  "ensureSegmentProxy",
  "autoEdit",
  "previewExportPlan",
  "renderClip",
  "renderClipWithLayout",
]);

/** Answers every request of the page: the sender first, then the clip's owner, then the arguments. */
export function answerRequests(
  handlers: Handlers,
  { shell, mainWindow, store, account }: Services,
  rules: FrameRules,
): Unsubscribe {
  const schemas = requestArguments(shell.info.platform);
  const answer = (key: RequestKey) =>
    mainWindow.handle(IPC[key], async (frame, args) => {
      if (!isTrustedFrame(frame, rules)) {
        console.warn(`[ipc] refused a call from ${describeRejectedSender(frame)}`);
        throw new UntrustedSenderError();
      }
      if (CLIP_REQUESTS.has(key) && typeof args[0] === "string")
        assertMayUse(account, store.getListedClip(args[0]));
      const checked = schemas[key].safeParse(args);
      if (!checked.success) throw new Error(describeFaults(checked.error));
      const handler = handlers[key] as (...values: unknown[]) => unknown;
      return handler(...checked.data);
    });
  const stops = (Object.keys(handlers) as RequestKey[]).map(answer);
  return () => {
    for (const stop of stops) stop();
  };
}
