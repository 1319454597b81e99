import { DEPLOYMENT } from "#core/common/index.ts";
import { UploadError } from "./uploadError.ts";

/** Fails for an upload session that lies anywhere else than in the object store. */
export type SessionAddressCheck = (address: string) => void;

/** A service that runs in development keeps its storage on its own origin; name that origin only there. */
export const sessionAddressCheck =
  (developmentApiOrigin?: string): SessionAddressCheck =>
  (address) => {
    const url = URL.canParse(address) ? new URL(address) : null;
    const inStore = url?.protocol === "https:" && DEPLOYMENT.uploadOrigins.includes(url.origin);
    if (!url || !(inStore || url.origin === developmentApiOrigin))
      throw new UploadError("rejected", "The upload destination is invalid.");
  };
