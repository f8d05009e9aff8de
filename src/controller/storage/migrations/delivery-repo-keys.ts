import type { Connection } from "../connection.ts";
import { hasColumn } from "./columns.ts";

/** What follows the thread and the repository folder in each table's primary key. */
const KEY_SUFFIXES = {
  thread_branches: "",
  thread_commits: ", sha",
  thread_pushes: "",
  thread_prs: ", repo_full_name, head_branch",
};

/**
 * Keys what a thread delivers by repository folder too. SQLite cannot change a primary key, so each table is built
 * anew from its own stored statement, which keeps the columns that were added to it since.
 */
export function deliveryRepoKeys(sqlite: Connection): void {
  for (const [table, keySuffix] of Object.entries(KEY_SUFFIXES)) {
    if (hasColumn(sqlite, table, "repo_dir")) continue;
    const stored = sqlite.prepare("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?").get(table);
    const columns = sqlite
      .prepare("SELECT name FROM pragma_table_info(?) ORDER BY cid")
      .all(table)
      .map((column) => column["name"])
      .join(", ");
    const rebuilt = (stored!["sql"] as string)
      .replace(`CREATE TABLE ${table}`, `CREATE TABLE ${table}_repos`)
      .replace("thread_id TEXT PRIMARY KEY REFERENCES", "thread_id TEXT NOT NULL REFERENCES")
      .replace(/,\s*PRIMARY KEY\s*\([^)]*\)/, "")
      .replace(
        /\s*\) STRICT$/,
        `,\n    repo_dir TEXT NOT NULL DEFAULT '',\n    PRIMARY KEY(thread_id, repo_dir${keySuffix})\n  ) STRICT`,
      );
    sqlite.exec(`
      ${rebuilt};
      INSERT INTO ${table}_repos (${columns}) SELECT ${columns} FROM ${table};
      DROP TABLE ${table};
      ALTER TABLE ${table}_repos RENAME TO ${table};
    `);
  }
}
