/*
 * Checks how databases are found: which declared services are one and under what URL, and which
 * SQLite files a workspace holds. The service tables go through engineOf, which completes a
 * partial service named db and joins the detected kind, variable and URL into one line. The file
 * search is tested as a whole: its script runs on a real folder and its output goes to the parser.
 * The last tests cover the limits of workspace paths and the rounding of sizes.
 */
import { spawnSync } from "node:child_process";
import { cp, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { parseAppsYaml } from "#sandbox/definition/parse-apps-yaml.ts";
import { environmentPlan } from "#sandbox/definition/plan/environment-plan.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { DeclaredService } from "./connections.ts";
import {
  connectionsFromServices,
  detectServiceEngine,
  formatBytes,
  parseSqliteDiscovery,
  resolveWorkspaceFilePath,
  sqliteDiscoveryOp,
} from "./connections.ts";

const POSTGRES = "postgres://db/app";

// A URL in a variable outranks the image, so mysql:8 with a postgres URL is postgres. DATABASE_URL
// wins over PG_URI, though it stands second, because it ends in _URL. An http URL says nothing
// about the engine: it counts if the image is a search engine, or if the variable is named like
// one, which APP_URL is not.
test.each<[image: string, connectionEnv: Record<string, string>, engine: string | null]>([
  ["mysql:8", { PG_URI: "postgres://other/app", DATABASE_URL: POSTGRES }, `postgres DATABASE_URL ${POSTGRES}`],
  ["mariadb", { DSN: "mariadb2://db/app" }, "mysql DSN mariadb2://db/app"],
  ["docker.io/elasticsearch:9", { ADDRESS: "http://db:9200" }, "elasticsearch ADDRESS http://db:9200"],
  ["own/search", { OPENSEARCH_NODE_URL: "http://db" }, "opensearch OPENSEARCH_NODE_URL http://db"],
  ["own/search", { SEARCH_URL: "http://db" }, "elasticsearch SEARCH_URL http://db"],
  ["own/app", { APP_URL: "http://db" }, null],
  ["own/store", { STORE: "mongodb+srv://db" }, "mongodb STORE mongodb+srv://db"],
  ["own/cache", { CACHE: "REDISS://db" }, "redis CACHE REDISS://db"],
])("the service %s with %j is %s", (image, connectionEnv, expected) => {
  expect(engineOf({ image, connectionEnv })).toBe(expected);
});

// Without variables the URL follows from the image and its environment. The password a@b/c becomes
// a%40b%2Fc, since a bare @ or / would end that part of the URL. A postgres database takes the
// user's name by default, and a named mysql user gets its own password, not root's. postgrest,
// mongo-express and redis-commander begin like a database image but are none.
test.each<[image: string, environment: Record<string, string>, engine: string | null]>([
  ["postgres:17", { POSTGRES_PASSWORD: "a@b/c" }, "postgres postgres://postgres:a%40b%2Fc@db:5432/postgres"],
  ["quay.io/postgis/postgis", { POSTGRES_USER: "app" }, "postgres postgres://app@db:5432/app"],
  ["postgrest/postgrest:v14", {}, null],
  ["mysql", { MYSQL_ROOT_PASSWORD: "root" }, "mysql mysql://root:root@db:3306/"],
  [
    "mariadb@sha256:0",
    { MARIADB_USER: "app", MARIADB_PASSWORD: "wool", MARIADB_ROOT_PASSWORD: "root", MARIADB_DATABASE: "shop" },
    "mysql mysql://app:wool@db:3306/shop",
  ],
  ["elasticsearch:9", {}, "elasticsearch http://db:9200"],
  ["elasticsearch:9", { ELASTIC_PASSWORD: "wool" }, "elasticsearch https://elastic:wool@db:9200"],
  ["elasticsearch:9", { ELASTIC_PASSWORD: "wool", "xpack.security.enabled": "false" }, "elasticsearch http://db:9200"],
  [
    "opensearchproject/opensearch:3",
    { OPENSEARCH_INITIAL_ADMIN_PASSWORD: "wool" },
    "opensearch https://admin:wool@db:9200",
  ],
  ["opensearchproject/opensearch:3", { DISABLE_SECURITY_PLUGIN: "true" }, "opensearch http://db:9200"],
  ["mongo:8", {}, "mongodb mongodb://db:27017/test"],
  ["bitnami/mongodb", { MONGODB_ROOT_PASSWORD: "wool" }, "mongodb mongodb://root:wool@db:27017/test?authSource=admin"],
  ["mongo-express", {}, null],
  ["redis:8-alpine", {}, "redis redis://db:6379"],
  ["valkey/valkey:9", { VALKEY_PASSWORD: "wo ol" }, "redis redis://:wo%20ol@db:6379"],
  ["redis-commander", {}, null],
])("the image %s with %j is %s", (image, environment, expected) => {
  expect(engineOf({ image, environment })).toBe(expected);
});

function engineOf(service: Partial<DeclaredService>): string | null {
  const engine = detectServiceEngine({
    name: "db",
    environment: {},
    connectionEnv: {},
    ...service,
  });
  // A variable appears only where the URL came from one, so a line has three parts in the first
  // table and two in the second.
  return engine && [engine.kind, ...(engine.envVar ? [engine.envVar] : []), engine.url].join(" ");
}

test("of a preset's services its database alone is one", () => {
  const config = parseAppsYaml(
    "services: {base: {preset: supabase, version: 1, realtime: true}, cache: {image: redis}}",
  );
  const { databaseServices } = environmentPlan([{ dir: null, config }], { preset: { projectId: "hats", master: "0" } });
  // The length of the list is compared too, so any further service taken for a database fails
  // here. cache is missing from the live services and therefore counts as stopped.
  expect(connectionsFromServices(databaseServices, new Map([["base-db", "ready"]]))).toMatchObject([
    { id: "service:base-db", kind: "postgres", detail: "tarn/supabase-db", envVar: null, status: "ready" },
    { id: "service:cache", kind: "redis", status: "stopped" },
  ]);
  const database = databaseServices.find(({ name }) => name === "base-db")!;
  // The address of a managed service is used as it is given, so it has neither the service's name
  // as host nor the default port.
  expect(detectServiceEngine(database)!.url).toMatch(/^postgresql:\/\/postgres:\w+@127\.0\.0\.1:54322\/postgres$/);
});

test("the SQLite files of a workspace are found by what they hold", async () => {
  // The space and the apostrophe test the quoting of the root in the shell script.
  const root = join(await temporaryFolder(), "it's here");
  for (const folder of ["data", "node_modules"]) await mkdir(join(root, folder), { recursive: true });
  const file = join(root, "data/my shop.db");
  const database = new DatabaseSync(file);
  // Without a table SQLite would leave the file empty, with no header to find it by.
  database.exec("CREATE TABLE hats (id)");
  database.close();
  // This copy is a real database, so only its folder can exclude it. The next two have a fitting
  // name but not the content: one differs in the last character of the header, the other is empty.
  await cp(file, join(root, "node_modules/other.db"));
  await writeFile(join(root, "notes.db"), "SQLite format 2");
  await writeFile(join(root, "empty.sqlite"), "");

  const [program, ...args] = sqliteDiscoveryOp(root).argv;
  const { stdout, stderr } = spawnSync(program!, args, { encoding: "utf8", input: "" });
  // stderr is compared as well, so a complaint of the shell fails the test even if the list is
  // right. The 8 KB are two pages of 4096 bytes, one for the schema and one for the table.
  expect([stderr, parseSqliteDiscovery(stdout, root)]).toEqual([
    "",
    [
      {
        id: "file:data/my shop.db",
        ref: { source: "file", path: "data/my shop.db" },
        kind: "sqlite",
        label: "data/my shop.db",
        detail: "8 KB",
        envVar: null,
        status: "ready",
      },
    ],
  ]);
});

// Spaces are trimmed only at the ends. An absolute path splits into an empty first part, so the
// check that refuses data//app.db and the empty path refuses it too.
test.each([
  [" data/app.db ", "/workspace/data/app.db"],
  ["/etc/app.db", null],
  ["../app.db", null],
  ["data/./app.db", null],
  ["data//app.db", null],
  ["data\\app.db", null],
  ["", null],
])("the file %j is %s in the container", (path, expected) => {
  // The root's trailing slash must not be doubled in the result.
  expect(resolveWorkspaceFilePath("/workspace/", path)).toBe(expected);
});

test("sizes are told in the largest fitting unit", () => {
  // One decimal is kept below 100 and none from there on: 1536 is 1.5 KB, 153600 is 150 KB. The
  // unit is chosen before rounding, so 1048575, at 1023.999 KB, becomes 1024 KB and not 1 MB.
  const sizes = [0, 1_023, 1_536, 153_600, 2_202_010, 1_048_575, -1];
  expect(sizes.map(formatBytes)).toEqual(["0 B", "1023 B", "1.5 KB", "150 KB", "2.1 MB", "1024 KB", "—"]);
});
