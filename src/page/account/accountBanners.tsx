import { CircleAlert, Info, TriangleAlert } from "lucide-react";
import { useAccountStore } from "../store/index.ts";
import { Button } from "../ui/index.ts";
import { type AccountBanner, accountBanners, type BannerActionKind } from "./banners.ts";
import "./accountBanners.css";

const ICONS = { info: Info, warning: TriangleAlert, error: CircleAlert };
const SAFE_WORK = "Every clip and export already on this computer is safe and untouched.";

/** What the user should know about the account now; nothing when all is well. */
export function AccountBanners({ onAction }: { onAction: (kind: BannerActionKind) => void }) {
  const section = useAccountStore((state) => state.section);
  const unavailableReason = useAccountStore((state) => state.unavailable);
  const online = useAccountStore((state) => state.online);
  const lastError = useAccountStore((state) => state.lastError);
  const consentDeclined = useAccountStore((state) => state.consentDeclined);
  const banners = accountBanners({ section, unavailableReason, online, lastError, consentDeclined });
  if (banners.length === 0) return null;
  return (
    <section className="account-banners" aria-label="Account status">
      {banners.map((banner) => (
        <AccountBannerRow key={banner.id} banner={banner} onAction={onAction} />
      ))}
    </section>
  );
}

interface AccountBannerRowProps {
  banner: AccountBanner;
  onAction: (kind: BannerActionKind) => void;
}

function AccountBannerRow({ banner, onAction }: AccountBannerRowProps) {
  const { level, title, whatStillWorks, whatIsBlocked, localIsSafe, nextAction, requestId, action } = banner;
  const Icon = ICONS[level];
  const fact = (name: string, words: string) => (
    <div>
      <dt>{name}</dt>
      <dd>{words}</dd>
    </div>
  );
  return (
    <div className={`account-banner account-banner--${level}`} role={level === "error" ? "alert" : "status"}>
      <Icon aria-hidden />
      <h2>{title}</h2>
      <dl>
        {fact("What still works", whatStillWorks)}
        {fact("What is blocked", whatIsBlocked)}
        {localIsSafe && fact("Your work", SAFE_WORK)}
        {fact("What to do", nextAction)}
      </dl>
      {(action || requestId) && (
        <p className="account-banner-foot">
          {action && (
            <Button size="small" onClick={() => onAction(action.kind)}>
              {action.label}
            </Button>
          )}
          {requestId && (
            <span>
              Reference <code className="vl-selectable">{requestId}</code>
            </span>
          )}
        </p>
      )}
    </div>
  );
}
