/*
 * Checks how the texts of apps files become a sandbox's plan, and what the person is told about
 * them. Most tests parse short YAML through the real parser and go through `plan`, so they cover
 * parsing, layering, services, ports and warnings together; the later ones call the preview,
 * health and warning functions directly. Where the result is compared with `toEqual`, an extra
 * warning or entry fails the test too, while `toMatchObject` and `arrayContaining` look only at
 * the parts they name.
 */
import { expect, test } from "vitest";
import { parseAppsYaml } from "../parse-apps-yaml.ts";
import { appsYamlWarnings, commandUses } from "./apps-yaml-warnings.ts";
import { environmentPlan, uncarriedRepoSetups } from "./environment-plan.ts";
import { appHealthProbes } from "./health-probes.ts";
import { l2Config } from "./l2-config.ts";
import { planPreviewRoutes, previewRootGap, previewRootSaveRefusal, rootAppUrls } from "./preview-routes.ts";

/** Repositories by their folders, with the texts of their apps files. */
function repos(texts: Record<string, string>) {
  // The key "." stands for the root, whose folder is null in a declared repository. The order of
  // the keys is the order of the repositories, which decides who owns a service.
  return Object.entries(texts).map(([dir, text]) => ({ dir: dir === "." ? null : dir, config: parseAppsYaml(text) }));
}

/**
 * Without options there are no preview address, no outside secrets and no preset secret, so a
 * declared Supabase preset can't run.
 */
function plan(texts: Record<string, string>, options?: Parameters<typeof environmentPlan>[1]) {
  return environmentPlan(repos(texts), options);
}

/**
 * REGION is set by the service, the repository and the app, so that a test can see which layer
 * wins. `seed` has a port and a setup but no startup, and `idle` has nothing at all.
 */
const SHOP = `
env: {REGION: north, URL: "https://{{ tarn.DOMAIN }}/{{ tarn.NONE }}{{ other.X }}"}
setup: make
language_servers: [go]
services: {db: {image: postgres, connection_env: {DB: "db:5432", REGION: south}}}
apps:
  web: {port: 3001, hmr_port: 3000, startup: web, dir_path: web, env: {PORT: 1, REGION: own}, setup: build}
  seed: {port: 4000, setup: seed, when: {exists: seeds}}
  idle: {}
`;

test("ports that a sandbox can't publish are told of, and keep nothing from running", () => {
  const app = (port: number) => `a${port}: {port: ${port}, startup: serve, routes: [{path: /${port}}]}`;
  // One port beyond the range, then 22 valid ones from 4000 down to 3979, two more than a sandbox
  // publishes.
  const declared = [70_000, ...Array.from({ length: 22 }, (_, index) => 4_000 - index)];
  const { apps, ports, warnings } = plan({ ".": `tools: [jq]\napps: {${declared.map(app).join()}}` });
  expect(apps.map(({ port }) => port)).toEqual([null, ...declared.slice(1)]);
  // The first 20 valid ports in declared order are kept, 4000 to 3981, and only then sorted
  // upwards. Sorting before the cut would drop 4000 and 3999 instead of 3980 and 3979.
  expect(ports).toEqual(declared.slice(1, 21).reverse());
  expect(warnings).toEqual(
    expect.arrayContaining([
      expect.stringContaining("apps.a70000.port is 70000"),
      expect.stringContaining("only from inside it: 3980, 3979."),
    ]),
  );
});

