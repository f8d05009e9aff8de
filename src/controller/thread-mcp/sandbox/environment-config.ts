/*
 * Looks up a thread's workspace copy, project and apps files, and describes them for agents.
 * `open` comes first: it yields the environment that `configs` and `remarks` take, and `get` joins
 * the two into one view per repository. The functions below the class put names to repositories,
 * apps and warnings. The code that changes apps files uses them too, so both give the same names.
 */
import type { Log } from "#lib/log.ts";
import type { AppsConfig } from "#sandbox/definition/apps-config.ts";
import type { ProjectNames, RepoRefusal } from "#sandbox/definition/match-repository.ts";
import { matchProjectRepo } from "#sandbox/definition/match-repository.ts";
import type { EnvironmentPlan } from "#sandbox/definition/plan/environment-plan.ts";
import { appsYamlReference } from "#sandbox/definition/reference.ts";
import { declaredSecrets } from "#sandbox/secrets/declared-secrets.ts";
import type { Controller } from "../../facade/controller.ts";
import type { RepositoryEnvironmentConfig } from "../../storage/environment-configs.ts";
import type { Workspace } from "../../workspace/records.ts";
import { HttpError } from "../host/http-error.ts";
import type { ThreadSandbox } from "./thread-sandbox.ts";

/** How many characters of apps files are given at once. */
const YAML_BUDGET = 40_000;

const NOTE =
  "Complete workspace overrides and project baselines are stored in Tarn Local’s database. Until a project baseline is saved, the folder’s committed apps.yml is the fallback. A thread keeps the config that its sandbox was set up with when the project’s changes; discard takes over the project’s. Save changes only this thread; promote makes it the project default. Files edited directly in the copy are code changes, never environment config overrides.";

type ProjectView = ProjectNames & { id: string };

/** A thread's copy with its project: what its apps files are found by. */
export type ThreadEnvironment = { threadId: string; workspace: Workspace; project: ProjectView };

type Remarks = Pick<EnvironmentPlan, "warnings" | "unsupported">;

export type EnvironmentConfigOptions = {
  controller: Pick<
    Controller,
    "projects" | "sandboxSecrets" | "threads" | "workspaceEnvironmentConfig" | "workspaceRepoDirs" | "workspaces"
  >;
  sandbox: Pick<ThreadSandbox, "load">;
  log: Log;
};

/** Tells agents which apps files hold for their thread, and what comes of them. */
export class EnvironmentConfig {
  readonly #options: EnvironmentConfigOptions;

  constructor(options: EnvironmentConfigOptions) {
    this.#options = options;
  }

  /** The thread's project, with the repositories that its copy has. */
  async project(threadId: string): Promise<ProjectView> {
    const { controller } = this.#options;
    const { projects, threads, workspaces } = controller;
    const { id, name, slug, repoDirs } = projects.get(threads.get(threadId).projectId);
    // Before the thread has a copy, the project's own list of repositories is used below; after
    // that the copy's list counts, which may differ.
    const copy = workspaces.forThread(threadId);
    const folder = await projects.assertGrant(id).then(
      ({ hostPath }) => hostPath,
      () => null, // It lends the repository one more name.
    );
    return { id, name, slug, folder, repoDirs: copy ? controller.workspaceRepoDirs(copy) : repoDirs };
  }

  async open(threadId: string): Promise<ThreadEnvironment> {
    const workspace = this.#options.controller.workspaces.forThread(threadId);
    // Covers both a thread without a copy and a copy that is not ready yet. Reading and changing
    // apps files both pass through here, so neither goes on without a prepared copy.
    if (workspace?.status !== "prepared")
      throw new HttpError(412, "This thread has no workspace copy yet; it is made when the thread's first run starts.");
    return { threadId, workspace, project: await this.project(threadId) };
  }

