/*
 * Turns the bindings in a stack's settings into variables for each bound app and into the contents
 * of dotenv files. Every binding is resolved to one declared app, its chosen outputs are looked up
 * by name, and the values are merged into two maps, one keyed by app and one by file path. A
 * binding that cannot be honoured throws, so nothing is returned for the others either.
 */
import type { AppConfig } from "../apps-config.ts";
import { AppsYamlError } from "../apps-yaml-error.ts";
import type { DeclaredRepo } from "../plan/declared-repo.ts";
import { appWorkdir, inRepo } from "../plan/workspace-places.ts";
import type { SUPABASE_OUTPUTS, SupabaseConfig } from "../supabase-config.ts";
import type { ManagedFiles } from "./managed-files.ts";

export type SupabaseOutputs = Record<(typeof SUPABASE_OUTPUTS)[number], string>;

/** Gives the apps what they ask of a stack, as variables and in dotenv files. Browsers reach it at `publicUrl`. */
export function bindApps(
  repos: readonly DeclaredRepo[],
  { bindings }: Pick<SupabaseConfig, "bindings">,
  outputs: SupabaseOutputs,
  publicUrl: string,
): { apps: Record<string, Record<string, string>>; envFiles: ManagedFiles["envFiles"] } {
  const apps = new Map<string, Record<string, string>>();
  const envFiles = new Map<string, Record<string, string>>();
  // Merges rather than replaces, so two bindings of one app or one file add up; where both set a
  // variable, the later binding wins.
  const add = (to: typeof apps, key: string, values: Record<string, string>) =>
    to.set(key, { ...to.get(key), ...values });
  for (const { access, app: name, env, env_file } of bindings) {
    const { app, dir } = boundApp(repos, name);
    // An app without routes passes, since `some` is false on an empty list.
    if (access === "browser" && app.routes.some(({ kind }) => kind !== "path"))
      throw new AppsYamlError(
        "Supabase browser bindings require an app on the root preview origin; prefix/subdomain apps need an explicit same-origin API proxy",
      );
    // Just `url` differs for browsers; the other outputs keep their workspace values.
    const offered = access === "browser" ? { ...outputs, url: publicUrl } : outputs;
    const values = Object.fromEntries(Object.entries(env).map(([variable, output]) => [variable, offered[output]]));
    add(apps, name, values);
    if (env_file) add(envFiles, `${appWorkdir(inRepo(dir, app.dirPath))}/${env_file}`, values);
  }
  return {
    apps: Object.fromEntries(apps),
    envFiles: Array.from(envFiles, ([path, values]) => ({ path, values })),
  };
}

/**
 * Looks through all repositories, since a binding names an app without its repository; exactly one
 * may match.
 */
function boundApp(repos: readonly DeclaredRepo[], name: string): { app: AppConfig; dir: string | null } {
  const named = repos.flatMap(({ config, dir }) =>
    config.apps.flatMap((app) => (app.name === name ? { app, dir } : [])),
  );
  if (named.length > 1) throw new AppsYamlError(`Supabase binding app ${name} is ambiguous across repos`);
  if (!named[0]) throw new AppsYamlError(`Supabase binding app ${name} does not exist`);
  return named[0];
}
