/*
 * Builds page objects from the bridge definition on the command line, turning each target into a
 * function that requests, sends or subscribes over one of three shared Electron channels.
 */
import { contextBridge, ipcRenderer } from "electron";
import type { BridgeDefinition } from "../shell.ts";
import { type Outcome, PUSH, REQUEST, readBridgeArgument, SEND } from "./bridgeMessages.ts";

/** Runs sandboxed before a page's own scripts, and gives the page the methods of its bridge and nothing else. */

function method(target: BridgeDefinition[string][string]) {
  if ("request" in target)
    return async (...args: unknown[]) => {
      const outcome: Outcome = await ipcRenderer.invoke(REQUEST, target.request, ...args);
      if ("error" in outcome) throw new Error(outcome.error);
      return outcome.value;
    };
  if ("send" in target) return (...args: unknown[]) => ipcRenderer.send(SEND, target.send, ...args);
  return (listener: (payload: unknown) => void) => {
    // Pushes for all subscriptions arrive on the one PUSH channel, hence the filter by name; the
    // wrapper also keeps Electron's event object from the page.
    const hear = (_: unknown, channel: string, payload: unknown) => {
      if (channel === target.subscribe) listener(payload);
    };
    ipcRenderer.on(PUSH, hear);
    // `void` drops what `off` returns, which is `ipcRenderer` itself.
    return () => void ipcRenderer.off(PUSH, hear);
  };
}

for (const [name, methods] of Object.entries(readBridgeArgument(process.argv))) {
  const entries = Object.entries(methods).map(([key, target]) => [key, method(target)]);
  contextBridge.exposeInMainWorld(name, Object.fromEntries(entries));
}
