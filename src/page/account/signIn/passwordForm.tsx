/*
 * Renders a controlled sign-in form: what is typed and what was found missing belong to the
 * caller, and each edit goes back through `onChange`. A submit is checked here first, then handed
 * to the account store, whose progress comes back as `signIn`. That state locks the form while a
 * request runs and supplies the refusal shown under the password. An effect moves the keyboard
 * focus each time the form is unlocked.
 */
import { Eye, EyeOff, Globe, LogIn } from "lucide-react";
import { type FormEvent, useEffect, useRef } from "react";
import { type SignInState, useAccountStore } from "../../store/index.ts";
import { Button, errorProps, Field, IconButton, Input } from "../../ui/index.ts";

export interface SignInForm {
  email: string;
  password: string;
  /** The password is shown in plain text. */
  revealed: boolean;
  /** What the last press of "Sign in" found missing. */
  missing: { email?: string; password?: string };
}

interface PasswordFormProps {
  signIn: SignInState;
  form: SignInForm;
  /**
   * Gets only the fields that change, so the caller has to merge them into the form it holds.
   */
  onChange: (change: Partial<SignInForm>) => void;
}

/** The form to sign in with a password, and the buttons that continue in the browser instead. */
export function PasswordForm({ signIn, form, onChange }: PasswordFormProps) {
  // Read once without subscribing, as only actions are taken; whatever changes on screen arrives
  // through the props.
  const { signInWithPassword, startSignIn, send } = useAccountStore.getState();
  const { email, password, revealed, missing } = form;
  const emailField = useRef<HTMLInputElement>(null);
  const passwordField = useRef<HTMLInputElement>(null);

  const submitting = signIn.phase === "submitting";
  // Both phases lock the form, but only "submitting" turns the button into "Signing in…", because
  // "starting" belongs to the way through the browser.
  const busy = submitting || signIn.phase === "starting";
  // Only refused credentials are pinned to the password field. A failure with another reason, such
  // as "network", leaves the field unmarked.
  const rejection = signIn.phase === "failed" && signIn.reason === "credentials" ? signIn.message : undefined;
  // What the last press found missing goes before an older refusal. Typing empties `missing`, so a
  // refusal shows again until the sign-in phase changes.
  const passwordError = missing.password ?? rejection;

  // A locked field takes no focus, and loses the one it had. So the first one waits until the form is free, as after
  // "Start over", and whoever was refused can type the password anew.
  const hasHadFocus = useRef(false);
  // Runs when the lock or the refusal changes, not on each keystroke. After a second refusal with
  // the same message it still runs, because `busy` went to true and back in between.
  useEffect(() => {
    if (busy) return;
    // The first time the form is free, focus goes to the email. After that it moves to the
    // password only upon a refusal, or when locking the fields has dropped focus to the body;
    // focus that rests elsewhere is left alone.
    if (!hasHadFocus.current) emailField.current?.focus();
    else if (rejection !== undefined || document.activeElement === document.body) {
      passwordField.current?.focus();
      // Selects the refused password so that typing replaces it.
      passwordField.current?.select();
    }
    hasHadFocus.current = true;
  }, [busy, rejection]);

  function submit(event: FormEvent) {
    event.preventDefault();
    if (busy) return;
    // `noValidate` turns off the browser's own messages, yet the field still reports its validity.
    // An empty field is no type mismatch, hence the separate check: "" asks for the address on the
    // account, "abc" for a valid one.
    if (!email.trim() || emailField.current?.validity.typeMismatch) {
      onChange({
        missing: {
          email: email.trim() ? "Enter a valid email address." : "Enter the email address on your account.",
        },
      });
      emailField.current?.focus();
    } else if (!password) {
      // The new object names the password alone, so a message about the email does not outlive the
      // press that found it.
      onChange({ missing: { password: "Enter your password." } });
      passwordField.current?.focus();
    } else {
      // The email is trimmed, but the password goes out exactly as typed, since spaces can be part
      // of it. The result is not awaited: the form learns it from `signIn`.
      void signInWithPassword(email.trim(), password);
    }
  }

  // Builds the shared props of the two links that open a page of the account site. They are locked
  // along with the form.
  const siteLink = (target: "register" | "password-reset") =>
    ({ disabled: busy, onClick: () => send({ type: "account.open", target }) }) as const;

  return (
    <>
      <form className="auth-form" noValidate onSubmit={submit}>
        <Field label="Email" density="roomy" error={missing.email}>
          {(id) => (
            <Input
              ref={emailField}
              id={id}
              type="email"
              placeholder="you@example.com"
              autoComplete="email"
              inputMode="email"
              autoCapitalize="none"
              autoCorrect="off"
              spellCheck={false}
              disabled={busy}
              aria-invalid={rejection !== undefined}
              {...errorProps(id, missing.email)}
              value={email}
              onChange={(event) => onChange({ email: event.target.value, missing: {} })}
            />
          )}
        </Field>
        <div className="auth-password">
          <Field label="Password" density="roomy" error={passwordError}>
            {(id) => (
              <>
                <div className="auth-password-control">
                  <Input
                    ref={passwordField}
                    id={id}
                    type={revealed ? "text" : "password"}
                    placeholder="Enter your password"
                    autoComplete="current-password"
                    spellCheck={false}
                    disabled={busy}
                    {...errorProps(id, passwordError)}
                    value={password}
                    onChange={(event) => onChange({ password: event.target.value, missing: {} })}
                  />
                  <IconButton
                    size="small"
                    className="auth-reveal"
                    label={revealed ? "Hide password" : "Show password"}
                    aria-pressed={revealed}
                    disabled={busy}
                    onClick={() => onChange({ revealed: !revealed })}
                  >
                    {revealed ? <EyeOff /> : <Eye />}
                  </IconButton>
                </div>
                <button type="button" className="auth-link auth-forgot" {...siteLink("password-reset")}>
                  Forgot password?
                </button>
              </>
            )}
          </Field>
        </div>
        <Button
          type="submit"
          variant="primary"
          size="large"
          icon={<LogIn />}
          busy={submitting}
          disabled={busy}
        >
          {submitting ? "Signing in…" : "Sign in"}
        </Button>
      </form>
      <p className="auth-note">
        New to Velmora?{" "}
        <button type="button" className="auth-link" {...siteLink("register")}>
          Create account
        </button>
      </p>
      <p className="auth-note auth-or">or</p>
      <Button size="large" icon={<Globe />} disabled={busy} onClick={startSignIn}>
        Sign in from your browser instead
      </Button>
    </>
  );
}
