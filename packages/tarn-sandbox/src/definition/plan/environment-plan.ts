import { l1ToolAttrs, orderToolSpecs } from "../../images/tools/tool-entries.ts";
import type { BoundSecrets } from "../../secrets/bound-secrets.ts";
import { secretSourcesOf } from "../../secrets/bound-secrets.ts";
import type { DeclaredSecrets } from "../../secrets/declared-secrets.ts";
import { declaredSecrets } from "../../secrets/declared-secrets.ts";
import type { AppConfig, SecretBinding, ServiceConfig } from "../apps-config.ts";
import { workspaceLanguageServerInstallRecipe } from "../language-servers.ts";
import type { ManagedFiles } from "../supabase/managed-files.ts";
import type { DeclaredRepo, PresetInput } from "./declared-repo.ts";
import type { Env } from "./env-layers.ts";
import { appEnvLayer, layeredAppEnv, repoEnvLayer, serviceConnectionEnv } from "./env-layers.ts";
import { expandPresets } from "./expand-presets.ts";
import { projectWarnings } from "./project-warnings.ts";
import { isPort, MAX_PUBLISHED_PORTS } from "./published-ports.ts";
import type { ServicesPlan } from "./services-plan.ts";
import { servicesPlan } from "./services-plan.ts";
import { appWorkdir, inRepo, repoKey } from "./workspace-places.ts";

/** What an app's setup needs, whether the app runs or not. */
export type SetupUnit = {
  name: string;
  /** The folder of its repository; null for the root. */
  repoDir: string | null;
  /** Where it runs, as a folder of the workspace and in the container. */
  dir: string | null;
  workdir: string;
  /** It is left out while this path of the workspace is missing. */
  whenExists: string | null;
  setup: string[];
  env: Record<string, string>;
  /** The services that it waits for; absent for all of them. */
  needs?: string[];
};

export type PlannedApp = SetupUnit & {
  /** Its repository's own setup, which comes before the app's. */
  repoSetup: string[];
  startup: string[];
} & Pick<AppConfig, "port" | "hmrPort" | "health" | "routes" | "rewriteHost">;

export type PlannedRepo = { dir: string | null; setup: string[]; env: Record<string, string> };

/** The layers of the environments that terminals and runner files put together by themselves. */
export type ShellLayers = {
  shared: Record<string, string>;
  repos: { dir: string | null; env: Record<string, string> }[];
  apps: {
    name: string;
    repoDir: string | null;
    dir: string | null;
    whenExists: string | null;
    env: Record<string, string>;
    /** It only leads the preview to a service, and has no environment of its own. */
    routingOnly?: true;
  }[];
};

export type EnvironmentPlan = {
  /**
   * Some of what is declared could not be found out: a file or a key store did not answer. What a sandbox runs beyond the
   * plan goes on, and so does its container.
   */
  unknown: boolean;
  /** What each repository brings. A service belongs to the first that declares it. */
  repositories: { dir: string; apps: string[]; services: string[] }[];
  databaseServices: ServiceConfig[];
  /** The apps that run. */
  apps: PlannedApp[];
  /** The names of those that nothing starts. */
  idle: string[];
  repos: PlannedRepo[];
  /** The apps that nothing starts, but that have a setup. */
  setupOnly: SetupUnit[];
  services: ServicesPlan;
  /** The ports of apps that the container publishes. */
  ports: number[];
  unsupported: "services"[];
  /** For the person. */
  warnings: string[];
  secrets: DeclaredSecrets[];
  /** Which items of outside sources are read for whom. */
  secretSources: (SecretBinding & { repoDir: string; app: string | null })[];
  /** For the tools image. */
  tools: string[];
  /** The files that a preset keeps in the workspace; null when none runs. */
  managed: ManagedFiles | null;
  /** What a preset has to tell the person. */
  notices?: string[];
  declared: readonly DeclaredRepo[];
  shells: ShellLayers;
  /** The variables that a preset sets, by app. They win over all others. */
  managedAppEnv?: Record<string, Record<string, string>>;
};

