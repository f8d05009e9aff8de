/*
 * Drives the reader of apps files from outside: YAML text goes in, and a config, a list of ignored
 * settings or a refusal comes out. Accepted texts are compared with the config they yield. Refused
 * ones go through `refusalOf`, which returns the message, and tables of texts and messages cover
 * the rules one by one. Further tests cover the line that a refusal tells, hostile YAML, anchors,
 * the older secret keys, the desktop and the Supabase preset.
 */
import { expect, test } from "vitest";
import { processorTime } from "#test/processor-time.ts";
import type { AppsConfig } from "./apps-config.ts";
import { emptyConfig } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { contentTag } from "./desktop-image.ts";
import { parseAppsYaml, parseAppsYamlForSave } from "./parse-apps-yaml.ts";

const app = (settings: string) => `apps: {web: {${settings}}}`;
/**
 * The service has an image already, so that a refusal comes from the settings under test and not
 * from a missing image.
 */
const service = (settings: string) => `services: {db: {image: postgres, ${settings}}}`;
/**
 * The same for a service by preset. It has no image, because the preset refuses that key.
 */
const preset = (settings: string) => `services: {db: {preset: supabase, version: 1, ${settings}}}`;
/**
 * Gives undefined when the config has no app `desktop-view`, and its list of routes otherwise.
 */
const desktopView = (config: AppsConfig) => config.apps.find(({ name }) => name === "desktop-view")?.routes;

/**
 * What the parser yields for a service that sets nothing but its image. Expectations spread it and
 * override just the fields that their text sets, so a new default field has to be added here.
 */
const plainService = (name: string, image: string) => ({
  name,
  image,
  environment: {},
  ports: [],
  connectionEnv: {},
  healthcheck: null,
  options: null,
});
/**
 * What `apps: {name: {}}` yields. `rewriteHost` and `needs` are missing on purpose: `toEqual`
 * treats a missing key like an undefined one, so an app that sets neither may not come out with a
 * value such as false or an empty list.
 */
const plainApp = (name: string) => ({
  name,
  dirPath: null,
  whenExists: null,
  port: null,
  hmrPort: null,
  routes: [],
  env: {},
  setup: [],
  startup: [],
  health: [],
  secretsFrom: [],
  secrets: {},
});

/**
 * Gives the message with which a text is refused. It reads the text for saving, because that way
 * covers every refusal of plain reading and the ignored tool versions too.
 */
function refusalOf(text: string): string {
  try {
    parseAppsYamlForSave(text);
  } catch (error) {
    // Just the parser's own refusals count as a result. Another error, say a TypeError from a bug
    // in the parser, is thrown on and fails the test with its own stack.
    if (error instanceof AppsYamlError) return error.message;
    throw error;
  }
  // An accepted text gives an empty message. No table expects one, so a text that should be
  // refused but isn't fails its comparison.
  return "";
}

