import { DEPLOYMENT, type Deployment } from "../common/deployment.ts";

/** What the application's page may load. An installed page declares the packaged policy itself. */

const OWN_IMAGES = ["'self'", "data:", "blob:", "velmora-media:"];

const PACKAGED_CSP_DIRECTIVES: Record<string, string[]> = {
  "default-src": ["'self'"],
  "script-src": ["'self'"],
  "style-src": ["'self'"],
  "img-src": [...OWN_IMAGES, ...DEPLOYMENT.mediaOrigins],
  "media-src": ["'self'", "blob:", "velmora-media:"],
  "connect-src": ["'self'"],
  "font-src": ["'self'"],
  "object-src": ["'none'"],
  "frame-src": ["'none'"],
  "base-uri": ["'none'"],
  "form-action": ["'none'"],
};

const serializeCsp = (directives: Record<string, string[]>): string =>
  Object.entries(directives)
    .map(([name, sources]) => [name, ...sources].join(" "))
    .join("; ");

export const packagedCsp = ({ mediaOrigins }: Deployment): string =>
  serializeCsp({ ...PACKAGED_CSP_DIRECTIVES, "img-src": [...OWN_IMAGES, ...mediaOrigins] });

const PACKAGED_IMAGES = PACKAGED_CSP_DIRECTIVES["img-src"]!;

/** For a built page that is not installed: its service may run on this computer, and serve its public pictures here. */
export const LOCAL_CSP = serializeCsp({
  ...PACKAGED_CSP_DIRECTIVES,
  "img-src": [...PACKAGED_IMAGES, "http://localhost:*", "http://127.0.0.1:*"],
});

/** The packaged policy, widened for the development page server at `address`. */
export function developmentCsp(address: string): string {
  if (!URL.canParse(address)) return packagedCsp(DEPLOYMENT);
  const { origin, protocol, host } = new URL(address);
  const socket = `${protocol === "https:" ? "wss:" : "ws:"}//${host}`;
  return serializeCsp({
    ...PACKAGED_CSP_DIRECTIVES,
    "default-src": ["'self'", origin],
    "script-src": ["'self'", "'unsafe-inline'", "'unsafe-eval'", origin],
    "style-src": ["'self'", "'unsafe-inline'", origin],
    "img-src": [...PACKAGED_IMAGES, origin],
    "media-src": [...PACKAGED_CSP_DIRECTIVES["media-src"]!, origin],
    "connect-src": ["'self'", origin, socket],
    "font-src": ["'self'", origin],
  });
}
