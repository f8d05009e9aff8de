/*
 * Shows the signed-in person's notes and lets them add one. The guard runs before the loader, so a
 * visitor without a session is sent to the sign-in page and no notes are asked for. Adding a note,
 * signing out and a message on the live socket all invalidate the router, which runs guard and
 * loader again, so the list is not patched by hand.
 */
import { createFileRoute, redirect, useRouter } from "@tanstack/react-router";
import { type FormEvent, useEffect, useState } from "react";
import { authClient } from "../auth-client.ts";
import { addNote, currentUser, listNotes } from "../server/notes.ts";

export const Route = createFileRoute("/")({
  beforeLoad: async () => {
    const user = await currentUser();
    if (!user) throw redirect({ to: "/sign-in" });
    return { user };
  },
  loader: () => listNotes(),
  component: Notes,
});

function Notes() {
  const { user } = Route.useRouteContext();
  const notes = Route.useLoaderData();
  const router = useRouter();
  const [text, setText] = useState("");
  useLiveNotes();

  async function submit(event: FormEvent) {
    event.preventDefault();
    // A failed call throws here, before the box is emptied, so the typed text is kept.
    await addNote({ data: text });
    setText("");
    await router.invalidate();
  }

  async function signOut() {
    await authClient.signOut();
    // The guard runs again, finds no session and redirects to the sign-in page.
    await router.invalidate();
  }

  return (
    <main>
      <header>
        <h1>Notes</h1>
        <span>{user.name}</span>
        <button type="button" onClick={signOut}>
          Sign out
        </button>
      </header>
      <form className="row" onSubmit={submit}>
        <input
          aria-label="New note"
          placeholder="Write a note"
          value={text}
          onChange={(e) => setText(e.target.value)}
        />
        <button type="submit" disabled={!text.trim()}>
          Keep
        </button>
      </form>
      <ul>
        {notes.map(({ id, text, words }) => (
          <li key={id}>
            {text}
            <small>{words === null ? "Counting…" : `${words} ${words === 1 ? "word" : "words"}`}</small>
          </li>
        ))}
      </ul>
    </main>
  );
}

/** Loads the notes again whenever the server tells that something changed. */
function useLiveNotes() {
  const router = useRouter();
  useEffect(() => {
    // Just the first "http" is replaced, so an https origin becomes wss and an http one ws.
    const socket = new WebSocket(`${location.origin.replace("http", "ws")}/live`);
    socket.onmessage = () => router.invalidate();
    // Closes the socket when the page is left, so that connections do not pile up.
    return () => socket.close();
  }, [router]);
}