/** The plan that a sandbox runs with: its addresses and outside secrets are filled in. */
export type RuntimePlan = EnvironmentPlan & {
  /** The variables of the preview's address. */
  domain?: Env;
  /** Those of the notices that are about outside secrets. */
  secretSourceNotices?: string[];
};

export type PlanOptions = {
  /** The variables of the preview's address; none while there is no preview. */
  domain?: Env;
  /** The values of outside secret sources. */
  secretValues?: BoundSecrets;
  /** Absent or null while no preset is declared. */
  preset?: PresetInput | null;
};

/** Works out what a sandbox runs for what the repositories of a project declare. */
export function environmentPlan(
  declared: readonly DeclaredRepo[],
  { domain = {}, secretValues = {}, preset = null }: PlanOptions = {},
): EnvironmentPlan {
  const bound = (dir: string | null) => secretValues[repoKey(dir)];
  const presets = expandPresets(declared, preset, (dir) => bound(dir)?.repo);
  const { appBindings, managed, repos, routingOnlyApps, warnings: notices } = presets;
  const owners = new Map<string, { service: ServiceConfig; dir: string | null }>();
  for (const { dir, config } of repos)
    for (const service of config.services) if (!owners.has(service.name)) owners.set(service.name, { service, dir });
  const databaseServices = Array.from(owners.values(), ({ service }) => service);
  const appPorts = repos.flatMap(({ config }) => config.apps.flatMap(({ port, hmrPort }) => [port, hmrPort]));
  const services = servicesPlan(databaseServices, {
    presetNotRun: presets.notRun,
    appPorts,
    connectionEnv: serviceConnectionEnv(repos.flatMap(({ config }) => config.services)),
  });
  const shared = { ...services.sharedEnv, ...domain };
  const presetParts = partsOfPresets(declared, databaseServices);

  const plan = {
    apps: [] as PlannedApp[],
    idle: [] as string[],
    repos: [] as PlannedRepo[],
    setupOnly: [] as SetupUnit[],
    shells: { shared, repos: [], apps: [] } as ShellLayers,
  };
  for (const { dir: repoDir, config } of repos) {
    const repo = {
      ...ownConnections(config.services, shared, domain),
      ...repoEnvLayer(config.env, domain, bound(repoDir)?.repo),
    };
    const installs = config.languageServers.map((id) => workspaceLanguageServerInstallRecipe(id).command);
    const repoSetup = [...config.setup, ...installs];
    plan.repos.push({ dir: repoDir, setup: repoSetup, env: { ...shared, ...repo } });
    plan.shells.repos.push({ dir: repoDir, env: repo });

    for (const app of config.apps) {
      const { name, setup, startup } = app;
      const needs = app.needs?.flatMap((service) => presetParts.get(service) ?? service);
      const given = { resolved: bound(repoDir)?.apps[name], managed: appBindings[name] };
      const own = appEnvLayer(app, domain, given);
      const place = {
        name,
        repoDir,
        dir: inRepo(repoDir, app.dirPath),
        whenExists: app.whenExists && inRepo(repoDir, app.whenExists),
      };
      const routingOnly = routingOnlyApps.includes(name) && ({ routingOnly: true } as const);
      plan.shells.apps.push({ ...place, env: own, ...routingOnly });

      const runs = startup.length > 0;
      const env = layeredAppEnv({
        shared,
        repo,
        app: runs ? own : appEnvLayer({ ...app, port: null }, domain, given),
      });
      const unit: SetupUnit = { ...place, workdir: appWorkdir(place.dir), setup, env, ...(needs && { needs }) };
      if (runs) {
        const { port, hmrPort, health, routes, rewriteHost } = app;
        plan.apps.push({
          ...unit,
          repoSetup,
          startup,
          port: port !== null && isPort(port) ? port : null,
          hmrPort: hmrPort !== null && isPort(hmrPort) ? hmrPort : null,
          health,
          routes,
          ...(rewriteHost && { rewriteHost }),
        });
      } else {
        plan.idle.push(name);
        if (setup.length > 0) plan.setupOnly.push(unit);
      }
    }
  }

  const listening = plan.apps.flatMap(({ port, hmrPort }) => [port, hmrPort]).filter((port) => port !== null);
  const ports = [...new Set(listening)];
  const listeners = [
    ...repos.flatMap(({ dir, config }) =>
      config.apps
        .filter(({ name }) => !routingOnlyApps.includes(name))
        .map(({ name, port, hmrPort }) => ({ kind: "App" as const, name, dir, ports: [port, hmrPort] })),
    ),
    ...services.run.map(({ name, readyPorts }) => ({
      kind: "Service" as const,
      name,
      dir: owners.get(name)!.dir,
      ports: readyPorts,
    })),
  ];
  return {
    ...plan,
    unknown: presets.isUnknown,
    repositories: repos.map(({ dir, config }) => ({
      dir: repoKey(dir),
      apps: config.apps.map(({ name }) => name),
      services: Array.from(owners.values()).flatMap((owner) => (owner.dir === dir ? owner.service.name : [])),
    })),
    databaseServices,
    services,
    ports: ports.slice(0, MAX_PUBLISHED_PORTS).sort((a, b) => a - b),
    unsupported: services.notRun.length > 0 ? ["services"] : [],
    warnings: [
      ...projectWarnings(declared, { listeners, services: new Set([...owners.keys(), ...presetParts.keys()]) }),
      ...unpublishedWarning(ports.slice(MAX_PUBLISHED_PORTS)),
    ],
    secrets: declared.map(({ dir, config }) => declaredSecrets(dir, config)),
    secretSources: declared
      .flatMap(secretSourcesOf)
      .map(({ repo, app, binding }) => ({ repoDir: repoKey(repo.dir), app: app?.name ?? null, ...binding })),
    tools: orderToolSpecs(declared.flatMap(({ config }) => l1ToolAttrs(config))),
    managed,
    ...(notices.length > 0 && { notices }),
    declared,
    ...(Object.keys(appBindings).length > 0 && { managedAppEnv: appBindings }),
  };
}