test("an app's environment has everybody's variables, then its repository's, then its own", () => {
  const { apps, repos } = plan(
    { ".": SHOP },
    {
      domain: { DOMAIN: "{{ tarn.X }}.test", DB: "proxied" },
      secretValues: { ".": { repo: { REGION: "vault", TOKEN: "repo" }, apps: { web: { TOKEN: "app", PORT: "9" } } } },
    },
  );
  // DB comes from the domain, which wins over the service's `db:5432`. What a template fills in is
  // not read again, so `{{ tarn.X }}` stays; `tarn.NONE` becomes nothing, and `other.X` is no
  // template of ours. PORT is 3001 although the app's env says 1 and its secret 9.
  expect(apps[0]!.env).toEqual({
    DB: "proxied",
    REGION: "own",
    DOMAIN: "{{ tarn.X }}.test",
    URL: "https://{{ tarn.X }}.test/{{ other.X }}",
    TOKEN: "app",
    PORT: "3001",
  });
  // At the repository's level the secret's `vault` wins over the written `north`; only the app's
  // own `own` goes above it.
  expect(repos[0]!.env).toMatchObject({ REGION: "vault", TOKEN: "repo" });
});

test("apps that nothing starts only run their setup", () => {
  const { apps, idle, ports, setupOnly, repos } = plan({ shop: SHOP });
  expect(apps).toMatchObject([
    { name: "web", repoDir: "shop", dir: "shop/web", workdir: "/workspace/shop/web", repoSetup: repos[0]!.setup },
  ]);
  // Installs of language servers come after the repository's own setup commands.
  expect(repos[0]!.setup).toEqual(["make", expect.stringContaining("gopls")]);
  // `seed` asks for port 4000, but nothing starts it, so only web's two ports are published,
  // sorted.
  expect([idle, ports]).toEqual([
    ["seed", "idle"],
    [3000, 3001],
  ]);
  // `idle` is missing here because it has no setup to run. Paths are given from the workspace, so
  // `seeds` becomes `shop/seeds`.
  expect(setupOnly).toMatchObject([{ name: "seed", dir: "shop", whenExists: "shop/seeds" }]);
  expect(setupOnly[0]!.env).not.toHaveProperty("PORT");
});

test("a service belongs to the first repository that declares it, and some can't run", () => {
  // Longer than a service name may be; the plan reports it cut to 64 characters, which is the
  // length expected below.
  const long = "x".repeat(70);
  const { repositories, services, tools, unsupported, warnings } = plan({
    ".": `tools: [jq]\nservices: {db: {image: one}, Redis: {image: redis, connection_env: {URL: "redis:6379"}}}`,
    api: `
      tools: [fd, jq, {run: b}, {run: a}]
      services:
        db: {image: two}
        redis: {image: redis}
        bad: {image: -bad, connection_env: {BAD: x}}
        ${long}: {image: a}
        base: {preset: supabase, version: 1}
      apps: {api: {needs: [db, cache]}}`,
  });
  // Names are compared exactly when owners are chosen, so `Redis` and `redis` have one owner each,
  // while the second `db` belongs to nobody. The clash in letter case is found later, when the
  // services are planned.
  expect(repositories).toEqual([
    { dir: ".", apps: [], services: ["db", "Redis"] },
    { dir: "api", apps: ["api"], services: ["redis", "bad", long, "base"] },
  ]);
  expect(services.run).toMatchObject([
    {
      name: "db",
      image: "one",
      runFlags: ["--cpus", "1", "--memory", "2g"],
      configHash: expect.stringMatching(/^[0-9a-f]{16}$/),
    },
    { name: "Redis", readyPorts: [6379] },
  ]);
  // Only the start of each reason is compared, up to the first punctuation mark, so the rest of
  // the wording may change freely.
  expect(services.notRun.map(({ name, reason }) => [name.length, reason.split(/[.;,]/, 1)[0]])).toEqual([
    [5, "Another service has the same name apart from letter case"],
    [3, "Its image is not a Docker image reference the sandbox can use"],
    [64, "That service name is not one the sandbox can run"],
    [4, "The Supabase preset needs this installation’s Supabase secret"],
  ]);
  // BAD is shared although its service doesn't run: apps still get the variables that the files
  // declare.
  expect(services.sharedEnv).toEqual({ URL: "redis:6379", BAD: "x" });
  expect(unsupported).toEqual(["services"]);
  // Named tools are sorted and `jq` appears once though both repositories list it. The `run`
  // commands keep their written order, b before a, since one may rely on an earlier one.
  expect(tools).toEqual(["fd", "jq", "postgresql_17", "python3", "run:b", "run:a"]);
  expect(warnings).toContain('api: apps.api.needs names "cache", which no repository declares as a service.');
});

