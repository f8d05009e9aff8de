import { randomUUID } from "node:crypto";
import type { TodoItem, TodoScope } from "#ipc/todos.ts";
import { TODO_TEXT_MAX } from "#ipc/todos.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import type { Log } from "#lib/log.ts";
import type { AttachmentContent } from "#shared/product/prompt-attachments.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import { preparedTodoFiles } from "./todo-files.ts";
import { TodoRefused } from "./todo-refused.ts";

/** How many todos a project keeps. */
export const TODO_LIMIT = 500;

export type NewTodo = {
  projectId: string;
  /** The thread in whose composer it was written. */
  threadId: string | null;
  text: string;
  /**
   * Handed as it came to `preparedTodoFiles`; what that gives back is stored.
   */
  attachments?: unknown;
};

/** Each project's todo list. The files of a todo lie in the database beside it. */
export class LocalTodos {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #log: Log;

  constructor(database: Database, log: Log) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#log = log;
  }

  /** The project named, else that of the thread named. */
  projectFor({ projectId, threadId }: TodoScope): string {
    // A named project wins even if it was removed: the thread is then not consulted and the call
    // is refused. With neither named, the comparison is with NULL, which matches no row, so that
    // is refused too.
    const project = this.#sqlite
      .prepare(
        `SELECT id FROM projects
         WHERE id = ifnull(?, (SELECT project_id FROM threads WHERE id = ?)) AND removed_at IS NULL`,
      )
      .get(projectId ?? null, threadId ?? null);
    if (!project) throw new TodoRefused("Project not found on this device.");
    return project["id"] as string;
  }

  /** The oldest first, by which `/todo done` counts them. */
  list(projectId: string): TodoItem[] {
    return this.#select("project_id = ? ORDER BY created_at, rowid LIMIT ?", projectId, TODO_LIMIT);
  }

  get(id: string): TodoItem | null {
    return this.#select("id = ?", id)[0] ?? null;
  }

  async add({ projectId, threadId, text, attachments }: NewTodo): Promise<TodoItem> {
    // Reworking pictures takes time, and a transaction can't wait.
    const files = await preparedTodoFiles(attachments, this.#log);
    // The length limit applies to the trimmed text, or to the joined file names where these stand
    // in for it.
    const keptText = todoTextFor(text, files);
    if (!keptText) throw new TodoRefused("Add the todo’s text after /todo.");
    if (keptText.length > TODO_TEXT_MAX) throw new TodoRefused(`A todo can be up to ${TODO_TEXT_MAX} characters.`);

    const id = randomUUID();
    return this.#database.transaction(() => {
      // Meanwhile the project may have been removed.
      this.projectFor({ projectId });
      const kept = this.#sqlite.prepare("SELECT count(*) AS count FROM project_todos WHERE project_id = ?");
      if ((kept.get(projectId)!["count"] as number) >= TODO_LIMIT)
        throw new TodoRefused(`A project can keep up to ${TODO_LIMIT} todos. Remove some first.`);
      const now = new Date().toISOString();
      this.#sqlite
        .prepare(
          `INSERT INTO project_todos (id, project_id, source_thread_id, text, created_at, updated_at)
           VALUES (?, ?, ?, ?, ?, ?)`,
        )
        .run(id, projectId, threadId, keptText, now, now);
      const insertFile = this.#sqlite.prepare(
        `INSERT INTO project_todo_attachments
           (id, todo_id, ordinal, filename, media_type, byte_size, content, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      );
      // The ordinal starts at 0 and keeps the order in which the files came; `#select` sorts by
      // it.
      for (const [ordinal, { filename, mediaType, content }] of files.entries())
        insertFile.run(randomUUID(), id, ordinal, filename, mediaType, content.length, content, now);
      return this.get(id)!;
    });
  }

  setDone(id: string, done: boolean): TodoItem {
    const now = new Date().toISOString();
    this.#sqlite
      .prepare("UPDATE project_todos SET done_at = ?, updated_at = ? WHERE id = ?")
      .run(done ? now : null, now, id);
    const todo = this.get(id);
    if (!todo) throw new TodoRefused("That todo no longer exists.");
    return todo;
  }

  /** Tells whether there was one to remove. */
  remove(id: string): boolean {
    return this.#database.transaction(() => {
      this.#sqlite.prepare("DELETE FROM project_todo_attachments WHERE todo_id = ?").run(id);
      return this.#sqlite.prepare("DELETE FROM project_todos WHERE id = ?").run(id).changes === 1;
    });
  }

  /** One file of a todo with its bytes. */
  attachment(todoId: string, attachmentId: string): AttachmentContent & { byteSize: number } {
    const row = this.#sqlite
      .prepare(
        `SELECT filename, media_type AS mediaType, byte_size AS byteSize, content FROM project_todo_attachments
         WHERE id = ? AND todo_id = ?`,
      )
      .get(attachmentId, todoId);
    if (!row) throw new TodoRefused("That attachment no longer exists.");
    const { content, ...file } = row as { filename: string; mediaType: string; byteSize: number; content: Uint8Array };
    return { ...file, url: base64DataUrl(file.mediaType, Buffer.from(content)) };
  }

  /**
   * `which` becomes part of the SQL, so it must be fixed text from this class; anything from
   * outside goes through `values`. SQLite returns the files as JSON text, `[]` when there are
   * none, hence the parsing.
   */
  #select(which: string, ...values: (string | number)[]): TodoItem[] {
    return this.#sqlite
      .prepare(
        `SELECT id, project_id AS projectId, text, done_at AS doneAt, created_at AS createdAt,
           (SELECT json_group_array(
              json_object('id', file.id, 'filename', filename, 'mediaType', media_type, 'byteSize', byte_size)
              ORDER BY ordinal)
            FROM project_todo_attachments AS file WHERE todo_id = project_todos.id) AS attachments
         FROM project_todos WHERE ${which}`,
      )
      .all(...values)
      .map((row) => ({ ...row, attachments: JSON.parse(row["attachments"] as string) }) as TodoItem);
  }
}

/** Files that come without a word are named instead. */
function todoTextFor(text: string, files: readonly { filename: string }[]): string {
  // Blank text with `a.png` and `b.pdf` becomes "a.png, b.pdf". Without files it stays empty,
  // which `add` refuses.
  return text.trim() || files.map(({ filename }) => filename).join(", ");
}
