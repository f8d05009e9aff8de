import type { DbEngineKind, DbRowOp, DbTableDescription, DbTableRef } from "#shared/db-browser/types.ts";
import { elasticChanges } from "./adapters/elastic-mutate.ts";
import { mongoChanges } from "./adapters/mongodb-mutate.ts";
import { mysqlChanges } from "./adapters/mysql-mutate.ts";
import { qualified } from "./adapters/postgres.ts";
import { postgresChanges } from "./adapters/postgres-mutate.ts";
import { redisChanges, redisChangeText } from "./adapters/redis-changes.ts";
import { sqliteChanges } from "./adapters/sqlite-mutate.ts";
import { quoteIdentifier } from "./identifiers.ts";

/**
 * What saving each of the edits runs, from the functions that write the script of the save. It throws a DbQueryError for
 * an edit that would be refused.
 */
export function changeStatements(
  kind: DbEngineKind,
  table: DbTableRef,
  ops: readonly DbRowOp[],
  description: DbTableDescription,
): string[] {
  switch (kind) {
    case "postgres":
      return postgresChanges(qualified(table), ops, description);
    case "sqlite":
      return sqliteChanges(quoteIdentifier(table.name, "table"), ops, description);
    case "mysql":
      return mysqlChanges(table, ops, description);
    case "redis":
      return redisChanges(ops, description).map(redisChangeText);
    case "elasticsearch":
    case "opensearch":
      return elasticChanges({ index: table.name, ops, description });
    case "mongodb":
      return mongoChanges({ collection: table.name, ops, description });
  }
}
