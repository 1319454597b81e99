import { ExternalLink } from "lucide-react";
import { useEffect } from "react";
import type { AccountSection } from "#contract/account/section.ts";
import { activeAccountId, useAccountStore, useSendsFootage } from "../store/index.ts";
import { Button } from "../ui/index.ts";
import { Avatar, initialOf } from "./avatar.tsx";
import { SignOutButton } from "./signOutButton.tsx";
import "./accountRail.css";

/** Who is signed in, at the foot of the sidebar. */
export function AccountRail({ onSignIn }: { onSignIn: () => void }) {
  const section = useAccountStore((state) => state.section);
  const unavailable = useAccountStore((state) => state.unavailable);

  if (!section) {
    return unavailable ? (
      <div className="account-rail" role="status">
        <strong>Local only</strong>
        <p>{unavailable}</p>
      </div>
    ) : null;
  }
  if (section.account.status !== "signed_out") return <SignedIn section={section} />;
  return (
    <div className="account-rail">
      <strong>Not signed in</strong>
      <p>Clips are recorded and kept on this computer. Sign in to use the cloud library.</p>
      <Button size="small" className="account-rail-sign-in" onClick={onSignIn}>
        Sign in
      </Button>
    </div>
  );
}

function SignedIn({ section }: { section: AccountSection }) {
  const picture = useAccountStore((state) => state.profile?.avatar_url);
  const online = useAccountStore((state) => state.online);
  const sendsFootage = useSendsFootage();
  const { loadProfile, send } = useAccountStore.getState();
  const accountId = activeAccountId(section);
  const name = section.account.safe_profile?.display_name;
  const { synced, queued, uploading } = section.cloud.sync_summary;

  useEffect(() => {
    if (accountId && online) void loadProfile();
  }, [accountId, online, loadProfile]);

  const link = { size: "small", variant: "ghost" } as const;
  return (
    <div className="account-rail">
      <div className="account-rail-identity">
        <Avatar image={picture} size={26}>
          {initialOf(name) ?? "?"}
        </Avatar>
        <strong className="vl-truncate">{name ?? "Signed in"}</strong>
      </div>
      <p className="vl-num">
        {section.cloud.sync_enabled
          ? `${synced} synced · ${queued + uploading} pending`
          : `Cloud sync off — clips ${sendsFootage ? "leave only to be exported" : "stay on this computer"}`}
      </p>
      <div className="account-rail-links">
        <Button {...link} onClick={() => send({ type: "account.open", target: "support" })}>
          Support
          <ExternalLink aria-hidden />
          <span className="vl-visually-hidden">Opens in your browser</span>
        </Button>
        <SignOutButton {...link} />
      </div>
    </div>
  );
}
