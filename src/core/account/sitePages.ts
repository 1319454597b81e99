import { SOCIAL_HANDLE } from "#contract/account/profile.ts";
import type { Logger } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import { pathSegment } from "./api/addresses.ts";
import { DesktopApiError } from "./errors/desktopApiError.ts";

const SITE_PATHS = {
  dashboard: "/dashboard",
  support: "/support",
  register: "/create-account",
  "password-reset": "/forgot-password",
};

export const publicClipPageUrl = (siteOrigin: string, publicId: string): string =>
  `${siteOrigin}/c/${pathSegment(publicId)}`;

/** Opens the web site in the system's browser. The page names a target, and learns only the host that was opened. */
export class SitePages {
  constructor(
    private readonly opener: Pick<Shell, "openExternal">,
    private readonly siteOrigin: string,
    private readonly logger: Logger,
  ) {}

  open(target: keyof typeof SITE_PATHS): Promise<string> {
    return this.openSite(target, SITE_PATHS[target]);
  }

  async openProfile(handle: string | null | undefined): Promise<string> {
    if (!handle || !SOCIAL_HANDLE.test(handle))
      throw new DesktopApiError({
        code: "profile_handle_required",
        message: "Choose a username before opening your profile page.",
      });
    return this.openSite("profile", `/u/${pathSegment(handle.toLowerCase())}`);
  }

  async openClip(publicId: string): Promise<string> {
    const host = await this.openAddress(publicClipPageUrl(this.siteOrigin, publicId));
    this.logger.info("profile_clip_opened", { host });
    return host;
  }

  /** Only https is opened, and the site itself, which is plain http only on this computer and in development. */
  async openAddress(address: string): Promise<string> {
    const url = URL.canParse(address) ? new URL(address) : undefined;
    if (!url || !(url.protocol === "https:" || url.href.startsWith(`${this.siteOrigin}/`)))
      throw new DesktopApiError({
        code: "invalid_response",
        message: "The service returned a link this app cannot open.",
      });
    await this.opener.openExternal(url.href).catch((cause) => {
      throw new DesktopApiError({
        code: "internal",
        message: "Your web browser could not be opened.",
        cause,
      });
    });
    return url.host;
  }

  private async openSite(target: string, path: string): Promise<string> {
    const host = await this.openAddress(this.siteOrigin + path);
    this.logger.info("billing_opened", { target, source: "web", host });
    return host;
  }
}
