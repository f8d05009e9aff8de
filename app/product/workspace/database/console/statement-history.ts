import { type DbConnectionRef, dbConnectionId } from "#shared/db-browser/types.ts";

const MOST = 20;

export type StatementHistory = ReturnType<typeof statementHistory>;

/** What was run lately on a database of a thread, the latest first. The window remembers it. */
export function statementHistory(threadId: string, connection: DbConnectionRef) {
  const key = `tarn-local:database-statements:${threadId}:${dbConnectionId(connection)}`;
  function read(): string[] {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(key) ?? "[]");
      return Array.isArray(stored) ? stored.filter((text) => typeof text === "string").slice(0, MOST) : [];
    } catch {
      return []; // What can't be read is no history.
    }
  }
  return {
    read,
    /** Puts a statement first and answers the whole list. */
    add(statement: string): string[] {
      const statements = [statement, ...read().filter((other) => other !== statement)].slice(0, MOST);
      try {
        localStorage.setItem(key, JSON.stringify(statements));
      } catch {
        // The storage is full: the list lasts as long as the console.
      }
      return statements;
    },
    clear: (): void => localStorage.removeItem(key),
  };
}
