import type { StatementSync } from "node:sqlite";
// biome-ignore lint/style/noRestrictedImports: this is the file that everybody else is sent to
import { DatabaseSync } from "node:sqlite";

/**
 * The one way to the database's statements. A change outside a transaction is committed when its statement ends, but
 * `get` and `iterate` of SQLite's own connection stop at a row: a commit that fails then, on a full disk for one, would
 * go unnoticed, and its change be lost. Here every changing statement runs to its end.
 */
export class Connection extends DatabaseSync {
  override prepare(sql: string): StatementSync {
    const statement = super.prepare(sql);
    // Only with this word does a change give rows.
    if (!/\bRETURNING\b/i.test(sql)) return statement;
    const all = statement.all.bind(statement) as (...values: unknown[]) => ReturnType<StatementSync["all"]>;
    return Object.assign(statement, {
      get: (...values: unknown[]) => all(...values)[0],
      iterate: (...values: unknown[]) => all(...values).values(),
    });
  }
}