// One text that uses nearly all settings at once, in both spellings and with untidy spaces,
// slashes and duplicates, so that the expected config shows how each is normalized.
test("a whole apps file", () => {
  // Several values are here for what they'd lose as numbers: 1.50 its last zero, 010 its first
  // one, 1096123456789012345 its last digits, as it lies beyond 2^53, and 1234567e8 its spelling,
  // also when it comes through an alias. The keys `start_period` and `startPeriod` name one
  // setting, and the second wins with 2s.
  const text = `
tools:
  - nodejs_22
  - run: " apt-get install -y jq "
  - pnpm@9@x
  - nodejs_22
  - run: apt-get install -y jq
language_servers: [ruby, ruby, go]
env: {FLAG: true, N: 1.50, ID: 1096123456789012345, OCTAL: 010, COMMIT: &commit 1234567e8, __proto__: kept}
setup: ""
secrets: [API_KEY]
secrets_from: {source: 1password, item: " backend ", as: fields}
excluded: {ios: {path: ./ios/, reason: " needs a Mac "}}
x-parts: {anything: 1}
services:
  postgres:
    image: " postgres:16 "
    environment: {discovery.type: single-node}
    ports: 5432
    connection_env: {DATABASE_URL: postgres://postgres:5432/app, COMMIT: *commit}
    healthcheck: {test: pg_isready, interval: " 5s ", start_period: 1s, startPeriod: 2s, retries: 0}
    options: {memory: 8192m, cpus: "4", dataPaths: [/data, /data, /a], cap_add: " cap_sys_nice "}
  search: {image: "docker.io/library/Elasticsearch:8"}
  plain: {image: valkey/valkey, options: {dataPaths: []}}
apps:
  10: {}
  web:
    dir_path: ./web/
    when: {exists: ./package.json}
    port: 3000
    hmrPort: 70000
    rewrite_host: true
    routes: [{path: /api/}, {path: //}, {prefix: Backend}, {subdomain: docs}]
    env: {API_KEY: own}
    setup: [pnpm install, pnpm build]
    startup: pnpm dev
    health: [{endpoint: /up/}, {exists: ./dist/}, {tcp: true}, {tcp: 21117}]
    secrets: {TOKEN: " from the console ", OTHER: }
    needs: [" postgres ", postgres]
`;
  // Repeated tools, commands, languages and needs come out once, in the order of their first
  // mention, while data paths come out sorted: /data, /data, /a gives /a, /data. The Elasticsearch
  // image gets a data path that the text never names, but an explicit empty list stays empty.
  // `["__proto__"]` has to be a computed key: written plainly in an object literal, it would set
  // the prototype and make no property.
  expect(parseAppsYaml(text)).toEqual({
    tools: [
      { spec: "nodejs_22", attrName: "nodejs_22", requestedVersion: null },
      { spec: "pnpm@9@x", attrName: "pnpm", requestedVersion: "9@x" },
    ],
    rootCommands: ["apt-get install -y jq"],
    languageServers: ["ruby", "go"],
    env: {
      FLAG: "true",
      N: "1.50",
      ID: "1096123456789012345",
      OCTAL: "010",
      COMMIT: "1234567e8",
      ["__proto__"]: "kept",
    },
    setup: [""],
    secretsFrom: [{ source: "1password", item: "backend", as: "fields" }],
    secrets: { API_KEY: null },
    excluded: [{ name: "ios", path: "ios", reason: "needs a Mac" }],
    services: [
      {
        ...plainService("postgres", "postgres:16"),
        environment: { "discovery.type": "single-node" },
        ports: ["5432"],
        connectionEnv: { DATABASE_URL: "postgres://postgres:5432/app", COMMIT: "1234567e8" },
        healthcheck: { test: ["pg_isready"], interval: "5s", startPeriod: "2s", retries: 0 },
        options: { memory: "8192m", cpus: "4", dataPaths: ["/a", "/data"], capAdd: ["SYS_NICE"] },
      },
      {
        ...plainService("search", "docker.io/library/Elasticsearch:8"),
        options: { dataPaths: ["/usr/share/elasticsearch/data"] },
      },
      { ...plainService("plain", "valkey/valkey"), options: { dataPaths: [] } },
    ],
    apps: [
      plainApp("10"),
      {
        ...plainApp("web"),
        dirPath: "web",
        whenExists: "package.json",
        port: 3000,
        hmrPort: 70_000,
        rewriteHost: true,
        routes: [
          { kind: "path", path: "/api" },
          { kind: "path", path: "/" },
          { kind: "prefix", prefix: "backend" },
          { kind: "subdomain", subdomain: "docs" },
        ],
        env: { API_KEY: "own" },
        setup: ["pnpm install", "pnpm build"],
        startup: ["pnpm dev"],
        health: [
          { kind: "endpoint", path: "/up" },
          { kind: "exists", path: "dist" },
          { kind: "tcp", port: null },
          { kind: "tcp", port: 21_117 },
        ],
        secrets: { TOKEN: "from the console", OTHER: null },
        needs: ["postgres"],
      },
    ],
  });
  // The same text is fine to read but not to save. The version is what follows the first @, here
  // "9@x". The index is 1, although the entry is third in the file, because the `run` entry before
  // it is not counted among the tools.
  expect(() => parseAppsYamlForSave(text)).toThrow('tools[1] "pnpm@9@x": a pnpm version may not contain spaces');
});

// The first two texts are blank and never reach the YAML reader. The other two are read, as a
// comment alone and a bare document marker, and yield null. Both ways have to end in the same
// empty config.
test.each(["", " \n", "# nothing yet\n", "---\n"])("%j declares nothing", (text) => {
  expect(parseAppsYaml(text)).toEqual(emptyConfig());
});

