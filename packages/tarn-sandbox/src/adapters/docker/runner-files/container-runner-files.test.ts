/*
 * Pins down the text of generated dotenv files: how one value is quoted, what changes for test
 * runs, and what several apps in one folder end up with. The first two tests call the helpers of
 * dotenv-files.ts with plain values. The last one goes the whole way from shells, saved secrets
 * and preset values to finished files, then hands those to secretDotenvDirs.
 */
import { expect, test } from "vitest";
import { containerRunnerFiles, secretDotenvDirs } from "./container-runner-files.ts";
import { dotenvQuote, testEnv } from "./dotenv-files.ts";

test.each([
  ["", "''"],
  ['a $b "c" \\', `'a $b "c" \\'`],
  ['it\'s\r\n\\ "x"', '"it\'s\\n\\\\ \\"x\\""'],
  [
    '{\n  "key": "it\'s\\n",\n  "id": 12345678901234567890\n}',
    `'{   "key": "it\\u0027s\\n",   "id": 12345678901234567890 }'`,
  ],
])("the dotenv value of %j", (value, quoted) => {
  expect(dotenvQuote(value)).toBe(quoted);
});

test("test runs get databases of their own", () => {
  const urls = {
    SQL: "postgres://ada:p%2F@db:5432/shop?sslmode=disable",
    SOCKET: "mysql2:///shop#x",
    TEST: "trilogy://db/shop_test",
    MONGO: "mongodb+srv://ada:p@db/shop?authSource=admin",
    DRIVER: "postgresql+psycopg://db/shop",
    JDBC: "jdbc:mariadb://db/shop",
    CACHE: "redis://db/1",
    NONE: "postgres://db",
  };
  // TEST already ends in _test, CACHE is a Redis address and NONE names no database, so these
  // three stay as they are. NODE_ENV is gone from the result.
  expect(testEnv({ ...urls, NODE_ENV: "development" })).toEqual({
    ...urls,
    SQL: "postgres://ada:p%2F@db:5432/shop_test?sslmode=disable",
    SOCKET: "mysql2:///shop_test#x",
    MONGO: "mongodb+srv://ada:p@db/shop_test?authSource=admin",
    DRIVER: "postgresql+psycopg://db/shop_test",
    JDBC: "jdbc:mariadb://db/shop_test",
  });
});

test("apps of one folder share its dotenv files, and what a preset sets is no secret", () => {
  const place = { repoDir: null, dir: null, whenExists: null };
  const shells = {
    shared: { DB: "db", REGION: "north" },
    repos: [{ dir: null, env: { REGION: "south" } }],
    apps: [
      { ...place, name: "web", env: { KIND: "web", MODE: "dev", PORT: "3000" } },
      { ...place, name: "jobs", env: { KIND: "jobs", MODE: "dev" } },
      { ...place, name: "mail", dir: "mail", env: {}, routingOnly: true as const },
    ],
  };
  const secrets = { web: { URL: "saved", KEY: "k" }, jobs: { TOKEN: "t" } };
  const input = { shells, secrets, managed: { jobs: { URL: "preset" } }, notices: [] };
  // URL is saved for web and preset for jobs: the preset's value wins, and the name leaves the
  // list of secrets. KIND differs between the apps and PORT belongs to one of them, so neither
  // gets into the shared files.
  const files = containerRunnerFiles({ ...input, baseline: new Set([".env.test.local"]) });
  const open = ["DB='db'", "REGION='south'", "MODE='dev'"];
  const texts = files.dotenv.map(({ path, content }) => [path, ...content.trimEnd().split("\n").slice(1)]);
  expect(texts).toEqual([
    [".env", "# tarn-secret-names: KEY,TOKEN", ...open, "URL='preset'", "KEY='k'", "TOKEN='t'"],
    [".env.development.local", ...open, "URL='preset'"],
  ]);
  expect(secretDotenvDirs(files)).toEqual(["."]);
  expect(containerRunnerFiles({ ...input, baseline: null }).dotenv).toEqual([]);
});
