/*
 * Replaces the one service that asks for the Supabase preset with the services, routing apps,
 * files and setup command of a whole stack. `expandSupabase` gathers name, settings, keys and
 * paths in one `SupabaseStack`, from which the helpers derive their pieces. Checks for taken
 * names, ports and routes throw an `AppsYamlError` before a result is built, and the given
 * repositories are copied, not changed. What depends on the preview's address goes into managed
 * files and app variables and not into the services, so their definitions stay the same once the
 * address is known.
 */
import { sandboxFile } from "../../sandbox-file.ts";
import type { AppConfig, AppRoute, ManagedService, ServiceConfig } from "../apps-config.ts";
import { AppsYamlError } from "../apps-yaml-error.ts";
import type { DeclaredRepo } from "../plan/declared-repo.ts";
import { type Env, repoEnvLayer } from "../plan/env-layers.ts";
import { appWorkdir } from "../plan/workspace-places.ts";
import { shellQuote } from "../service-health.ts";
import type { SupabaseOutputs } from "./app-bindings.ts";
import { bindApps } from "./app-bindings.ts";
import { authUrls, previewOrigin } from "./auth-urls.ts";
import { supabaseCredentials } from "./credentials.ts";
import type { SupabasePart } from "./images.ts";
import { SUPABASE_IMAGES } from "./images.ts";
import type { ManagedFiles } from "./managed-files.ts";
import { partEnvironment } from "./part-environments.ts";
import type { SupabaseStack } from "./stack.ts";
import { API_URL, databaseUrl, SUPABASE_PORTS } from "./stack.ts";

/** The host of the preview that leads to the stack's mails. */
const MAIL_PREFIX = "supabase-mail";
/** From which the sign-in server learns the preview's address. */
const AUTH_RUNTIME_ENV = "/tarn/runtime.env";
const SETUP_SCRIPT = sandboxFile("definition/supabase/setup.py");

export type SupabaseExpansion = {
  repos: DeclaredRepo[];
  managed: ManagedFiles;
  /** The variables that it sets, by app. */
  appBindings: Record<string, Record<string, string>>;
  /** The apps that only lead the preview to it. */
  routingOnlyApps: string[];
  /**
   * Tells of secrets that the functions name but their repository lacks; these do not stop the
   * expansion.
   */
  warnings: string[];
};

/** What the stack is made for. Its preview's address may not be known yet. */
type SupabaseInput = { projectId: string; master: string; injected?: Env };

/**
 * Puts the services, apps, files and setup of a stack in the place of the one service that asks for it. `secretsOf`
 * gives what a repository's bindings to outside secrets came to; nothing while they have not been read.
 */
export function expandSupabase(
  repos: readonly DeclaredRepo[],
  { injected = {}, master, projectId }: SupabaseInput,
  secretsOf: (dir: string | null) => Env | undefined,
): SupabaseExpansion {
  // Gathers the presets of all repositories, so that a second one is refused below even when it
  // sits in a different repository, and so is having none.
  const [declared, ...others] = repos.flatMap((repo) =>
    repo.config.services.flatMap(({ name, supabase }) => (supabase ? { repo, name, config: supabase } : [])),
  );
  if (!declared || others.length > 0)
    throw new AppsYamlError("Declare one Supabase preset per project; bind multiple apps to it.");
  const { config, name, repo: home } = declared;
  // Project and service name form the scope of the keys, such as `hats:base`, so renaming the
  // service yields another database password and other API keys, as well as another `base` folder.
  const stack: SupabaseStack = {
    name,
    config,
    credentials: supabaseCredentials(`${projectId}:${name}`, master),
    checkout: appWorkdir(home.dir),
    base: `/workspace/.tarn/supabase/${name}`,
  };
  const services = partsOf(stack).map((part) => partService(part, stack));
  refuseCollisions(repos, stack, services);

  const outputs = outputsOf(stack);
  const publicUrl = (config.api?.routes && previewOrigin(injected)) || API_URL;
  const { apps: appBindings, envFiles } = bindApps(repos, config, outputs, publicUrl);
  const routingApps = routingAppsOf(stack);
  refuseTakenRoutes(repos, stack);
  const functions = functionSecrets(stack, home, injected, secretsOf(home.dir));

  // Goes first in the setup of every repository, not just the declaring one, so a repository's own
  // commands come after the stack's script.
  const setup = `python3 ${stack.base}/setup.py`;
  return {
    repos: repos.map(({ dir, config: own }) => ({
      dir,
      config: {
        ...own,
        setup: [setup, ...own.setup],
        services: own.services.flatMap((service) => (service.supabase ? services : service)),
        apps: own === home.config ? [...own.apps, ...routingApps] : own.apps,
      },
    })),
    managed: {
      files: [
        { path: `${stack.base}/outputs.json`, content: JSON.stringify(setupInput(stack, outputs), null, 2) },
        { path: `${stack.base}/auth.env`, content: authEnv(stack, injected) },
        { path: `${stack.base}/setup.py`, content: SETUP_SCRIPT },
        ...functions.files,
      ],
      envFiles,
    },
    appBindings,
    routingOnlyApps: routingApps.map((app) => app.name),
    warnings: functions.warnings,
  };
}