/**
 * Each entry is a text and the start of its refusal. Many values lie just past a limit: 8,192
 * times "é" is 16,384 bytes in UTF-8, so the added "a" makes it one byte more than 16 KB, though
 * it is only 8,193 characters. Likewise 8193m is just above 8g, and 3841 just above 3840. A prefix
 * of 33 characters breaks the limit of 32, but one of 64 is refused earlier, as no DNS label.
 */
const refusals: [text: string, message: string][] = [
  // The file
  ["- web", "tarn.apps.yml must be a YAML mapping."],
  [
    "a: 1\nb: [\n\n",
    "Not valid YAML: Flow sequence in block collection must be sufficiently indented and end with a ] at line 2, column 5",
  ],
  ["a: 1\na: 2", 'Not valid YAML: The key "a" stands twice in one mapping at line 2, column 1'],
  ["port:", 'Top-level "port" is not supported. Put app settings under apps.<name>.'],
  ["apps: [web]", "apps must be a mapping of app names to settings."],
  // Tools
  ["tools: nodejs", "tools must be a list of Nix package attributes."],
  [
    "tools: [{run: a, as: b}]",
    "tools[0] must be a Nix package attribute, or `run: <command>` for a command to run as root.",
  ],
  [
    `tools: [{run: "${"é".repeat(8_192)}a"}]`,
    "tools[0] run is too long (at most 16 KB); put a long script in the repository and call it from setup.",
  ],
  ["tools: [a, 1]", "tools[1] must be a non-empty string, or `run: <command>`."],
  ["tools: [7zip]", 'tools[0] has invalid Nix package attribute "7zip".'],
  ["tools: [pnpm@]", "tools[0] has an empty version."],
  [
    "tools: [{run: a}, python@3.12]",
    'tools[0] "python@3.12": Nix tools are chosen by attribute name, so "@3.12" would be ignored and install the default python. Use the versioned attribute instead (for example python_3_12 — check search.nixos.org for the exact name). "@version" pins only pnpm and yarn.',
  ],
  ["language_servers: ruby", "language_servers must be a list of language IDs."],
  ["language_servers: [go, Ruby]", "language_servers[1] is not a supported language server."],
  // Values
  ["env: {FOO: }", "env.FOO must be a string, number, or boolean."],
  ["env: {a.b: 1}", "env.a.b must be a valid environment variable name."],
  ["setup: [1]", "setup must be a string or a list of strings."],
  [
    "env: {KEY: a}\nsecrets: [KEY]",
    "secrets.KEY is also set in env:. Keep the value out of the config and declare it only under secrets:.",
  ],
  [
    "secrets: {VITE_KEY: }",
    "secrets.VITE_KEY: VITE_KEY starts with VITE_, which is exposed to the browser. Secrets must be server-side variables.",
  ],
  [`secrets: {KEY: ${"x".repeat(301)}}`, "secrets.KEY hint must be 300 characters or fewer."],
  ["secrets: {KEY: 1}", "secrets.KEY hint must be a string."],
  ["secrets: [1]", "secrets[0] must be a secret name."],
  [
    "secrets: [KEY]\napps: {web: {secrets: [KEY]}}",
    "KEY is declared under both secrets: and apps.web.secrets. Declare it once.",
  ],
  [
    "apps: {a: {dir_path: web, secrets: [KEY]}, b: {dir_path: ./web/, secrets: [KEY]}}",
    "KEY is declared by apps a and b, which share a working directory and one .env. Declare it once under top-level secrets: instead.",
  ],
  ["secrets_from: {source: vault}", "secrets_from.source must be one of: 1password."],
  ["secrets_from: [{source: 1password, item: a, as: b}]", 'secrets_from[0].as must be "note" or "fields".'],
  ["excluded: {ios: {reason: ' '}}", "excluded.ios.reason must say why the sandbox does not run it."],
  ["excluded: {ios: {reason: a, port: 1, env: {}}}", "excluded.ios supports only path and reason (got port, env)."],
  ["excluded: {ios: {reason: a, path: ios/../..}}", "excluded.ios.path must be a safe path relative to the repo root."],
  ["excluded: {web: {reason: a}}\napps: {web: {}}", '"web" is both an app and under excluded. Remove it from one.'],
  // Apps
  ['apps: {" ": {}}', "App names under apps must not be blank."],
  ['apps: {" web": {}}', 'Invalid app name " web". Use letters, numbers, dashes, or underscores.'],
  [`apps: {${"w".repeat(65)}: {}}`, `App name "${"w".repeat(65)}" must be 64 characters or fewer.`],
  ["apps: {web: }", "apps.web must be a YAML mapping."],
  ...['"3000"', "0", "80.5"].map((port): [string, string] => [
    app(`port: ${port}`),
    "apps.web.port must be a positive integer.",
  ]),
  [app("rewrite_host: true"), "apps.web.rewrite_host needs a declared port."],
  [app("needs: db"), "apps.web.needs must be a list of service names (use [] for none)."],
  [app("needs: [a b]"), 'apps.web.needs has "a b", which is not a service name.'],
  [app("dir_path: /srv"), "apps.web.dir_path must be relative to the repo root."],
  [app("dir_path: a/../b"), 'apps.web.dir_path must not contain ".." segments.'],
  [app("when: {exists: a, also: b}"), 'apps.web.when must contain exactly one "exists" path.'],
  [app("routes: [{path: /, prefix: a}]"), "apps.web.routes[0] must include exactly one of path, prefix, or subdomain."],
  [app("routes: [{path: }]"), "apps.web.routes[0].path must be a non-empty string."],
  [app("routes: [{path: /a b}]"), "apps.web.routes[0].path contains unsupported characters."],
  [app("routes: [{prefix: API}]"), 'apps.web.routes[0].prefix "api" is reserved.'],
  [app(`routes: [{prefix: ${"a".repeat(33)}}]`), "apps.web.routes[0].prefix must be 32 characters or fewer."],
  [app(`routes: [{prefix: ${"a".repeat(64)}}]`), "apps.web.routes[0].prefix must be a valid DNS label."],
  [
    app("routes: [{subdomain: xnode}]"),
    'apps.web.routes[0].subdomain must not start with "xn" (reserved for IDN encoding).',
  ],
  [
    app("health: [{endpoint: /}]"),
    "apps.web.health[0].endpoint requires apps.web.port (the endpoint is probed on the declared port).",
  ],
  [
    app("health: [{tcp: 0}]"),
    "apps.web.health[0].tcp must be true (probe the declared port) or a port number 1-65535.",
  ],
  [app(`health: [{exists: "it's"}]`), "apps.web.health[0].exists contains unsupported characters."],
  [app("onePasswordSourceItemId: a"), 'apps.web.secrets_from.as must be "note" or "fields".'],
  // Services
  ["services: [postgres]", "services must be a mapping of service names to settings."],
  ["services: {db: {}}", "services.db.image must be a non-empty string."],
  [service("ports: [1, true]"), "services.db.ports[1] must be a string or number."],
  [service("connectionEnv: {a.b: c}"), "services.db.connectionEnv.a.b must be a valid environment variable name."],
  [service("healthcheck: {interval: 5s}"), "services.db.healthcheck.test must not be empty."],
  [
    service("healthcheck: {test: a, interval: 5}"),
    'services.db.healthcheck.interval must be a non-empty duration string (e.g. "5s").',
  ],
  [service("healthcheck: {test: a, retries: -1}"), "services.db.healthcheck.retries must be a non-negative integer."],
  [service("options: {cpus: 2}"), "services.db.options.cpus must be a non-empty string."],
  [
    service('options: {cpus: "4.5"}'),
    "services.db.options.cpus may not exceed 4: a sandbox service shares a node with other tenants.",
  ],
  [
    service("options: {shm_size: 8193m}"),
    "services.db.options.shmSize may not exceed 8g: a sandbox service shares a node with other tenants.",
  ],
  [
    service("options: {dataPaths: [/a/../b]}"),
    "services.db.options.dataPaths must contain absolute container directories without traversal.",
  ],
  [
    service("options: {privileged: true}"),
    "services.db.options.privileged is not supported: a sandbox service shares a node with other tenants. Request the specific capability you need via capAdd instead.",
  ],
  [
    service("options: {capAdd: [SYS_ADMIN, KILL, net_admin]}"),
    "services.db.options.capAdd may not request SYS_ADMIN, net_admin. A sandbox service shares a node with other tenants, so only these are allowed: AUDIT_WRITE, CHOWN, DAC_OVERRIDE, FOWNER, FSETID, KILL, MKNOD, NET_BIND_SERVICE, NET_RAW, SETFCAP, SETGID, SETPCAP, SETUID, SYS_CHROOT, IPC_LOCK, SYS_NICE, SYS_RESOURCE.",
  ],
  // Desktop
  ["desktop: 1", "desktop must be true, false, or a mapping with provider, os, screen and view."],
  ["desktop: {size: 1}", "desktop.size is not a desktop setting. Use provider, os, screen or view."],
  ["desktop: {os: macos}", "desktop.os macos needs provider host or remote: a virtual desktop runs Linux."],
  ["desktop: {screen: 3841x2160}", "desktop.screen must be WIDTHxHEIGHT between 640x480 and 3840x2160, e.g. 1280x800."],
  [
    "desktop: {view: false}\napps: {web: {hmr_port: 6080}}",
    "apps.web uses a port the desktop needs (6000, 6080, 6090).",
  ],
];
// The pairs become objects because `$message` in the title takes a property by its name. Each case
// is thus listed under the refusal that it expects.
test.each(refusals.map(([text, message]) => ({ text, message })))("$message", ({ text, message }) => {
  // What follows tells the line.
  expect(refusalOf(text).slice(0, message.length)).toBe(message);
});

