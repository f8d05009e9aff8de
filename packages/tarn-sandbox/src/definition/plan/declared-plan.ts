import { REPO_DIR } from "#shared/sandbox/unit-names.ts";
import type { ServiceConfig } from "../apps-config.ts";
import type { DeclaredRepo, PresetInput } from "./declared-repo.ts";
import type { EnvironmentPlan } from "./environment-plan.ts";
import { environmentPlan } from "./environment-plan.ts";

/** Whether a repository of that folder can take part. The names come from the disk, and go into scripts and images. */
export function isUsableRepoDir(dir: string | null): boolean {
  return dir === null || REPO_DIR.test(dir);
}

/** What the preset among the services derives its keys from; null without one. Only then is `secret` asked. */
export async function presetInput(
  services: readonly Pick<ServiceConfig, "supabase">[],
  secret: () => Promise<PresetInput | null>,
): Promise<PresetInput | null> {
  if (!services.some(({ supabase }) => supabase)) return null;
  return secret().catch(() => ({
    refused: "This installation’s Supabase secret could not be read, so the Supabase preset does not run.",
  }));
}

/** Plans what the repositories declare that can take part in a sandbox. */
export async function declaredPlan(
  repos: readonly DeclaredRepo[],
  secret: () => Promise<PresetInput | null>,
): Promise<EnvironmentPlan> {
  const declared = repos.filter(({ dir }) => isUsableRepoDir(dir)).map(({ dir, config }) => ({ dir, config }));
  const services = declared.flatMap(({ config }) => config.services);
  return environmentPlan(declared, { preset: await presetInput(services, secret) });
}
