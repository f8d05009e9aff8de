/*
 * Runs SupabaseSync and the preset's scripts against real containers. withPreset plans the preset
 * from APPS_FILE, then starts only a database and one container that takes over the managed parts
 * of several services. The first test calls prepare again and again on one workspace, so each step
 * builds on the files the step before left. The second has prepare write setup.py, brings up a
 * database and a small gateway by hand, and then runs that script while migrations and seeds
 * change.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sleep } from "#shared/waiting.ts";
import { docker } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { serviceSandbox } from "#test/service-sandbox.ts";
import { parseAppsYaml } from "../../../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../../../definition/plan/environment-plan.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import { GENERATED_MARK } from "../runner-files/dotenv-files.ts";
import { SupabaseSync } from "./supabase-sync.ts";

const APPS_FILE = `
env: {STRIPE: wool}
services:
  base:
    preset: supabase
    version: 1
    api: {routes: same-origin, schemas: [public, shop]}
    migrations: supabase/migrations
    seed: supabase/seeds/*.sql
    functions: {path: supabase/functions, secrets: [STRIPE]}
    storage: {buckets: [{name: hats, file_size_limit: 1MiB}]}
    bindings: [{app: web, access: browser, env: {API: url}, env_file: .env}]
apps: {web: {port: 3000, startup: vite}}
`;
/**
 * The path inside the workspace container; on the host the same folder is found below
 * target.hostPath.
 */
const BASE = "/workspace/.tarn/supabase/base";

/** Answers like the stack's gateway, as far as its setup asks, and keeps what it is told of buckets. */
const GATEWAY = `
const buckets = {};
require("http").createServer(async (request, response) => {
  const body = JSON.parse(Buffer.concat(await request.toArray()).toString() || "{}");
  const [, bucket] = /^\\/storage\\/v1\\/bucket\\/?(.*)/.exec(request.url) ?? [];
  const isKnown = request.method === "POST" && body.id in buckets;
  if (bucket !== undefined && !isKnown && request.method !== "GET") buckets[bucket || body.id] = body;
  response.writeHead(isKnown ? 409 : request.headers.apikey ? 200 : 401);
  response.end(isKnown ? "The resource already exists" : JSON.stringify(buckets));
}).listen(54321);
`;