test.each([
  ["port: 3000", "", 1],
  ["tools:\n  - run: a\n\n  - jq\n  - nodejs@22", "tools[1]", 5],
  ["secrets:\n  - OK\n  - lower", "secrets.lower", 3],
  ["env:\n  A: 1\n  'B C': 2", "env.B C", 3],
  ["apps:\n  web:\n    port: 1\n    hmrPort: no", "apps.web.hmr_port", 4],
  ["apps:\n  web:\n    port: 1\n    health:\n    - exists: a\n    - endpoint: b", "apps.web.health[1].endpoint", 6],
  ["apps:\n  web: {}\n  web-2:\n    startup: {}", "apps.web-2.startup", 4],
  ["services:\n  db:\n    ports: 1", "services.db.image", 2],
  ["services:\n  db:\n    preset: supabase\n    version: 1\n    seed:\n      - ok\n      - /no", "services.db", 7],
  ["x-app: &app\n  port: no\napps:\n  web:\n    <<: *app", "apps.web.port", 4],
])("%j: the refusal tells the line", (text, start, line) => {
  const message = refusalOf(text);
  expect(message.startsWith(start)).toBe(true);
  // The pattern is tied to the end, so the line comes last, after a full stop that closes the
  // refusal itself.
  expect(message).toMatch(new RegExp(`\\. See line ${line}\\.$`));
});

