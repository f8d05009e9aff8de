import type { AppsConfig, ServiceConfig, ToolSpec } from "./apps-config.ts";
import { emptyConfig } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { addsViewApp, DESKTOP_VIEW_APP } from "./desktop.ts";
import { parseAppsYamlForSave } from "./parse-apps-yaml.ts";

/** Where a repository may keep its apps file. The first that exists counts, even when it can't be used. */
export const APPS_YAML_CANDIDATES = ["tarn/apps.yml", ".tarn/apps.yml", "tarn.apps.yml", "apps.yml"];

export const MAX_APPS_YAML_BYTES = 256 * 1024;

export type AppsYamlFailure = {
  ok: false;
  reason: "missing" | "invalid" | "symlink" | "unreadable" | "too_large";
  path: string | null;
  /** The sentence for the person. */
  message: string;
  /** The text that is no valid apps file. */
  source?: string;
} & Ignored;

/** Says that the folder has another file, and why it does not count. */
type Ignored = { ignored?: string };

/** One repository's apps file. */
export type AppsYamlRead = ({ ok: true; path: string; config: AppsConfig; source: string } & Ignored) | AppsYamlFailure;

/** What a repository of a workspace declares, which is nothing when it has no usable file. */
export type RepositoryAppsYaml = {
  /** Null for the workspace's own folder. */
  dir: string | null;
  path: string | null;
  config: AppsConfig;
  source: string | null;
};

/** The apps files of a workspace's repositories, put together. */
export type WorkspaceAppsYamlRead =
  | {
      ok: true;
      path: string;
      config: AppsConfig;
      /** The text, when only the workspace's own folder was to be read. */
      source?: string;
      /** One for each folder, in their order. */
      repos: RepositoryAppsYaml[];
      /** The files that can't be used although others can. */
      problems: AppsYamlProblem[];
      /** What is said of files that do not count. */
      ignored: string[];
    }
  | AppsYamlFailure;

/** A failure with the folder as it was listed. */
export type AppsYamlProblem = AppsYamlFailure & { dir: string };

/** What a window shows of a workspace's apps files. */
export type AppsConfigState =
  | { state: "none" }
  | { state: "invalid"; path: string | null; message: string }
  | { state: "declared"; config: AppsConfig; repos: RepositoryAppsYaml[] };

/** The path of a repository's file in the workspace, as messages name it. */
export function appsYamlPath(dir: string | null, candidate: string): string {
  return dir && dir !== "." ? `${dir}/${candidate}` : candidate;
}

export function parseAppsYamlDocument(path: string, source: string): AppsYamlRead {
  try {
    return { ok: true, path, config: parseAppsYamlForSave(source), source };
  } catch (error) {
    if (!(error instanceof AppsYamlError)) throw error;
    return { ok: false, reason: "invalid", path, message: `${path}: ${error.message}`, source };
  }
}

/** Puts together what `read` gives for each folder; without folders, for the workspace's own, which is null. */
export async function readWorkspaceAppsYaml(
  repoDirs: readonly string[] | null,
  read: (dir: string | null) => AppsYamlRead | Promise<AppsYamlRead>,
): Promise<WorkspaceAppsYamlRead> {
  if (!repoDirs?.length) {
    const own = await read(null);
    if (!own.ok) return own;
    const { path, config, source, ignored } = own;
    const repos = [{ dir: null, path, config, source }];
    return { ok: true, path, config, source, repos, problems: [], ignored: ignored ? [ignored] : [] };
  }

  const repos: RepositoryAppsYaml[] = [];
  const problems: AppsYamlProblem[] = [];
  const ignored: string[] = [];
  const apps = new AppNames();
  for (const listed of repoDirs) {
    const dir = listed === "." ? null : listed;
    const found = apps.claim(await read(dir));
    if (found.ignored) ignored.push(found.ignored);
    if (found.ok) {
      repos.push({ dir, path: found.path, config: found.config, source: found.source });
    } else {
      repos.push({ dir, path: null, config: emptyConfig(), source: null });
      if (found.reason !== "missing") problems.push({ ...found, dir: listed });
    }
  }
  const paths = repos.flatMap(({ path }) => path ?? []);
  if (paths.length > 0)
    return { ok: true, path: paths.join(", "), config: declaredAcross(repos), repos, problems, ignored };
  if (problems[0]) return problems[0];
  const missing = `No apps.yml found in ${repoDirs.join(", ")} (looked for ${APPS_YAML_CANDIDATES.join(", ")} in each).`;
  const message = ignored.join(" ");
  return {
    ok: false,
    reason: "missing",
    path: null,
    message: message || missing,
    ...(message && { ignored: message }),
  };
}

/** Keeps the names of apps unique across repositories. */
class AppNames {
  /** The file that declared each name. */
  readonly #paths = new Map<string, string>();
  #hasView = false;

  /** Answers the read, or the refusal of a file with a name that an earlier one declared. */
  claim(read: AppsYamlRead): AppsYamlRead {
    if (!read.ok) return read;
    const config = this.#withOneView(read.config);
    const taken = config.apps.find(({ name }) => this.#paths.has(name));
    if (taken) {
      const { path } = read;
      const message = `${path}: app "${taken.name}" is also declared in ${this.#paths.get(taken.name)}. App names must be unique across the project.`;
      return { ok: false, reason: "invalid", path, message };
    }
    for (const { name } of config.apps) this.#paths.set(name, read.path);
    this.#hasView ||= addsViewApp(config);
    return { ...read, config };
  }

  /** Several repositories may ask for the one screen. The app that shows it is nobody's, so it can't clash. */
  #withOneView(config: AppsConfig): AppsConfig {
    if (!this.#hasView || !addsViewApp(config)) return config;
    return { ...config, apps: config.apps.filter(({ name }) => name !== DESKTOP_VIEW_APP) };
  }
}

/** What repositories declare together. Variables stay with their repository. */
export function declaredAcross(repos: readonly Pick<RepositoryAppsYaml, "config">[]): AppsConfig {
  const configs = repos.map(({ config }) => config);
  return {
    tools: firstOfEach(
      configs.flatMap(({ tools }) => tools),
      ({ spec }: ToolSpec) => spec,
    ),
    languageServers: [...new Set(configs.flatMap(({ languageServers }) => languageServers))],
    env: {},
    setup: configs.flatMap(({ setup }) => setup),
    secretsFrom: configs.flatMap(({ secretsFrom }) => secretsFrom),
    secrets: Object.fromEntries(configs.flatMap(({ secrets }) => Object.entries(secrets))),
    apps: configs.flatMap(({ apps }) => apps),
    services: firstOfEach(
      configs.flatMap(({ services }) => services),
      ({ name }: ServiceConfig) => name,
    ),
  };
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(keyOf(item))) first.set(keyOf(item), item);
  return [...first.values()];
}

export function appsConfigStateOf(read: WorkspaceAppsYamlRead): AppsConfigState {
  if (!read.ok) {
    const { reason, path, message } = read;
    return reason === "missing" ? { state: "none" } : { state: "invalid", path, message };
  }
  const { config, repos } = read;
  return config.apps.length + config.services.length === 0 ? { state: "none" } : { state: "declared", config, repos };
}
