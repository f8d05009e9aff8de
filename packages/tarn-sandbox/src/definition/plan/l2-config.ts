import type { ManagedFiles } from "../supabase/managed-files.ts";
import type { Env } from "./env-layers.ts";
import type { EnvironmentPlan, SetupUnit } from "./environment-plan.ts";
import { repoKey } from "./workspace-places.ts";

type Folder = { dir: string };

/** The part of a plan that the project's own image holds. Its key is made of exactly this. */
export type L2Config = {
  services: { name: string; image: string; config: string }[];
  repoSetups: (Folder & { setup: string[] })[];
  /** The environment of the only repository's setup, when that is the root. */
  repoEnv?: Env;
  repoEnvs?: { dir: string | null; env: Env }[];
  appSetups: (Folder & { name: string; whenExists: string | null; setup: string[] })[];
  appEnvs: (Folder & { name: string; env: Env })[];
  managedFiles?: ManagedFiles["files"];
  managedEnvFiles?: ManagedFiles["envFiles"];
  secretSources?: EnvironmentPlan["secretSources"];
};

/** One that no address and no outside secret went into. */
type DeclaredPlan = Omit<EnvironmentPlan, "domain"> & { domain?: never };

/** The system's own language would order otherwise on another machine, and make every image anew. */
const collator = new Intl.Collator("en");

function sorted(env: Env): Env {
  return Object.fromEntries(Object.entries(env).sort(([a], [b]) => collator.compare(a, b)));
}

/**
 * What the project's own image is made of; null when there is nothing to put into one. What is empty is left out. The
 * plan of a launch is not taken: it has secrets and addresses in it, which no image may hold.
 */
export function l2Config(plan: DeclaredPlan): L2Config | null {
  const { apps, managed, repos, secretSources, services, setupOnly } = plan;
  const setUp = repos.filter(({ setup }) => setup.length > 0);
  const units: SetupUnit[] = [...apps, ...setupOnly];
  const withSetup = units.filter(({ setup }) => setup.length > 0);
  if (setUp.length + withSetup.length + services.run.length === 0) return null;

  const [first] = setUp;
  const isRootAlone = repos.length === 1 && repos[0]!.dir === null;
  return {
    services: services.run.map(({ name, image, configHash }) => ({ name, image, config: configHash })),
    repoSetups: setUp.map(({ dir, setup }) => ({ dir: repoKey(dir), setup })),
    ...(first && isRootAlone && { repoEnv: sorted(first.env) }),
    ...(first && !isRootAlone && { repoEnvs: setUp.map(({ dir, env }) => ({ dir, env: sorted(env) })) }),
    appSetups: withSetup.map(({ name, dir, whenExists, setup }) => ({ name, dir: repoKey(dir), whenExists, setup })),
    appEnvs: units.map(({ name, dir, env }) => ({ name, dir: repoKey(dir), env: sorted(env) })),
    ...(managed && { managedFiles: managed.files, managedEnvFiles: managed.envFiles }),
    ...(secretSources.length > 0 && { secretSources }),
  };
}
