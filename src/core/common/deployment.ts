/** Where the production service is. An installed build has this written into it. */
export interface Deployment {
  apiOrigin: string;
  siteOrigin: string;
  /** Profile pictures load from these. */
  mediaOrigins: string[];
  /** The cloud object store: the only places that footage is sent to, or fetched from. */
  uploadOrigins: string[];
}

/** Reads the settings of `npm run package`. Fails when one is no plain HTTPS origin, and names it. */
export function readDeployment(settings: Record<string, string | undefined>): Deployment {
  const origin = (name: string, text: string) => {
    const url = URL.canParse(text) ? new URL(text) : undefined;
    if (url?.protocol === "https:" && url.href === `${url.origin}/`) return url.origin;
    throw new Error(
      `${name} must name HTTPS origins without credentials or paths, such as https://example.com.`,
    );
  };
  const one = (name: string, usual: string) => origin(name, settings[name] ?? usual);
  const several = (name: string, usual: string[]) =>
    (settings[name]?.split(",") ?? usual).map((text) => origin(name, text));
  return {
    apiOrigin: one("VELMORA_RELEASE_API_ORIGIN", "https://api.velmora.app"),
    siteOrigin: one("VELMORA_RELEASE_SITE_ORIGIN", "https://velmora.app"),
    mediaOrigins: several("VELMORA_RELEASE_MEDIA_ORIGINS", [
      "https://downloads.velmora.app",
      "https://media.velmora.app",
    ]),
    uploadOrigins: several("VELMORA_RELEASE_UPLOAD_ORIGINS", [
      "https://storage.velmora.app",
      "https://uploads.velmora.app",
    ]),
  };
}

/** Defined by the bundler, for an installed build only. */
declare const INSTALLED_DEPLOYMENT: Deployment | undefined;

/** Known while bundling, so that what only development needs is left out. */
export const IS_INSTALLED_BUILD = typeof INSTALLED_DEPLOYMENT !== "undefined";
export const DEPLOYMENT =
  typeof INSTALLED_DEPLOYMENT === "undefined" ? readDeployment({}) : INSTALLED_DEPLOYMENT;