test("the screen's service is built here", () => {
  const [desktop] = plan({ ".": "desktop: true" }).services.run;
  expect(desktop).toMatchObject({
    image: expect.stringMatching(/^tarn-local\/desktop-sidecar:/),
    runFlags: ["--cpus", "1", "--memory", "2g", "--restart", "on-failure"],
    readyPorts: [6000, 6090],
  });
});

test("a project's own image changes with what it holds, and with nothing else", () => {
  // An app that only has a startup puts nothing into the image, so there is no configuration to
  // build from.
  expect(l2Config(plan({ ".": "apps: {web: {port: 1, startup: a}}" }))).toBeNull();
  expect(l2Config(plan({ ".": "services: {db: {image: a}}" }))).toEqual({
    services: [{ name: "db", image: "a", config: expect.any(String) }],
    repoSetups: [],
    appSetups: [],
    appEnvs: [],
  });
  const root = l2Config(
    plan({ ".": "setup: a\nenv: {b: 1, a: 1, B: 1, _c: 1}\nsecrets_from: {source: 1password, item: a, as: note}" }),
  )!;
  // The keys have an order of their own, whatever order the file has, so that moving a line
  // doesn't change the image. Sorting by character code would put `B` first.
  expect(Object.keys(root.repoEnv!)).toEqual(["_c", "a", "b", "B"]);
  expect(root.secretSources).toEqual([{ repoDir: ".", app: null, source: "1password", item: "a", as: "note" }]);
  const several = l2Config(plan({ ".": "setup: a", api: "apps: {api: {setup: b}}" }))!;
  // `toMatchObject` still wants arrays of equal length, so the single entry shows that `api`,
  // which has no setup of its own, adds no repository environment.
  expect(several).toMatchObject({ repoEnvs: [{ dir: null }], appSetups: [{ name: "api", dir: "api", setup: ["b"] }] });
});

test("a repository's setup runs by itself when none of its apps brings it along", () => {
  const { apps, setupOnly, ...others } = plan({ a: "setup: x\napps: {web: {startup: y}}", b: "setup: x", c: "" });
  // web carries the setup of `a` along, and `c` has none, which leaves only `b`.
  expect(uncarriedRepoSetups(others, [...apps, ...setupOnly]).map(({ dir }) => dir)).toEqual(["b"]);
});

test.each([
  ["cd web && pnpm dev", "pnpm", true],
  ["(npm ci)", "npm", true],
  ["npx vite; pnpm-lock", "npm", false],
  ["python3 manage.py", "python", false],
  ["nodemon", "node", false],
])("%j runs %s: %s", (command, program, uses) => {
  expect(commandUses(command, program)).toBe(uses);
});

/**
 * The startup makes the app count as running. Empty settings leave a trailing comma, which YAML
 * allows.
 */
const app = (name: string, settings: string) => `${name}: {startup: a, ${settings}}`;