// A setting that the parser doesn't know is no refusal. The config is built without it, and
// `ignored` carries a sentence for the person who wrote it.
test("what is written by the habit of other formats is told, with what to write instead", () => {
  const { ignored } = parseAppsYaml(`
    version: 3
    services: {db: {image: postgres, volumes: [data:/data], options: {memory: 1g, swap: 1g}}}
    apps: {web: {command: pnpm dev, onepassword: }}`);
  // The order is fixed: top level, then apps, then services, although the text has its services
  // before its apps. The empty `onepassword` is missing from the list, because it is an older key
  // and not an unknown one.
  expect(ignored).toEqual([
    "version is not a setting and has no effect.",
    "apps.web.command is not a setting and has no effect. Use startup.",
    "services.db.volumes is not a setting and has no effect. Use options.dataPaths.",
    "services.db.options.swap is not a setting and has no effect.",
  ]);
});

// Texts that are short or simple to write but costly to read. In the first, `a` holds 10 values
// and each of the six keys after it repeats the one before ten times, so `g` would stand for 10^7
// values. The next two repeat one scalar of 100,000 characters 11 times, which shows that the
// length of values counts and not just their number. The nesting cases have both unclosed brackets
// and well-formed ones, 100 deep.
test.each([
  [
    "a: &a [x, x, x, x, x, x, x, x, x, x]\n" +
      [..."bcdefg"]
        .map((key, index) => {
          // The alias is always the letter before the key: `b` at index 0 repeats `*a`, and `g` at
          // index 5 repeats `*f`.
          const alias = `*${"abcdef"[index]}`;
          return `${key}: &${key} [${Array(10).fill(alias).join(", ")}]\n`;
        })
        .join(""),
    "Aliases repeat too much",
  ],
  ...["x", "9"].map((character) => [
    `a: &a ${character.repeat(100_000)}\nb: [${"*a, ".repeat(11)}]`,
    "Aliases repeat too much",
  ]),
  ["a: &a {b: *a}", "The alias *a stands for nothing before it"],
  ["[".repeat(100_000), "Nested too deeply"],
  [`a: ${"[".repeat(100)}${"]".repeat(100)}`, "Nested too deeply"],
  ["a: }".repeat(50_000), "Unexpected flow-map-end token"],
])("a hostile text is refused soon (%#)", (text, reason) => {
  // The check of the message lies inside the measured function, so a single reading proves both
  // the reason and the time.
  const refuse = () => expect(() => parseAppsYaml(text)).toThrow(`Not valid YAML: ${reason}`);
  // Read carelessly, the last of them takes half a minute.
  expect(processorTime(refuse)).toBeLessThan(10_000);
});

