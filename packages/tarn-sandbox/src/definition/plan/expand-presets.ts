import { AppsYamlError } from "../apps-yaml-error.ts";
import type { SupabaseExpansion } from "../supabase/expand-supabase.ts";
import { expandSupabase } from "../supabase/expand-supabase.ts";
import type { DeclaredRepo, PresetInput } from "./declared-repo.ts";
import type { Env } from "./env-layers.ts";

/** What the presets of a project come to: all of it, or nothing and the reason. */
export type PresetsExpansion = Omit<SupabaseExpansion, "repos" | "managed"> & {
  repos: readonly DeclaredRepo[];
  managed: SupabaseExpansion["managed"] | null;
  /** What keeps the declared preset from running; null also when only its secret is missing. */
  notRun: string | null;
  /** A preset is declared, and what it stands for can't be told without its secret. */
  isUnknown: boolean;
};

/** Puts what a preset stands for in its place. */
export function expandPresets(
  declared: readonly DeclaredRepo[],
  input: PresetInput | null,
  secretsOf: (dir: string | null) => Env | undefined,
): PresetsExpansion {
  const unchanged = (notRun: string | null, isUnknown = false): PresetsExpansion => ({
    repos: declared,
    managed: null,
    notRun,
    isUnknown,
    appBindings: {},
    routingOnlyApps: [],
    warnings: [],
  });
  if (!declared.some(({ config }) => config.services.some(({ supabase }) => supabase))) return unchanged(null);
  if (!input) return unchanged(null, true);
  if ("refused" in input) return unchanged(input.refused, true);
  try {
    const expansion = expandSupabase(declared, input, secretsOf);
    const warnings = [...(input.notice ? [input.notice] : []), ...expansion.warnings];
    return { ...expansion, warnings, notRun: null, isUnknown: false };
  } catch (error) {
    if (!(error instanceof AppsYamlError)) throw error;
    return unchanged(`The Supabase preset was not run: ${error.message}`);
  }
}
