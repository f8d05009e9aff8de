import { expect, test } from "vitest";
import { containerRunnerFiles, secretDotenvDirs } from "./container-runner-files.ts";
import { dotenvQuote, testEnv } from "./dotenv-files.ts";

test.each([
  ["", "''"],
  ['a $b "c" \\', `'a $b "c" \\'`],
  ['it\'s\r\n\\ "x"', '"it\'s\\n\\\\ \\"x\\""'],
])("the dotenv value of %j", (value, quoted) => {
  expect(dotenvQuote(value)).toBe(quoted);
});

test("test runs get databases of their own", () => {
  const urls = {
    SQL: "postgres://ada:p%2F@db:5432/shop?sslmode=disable",
    SOCKET: "mysql2:///shop#x",
    TEST: "trilogy://db/shop_test",
    CACHE: "redis://db/1",
    NONE: "postgres://db",
  };
  expect(testEnv({ ...urls, NODE_ENV: "development" })).toEqual({
    ...urls,
    SQL: "postgres://ada:p%2F@db:5432/shop_test?sslmode=disable",
    SOCKET: "mysql2:///shop_test#x",
  });
});

test("apps of one folder share its dotenv files, and what a preset sets is no secret", () => {
  const place = { repoDir: null, dir: null, whenExists: null };
  const shells = {
    shared: { DB: "db", REGION: "north" },
    repos: [{ dir: null, env: { REGION: "south" } }],
    apps: [
      { ...place, name: "web", env: { KIND: "web" } },
      { ...place, name: "jobs", env: { KIND: "jobs" } },
      { ...place, name: "mail", dir: "mail", env: {}, routingOnly: true as const },
    ],
  };
  const secrets = { web: { URL: "saved", KEY: "k" }, jobs: { TOKEN: "t" } };
  const input = { shells, secrets, managed: { jobs: { URL: "preset" } }, notices: [] };
  const files = containerRunnerFiles({ ...input, baseline: new Set([".env.test.local"]) });
  const open = ["DB='db'", "REGION='south'", "KIND='jobs'"];
  const texts = files.dotenv.map(({ path, content }) => [path, ...content.trimEnd().split("\n").slice(1)]);
  expect(texts).toEqual([
    [".env", "# tarn-secret-names: KEY,TOKEN", ...open, "URL='preset'", "KEY='k'", "TOKEN='t'"],
    [".env.development.local", ...open, "URL='preset'"],
  ]);
  expect(secretDotenvDirs(files)).toEqual(["."]);
  expect(containerRunnerFiles({ ...input, baseline: null }).dotenv).toEqual([]);
});
