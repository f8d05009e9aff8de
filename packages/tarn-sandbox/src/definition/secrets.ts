/*
 * Reads the names and hints of declared secrets, and checks that no two declarations collide.
 * Parsing works on one level at a time, against the variables of that level; the scope check needs
 * the parsed shared secrets and all the apps together. Both throw an AppsYamlError at the first
 * problem and never take a secret's value.
 */
import { validateSecretName } from "#shared/product/secret-name.ts";
import type { AppConfig, SecretHints } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import type { YamlValue } from "./yaml-document.ts";

const HINT_MAX = 300;

/** Reads a `secrets` key. `env` holds the variables of the same level, which must not give a secret's value. */
export function parseSecrets(value: YamlValue, path: string, env: Record<string, string>): SecretHints {
  // A name listed twice ends up as one entry, since later pairs replace earlier ones.
  return Object.fromEntries(
    declared(value, path).map(([name, hint]) => {
      const verdict = validateSecretName(name);
      if (!verdict.ok) throw new AppsYamlError(`${path}.${name}: ${verdict.message}`, `${path}.${name}`);
      if (Object.hasOwn(env, name))
        throw new AppsYamlError(
          `${path}.${name} is also set in env:. Keep the value out of the config and declare it only under secrets:.`,
        );
      if (hint !== null && typeof hint !== "string") throw new AppsYamlError(`${path}.${name} hint must be a string.`);
      // A hint that is empty or only white space becomes null, and the length limit applies to
      // what is left after trimming.
      const text = hint?.trim() || null;
      if (text && text.length > HINT_MAX)
        throw new AppsYamlError(`${path}.${name} hint must be ${HINT_MAX} characters or fewer.`);
      return [name, text];
    }),
  );
}

/**
 * Brings both notations to pairs of name and hint: a mapping gives its entries as they are, a list
 * gives each name a null hint. Hints are still unchecked here.
 */
function declared(value: YamlValue, path: string): [name: string, hint: YamlValue][] {
  if (value === null) return [];
  if (value instanceof Map) return [...value];
  if (!Array.isArray(value)) throw new AppsYamlError(`${path} must be a mapping of secret names to hints.`);
  return value.map((name, index) => {
    if (typeof name !== "string") throw new AppsYamlError(`${path}[${index}] must be a secret name.`);
    return [name, null];
  });
}

/** Refuses a secret that two places declare whose apps would read it from the same file. */
export function assertSecretScopes(shared: SecretHints, apps: readonly AppConfig[]): void {
  const owners = new Map<string, string>();
  for (const app of apps) {
    for (const name of Object.keys(app.secrets)) {
      if (Object.hasOwn(shared, name))
        throw new AppsYamlError(
          `${name} is declared under both secrets: and apps.${app.name}.secrets. Declare it once.`,
          `apps.${app.name}.secrets.${name}`,
        );
      // Apps collide only when both name and folder match. Two apps in "web" that declare API_KEY
      // share the place "API_KEY web" and are refused, while one in "web" and one in "api" may
      // each declare it. An app without a folder counts as ".".
      const place = `${name} ${app.dirPath ?? "."}`;
      const owner = owners.get(place);
      if (owner !== undefined)
        throw new AppsYamlError(
          `${name} is declared by apps ${owner} and ${app.name}, which share a working directory and one .env. Declare it once under top-level secrets: instead.`,
          `apps.${app.name}.secrets.${name}`,
        );
      owners.set(place, app.name);
    }
  }
}
