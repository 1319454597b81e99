/*
 * Serves the fixed notes and the sign-up form on the web site. A sign-up is validated, checked
 * against existing accounts and then added to the shared accounts, where password and device
 * sign-in look accounts up too. Problems are shown by sending the form again with a message.
 */
import type { FastifyReply } from "fastify";
import { z } from "zod";
import type { Servers } from "../server.ts";
import { complaint, html, sendPage } from "../sitePage.ts";

/**
 * Each row is a path, a page title and the text beneath it; a new row is enough for a new page.
 */
const NOTES = [
  ["/dashboard", "Dashboard", "This service runs on your own computer, and forgets everything when it ends."],
  ["/support", "Support", "Quote the request ID that Velmora showed you."],
  [
    "/forgot-password",
    "Forgot your password?",
    "This service sends no e-mail. It printed its passwords when it started.",
  ],
] as const;

/**
 * The messages are written for people, as the form shows them word for word. The address is put in
 * lower case before it is looked up and stored.
 */
const newAccountSchema = z.object({
  username: z.string().regex(/^\w{1,40}$/, "A username is up to 40 letters, digits and underscores."),
  email: z.email("That is not an email address.").toLowerCase(),
  password: z.string().min(8, "A password has at least 8 characters."),
});

/** The remaining pages that the application opens. */
export function siteRoutes({ site, state: { accounts } }: Servers): void {
  for (const [path, title, note] of NOTES)
    site.get(path, (_, reply) => sendPage(reply, title, html`<p>${note}</p>`));

  site.get("/create-account", (_, reply) => sendForm(reply));
  site.post("/create-account", (request, reply) => {
    const { data, error } = newAccountSchema.safeParse(request.body);
    // Only the first problem is shown, even where several fields are wrong.
    if (!data) return sendForm(reply.status(400), error.issues[0]?.message);
    // Must come before the account is added, so that neither address nor username is taken twice.
    if (accounts.byEmail(data.email) || accounts.byHandle(data.username))
      return sendForm(reply.status(409), "That address or username has an account already.");
    accounts.add(data.username, data);
    return sendPage(reply, "Your account is ready", html`<p>Sign in to Velmora as ${data.email}.</p>`);
  });
}

/**
 * Without an action the form posts back to its own address. Typed values are not filled in again
 * after a problem.
 */
const sendForm = (reply: FastifyReply, problem?: string) =>
  sendPage(
    reply,
    "Create an account",
    html`${complaint(problem)}
      <form method="post">
        <label>Username <input name="username" required autofocus></label>
        <label>Email <input name="email" type="email" required></label>
        <label>Password <input name="password" type="password" autocomplete="new-password" required></label>
        <button>Create account</button>
      </form>`,
  );
