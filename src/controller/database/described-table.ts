import { isDeepStrictEqual } from "node:util";
import type { DbOp } from "#lib/db-browser/adapters/types.ts";
import type { DbTableDescription, DbTableRef } from "#shared/db-browser/types.ts";
import { dbTableId } from "#shared/db-browser/types.ts";
import { CALL, FIRST_CALL, read } from "./client-run.ts";
import { OutputTooLarge } from "./database-shell.ts";
import type { DatabaseConnection } from "./open-connection.ts";

export async function describeTable(connection: DatabaseConnection, table: DbTableRef): Promise<DbTableDescription> {
  const { adapter } = connection;
  return existing(adapter.parseDescribe(await read(connection, adapter.describe(table), FIRST_CALL), table), table);
}

function existing(description: DbTableDescription, table: DbTableRef): DbTableDescription {
  if (description.columns.length === 0) throw new Error(`Table "${dbTableId(table)}" was not found.`);
  return description;
}

/**
 * Reads tables by their present description. Whoever pages through a table does not wait for it: the page is read by the
 * last description meanwhile, and counts if that still holds.
 */
export class TableReader {
  #last: { id: string; description: DbTableDescription } | null = null;

  /** The id tells the table from all others, of whatever thread. */
  async read(
    id: string,
    connection: DatabaseConnection,
    table: DbTableRef,
    build: (description: DbTableDescription) => DbOp,
  ): Promise<{ description: DbTableDescription; stdout: string }> {
    const { adapter, shell } = connection;
    const old = this.#last?.id === id ? this.#last.description : null;
    let description: DbTableDescription | null = null;
    let failure: unknown = null;
    if (old) {
      try {
        const [described, stdout] = await shell.execBoth([adapter.describe(table), build(old)], CALL);
        description = existing(adapter.parseDescribe(described, table), table);
        if (isDeepStrictEqual(description, old)) return { description, stdout };
      } catch (error) {
        // Alone it may still have room.
        if (!(error instanceof OutputTooLarge)) failure = error;
      }
    }
    description ??= await describeTable(connection, table);
    this.#last = { id, description };
    if (failure && isDeepStrictEqual(description, old)) throw failure;
    return { description, stdout: await read(connection, build(description), CALL) };
  }
}
