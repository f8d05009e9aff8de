/*
 * Checks what becomes of a declared Supabase preset, from YAML text through `parseAppsYaml` to the
 * finished environment plan. `plan` builds the repositories from text, and the tests look at the
 * plan with and without a known preview address, the precedence of bound variables, the keys of
 * each project and the declarations that must be refused. `FULL` switches on the optional parts
 * and goes with `WEB`, whose app its bindings name.
 */
import { expect, test } from "vitest";
import { parseAppsYaml } from "../parse-apps-yaml.ts";
import { launchAppEnv } from "../plan/env-layers.ts";
import type { PlanOptions } from "../plan/environment-plan.ts";
import { environmentPlan } from "../plan/environment-plan.ts";
import { l2Config } from "../plan/l2-config.ts";

const preset = { projectId: "hats", master: "0".repeat(64) };
const domain = { TARN_ENVIRONMENT_URL: "https://hats.test/", DOMAIN: "hats.test" };

/** The root's repository, which declares the preset with these settings, and others by their folders. */
function plan(settings: string, others: Record<string, string> = {}, options: PlanOptions = { preset }) {
  // Text given under `.` follows the preset's line in one YAML document, and the entry for `.`
  // below replaces the caller's.
  const root = `services: {base: {preset: supabase, version: 1, ${settings}}}\n${others["."] ?? ""}`;
  const texts = Object.entries({ ...others, ".": root });
  const repos = texts.map(([dir, text]) => ({ dir: dir === "." ? null : dir, config: parseAppsYaml(text) }));
  return environmentPlan(repos, options);
}

/**
 * `SITE` is a template, so its final value depends on the injected `DOMAIN`; `URL: own` is there
 * to be overridden by the binding.
 */
const WEB =
  'setup: make\nenv: {STRIPE: wool, SITE: "{{ tarn.DOMAIN }}"}\napps: {web: {port: 3000, startup: vite, env: {URL: own}}}';
const FULL = `api: {routes: same-origin}, realtime: true, functions: {path: functions, secrets: [STRIPE, SITE, GONE]},
  auth: {site_url: "{{ tarn.TARN_ENVIRONMENT_URL }}home", redirect_urls: ["https://{{ tarn.DOMAIN }}/*", "app://x"],
    phone: {test_otp: {"+4912345678": "123456"}}, hooks: {custom_access_token: "pg-functions://postgres/public/hook"}},
  bindings: [{app: web, access: browser, env: {URL: url}, env_file: .env.local}, {app: web, access: server, env: {KEY: service_role_key}}]`;

test("one service stands for a whole stack, which needs no new containers once its preview is known", () => {
  const declared = plan(FULL, { ".": WEB });
  expect(declared.services.notRun).toEqual([]);
  expect(
    declared.services.run.map(({ image, name, readyPorts }) => [name, readyPorts[0], image.split(":")[0]]),
  ).toEqual([
    ["base-db", 54322, "tarn-local/supabase-db"],
    ["base-rest", 54324, "postgrest/postgrest"],
    ["base-auth", 54325, "tarn-local/supabase-auth"],
    ["base-storage", 54326, "tarn-local/supabase-storage"],
    ["base-mail", 54329, "axllent/mailpit"],
    ["base-realtime", 54330, "supabase/realtime"],
    ["base-functions", 54327, "tarn-local/supabase-functions"],
    ["base-gateway", 54321, "tarn-local/supabase-gateway"],
  ]);
  expect(declared.services.run[2]!.env).toMatchObject({
    GOTRUE_SMS_TEST_OTP: "4912345678:123456",
    GOTRUE_HOOK_CUSTOM_ACCESS_TOKEN_URI: "pg-functions://postgres/public/hook",
    GOTRUE_SITE_URL: "http://127.0.0.1:54321",
    GOTRUE_URI_ALLOW_LIST: "http://localhost:*/**,http://127.0.0.1:*/**,app://x",
  });
  expect(declared.repos[0]!.setup).toEqual(["python3 /workspace/.tarn/supabase/base/setup.py", "make"]);
  expect(declared.ports).toEqual([3000, 54321, 54329]);
  expect(declared.shells.apps.filter(({ routingOnly }) => routingOnly).map(({ name }) => name)).toEqual([
    "base-api",
    "base-mail",
  ]);
  expect(declared.notices).toEqual(["Supabase function credential GONE is not configured in its repo environment."]);
  expect(declared.secrets[0]!.apps.map(({ name }) => name)).toEqual(["web"]);

  const runtime = plan(FULL, { ".": WEB }, { domain, preset: { ...preset, injected: domain } });
  // The preview's address travels in managed files instead of the container settings; were it in
  // `environment`, the services would differ here.
  expect(runtime.services.run).toEqual(declared.services.run);
  const content = (name: string) => runtime.managed!.files.find(({ path }) => path.endsWith(name))!.content;
  // The allow list comes out quoted, the plain addresses do not, and the redirect that was dropped
  // above is now rendered.
  expect(content("/auth.env")).toBe(
    "GOTRUE_SITE_URL=https://hats.test/home\n" +
      "GOTRUE_URI_ALLOW_LIST='https://hats.test/**,http://localhost:*/**,http://127.0.0.1:*/**,https://hats.test/*,app://x'\n" +
      "API_EXTERNAL_URL=https://hats.test/auth/v1\n",
  );
  expect(JSON.parse(content("/function-env.json"))).toEqual({ STRIPE: "wool", SITE: "hats.test" });
  // The server binding names no `env_file`, so its key is not in here.
  expect(runtime.managed!.envFiles).toEqual([{ path: "/workspace/.env.local", values: { URL: "https://hats.test" } }]);
});