/**
 * The order carries over to the generated services: the database leads and the gateway ends the
 * list, with the optional parts just before it.
 */
function partsOf({ config }: SupabaseStack): SupabasePart[] {
  return [
    "db",
    "rest",
    "auth",
    "storage",
    "mail",
    ...(config.realtime ? (["realtime"] as const) : []),
    ...(config.functions ? (["functions"] as const) : []),
    "gateway",
  ];
}

function partService(part: SupabasePart, stack: SupabaseStack): ServiceConfig {
  const { dockerfile, image } = SUPABASE_IMAGES[part];
  const port = part === "gateway" ? SUPABASE_PORTS.api : SUPABASE_PORTS[part];
  return {
    name: `${stack.name}-${part}`,
    image,
    environment: { ...partEnvironment[part](stack) },
    ports: [String(port)],
    connectionEnv: {},
    healthcheck: null,
    options: null,
    managed: {
      ...(dockerfile !== undefined && { dockerfile }),
      ...(part === "db" && { databaseUrl: databaseUrl("postgres", stack) }),
      ...copiesOf(part, stack),
    },
  };
}

/** What a part's container needs of the workspace, and the workspace of it. */
function copiesOf(part: SupabasePart, { base, checkout, config }: SupabaseStack): Omit<ManagedService, "dockerfile"> {
  if (part === "auth") return { envSource: `${base}/auth.env`, envTarget: AUTH_RUNTIME_ENV };
  // The same path is handed out as `ca_cert` in `outputsOf`, so the two must change together.
  if (part === "gateway") return { caTarget: `${base}/ca.pem` };
  if (part !== "functions" || !config.functions) return {};
  return {
    envSource: `${base}/function-env.json`,
    envTarget: "/home/deno/function-env.json",
    source: `${checkout}/${config.functions.path}`,
    sourceTarget: "/home/deno/functions",
  };
}

function refuseCollisions(
  repos: readonly DeclaredRepo[],
  { config }: SupabaseStack,
  generated: readonly ServiceConfig[],
): void {
  const configs = repos.map((repo) => repo.config);
  // The preset's own service is about to be replaced, so neither its name nor its ports count.
  const services = configs.flatMap((own) => own.services).filter(({ supabase }) => !supabase);
  // Compared in lower case, so a declared `BASE-db` collides with the generated `base-db`.
  const names = new Set(generated.map(({ name }) => name.toLowerCase()));
  if (services.some(({ name }) => names.has(name.toLowerCase())))
    throw new AppsYamlError("Supabase generated service name collides with an existing service");
  // Realtime lies one port beyond mail, so 54330 is taken only when realtime is switched on.
  const last = config.realtime ? SUPABASE_PORTS.realtime : SUPABASE_PORTS.mail;
  // Both sides of a mapping count: `"54322:5432"` gives 54322 and 5432, and the first is refused.
  // An app without an `hmrPort` adds a null, which the check skips.
  const ports = [
    ...configs.flatMap(({ apps }) => apps.flatMap(({ hmrPort, port }) => [port, hmrPort])),
    ...services.flatMap((service) => service.ports.flatMap((port) => port.match(/\d+/g) ?? []).map(Number)),
  ];
  if (ports.some((port) => port !== null && port >= SUPABASE_PORTS.api && port <= last))
    throw new AppsYamlError("Supabase v1 reserves ports 54321–54329; move conflicting app or service ports");
}

/**
 * Looks at the declared apps alone, before the routing ones are added, or these would collide with
 * themselves. The mail app is added to every stack, so its name and prefix are checked even
 * without API routes.
 */
function refuseTakenRoutes(repos: readonly DeclaredRepo[], { config, name }: SupabaseStack): void {
  const apps = repos.flatMap((repo) => repo.config.apps);
  const isTaken = (app: string) => apps.some((own) => own.name === app);
  if (config.api?.routes && isTaken(`${name}-api`))
    throw new AppsYamlError(`Supabase API app ${name}-api already exists`);
  const hasPrefix = apps.some(({ routes }) =>
    routes.some((route) => route.kind === "prefix" && route.prefix === MAIL_PREFIX),
  );
  if (isTaken(`${name}-mail`) || hasPrefix)
    throw new AppsYamlError(`Supabase mail app ${name}-mail or route prefix ${MAIL_PREFIX} already exists`);
}