  async configs({ workspace }: ThreadEnvironment): Promise<RepositoryEnvironmentConfig[]> {
    return (await this.#options.controller.workspaceEnvironmentConfig(workspace.id)).configs;
  }

  /** What is to be known of the thread's apps files as they hold together. */
  async remarks({ workspace }: ThreadEnvironment): Promise<Remarks> {
    // The remarks are an extra. If the plan can't be loaded, or loads as something other than
    // "ok", empty lists are returned so that the answer they belong to still goes out.
    try {
      const loaded = await this.#options.sandbox.load(workspace);
      if (loaded.kind === "ok") return loaded.plan;
    } catch (error) {
      this.#options.log("Could not work out what a thread's apps files come to.", error);
    }
    return { warnings: [], unsupported: [] };
  }

  /** The apps files of all repositories, or of the one that is named, with all that is needed to change them. */
  async get(threadId: string, repo = ""): Promise<object> {
    const environment = await this.open(threadId);
    // A blank name means all repositories. An unknown one throws here, before the plan and the
    // files are loaded.
    const asked = repo.trim() ? repositoryNamed(environment.project, repo) : null;
    const remarks = await this.remarks(environment);
    const views = (await this.configs(environment))
      .filter(({ dir }) => !asked || dir === asked.dir)
      .map((config) => this.#view(environment, config, remarks));
    // The budget applies only when all repositories are asked for. One that is named comes with
    // its full documents, however long, which is the way to read what was left out of the long
    // answer.
    return {
      ok: true,
      ...(asked ? { repos: views } : withinBudget(views)),
      note: NOTE,
      reference: appsYamlReference(),
    };
  }

  #view(
    { threadId, project }: ThreadEnvironment,
    { dir, effective, appsYaml, projectAppsYaml, configScope }: RepositoryEnvironmentConfig,
    { warnings, unsupported }: Remarks,
  ) {
    const { sandboxSecrets } = this.#options.controller;
    // Null counts as empty, and whitespace around the text is ignored: "apps: []" and the same
    // with a line break at its end do not differ.
    const differs = (appsYaml ?? "").trim() !== (projectAppsYaml ?? "").trim();
    // A missing file is no validation error; it just gives empty lists. The warnings are narrowed
    // down to this repository, but `unsupported` is that of the whole plan and is repeated in each
    // readable view.
    return {
      repo: repositoryLabel(project, dir),
      isContextRepo: dir === null,
      path: effective.path,
      appsYaml,
      ...(differs && { projectAppsYaml }),
      scope: configScope,
      divergesFromProject: configScope === "workspace" && differs,
      validationError: effective.ok || effective.reason === "missing" ? null : effective.message,
      ...(effective.ok
        ? {
            warnings: warningsOf(warnings, dir, project.repoDirs),
            ...declaredNames(effective.config),
            secrets: sandboxSecrets
              .status(project.id, threadId, [declaredSecrets(dir, effective.config)])
              .map(({ repo: _, ...secret }) => secret),
            unsupported,
          }
        : { warnings: [], apps: [], conditionalApps: [], services: [], tools: [], secrets: [], unsupported: [] }),
    };
  }
}

/** The repository that the agent means. */
export function repositoryNamed(
  project: ProjectView,
  repo: string,
): Exclude<ReturnType<typeof matchProjectRepo>, RepoRefusal> {
  const match = matchProjectRepo(project, repo);
  // Only a refusal has a `status`, and this check also narrows the type to the match that is
  // returned.
  if ("status" in match) throw new HttpError(match.status, match.message);
  return match;
}

/** What the repository in the folder is called; null for the project's own. */
export function repositoryLabel(
  { name, repoDirs }: Pick<ProjectNames, "name" | "repoDirs">,
  dir: string | null,
): string {
  // The project's own repository is "." when the list of repositories has that entry, and
  // otherwise goes by the project's name.
  return dir ?? (repoDirs?.includes(".") ? "." : name);
}

/** What an apps file declares, by name. */
export function declaredNames({ apps, services, tools }: AppsConfig) {
  // An app with a condition appears twice: by name in `apps`, and with its `whenExists` in
  // `conditionalApps`.
  return {
    apps: apps.map(({ name }) => name),
    conditionalApps: apps.flatMap(({ name, whenExists }) => (whenExists ? { name, whenExists } : [])),
    services: services.map(({ name }) => name),
    tools: tools.map(({ spec }) => spec),
  };
}

/** Those that are about one repository: the others' begin with their folder. */
export function warningsOf(
  warnings: readonly string[],
  dir: string | null,
  repoDirs: readonly string[] | null,
): string[] {
  // The colon and space are part of the prefix, so the folder "web" does not claim a warning that
  // begins with "web2: ".
  const isAbout = (folder: string) => (warning: string) => warning.startsWith(`${folder}: `);
  // The 2 is for the colon and the space: for "web", the warning "web: no port" loses 5 characters
  // and becomes "no port".
  if (dir !== null) return warnings.filter(isAbout(dir)).map((warning) => warning.slice(dir.length + 2));
  // The project's own repository gets what no other folder claims, so a warning without a prefix
  // is kept. "." is taken out of the others because it is this repository itself.
  const others = (repoDirs ?? []).filter((folder) => folder !== ".");
  return warnings.filter((warning) => !others.some((folder) => isAbout(folder)(warning)));
}

type Documents = { appsYaml: string | null; projectAppsYaml?: string | null };

/** Leaves the documents out when they are too long together. */
function withinBudget<View extends Documents>(views: readonly View[]): { repos: object[]; documentsNote?: string } {
  // The project's document is in a view only where it differs from the thread's, so equal texts
  // count once. A null or absent document adds 0.
  const sizes = views.flatMap(({ appsYaml, projectAppsYaml }) =>
    [appsYaml, projectAppsYaml].map((text) => text?.length),
  );
  const size = sizes.reduce<number>((sum, length = 0) => sum + length, 0);
  // Counts characters, not bytes, and the limit itself still fits. Documents of 30,000 and 15,000
  // make 45,000, so both are left out, not just the longer one.
  if (size <= YAML_BUDGET) return { repos: [...views] };
  // A repository without any text keeps its empty `appsYaml`, so the agent can tell having no
  // document from having one left out.
  return {
    repos: views.map(({ appsYaml, projectAppsYaml, ...facts }) =>
      appsYaml || projectAppsYaml ? { ...facts, appsYamlOmitted: true } : { ...facts, appsYaml },
    ),
    documentsNote: `These repos' documents are too long to return together (${size.toLocaleString("en-US")} characters), so each repo above shows its facts without its YAML. Call environment_config_get with \`repo\` to read one repo's complete appsYaml before editing it.`,
  };
}
