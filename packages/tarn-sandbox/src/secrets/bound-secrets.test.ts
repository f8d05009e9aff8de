import { expect, test } from "vitest";
import { parseAppsYaml } from "../definition/parse-apps-yaml.ts";
import type { SecretPayload } from "./bound-secrets.ts";
import { resolveSecretBindings } from "./bound-secrets.ts";
import { expandTemplateEnvContext } from "./connection-env.ts";
import { parseDotEnvContent, resolveEnvTemplate, resolveEnvTemplates } from "./env-templates.ts";

test("a dotenv text, as people write it", () => {
  const text = [
    "# what the API needs",
    "export A = one two # a comment",
    "B=ab#cd",
    "C='it''s'",
    "D='a # b' # c",
    'E="line\\nnext \\"quoted\\""',
    'KEY="-----BEGIN',
    "two",
    '-----END"\r',
    "EMPTY=",
    "not an assignment",
    "no.variable=1",
    'URL: {{ DOMAIN | default("x # y") }}/a',
    "ERB=<%= ENV.fetch('X', 'a\nb') %>",
    "OPEN='never closed",
    "LAST=1",
  ].join("\n");
  expect(parseDotEnvContent(text)).toEqual({
    A: "one two",
    B: "ab#cd",
    C: "'it''s'",
    D: "a # b",
    E: 'line\nnext "quoted"',
    KEY: "-----BEGIN\ntwo\n-----END",
    EMPTY: "",
    URL: '{{ DOMAIN | default("x # y") }}/a',
    ERB: "<%= ENV.fetch('X', 'a\nb') %>",
    OPEN: "'never closed",
    LAST: "1",
  });
});

test.each([
  ["<%= ENV.fetch('EMPTY', 'x') %>|<%= ENV.fetch(\"NONE\", \"#{A}-x\") %>|<%= ENV.fetch('NONE') %>", "|a-x|"],
  ["<%= ENV['NONE'] || OFF || \"a || #{env.A}\" %>", "a || a"],
  ["{{ OFF | default('#{A}') }}{{ A | default('x') }}", "aa"],
  ["{{ OFF or secrets.A }}{{ NONE or 'x y' }}", "ax y"],
  ['{{ injected["A"] }}{{ tarn.A }}{{ tarn.NONE }}{{ "x" }}', "aax"],
  ["k7{{Qx9}}z{{ -1.5 }}{{ other.A }}<%= f(1) %>", "k7{{Qx9}}z{{ -1.5 }}{{ other.A }}<%= f(1) %>"],
  ["{{ NESTED }}", "a"],
  ["${A} {{ open", "${A} {{ open"],
])("the expressions of %s", (value, rendered) => {
  expect(resolveEnvTemplate(value, { A: "a", EMPTY: "", OFF: "False", NESTED: "{{ A }}" })).toBe(rendered);
});

test("values refer to each other and to the variable that they replace, but never without end", () => {
  const values = { URL: "{{ HOST }}/{{ URL }}", HOST: "{{ NAME }}.test", NAME: "shop", A: "{{ B }}", B: "{{ A }}" };
  expect(resolveEnvTemplates(values, { URL: "outer" })).toMatchObject({ URL: "shop.test/outer", HOST: "shop.test" });
  const circle = { A: "{{ B }}", B: "{{ C }}".repeat(50), C: "{{ B }}".repeat(50) };
  expect(() => resolveEnvTemplates(circle, {})).toThrow("without end");
});

test("what an address consists of is known by itself", () => {
  const context = expandTemplateEnvContext({
    DATABASE_URL: "postgres://ada:p%40ss%25@db/main/x",
    REDIS_URL: "redis://cache",
    OTHER_URL: "https://user:100%@host.test",
    REDIS_HOST: "own",
    PLAIN: "a://",
  });
  expect(context).toMatchObject({
    DATABASE_HOST: "db",
    DATABASE_PORT: "5432",
    DATABASE_USER: "ada",
    DATABASE_PASSWORD: "p@ss%",
    DB_NAME: "main",
    DB_PASSWORD: "p@ss%",
    REDIS_HOST: "own",
    REDIS_PORT: "6379",
    OTHER_PASSWORD: "100%",
  });
});

const config = parseAppsYaml(`
secrets_from: {source: 1password, item: shared, as: note}
env: {REGION: north, SITE: "https://{{ tarn.DOMAIN }}"}
services: {db: {image: postgres, connection_env: {DATABASE_URL: "postgres://app:p%40ss@db:5432/app"}}}
apps:
  my-web: {port: 3000, secrets_from: [{source: 1password, item: one, as: fields}, {source: 1password, item: two, as: fields}]}
`);

function resolve(items: Record<string, SecretPayload | null>) {
  const repos = [
    { key: ".", name: "shop", config },
    { key: "shop", name: "shop", config: parseAppsYaml("secrets_from: {source: 1password, item: own, as: note}") },
  ];
  return resolveSecretBindings(repos, { DOMAIN: "fork.test" }, async ({ item }) => items[item] ?? null);
}

test("bound items give their variables to the repository or the app that names them", async () => {
  const bound = await resolve({
    shared: {
      kind: "dotenv",
      text: "SQL=db={{ DB_HOST }} password={{ DATABASE_PASSWORD }} {{ REGION }}\nLOGIN={{ SITE }}/in\nKEY=repo",
    },
    one: { kind: "values", values: { KEY: "app", SELF: "{{ DOMAIN }}:{{ PORT }}/{{ APP_NAME }}", "no name": "x" } },
    two: { kind: "values", values: { KEY: "app" } },
    own: { kind: "dotenv", text: "KEY=other" },
  });
  expect(bound).toEqual({
    ".": {
      repo: { SQL: "db=db password=p@ss north", LOGIN: "https://fork.test/in", KEY: "repo" },
      apps: { "my-web": { KEY: "app", SELF: "fork.test:3000/my-web" } },
    },
    shop: { repo: { KEY: "other" }, apps: {} },
  });
});

test("items that contradict each other give nothing", async () => {
  const values = (KEY: string): SecretPayload => ({ kind: "values", values: { KEY } });
  await expect(resolve({ one: values("a"), two: values("b") })).rejects.toThrow(
    'Conflicting value for env var "KEY" from secret source "two".',
  );
});