function routingAppsOf({ config, name }: SupabaseStack): AppConfig[] {
  // Parts that are switched off leave a falsy entry, which yields no path. The paths match the
  // prefixes that the gateway serves, so a part added there needs one here to be reached through
  // the preview.
  const parts = ["rest", "auth", "storage", config.functions && "functions", config.realtime && "realtime"];
  const paths = parts.flatMap((part): AppRoute[] => (part ? [{ kind: "path", path: `/${part}/v1` }] : []));
  return [
    ...(config.api?.routes ? [routingApp(`${name}-api`, SUPABASE_PORTS.api, paths)] : []),
    routingApp(`${name}-mail`, SUPABASE_PORTS.mail, [{ kind: "prefix", prefix: MAIL_PREFIX }]),
  ];
}

/** Only what counts as an app gets an address. */
function routingApp(name: string, port: number, routes: AppRoute[]): AppConfig {
  // The process only sleeps, since the port is served by the stack's container. The TCP check
  // therefore tells whether that container listens.
  return {
    name,
    dirPath: null,
    whenExists: null,
    port,
    hmrPort: null,
    routes,
    env: {},
    setup: [],
    startup: ["exec sleep infinity"],
    health: [{ kind: "tcp", port }],
    secretsFrom: [],
    secrets: {},
  };
}

function outputsOf(stack: SupabaseStack): SupabaseOutputs {
  const { base, credentials } = stack;
  // Addresses as seen from inside the workspace; `bindApps` swaps `url` for browser bindings.
  return {
    url: API_URL,
    https_url: `https://localhost:${SUPABASE_PORTS.https}`,
    anon_key: credentials.anonKey,
    service_role_key: credentials.serviceKey,
    database_url: databaseUrl("postgres", stack),
    ca_cert: `${base}/ca.pem`,
    mail_url: `http://127.0.0.1:${SUPABASE_PORTS.mail}`,
    smtp_host: "127.0.0.1",
    smtp_port: String(SUPABASE_PORTS.smtp),
  };
}

/** What `setup.py` reads. */
function setupInput({ checkout, config }: SupabaseStack, outputs: SupabaseOutputs) {
  const inCheckout = (path: string) => `${checkout}/${path}`;
  // Left-out migrations become null, and left-out seeds and schemas empty lists, so that their
  // keys stay in the JSON, which drops undefined values.
  return {
    ...outputs,
    migrations: config.migrations === undefined ? null : inCheckout(config.migrations),
    seeds: (config.seed ?? []).map(inCheckout),
    schemas: config.api?.schemas ?? [],
    buckets: config.storage.buckets,
    realtime: config.realtime,
    functions: config.functions !== undefined,
  };
}

/** Empty while there is no preview: then the container's own variables hold. */
function authEnv({ config }: SupabaseStack, injected: Env): string {
  if (previewOrigin(injected) === null) return "";
  return Object.entries(authUrls(API_URL, config, injected))
    .map(([name, value]) => `${name}=${shellQuote(value)}\n`)
    .join("");
}

/** The file of the secrets that the functions name. Which are missing can only be told once they have been read. */
function functionSecrets(
  { base, config: { functions } }: SupabaseStack,
  { config }: DeclaredRepo,
  injected: Env,
  resolved: Env | undefined,
): { files: ManagedFiles["files"]; warnings: string[] } {
  if (!functions) return { files: [], warnings: [] };
  const env = repoEnvLayer(config.env, injected, resolved);
  // `hasOwn` counts a variable set to an empty text as found, and does not mistake an inherited
  // name such as `toString` for one.
  const found = functions.secrets.filter((key) => Object.hasOwn(env, key));
  const missing = functions.secrets.filter((key) => !Object.hasOwn(env, key));
  // Without `secretsFrom` there is nothing left to read, so a gap is final even while `resolved`
  // is undefined. Otherwise the warnings wait, as the secret may still turn up.
  const isRead = resolved !== undefined || config.secretsFrom.length === 0;
  return {
    files: [
      {
        path: `${base}/function-env.json`,
        content: JSON.stringify(Object.fromEntries(found.map((key) => [key, env[key]]))),
      },
    ],
    warnings: isRead
      ? missing.map((key) => `Supabase function credential ${key} is not configured in its repo environment.`)
      : [],
  };
}