test("the version of YAML that a text names changes no value", () => {
  // Under the rules of YAML 1.1, `yes` would be a boolean, 1:30 the number 90 in base 60, and
  // 2001-01-01 a date. All three have to stay the text that was written.
  const env = { DAY: "2001-01-01", FLAG: "yes", TIME: "1:30" };
  expect(parseAppsYaml("%YAML 1.1\n---\nenv: {DAY: 2001-01-01, FLAG: yes, TIME: 1:30}").env).toEqual(env);
});

test("anchors and merged mappings save writing the same again", () => {
  // `web` merges the anchor and sets a port of its own, which wins over the merged 3000. `api` is
  // the anchored mapping itself. `x-common` holds the shared part at the top level without being
  // refused.
  const config = parseAppsYaml(`
    x-common: &common {env: {MODE: dev}, port: 3000}
    apps: {web: {<<: *common, port: 4000}, api: *common}`);
  expect(config.apps).toMatchObject([
    { name: "web", port: 4000, env: { MODE: "dev" } },
    { name: "api", port: 3000 },
  ]);
});

// The first case has the nested form, whose type `item` becomes `fields`. The second names neither
// item nor type and so makes no binding. The third has the flat keys in two spellings beside a
// `secrets_from`, and their binding follows the one that is there.
test.each([
  ["onepassword: {source_type: item, source_item_id: backend-dev}", [["backend-dev", "fields"]]],
  ["onepassword:", []],
  [
    "secrets_from: {source: 1password, item: first, as: note}\nonepassword_source_type: note\nonePasswordSourceItemId: second",
    [
      ["first", "note"],
      ["second", "note"],
    ],
  ],
])("older keys of secrets: %s", (text, bindings) => {
  // Each expected pair is an item and its `as`. The source is the same for all, so it is added
  // here.
  expect(parseAppsYaml(text).secretsFrom).toEqual(bindings.map(([item, as]) => ({ source: "1password", item, as })));
});

test("a virtual desktop adds its service, and an app that leads the preview to it", () => {
  // With nothing but `true`, the desktop takes its defaults, among them the screen of 1280x800
  // that the service gets in its environment.
  const alone = parseAppsYaml("desktop: true");
  expect(alone.services).toMatchObject([{ name: "desktop", environment: { DESKTOP_GEOMETRY: "1280x800" } }]);
  expect(alone.services[0]!.image).toMatch(/^tarn\/desktop-sidecar:[0-9a-f]{16}$/);
  // The pattern above accepts any 16 hex digits. This pins the tag of a known input, so that a
  // change in how tags are computed shows up.
  expect(contentTag("a").slice(0, 8)).toBe("e40c292c");
  // With no other app, the desktop takes the root path of the preview. As soon as `web` has a
  // port, it gives way and moves to the prefix `desktop`.
  expect(desktopView(alone)).toEqual([{ kind: "path", path: "/" }]);
  expect(desktopView(parseAppsYaml("desktop: true\napps: {web: {port: 1}}"))).toEqual([
    { kind: "prefix", prefix: "desktop" },
  ]);
  // Without a view, no app is added. With the provider `host`, no service is either, and macos is
  // accepted, which a virtual desktop refuses.
  expect(parseAppsYaml("desktop: {view: false}").apps).toEqual([]);
  expect(parseAppsYaml("desktop: {provider: host, os: macos}")).toMatchObject({ apps: [], services: [] });
});

