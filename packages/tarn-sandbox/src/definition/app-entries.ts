/*
 * Turns one entry of `apps` into an AppConfig, or throws an AppsYamlError that names the setting
 * at fault. parseApp checks the name and the shape of the value, passes the mapping through
 * translateLegacySecretKeys, and reads the settings from that result. The helpers below each take
 * a raw value with its path in the YAML, and return the normalized value or throw; to them null
 * means that the setting was not given.
 */
import { APP_NAME } from "#shared/sandbox/unit-names.ts";
import { parseHealth, parseRoutes } from "./app-routes.ts";
import type { AppConfig } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { translateLegacySecretKeys } from "./legacy-secret-keys.ts";
import { parseSecretBindings } from "./secret-bindings.ts";
import { parseSecrets } from "./secrets.ts";
import {
  climbsOut,
  commandList,
  environmentMap,
  isFilledText,
  NAME_RE,
  plainPath,
  repositoryPath,
  setting,
  stringList,
  wholeNumber,
} from "./value-rules.ts";
import type { YamlValue } from "./yaml-document.ts";

/** Reads one entry of `apps`. */
export function parseApp(name: string, value: YamlValue): AppConfig {
  // There is no usable name to build a path from yet, so the error points at `apps` itself.
  if (name.trim() === "") throw new AppsYamlError("App names under apps must not be blank.", "apps");
  const at = `apps.${name}`;
  if (!NAME_RE.test(name))
    throw new AppsYamlError(`Invalid app name "${name}". Use letters, numbers, dashes, or underscores.`, at);
  // Must come after the NAME_RE test: the message speaks only of length, which holds once wrong
  // characters are ruled out.
  if (!APP_NAME.test(name)) throw new AppsYamlError(`App name "${name}" must be 64 characters or fewer.`, at);
  if (!(value instanceof Map)) throw new AppsYamlError(`${at} must be a YAML mapping.`);
  const settings = translateLegacySecretKeys(value);

  // The first fault in this order is the one that is told.
  const port = parsePort(setting(settings, "port"), `${at}.port`);
  // Needs the parsed port, because `true` is accepted only together with one.
  const rewritesHost = parseRewriteHost(setting(settings, "rewrite_host", "rewriteHost"), port, at);
  // Read ahead of the other settings because parseSecrets takes the result as well.
  const env = environmentMap(setting(settings, "env"), `${at}.env`);
  const needs = parseNeeds(setting(settings, "needs"), `${at}.needs`);
  // Properties are evaluated from top to bottom, so moving one changes which fault is told first.
  // `needs: []` stays in the result, since an empty array is truthy; only an absent `needs` leaves
  // the key out.
  return {
    name,
    dirPath: parseDirPath(setting(settings, "dir_path", "dirPath"), `${at}.dir_path`),
    whenExists: parseWhen(setting(settings, "when"), `${at}.when`),
    port,
    hmrPort: parsePort(setting(settings, "hmr_port", "hmrPort"), `${at}.hmr_port`),
    ...(rewritesHost && { rewriteHost: true }),
    routes: parseRoutes(setting(settings, "routes"), `${at}.routes`),
    env,
    setup: commandList(setting(settings, "setup"), `${at}.setup`),
    startup: commandList(setting(settings, "startup"), `${at}.startup`),
    health: parseHealth(setting(settings, "health"), at, port),
    secretsFrom: parseSecretBindings(`${at}.secrets_from`, setting(settings, "secrets_from")),
    secrets: parseSecrets(setting(settings, "secrets"), `${at}.secrets`, env),
    ...(needs && { needs }),
  };
}

/** Larger numbers than ports have are left out of the plan, with a warning. */
function parsePort(value: YamlValue, path: string): number | null {
  if (value === null) return null;
  const port = wholeNumber(value);
  if (port === null || port <= 0) throw new AppsYamlError(`${path} must be a positive integer.`);
  return port;
}

function parseRewriteHost(value: YamlValue, port: number | null, at: string): boolean {
  // An explicit false passes even without a port, just like leaving the setting out.
  if (value === null || value === false) return false;
  if (value !== true) throw new AppsYamlError(`${at}.rewrite_host must be true or false.`);
  if (port === null) throw new AppsYamlError(`${at}.rewrite_host needs a declared port.`);
  return true;
}

function parseNeeds(value: YamlValue, path: string): string[] | null {
  if (value === null) return null;
  if (!Array.isArray(value)) throw new AppsYamlError(`${path} must be a list of service names (use [] for none).`);
  // Trimming comes before the name check and the removal of duplicates, so "db" and " db " count
  // as one service.
  const services = stringList(value, path).map((service) => service.trim());
  const bad = services.find((service) => !NAME_RE.test(service));
  if (bad !== undefined) throw new AppsYamlError(`${path} has "${bad}", which is not a service name.`);
  // A Set keeps the order of first mention: db, cache, db becomes db, cache.
  return [...new Set(services)];
}

function parseDirPath(value: YamlValue, path: string): string | null {
  if (value === null) return null;
  if (typeof value !== "string") throw new AppsYamlError(`${path} must be a string.`);
  if (value.trim().startsWith("/")) throw new AppsYamlError(`${path} must be relative to the repo root.`);
  const dir = plainPath(value);
  if (climbsOut(dir)) throw new AppsYamlError(`${path} must not contain ".." segments.`);
  // Naming the repo root, as "." for example, gives the same null as no dir_path.
  return dir === "" || dir === "." ? null : dir;
}

function parseWhen(value: YamlValue, path: string): string | null {
  if (value === null) return null;
  if (!(value instanceof Map)) throw new AppsYamlError(`${path} must be a YAML mapping.`);
  // Both tests are needed: the size refuses a second key beside `exists`, and `has` refuses a
  // single key of another name.
  if (value.size !== 1 || !value.has("exists"))
    throw new AppsYamlError(`${path} must contain exactly one "exists" path.`);
  const exists = setting(value, "exists");
  if (!isFilledText(exists)) throw new AppsYamlError(`${path}.exists must be a non-empty string.`);
  const file = repositoryPath(exists);
  if (file === null) throw new AppsYamlError(`${path}.exists must be a safe path relative to the repo root.`);
  return file;
}