// Rows whose apps start something name `jq`, or the warning about missing tools would join the
// list. Three apps on port 3000 give no warning here, because clashes of ports are found when the
// whole project is planned.
test.each<[text: string, warnings: string[]]>([
  ["tools: [nodejs_22]\nsetup: pnpm dev", ["Commands use pnpm but tools does not include pnpm."]],
  ["tools: [{run: apt-get install -y make}]\nsetup: make", []],
  [
    'tools: [jq]\nenv: {PATH: "/x:$PATH"}\napps: {web: {env: {PATH: x}}}',
    [expect.stringMatching(/^env\.PATH has no effect/), expect.stringMatching(/^apps\.web\.env\.PATH has no effect/)],
  ],
  ["setup: python3 app.py", ["No tools configured. Add Nix packages needed by setup and startup commands."]],
  ["tools: [python312]\nsetup: python app.py", []],
  ["tools: [pnpm]\nsetup: pnpm install", ["pnpm requires a Node.js tool, for example nodejs_22."]],
  [
    "tools: [nodejs_22, pnpm@9, nodePackages.pnpm@8, nodePackages_latest.pnpm@9]",
    [
      "tools pin pnpm more than once (pnpm@9, pnpm@8): only one pnpm can be on PATH, and npm picks which. Keep one pin.",
    ],
  ],
  [
    "desktop: {provider: host}",
    ["desktop.provider host is not available yet, so no desktop runs. Use provider: virtual (a Linux screen) for now."],
  ],
  [
    `tools: [jq]\napps: {${["web", "api", "docs"].map((name) => app(name, "port: 3000, routes: [{path: /}]"))}, ${app("x", "routes: [{path: /x}]")}}`,
    ['App "x" has routes but no port.'],
  ],
  [
    `tools: [jq]\nvolumes: 1\napps: {${app("web", "port: 1, routes: [{prefix: web}]")}}`,
    [
      "volumes is not a setting and has no effect.",
      "No app serves the preview URL: every route is a `prefix:` or `subdomain:` host. Add `path: /` to the routes of the app the preview should open.",
    ],
  ],
])("the warnings for %j", (text, warnings) => {
  expect(appsYamlWarnings(parseAppsYaml(text))).toEqual(warnings);
});

test("an app reaches the services of its own repository, whatever others call theirs", () => {
  const database = (name: string, service: string) => `
    tools: [jq]
    services: {${service}: {image: postgres, connection_env: {DATABASE_URL: "postgres://${service}/${name}", ${name}: x}}}
    apps: {${name}: {startup: serve}}`;
  // With "postgres" both repositories use one service name for different settings; with "second"
  // nothing clashes and no warning may appear.
  for (const service of ["postgres", "second"]) {
    const { apps, shells, warnings } = plan({
      shop: database("shop", "postgres"),
      billing: database("billing", service),
    });
    const urls = apps.map(({ env }) => env);
    // The variables `shop` and `billing` show that each app also gets what the other repository's
    // service offers. Only DATABASE_URL, which both set, differs by repository.
    expect(urls).toEqual([
      { DATABASE_URL: "postgres://postgres/shop", shop: "x", billing: "x" },
      { DATABASE_URL: `postgres://${service}/billing`, shop: "x", billing: "x" },
    ]);
    // The shared layer holds billing's address, as the last one declared, so shop needs its own in
    // its repository layer.
    expect(shells.repos.map(({ env }) => env)).toMatchObject([{ DATABASE_URL: "postgres://postgres/shop" }, {}]);
    expect(warnings.join()).toMatch(
      service === "postgres" ? /^billing: The service "postgres" is declared diff/ : /^$/,
    );
  }
});

test("ports that two want are told of, in whichever repositories they are declared", () => {
  const { warnings } = plan({
    shop: `apps: {web: {port: 3000, hmr_port: 3001, startup: a}}\nservices: {db: {image: postgres, ports: [5432]}}`,
    admin: `apps: {admin: {port: 3000, startup: a}, docs: {port: 3001}, x: {port: 5432}}
services: {other: {image: postgres, connection_env: {URL: "postgres://other:5432/b"}}}`,
  });
  // `docs` and `x` count though nothing starts them. Each warning bears the folder of the one
  // listed later, and services are listed after apps, so the clash of `x` with `db` is told for
  // shop.
  expect(warnings).toEqual(
    expect.arrayContaining([
      'admin: Apps "web" and "admin" both use port 3000.',
      'admin: Apps "web" and "docs" both use port 3001.',
      'shop: App "x" and service "db" both use port 5432.',
    ]),
  );
});

test("tools that another repository brings are there", () => {
  const { warnings } = plan({ ".": "tools: [pnpm, nodejs_22]", web: "setup: [pnpm install, yarn]" });
  expect(warnings).toEqual(["web: Commands use yarn but tools does not include yarn."]);
});

