import { parse } from "yaml";
import { z } from "zod";
import type { Log } from "../log.ts";
import type { SeedRepo, SeedTemplate } from "./seed.ts";

/** Where a repository may keep its apps file; the first one found counts. */
export const APPS_FILE_NAMES = ["tarn/apps.yml", ".tarn/apps.yml", "tarn.apps.yml", "apps.yml"] as const;

const entries = z.union([z.array(z.unknown()), z.record(z.string(), z.unknown())]).nullish();
/** The sections of an apps file that give a sandbox something to do. */
const sections = z.object({ apps: entries, services: entries, tools: entries, setup: entries }).nullable();

/** The apps files that a template brings for its repositories. One that declares nothing is left out. */
export function templateAppsYaml({ name, repos }: SeedTemplate, log: Log): { repo: SeedRepo; text: string }[] {
  return repos.flatMap((repo) => {
    const text = repo.appsYmlOverride ?? "";
    try {
      const declared = Object.values(sections.parse(parse(text)) ?? {});
      return declared.some((section) => section && Object.keys(section).length > 0) ? [{ repo, text }] : [];
    } catch (error) {
      const what = `The ${name} template's apps.yml for ${repo.ghRepoFullName} could not be used`;
      log(`${what}; the project is made without it.`, error instanceof Error ? error.message : error);
      return [];
    }
  });
}
