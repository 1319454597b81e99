import { DEPLOYMENT } from "#core/common/index.ts";
import { refusal } from "./uploadError.ts";

/** The only place that footage is sent to, or fetched from. */
export function isInObjectStore(address: string, orAtOrigin?: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, origin } = new URL(address);
  return (protocol === "https:" && DEPLOYMENT.uploadOrigins.includes(origin)) || origin === orAtOrigin;
}

/** Fails for an upload session that lies anywhere else than in the object store. */
export type SessionAddressCheck = (address: string) => void;

/** A service that runs in development keeps its storage on its own origin; name that origin only there. */
export const sessionAddressCheck =
  (developmentApiOrigin?: string): SessionAddressCheck =>
  (address) => {
    if (!isInObjectStore(address, developmentApiOrigin)) throw refusal("The upload destination is invalid.");
  };