test("the Supabase preset", () => {
  // The preset's settings are kept under `supabase` of the service, which is the only one in this
  // file.
  const supabase = (settings: string) => parseAppsYaml(preset(settings)).services[0]!.supabase;
  // A preset without further settings: these are the defaults that it fills in. `toEqual` also
  // makes sure that no seed, api or auth turns up unasked.
  expect(supabase("")).toEqual({
    preset: "supabase",
    version: 1,
    realtime: false,
    storage: { buckets: [] },
    bindings: [],
  });
  // A unit of kb counts in thousands and MiB in powers of two: 1.5kb is 1,500 bytes, and 50MiB is
  // 50 × 1,024 × 1,024 = 52,428,800. A single seed becomes a list, `auto_confirm` is true without
  // being set, and the code "000123" keeps its zeros.
  expect(
    supabase(`
      seed: supabase/seeds/*.sql,
      api: {routes: same-origin, schemas: [app_schema]},
      storage: {buckets: [{name: a, file_size_limit: 1.5kb}, {name: b, file_size_limit: 50MiB}]},
      auth: {site_url: "{{ tarn.TARN_ENVIRONMENT_URL }}/in", redirect_urls: ["https://a.example/**"], phone: {test_otp: {+15550100100: "000123"}}},
      bindings: [{app: web, access: browser, env: {VITE_KEY: anon_key}}, {app: web, access: server, env: {DATABASE_URL: database_url}}]`),
  ).toMatchObject({
    seed: ["supabase/seeds/*.sql"],
    storage: { buckets: [{ file_size_limit: 1_500 }, { file_size_limit: 52_428_800 }] },
    auth: { auto_confirm: true, phone: { test_otp: { "+15550100100": "000123" } } },
  });
});

// Each case has the settings and the issues they raise. Several issues are told together, joined
// by semicolons, as with the site URL and its redirects. The generated cases show that a
// privileged output is refused for variables with the prefixes VITE_, REACT_APP_ and GATSBY_,
// whatever follows the prefix.
test.each([
  ["migrations: ../migrations", "migrations: must be a relative path without parent traversal"],
  [
    "seed: seeds/*/a.sql",
    "seed: must be a relative path (a * glob is allowed in the file name) without parent traversal",
  ],
  ["api: {schemas: [pg_catalog]}", "api.schemas.0: is a platform schema and cannot be exposed through the REST API"],
  [
    "storage: {buckets: [{name: a, file_size_limit: 5 apples}]}",
    "storage.buckets.0.file_size_limit: must be bytes or a size like 50MiB",
  ],
  [
    "auth: {site_url: 'https://a.example/*', redirect_urls: ['{{ other }}', here]}",
    "auth.site_url: must not contain globs; auth.redirect_urls.0: only {{ tarn.NAME }} templates are supported; auth.redirect_urls.1: must be an absolute URL, or omit it",
  ],
  [
    "auth: {phone: {test_otp: {call: '1'}}}",
    "auth.phone.test_otp.call: must be a phone number; auth.phone.test_otp.call: must be a numeric code",
  ],
  ["auth: {phone: {test_otp: {}}}", "auth.phone.test_otp: needs 1-50 numbers"],
  [
    "bindings: [{app: web, access: browser, env: {A: url}}]",
    "api.routes: same-origin is required for browser bindings",
  ],
  [
    "bindings: [{app: web, access: browser, env: {A: ca_cert}}]",
    "bindings.0.env: browser bindings may only use url and anon_key",
  ],
  ...["VITE_DB", "REACT_APP_db", "GATSBY_1"].map((name) => [
    `bindings: [{app: web, access: server, env: {${name}: database_url}}]`,
    `bindings.0.env: privileged output cannot bind to public variable ${name}`,
  ]),
  ["image: postgres", ': Unrecognized key: "image"'],
] as [string, string][])("a preset with %s is refused", (settings, issues) => {
  // The rule on `api.routes` is told with a path that continues `services.db`, the others as a
  // list after a colon. An unknown key belongs to the whole preset, so its path is empty and its
  // text begins with a colon of its own.
  const separator = issues.startsWith("api.routes") ? "." : ": ";
  // The whole message is compared here, so an extra issue would fail the case too. The line is 1
  // because `preset` writes its file on one line.
  expect(refusalOf(preset(settings))).toBe(`services.db${separator}${issues}. See line 1.`);
});