/** The services of the repository itself, where another one sets the same variables for its own. */
function ownConnections(services: readonly ServiceConfig[], shared: Env, domain: Env): Env {
  const own = Object.entries(serviceConnectionEnv(services));
  return Object.fromEntries(own.filter(([name, value]) => shared[name] !== value && !Object.hasOwn(domain, name)));
}

/** The services that stand in the place of each preset, under the name that apps know it by. */
function partsOfPresets(declared: readonly DeclaredRepo[], services: readonly ServiceConfig[]): Map<string, string[]> {
  const names = declared.flatMap(({ config }) => config.services.map(({ name }) => name));
  const parts = services.flatMap(({ name }) => (names.includes(name) ? [] : name));
  const presets = declared.flatMap(({ config }) => config.services.filter(({ supabase }) => supabase));
  return new Map(parts.length > 0 ? presets.map(({ name }) => [name, parts]) : []);
}

function unpublishedWarning(ports: readonly number[]): string[] {
  if (ports.length === 0) return [];
  return [
    `A sandbox publishes at most ${MAX_PUBLISHED_PORTS} app ports, so these can be reached only from inside it: ${ports.join(", ")}.`,
  ];
}

/** The repositories whose setup comes with none of the units, and so has to run by itself. */
export function uncarriedRepoSetups(
  { repos }: Pick<EnvironmentPlan, "repos">,
  units: readonly Pick<SetupUnit, "repoDir">[],
): PlannedRepo[] {
  return repos.filter(({ dir, setup }) => setup.length > 0 && !units.some(({ repoDir }) => repoDir === dir));
}
