import { Eye, EyeOff, Globe, LogIn } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import { type SignInState, useAccountStore } from "../../store/index.ts";
import { Button, errorProps, Field, IconButton, Input } from "../../ui/index.ts";

interface Credentials {
  email: string;
  password: string;
}

interface PasswordFormProps {
  signIn: SignInState;
  /** As they were typed. */
  credentials: Credentials;
  onChange: (credentials: Credentials) => void;
}

/** Signing in with a password, and the roads that lead to the browser. */
export function PasswordForm({ signIn, credentials, onChange }: PasswordFormProps) {
  const { signInWithPassword, startSignIn, send } = useAccountStore.getState();
  const { email, password } = credentials;
  const [revealed, setRevealed] = useState(false);
  const [missing, setMissing] = useState<{ email?: string; password?: string }>({});
  const emailField = useRef<HTMLInputElement>(null);
  const passwordField = useRef<HTMLInputElement>(null);

  const submitting = signIn.phase === "submitting";
  const busy = submitting || signIn.phase === "starting";
  const rejection = signIn.phase === "failed" && signIn.reason === "credentials" ? signIn.message : undefined;
  const passwordError = missing.password ?? rejection;

  function submit(event: FormEvent) {
    event.preventDefault();
    if (busy) return;
    if (!email.trim() || emailField.current?.validity.typeMismatch) {
      setMissing({
        email: email.trim() ? "Enter a valid email address." : "Enter the email address on your account.",
      });
      emailField.current?.focus();
    } else if (!password) {
      setMissing({ password: "Enter your password." });
      passwordField.current?.focus();
    } else {
      void signInWithPassword(email.trim(), password);
    }
  }

  const siteLink = (target: "register" | "password-reset") =>
    ({ disabled: busy, onClick: () => send({ type: "account.open", target }) }) as const;

  return (
    <>
      <form className="auth-form" noValidate onSubmit={submit} onInput={() => setMissing({})}>
        <Field label="Email" density="roomy" error={missing.email}>
          {(id) => (
            <Input
              ref={emailField}
              id={id}
              type="email"
              autoFocus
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
              onChange={(event) => onChange({ email: event.target.value, password })}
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
                    onChange={(event) => onChange({ email, password: event.target.value })}
                  />
                  <IconButton
                    size="small"
                    className="auth-reveal"
                    label={revealed ? "Hide password" : "Show password"}
                    aria-pressed={revealed}
                    disabled={busy}
                    onClick={() => setRevealed(!revealed)}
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