/** The preset's sandbox. One container that holds nothing stands in for the parts whose images cannot be had. */
async function withPreset() {
  // A fresh name for each call keeps runs apart, and the image is removed when the test ends.
  const image = `tarn-local/test-${randomUUID()}`;
  onTestFinished(() => void docker("rmi", image));
  const sandbox = await serviceSandbox();
  const { containers, note, runner, services, target } = sandbox;
  const put = async (path: string, text: string) => {
    const file = join(target.hostPath, path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
  };
  await put("supabase/functions/greet/index.ts", "hello");
  await put(".env", "OWN=1\nAPI=old");
  const planned = environmentPlan([{ dir: null, config: parseAppsYaml(APPS_FILE) }], {
    preset: { projectId: "hats", master: "0".repeat(64), injected: { TARN_ENVIRONMENT_URL: "https://hats.test/x" } },
  });
  const run = new Map(planned.services.run.map((service) => [service.name, service]));
  const db = { ...run.get("base-db")!, image: "test/postgres:15" };
  // Empty readyPorts, because nothing in this container listens where the real gateway would.
  const part = { ...run.get("base-gateway")!, image, env: {}, readyPorts: [] };
  const of = (name: string) => run.get(name)!.managed!;
  // Keeps the functions recipe but swaps its base image and drops its CMD, so the base image's own
  // command keeps the container running.
  const recipe = of("base-functions")
    .dockerfile!.replace(/^FROM .*/, "FROM test/redis:7\nUSER root")
    .replace(/^CMD .*/m, "");
  // Certificate target, settings and function sources come from three different services, so a
  // single container takes prepare through both the settings and the certificate branch.
  part.managed = {
    dockerfile: recipe,
    caTarget: of("base-gateway").caTarget!,
    envSource: of("base-auth").envSource!,
    envTarget: "/data/runtime.env",
    source: of("base-functions").source!,
    sourceTarget: "/data/functions",
  };
  // The managed files stay those of the whole preset; only the services to run are cut down to
  // two.
  const plan = { ...planned, services: { ...planned.services, run: [db, part] } };
  await services.ensure(target, plan.services, "all");
  const inPart = async (script: string) => (await containers.run(target, part.name, script)).stdout;
  // Run by hand, since this container does not start as the gateway does. prepare waits for the
  // gateway's certificate and logs a failure if it does not appear.
  await inPart(sandboxFile("definition/supabase/images/gateway/start.sh"));
  const sync = new SupabaseSync({ docker: runner, containers, sleep, log: note });
  // The line break before the closing brace lets a script end with a heredoc terminator. Errors
  // are merged into the output, so comparing the text also catches them.
  const shell = (script: string) => docker("exec", target.container, "bash", "-c", `{ ${script}\n} 2>&1`);
  return { ...sandbox, db, inPart, plan, put, shell, sync };
}

describeWith("a Docker engine", "a Supabase preset", () => {
  test("has its files, settings and functions where they belong", async () => {
    const { inPart, log, plan, put, shell, sync, target } = await withPreset();
    expect(await inPart("cat /home/deno/tarn-main/index.ts")).toContain("Deno.serve");
    shell("git init -q");
    await sync.prepare(target, plan);
    expect(log).toEqual([]);
    // The old API line is replaced and OWN is kept. The injected address ends in /x, but only its
    // origin is written.
    expect(await readFile(join(target.hostPath, ".env"), "utf8")).toBe('OWN=1\nAPI="https://hats.test"\n');
    // An untracked file would be listed here, so empty output means that git ignores .env.
    expect(shell("git status --porcelain --untracked-files=all -- .env")).toBe("");
    expect(shell(`openssl verify -CAfile ${BASE}/ca.pem ${BASE}/ca.pem; stat -c %a ${BASE}/outputs.json`)).toMatch(
      /ca\.pem: OK\n600$/,
    );
    expect(await inPart(". /data/runtime.env; echo $GOTRUE_SITE_URL; cat /data/functions/greet/index.ts")).toBe(
      "https://hats.test\nhello",
    );

    // The time on /proc/1 stands for the start of the container's main process, so a restart
    // changes the text even if the function does not.
    const started = () => inPart("stat -c %Y /proc/1; cat /data/functions/greet/index.ts");
    const before = await started();
    await sync.prepare(target, plan);
    // Settings and sources have the digests noted at the last copy, so prepare returns before it
    // copies or restarts.
    expect(await started()).toBe(before);
    await put("supabase/functions/greet/index.ts", "hello again");
    await sync.prepare(target, plan);
    expect(await started()).toMatch(/hello again$/);

    // Reading the sources refuses a link. prepare still resolves and reports it as a single log
    // line.
    await symlink("/etc/passwd", join(target.hostPath, "supabase/functions/secret"));
    await sync.prepare(target, plan);
    expect(log).toEqual([expect.stringContaining("must be regular files and directories")]);
    // Without a managed part, prepare writes empty lists, which takes the variable out of .env and
    // removes the bindings file.
    await sync.prepare(target, { ...plan, managed: null });
    expect(await readFile(join(target.hostPath, ".env"), "utf8")).toBe("OWN=1\n");
    expect(shell("ls .tarn")).toBe("supabase");

    // What the sandbox generates for the app holds the variables, too.
    const generated = `${GENERATED_MARK}\nAPI='https://hats.test'\nKEY='saved'\n`;
    // A missing file is made with the mark and the variable. One that already holds the same value
    // stays as it is, down to its single quotes and its KEY.
    for (const [before, after] of [
      [null, `${GENERATED_MARK}\nAPI="https://hats.test"\n`],
      [generated, generated],
    ] as const) {
      if (before === null) shell("rm .env");
      else await put(".env", before);
      // The link still spoils the function sources here, but the files are written in an earlier
      // attempt of their own, so .env is up to date.
      await sync.prepare(target, plan);
      expect(await readFile(join(target.hostPath, ".env"), "utf8")).toBe(after);
    }
  });

  test("sets up its database once, and tells what changed since", async () => {
    const { plan, put, shell, sync, target } = await withPreset();
    // The apostrophe tries the quoting of file names. The emptied search_path, and the role set in
    // the next migration, must not carry over: the seed names hats without a schema.
    await put("supabase/migrations/1 it's.sql", "set search_path = ''; create table public.hats (name text)");
    await put("supabase/migrations/2.sql", "create schema shop; set role nobody;");
    await put("supabase/seeds/a.sql", "insert into hats values ('wool');");
    await sync.prepare(target, plan);
    docker("exec", "-d", target.container, "node", "-e", GATEWAY);

    const secret = JSON.parse(await readFile(join(target.hostPath, ".tarn/supabase/base/outputs.json"), "utf8"));
    // The quoted heredoc marker keeps the shell from expanding anything in the SQL, and -At prints
    // bare values without headings.
    const psql = (sql: string) => shell(`psql -At ${secret.database_url} <<'SQL'\n${sql}\nSQL`);
    await expect.poll(() => psql("select 1")).toBe("1");
    psql("create role authenticator; create role supabase_auth_admin; create role supabase_storage_admin;");
    // The second migration switches to this role, so it has to exist before setup runs.
    psql("create role nobody;");
    const init = sandboxFile("definition/supabase/images/db/init.sql");
    // The secret holds an apostrophe to show that init.sql quotes it. Empty output means that no
    // statement failed or warned.
    expect(
      shell(`export POSTGRES_PASSWORD=${new URL(secret.database_url).password} JWT_SECRET="it's"
psql -q -v ON_ERROR_STOP=1 ${secret.database_url} <<'SQL'\n${init}\nSQL`),
    ).toBe("");
    expect(psql("select current_setting('app.settings.jwt_secret')")).toBe("it's");

    // The exit code is printed last, so the patterns below can end in 1 for a failed setup.
    const setUp = () => shell(`python3 ${BASE}/setup.py; echo $?`);
    const ready =
      "Supabase ready: REST (public, shop), Auth, Storage; migrations, seeds and buckets applied; email inbox http://127.0.0.1:54329";
    // Two setups at once must both succeed, and the single wool row below shows that the seed ran
    // only once between them.
    expect(shell(`python3 ${BASE}/setup.py & python3 ${BASE}/setup.py; wait`)).toBe(`${ready}\n${ready}`);
    expect(psql("select * from hats; select setconfig from pg_db_role_setting where setrole <> 0")).toBe(
      'wool\n{"pgrst.db_schemas=public, shop"}',
    );
    // 1MiB from the apps file arrives as 1024 * 1024 = 1048576 bytes.
    expect(shell("curl -s -H 'apikey: x' localhost:54321")).toContain('"file_size_limit":1048576');

    await put("supabase/seeds/a.sql", "insert into hats values ('silk');");
    // A changed seed only brings a warning; it is not run again.
    expect(setUp()).toMatch(/WARNING: {2}Supabase seed supabase\/seeds\/a\.sql changed after it ran/);
    await put("supabase/migrations/3.sql", "create table half (a int); select nothing;");
    // The table made before the failing statement must go with it, which the last check of this
    // test confirms.
    expect(setUp()).toMatch(/3\.sql:1: ERROR: {2}column "nothing" does not exist.*\n1$/s);
    await put("supabase/migrations/2.sql", "");
    // The second migration has been applied already, so a changed text stops setup with exit code
    // 1.
    expect(setUp()).toMatch(/Applied Supabase migration changed; add a new migration\nDETAIL: {2}2\.sql.*\n1$/s);
    // One row means that silk was never inserted, and the empty second column is a null: the table
    // half does not exist.
    expect(psql("select count(*), to_regclass('half') from hats")).toBe("1|");
  });
});
