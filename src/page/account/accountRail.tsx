import { useAccountStore } from "../store/account/accountStore.ts";
import { Button } from "../ui/index.ts";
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
  if (section.account.status === "signed_out") {
    return (
      <div className="account-rail">
        <strong>Not signed in</strong>
        <p>Clips are recorded and kept on this computer. Sign in to use the cloud library.</p>
        <Button size="small" onClick={onSignIn}>
          Sign in
        </Button>
      </div>
    );
  }
  const name = section.account.safe_profile?.display_name ?? "Signed in";
  return (
    <div className="account-rail account-rail--profile">
      <span className="account-avatar" aria-hidden>
        {name.trim().charAt(0).toUpperCase() || "?"}
      </span>
      <strong className="vl-truncate">{name}</strong>
    </div>
  );
}
