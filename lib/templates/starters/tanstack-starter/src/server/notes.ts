/*
 * Gives the pages server functions to read the session and to list and add notes. The owner comes
 * from the session in the request headers, not from the caller's data, so people reach their own
 * rows only. A new note has null for words until the worker has counted them.
 */
import { createServerFn } from "@tanstack/react-start";
import { getRequestHeaders } from "@tanstack/react-start/server";
import { auth } from "./auth.ts";
import { database } from "./database.ts";

export type Note = { id: number; text: string; words: number | null };

/** The person who is signed in, or null. */
export const currentUser = createServerFn().handler(async () => {
  const session = await auth.api.getSession({ headers: getRequestHeaders() });
  return session && { id: session.user.id, name: session.user.name };
});

export const listNotes = createServerFn().handler(async () => {
  const { rows } = await database.query<Note>("SELECT id, text, words FROM notes WHERE owner = $1 ORDER BY id DESC", [
    await signedIn(),
  ]);
  return rows;
});

/** Keeps a note and leaves the counting of its words to the worker. */
export const addNote = createServerFn({ method: "POST" })
  .validator((text: unknown) => {
    if (typeof text !== "string" || !text.trim()) throw new Error("Write something first.");
    return text.trim().slice(0, 10_000);
  })
  .handler(async ({ data: text }) => {
    // One statement stores the note and its task, so neither is kept without the other.
    await database.query(
      `WITH note AS (INSERT INTO notes (owner, text) VALUES ($1, $2) RETURNING id)
       INSERT INTO tasks (note) SELECT id FROM note`,
      [await signedIn(), text],
    );
    // The insert is already committed here, so a worker that this wakes finds the task.
    await database.query("NOTIFY tasks");
  });

async function signedIn(): Promise<string> {
  const session = await auth.api.getSession({ headers: getRequestHeaders() });
  if (!session) throw new Error("Sign in first.");
  return session.user.id;
}
