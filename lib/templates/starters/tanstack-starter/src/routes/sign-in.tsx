/*
 * Signs a person in or creates an account, with one form for both and isNew choosing between them.
 * The inputs keep their own values, which are read from the form on submit, so the field names in
 * the markup have to match those read there. A refusal is shown above the button, and success
 * leads to the notes page.
 */
import { createFileRoute, useRouter } from "@tanstack/react-router";
import { type FormEvent, useState } from "react";
import { authClient } from "../auth-client.ts";

export const Route = createFileRoute("/sign-in")({ component: SignIn });

function SignIn() {
  const router = useRouter();
  const [isNew, setIsNew] = useState(false);
  const [problem, setProblem] = useState("");

  async function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    // This has to come before the first await, because the browser clears the event's
    // currentTarget once its dispatch is over.
    const form = new FormData(event.currentTarget);
    // The name field is rendered for new accounts only. In a sign-in form.get gives null for it,
    // which becomes an empty string that is not sent.
    const [email, password, name] = ["email", "password", "name"].map((field) => String(form.get(field) ?? ""));
    const account = { email: email ?? "", password: password ?? "" };
    const { error } = isNew
      ? await authClient.signUp.email({ ...account, name: name ?? "" })
      : await authClient.signIn.email(account);
    // The client hands a refusal back as error, and the general text stands in when it has no
    // message.
    if (error) setProblem(error.message ?? "That did not work. Try again.");
    else await router.navigate({ to: "/" });
  }

  return (
    <main className="narrow">
      <h1>{isNew ? "Create an account" : "Sign in"}</h1>
      <form onSubmit={submit}>
        {isNew && (
          <label>
            Name
            <input name="name" autoComplete="name" required />
          </label>
        )}
        <label>
          E-mail
          <input name="email" type="email" autoComplete="email" required />
        </label>
        <label>
          Password
          <input
            name="password"
            type="password"
            autoComplete={isNew ? "new-password" : "current-password"}
            minLength={8}
            required
          />
        </label>
        {problem && <p role="alert">{problem}</p>}
        <button type="submit">{isNew ? "Create account" : "Sign in"}</button>
      </form>
      <button type="button" className="link" onClick={() => setIsNew(!isNew)}>
        {isNew ? "I have an account" : "I am new here"}
      </button>
      {import.meta.env.DEV && !isNew && <p className="hint">To try it: robin@example.com, password “development”.</p>}
    </main>
  );
}
