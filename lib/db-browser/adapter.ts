/*
 * Picks the database adapter that fits a service's engine and hands it the service's URL. Only
 * Postgres and MySQL can be pointed at another database.
 */
import { createElasticAdapter } from "./adapters/elastic.ts";
import { createMongoAdapter } from "./adapters/mongodb.ts";
import { createMysqlAdapter } from "./adapters/mysql.ts";
import { createPostgresAdapter } from "./adapters/postgres.ts";
import { createRedisAdapter } from "./adapters/redis.ts";
import type { DbAdapter } from "./adapters/types.ts";
import type { ServiceEngine } from "./connections.ts";
import { DbQueryError } from "./query-error.ts";

/** The adapter of a service, for another of its databases than the URL names if one is given. */
export function createAdapter({ kind, url }: ServiceEngine, database?: string): DbAdapter {
  // Checked before the switch, because the other engines' adapters are not passed a database and
  // the choice would be dropped silently.
  if (database !== undefined && kind !== "postgres" && kind !== "mysql")
    throw new DbQueryError("This engine does not support database selection.");
  switch (kind) {
    case "postgres":
      return createPostgresAdapter(url, database);
    case "mysql":
      return createMysqlAdapter(url, database);
    // Both engines share one adapter, which is told which of them it serves.
    case "elasticsearch":
    case "opensearch":
      return createElasticAdapter(url, kind);
    case "redis":
      return createRedisAdapter(url);
    case "mongodb":
      return createMongoAdapter(url);
  }
}
