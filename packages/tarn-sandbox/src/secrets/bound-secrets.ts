import type { AppsConfig, SecretBinding } from "../definition/apps-config.ts";
import { renderTarnEnvTemplates } from "../definition/plan/env-layers.ts";
import { buildAppPortContext, expandTemplateEnvContext, slugEnvKeySegment } from "./connection-env.ts";
import { onlyVariables, parseDotEnvContent, resolveEnvTemplates } from "./env-templates.ts";

/** A repository whose apps file may bind it and its apps to items of an outside secret source. */
export type BoundRepository = {
  /** Its folder, "." for the root: under it the values are found again. */
  key: string;
  /** What it is called, which templates may ask for. */
  name: string;
  config: Pick<AppsConfig, "secretsFrom" | "env" | "services" | "apps">;
};

/** What an item holds. */
export type SecretPayload = { kind: "dotenv"; text: string } | { kind: "values"; values: Record<string, string> };

/** The variables that repositories and their apps get from outside sources, by repository. */
export type BoundSecrets = Record<
  string,
  { repo: Record<string, string>; apps: Record<string, Record<string, string>> }
>;

type Source = { repo: BoundRepository; app: { name: string; port: number | null } | null; binding: SecretBinding };

/** Which outside items a repository's apps file names, and for whom; null for the whole repository. */
export function secretSourcesOf<Repository extends Pick<BoundRepository, "config">>(repo: Repository) {
  return [
    ...repo.config.secretsFrom.map((binding) => ({ repo, app: null, binding })),
    ...repo.config.apps.flatMap((app) => app.secretsFrom.map((binding) => ({ repo, app, binding }))),
  ];
}

/**
 * Fetches every item that the repositories name, and renders its variables. `injected` holds what the sandbox sets for
 * this launch. Null stands for an item that was never chosen. Any failure is that of the whole: apps with half of their
 * secrets would fail in ways that nobody understands.
 */
export async function resolveSecretBindings(
  repos: readonly BoundRepository[],
  injected: Readonly<Record<string, string>>,
  fetch: (binding: SecretBinding) => Promise<SecretPayload | null>,
): Promise<BoundSecrets> {
  const sources: Source[] = repos.flatMap(secretSourcesOf);
  const payloads = await Promise.all(sources.map(({ binding }) => fetch(binding)));
  const base = sandboxVariables(repos, injected);
  const bound: BoundSecrets = Object.fromEntries(
    repos.map(({ key, config }) => [
      key,
      { repo: {}, apps: Object.fromEntries(config.apps.map(({ name }) => [name, {}])) },
    ]),
  );
  for (const [index, source] of sources.entries()) {
    const { repo, app, binding } = source;
    const payload = payloads[index];
    if (!payload) continue;
    const raw = payload.kind === "dotenv" ? parseDotEnvContent(payload.text) : onlyVariables(payload.values);
    const values = resolveEnvTemplates(raw, templateContext(base, source));
    const ofRepo = bound[repo.key]!;
    add(app ? ofRepo.apps[app.name]! : ofRepo.repo, values, binding.item);
  }
  return bound;
}

function add(variables: Record<string, string>, values: Record<string, string>, item: string): void {
  for (const [name, value] of Object.entries(values)) {
    if (Object.hasOwn(variables, name) && variables[name] !== value)
      throw new Error(`Conflicting value for env var "${name}" from secret source "${item}".`);
    variables[name] = value;
  }
}

/** What templates know of the whole sandbox. */
function sandboxVariables(
  repos: readonly BoundRepository[],
  injected: Readonly<Record<string, string>>,
): Record<string, string> {
  const configs = repos.map(({ config }) => config);
  const layers = configs.flatMap(({ env, services }) => [
    renderTarnEnvTemplates(env, injected),
    ...services.flatMap(({ name, environment, connectionEnv }) => [
      { [`${slugEnvKeySegment(name)}_HOST`]: name },
      environment,
      connectionEnv,
    ]),
  ]);
  return Object.assign({}, ...layers, buildAppPortContext(configs.flatMap(({ apps }) => apps)), injected);
}

function templateContext(base: Record<string, string>, { repo, app }: Source): Record<string, string> {
  const context = expandTemplateEnvContext(base);
  context["REPO_NAME"] = repo.name.slice(repo.name.lastIndexOf("/") + 1);
  if (!app) return context;
  const port = app.port === null ? "" : String(app.port);
  context["APP_NAME"] = context["SUB_APP_NAME"] = app.name;
  context[`${slugEnvKeySegment(app.name)}_PORT`] = port;
  if (port) context["PORT"] = context[`${slugEnvKeySegment(repo.name)}_PORT`] = port;
  return context;
}