test("what the preset sets for an app wins over everything else", () => {
  const { apps, managedAppEnv } = plan(FULL, { ".": WEB });
  // Both bindings of `web` end up in one record. A JWT starts with `ey` because that is how
  // base64url writes the opening `{"`.
  expect(managedAppEnv).toEqual({ web: { URL: "http://127.0.0.1:54321", KEY: expect.stringMatching(/^ey/) } });
  expect(apps[0]!.env).toMatchObject(managedAppEnv!["web"]!);
  // `URL` is both saved and bound, and the bound value wins; `OWN` is just saved and stays.
  expect(launchAppEnv(apps[0]!.env, { URL: "saved", OWN: "saved" }, managedAppEnv!["web"])).toMatchObject({
    URL: "http://127.0.0.1:54321",
    OWN: "saved",
  });
});

test("every project has keys of its own, and its own image changes with them", () => {
  // The repeated `hats` shows that the keys are derived and not drawn at random, which would make
  // the first two configurations differ.
  const [one, same, other] = ["hats", "hats", "gloves"].map((projectId) =>
    JSON.stringify(l2Config(plan("", {}, { preset: { ...preset, projectId } }))),
  );
  expect(one).toBe(same);
  expect(one).not.toBe(other);
});

const server = (app: string) => `bindings: [{app: ${app}, access: server, env: {URL: url}}]`;
const browser = `api: {routes: same-origin}, bindings: [{app: web, access: browser, env: {URL: url}}]`;

// Each reason becomes part of a pattern. `BASE-db` collides despite its case, and 54330 is
// reserved only because that row turns realtime on.
test.each<[settings: string, others: Record<string, string>, reason: string]>([
  ["", { api: "services: {second: {preset: supabase, version: 1}}" }, "Declare one Supabase preset per project"],
  ["", { api: "services: {BASE-db: {image: a}}" }, "generated service name collides"],
  ["", { api: 'services: {db: {image: a, ports: ["54322:5432"]}}' }, "reserves ports 54321–54329"],
  ["realtime: true", { ".": "apps: {web: {port: 1, hmr_port: 54330}}" }, "reserves ports"],
  [server("web"), {}, "binding app web does not exist"],
  [server("web"), { ".": WEB, api: WEB }, "binding app web is ambiguous across repos"],
  [browser, { ".": "apps: {web: {port: 1, routes: [{prefix: web}]}}" }, "require an app on the root preview origin"],
  ["api: {routes: same-origin}", { ".": "apps: {base-api: {port: 1}}" }, "API app base-api already exists"],
  [
    "",
    { api: "apps: {web: {port: 1, routes: [{prefix: supabase-mail}]}}" },
    "route prefix supabase-mail already exists",
  ],
])("a stack with {%s} beside %j does not run", (settings, others, reason) => {
  const { apps, managed, services } = plan(settings, others);
  // A refusal does not throw out of `plan`: it is reported as a service that was not run, and
  // neither managed files nor the mail app are left behind.
  expect(services.notRun.map((service) => service.reason)).toContainEqual(
    expect.stringMatching(new RegExp(`^The Supabase preset was not run: .*${reason}`)),
  );
  expect([managed, apps.some(({ name }) => name === "base-mail")]).toEqual([null, false]);
});