test("the preview's root leads to the only app that asks for no other place", () => {
  const { apps } = parseAppsYaml(
    `apps: {${[
      app("web", "port: 3000, rewrite_host: true"),
      app("api", "port: 4000, routes: [{path: /api}, {prefix: api2}, {subdomain: docs}]"),
      app("worker", ""),
    ]}}`,
  );
  // web asks for no place and gets `/`, as the only app with a port but no routes. `worker` has no
  // port and so no route.
  expect(
    planPreviewRoutes(apps, "x.test").map(({ appName, port, host, ...route }) => [appName, port, host, route]),
  ).toEqual([
    ["web", 3000, "x.test", { kind: "path", path: "/", rewriteHost: true }],
    ["api", 4000, "x.test", { kind: "path", path: "/api" }],
    ["api", 4000, "api2--x.test", { kind: "prefix", prefix: "api2" }],
    ["api", 4000, "docs.x.test", { kind: "subdomain", subdomain: "docs" }],
  ]);
  expect(previewRootGap(apps)).toBeNull();
});

test("each of several apps that ask for no place has a host of its own", () => {
  const { apps } = parseAppsYaml(
    `apps: {${[
      app("Web_1", "port: 1"),
      app("api", "port: 2"),
      app("web-1", "port: 3"),
      app("docs", "port: 4, routes: [{path: /docs}]"),
    ]}}`,
  );
  // Both `Web_1` and `web-1` would become the host `web-1--x.test`; the first keeps it and the
  // other gets no route.
  expect(planPreviewRoutes(apps, "x.test").map(({ appName, host }) => [appName, host])).toEqual([
    ["Web_1", "web-1--x.test"],
    ["api", "api--x.test"],
    ["docs", "x.test"],
  ]);
});

test("what leaves the preview without an app at its root is not saved", () => {
  const { apps } = parseAppsYaml(`apps: {${[app("web", "port: 1"), app("api", "port: 2"), "job: {port: 3}"]}}`);
  expect(previewRootSaveRefusal([{ name: "api" }], apps)).toMatch(
    /^No app serves the preview URL: apps "web", "api" have a port but no routes.* when you save its repository\.$/,
  );
  // `job` has a port, but nothing starts it, so saving it can't be what leaves the root empty.
  expect(previewRootSaveRefusal([{ name: "job" }], apps)).toBeNull();
  // web alone takes the root by itself, so there is no gap to refuse.
  expect(previewRootSaveRefusal(apps, apps.slice(0, 1))).toBeNull();
});

test("an app is listed once for each origin", () => {
  const urls = ["https://x.localhost:1/app", "https://x.localhost:1/", "none"].map((url) => ({ app: "web", url }));
  // The first two addresses differ only in their path and shrink to one origin. Text that is no
  // address is kept as it is.
  expect(rootAppUrls(urls).map(({ url }) => url)).toEqual(["https://x.localhost:1", "none"]);
});

// A port alone asks for any answer at `/`. An `exists` check is added to that, while an endpoint
// replaces it and must answer with success. HTTP comes first even if written last, and without a
// port or checks there is nothing to probe.
test.each([
  ["port: 3000", [{ kind: "http", path: "/", accept: "reachable" }]],
  [
    "port: 3000, health: [{exists: dist}]",
    [
      { kind: "http", path: "/", accept: "reachable" },
      { kind: "exists", path: "dist" },
    ],
  ],
  [
    "port: 3000, health: [{tcp: true}, {endpoint: /up}]",
    [
      { kind: "http", path: "/up", accept: "success" },
      { kind: "tcp", port: 3000 },
    ],
  ],
  ["", []],
])("an app with {%s} is ready when its probes pass", (settings, probes) => {
  expect(appHealthProbes(parseAppsYaml(`apps: {${app("web", settings)}}`).apps[0]!)).toEqual(probes);
});
