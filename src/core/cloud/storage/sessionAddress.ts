import { UploadError } from "./uploadError.ts";

/** The hosts of the cloud object store: the only places that footage is sent to. */
const UPLOAD_HOSTS = ["storage.velmora.app", "uploads.velmora.app"];

/** Fails for an upload session that lies anywhere else than in the object store. */
export type SessionAddressCheck = (address: string) => void;

/** A service that runs in development keeps its storage on its own origin; name that origin only there. */
export const sessionAddressCheck =
  (developmentApiOrigin?: string): SessionAddressCheck =>
  (address) => {
    const url = URL.canParse(address) ? new URL(address) : null;
    const inStore = url?.protocol === "https:" && UPLOAD_HOSTS.includes(url.host);
    if (!url || !(inStore || url.origin === developmentApiOrigin))
      throw new UploadError("rejected", "The upload destination is invalid.");
  };
