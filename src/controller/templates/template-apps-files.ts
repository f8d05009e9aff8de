import type { Log } from "#lib/log.ts";
import type { SeedRepo, SeedTemplate } from "#lib/templates/seed.ts";
import { parseAppsYaml } from "#sandbox/definition/parse-apps-yaml.ts";

/** The apps files that a template brings for its repositories. One that declares nothing is left out. */
export function templateAppsYaml({ name, repos }: SeedTemplate, log: Log): { repo: SeedRepo; text: string }[] {
  return repos.flatMap((repo) => {
    const text = repo.appsYmlOverride ?? "";
    try {
      const { apps, services, tools, setup } = parseAppsYaml(text);
      return [apps, services, tools, setup].some(({ length }) => length > 0) ? [{ repo, text }] : [];
    } catch (error) {
      const what = `The ${name} template's apps.yml for ${repo.ghRepoFullName} could not be used`;
      log(`${what}; the project is made without it.`, error instanceof Error ? error.message : error);
      return [];
    }
  });
}
