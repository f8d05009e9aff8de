import type { LocalTemplate } from "#ipc/templates.ts";
import { developmentValues, fillIn } from "#lib/templates/development-values.ts";
import type { SeedTemplate } from "#lib/templates/seed.ts";
import { publishedSeedTemplates } from "#lib/templates/seed.ts";
import { SEED_TEMPLATE_FILES } from "#lib/templates/seed-files.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { Settings } from "../storage/settings.ts";
import { createGitRunner } from "../workspace/git/git-runner.ts";
import { materializeTemplate } from "./materialize.ts";
import type { ProjectTemplates } from "./project-templates.ts";
import { StarterRepositories } from "./starter-repositories.ts";

/** The setting with other values than the usual ones for the apps files of new projects. */
const DEVELOPMENT_VALUES = "templates.development-values";

/** The templates that ship with the application. */
export class PublishedTemplates implements ProjectTemplates {
  readonly #templates = publishedSeedTemplates(SEED_TEMPLATE_FILES);
  readonly #settings: Settings;
  readonly #starters: string | null;

  constructor({ settings, starters }: { settings: Settings; starters: string | null }) {
    this.#settings = settings;
    this.#starters = starters;
  }

  list(): LocalTemplate[] {
    return this.#templates.map(({ slug, name, description, examplePrompts, repos }) => ({
      id: slug,
      slug,
      name,
      description,
      examplePrompts,
      repos: repos.map(({ ghRepoFullName, isContext }) => ({ fullName: ghRepoFullName, isContext })),
    }));
  }

  async makeFolder(templateId: string, parentPath: string, options: Parameters<ProjectTemplates["makeFolder"]>[2]) {
    const template = this.#find(templateId);
    const values = this.#developmentValues();
    const git = createGitRunner();
    await using repositories = new StarterRepositories({ starters: this.#starters, git, signal: options.signal });
    const appsYaml = new Map(template.repos.map((repo) => [repo.ghRepoFullName, repo.appsYmlOverride ?? ""]));
    const made = await materializeTemplate(template, parentPath, {
      ...options,
      git,
      cloneAddress: (fullName) => repositories.make(fullName, fillIn(appsYaml.get(fullName)!, values)),
    });
    return { ...made, name: template.name };
  }

  #find(templateId: string): SeedTemplate {
    const template = this.#templates.find(({ slug }) => slug === templateId);
    if (!template) throw new ProjectRefused("That template is not published.");
    return template;
  }

  #developmentValues() {
    const { data } = developmentValues.safeParse(this.#settings.get(DEVELOPMENT_VALUES) ?? {});
    if (!data)
      throw new ProjectRefused(`The setting ${DEVELOPMENT_VALUES} holds a value that an apps file cannot take.`);
    return data;
  }
}
