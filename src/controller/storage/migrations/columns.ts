import type { Connection } from "../connection.ts";

/** Whether the table has the column; false for a table that does not exist. */
export function hasColumn(sqlite: Connection, table: string, column: string): boolean {
  return sqlite.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = ?").get(table, column) !== undefined;
}

export function addColumnIfMissing(sqlite: Connection, table: string, column: string, definition: string): void {
  if (!hasColumn(sqlite, table, column)) sqlite.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
}

/** A migration step that adds the columns which the table lacks, in the order given. */
export function columns(table: string, definitions: Record<string, string>): (sqlite: Connection) => void {
  return (sqlite) => {
    for (const [column, definition] of Object.entries(definitions))
      addColumnIfMissing(sqlite, table, column, definition);
  };
}
