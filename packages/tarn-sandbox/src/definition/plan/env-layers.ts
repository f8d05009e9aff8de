import type { AppConfig, ServiceConfig } from "../apps-config.ts";

export type Env = Readonly<Record<string, string>>;

const TEMPLATE_RE = /\{\{\s*tarn\.([A-Za-z_][A-Za-z0-9_]*)\s*\}\}/g;

/** Fills in `{{ tarn.NAME }}`, with nothing for a name without a variable. What it fills in is not read again. */
export function renderTarnTemplate(value: string, variables: Env): string {
  return value.replace(TEMPLATE_RE, (_, name: string) => (Object.hasOwn(variables, name) ? variables[name]! : ""));
}

export function renderTarnEnvTemplates(env: Env, variables: Env): Record<string, string> {
  return Object.fromEntries(Object.entries(env).map(([name, value]) => [name, renderTarnTemplate(value, variables)]));
}

/** Every shell finds its programs by itself, and nothing would fill in the `$PATH` of such a value. */
function withoutPath({ PATH: _, ...env }: Env): Record<string, string> {
  return env;
}

/** With what the services can be reached, for every app and setup command. */
export function serviceConnectionEnv(services: readonly ServiceConfig[]): Record<string, string> {
  return withoutPath(Object.fromEntries(services.flatMap(({ connectionEnv }) => Object.entries(connectionEnv))));
}

/** A repository's variables, with those that its secret bindings gave. */
export function repoEnvLayer(env: Env, variables: Env, resolved: Env = {}): Record<string, string> {
  return withoutPath({ ...renderTarnEnvTemplates(env, variables), ...resolved });
}

/** An app's variables, with those of its secret bindings and of a preset. Nothing but the app's port is `PORT`. */
export function appEnvLayer(
  { env, port }: Pick<AppConfig, "env" | "port">,
  variables: Env,
  { resolved = {}, managed = {} }: { resolved?: Env | undefined; managed?: Env | undefined } = {},
): Record<string, string> {
  return withoutPath({
    ...renderTarnEnvTemplates(env, variables),
    ...resolved,
    ...managed,
    ...(port !== null && { PORT: String(port) }),
  });
}

export function layeredAppEnv({ shared, repo, app }: { shared: Env; repo: Env; app: Env }): Record<string, string> {
  return { ...shared, ...repo, ...app };
}

/** What an app starts with: its planned environment, the secrets that were saved for it, and what a preset sets. */
export function launchAppEnv(env: Env, secrets: Env = {}, managed: Env = {}): Record<string, string> {
  return { ...env, ...secrets, ...managed };
}
