import type { StatementSync } from "node:sqlite";
// biome-ignore lint/style/noRestrictedImports: this is the file that everybody else is sent to
import { DatabaseSync } from "node:sqlite";

/** Far more than the stores have; only those whose conditions vary could pass it. */
const MOST_STATEMENTS = 1_000;

/**
 * The one way to the database's statements. A change outside a transaction is committed when its statement ends, but
 * `get` and `iterate` of SQLite's own connection stop at a row: a commit that fails then, on a full disk for one, would
 * go unnoticed, and its change be lost. Here every changing statement runs to its end.
 */
export class Connection extends DatabaseSync {
  /** What was prepared before: that takes longer than most statements themselves. */
  readonly #statements = new Map<string, StatementSync>();

  override prepare(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    if (known) return known;
    const statement = this.#prepare(sql);
    this.#statements.set(sql, statement);
    if (this.#statements.size > MOST_STATEMENTS) this.#statements.delete(this.#statements.keys().next().value!);
    return statement;
  }

  #prepare(sql: string): StatementSync {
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
