/*
 * Turns the text of an apps file into an `AppsConfig`. The text is read as YAML, its older secret
 * keys are translated, and each setting goes to the parser of its kind, after which the checks
 * that span several settings run. Parsers throw an `AppsYamlError` that names the setting at
 * fault, and `tellingLines` around the whole run looks up that setting in the text and adds its
 * line. Saving does the same reading and then a stricter check of the tools.
 */
import { parseApp } from "./app-entries.ts";
import type { AppConfig, AppsConfig, ExcludedEntry } from "./apps-config.ts";
import { emptyConfig } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { parseDesktop, withVirtualDesktop } from "./desktop.ts";
import { ignoredSettings } from "./ignored-settings.ts";
import { parseLanguageServers } from "./language-servers.ts";
import { translateLegacySecretKeys } from "./legacy-secret-keys.ts";
import { parseSecretBindings } from "./secret-bindings.ts";
import { assertSecretScopes, parseSecrets } from "./secrets.ts";
import { parseServices } from "./services.ts";
import { settingLine } from "./setting-line.ts";
import { ignoredToolPinMessage } from "./tool-pins.ts";
import { parseTools } from "./tools.ts";
import { commandList, environmentMap, isFilledText, NAME_RE, repositoryPath, setting } from "./value-rules.ts";
import { readYaml, type YamlMapping, type YamlValue } from "./yaml-document.ts";

/** Settings of apps that people write at the top level. */
const ROOT_APP_KEYS = ["port", "startup"];

/** Reads an apps file. The first fault is thrown as an `AppsYamlError` that tells its line. */
export function parseAppsYaml(text: string): AppsConfig {
  return tellingLines(text, () => parseText(text));
}

/** Reads an apps file, and refuses tool versions that the tools image would ignore. */
export function parseAppsYamlForSave(text: string): AppsConfig {
  // The check runs inside `tellingLines` as well, so that its refusals get a line like those of
  // the parsers.
  return tellingLines(text, () => {
    const config = parseText(text);
    for (const [index, tool] of config.tools.entries()) {
      const message = ignoredToolPinMessage(tool);
      // The list may hold more than tools, so the entry's place in the file is another one.
      if (message) throw new AppsYamlError(`tools[${index}] ${message}`, `tools.${tool.spec}`);
    }
    return config;
  });
}

/**
 * Runs `parse` and adds the line to its refusal. An error of another kind, or one whose setting
 * isn't found in the text, is thrown on unchanged.
 */
function tellingLines(text: string, parse: () => AppsConfig): AppsConfig {
  try {
    return parse();
  } catch (error) {
    const line = error instanceof AppsYamlError && error.setting !== "" ? settingLine(text, error.setting) : null;
    if (line === null) throw error;
    throw new AppsYamlError(`${(error as Error).message.replace(/\.?$/, ".")} See line ${line}.`);
  }
}

function parseText(text: string): AppsConfig {
  if (text.trim() === "") return emptyConfig();
  const document = readYaml(text);
  if (document === null) return emptyConfig();
  // The empty setting says that the fault is of the whole file, so no line is looked up.
  if (!(document instanceof Map)) throw new AppsYamlError("tarn.apps.yml must be a YAML mapping.", "");
  // Translation comes first, so that `secrets_from` already holds the binding when it is parsed.
  return parseDocument(translateLegacySecretKeys(document));
}

function parseDocument(document: YamlMapping): AppsConfig {
  // `has` also finds a key without a value, so a bare `port:` is refused too.
  for (const key of ROOT_APP_KEYS)
    if (document.has(key))
      throw new AppsYamlError(`Top-level "${key}" is not supported. Put app settings under apps.<name>.`, key);

  // The first fault in this order is the one that is told.
  const { tools, rootCommands } = parseTools(setting(document, "tools"));
  const languageServers = parseLanguageServers(setting(document, "language_servers"));
  const env = environmentMap(setting(document, "env"), "env");
  const setup = commandList(setting(document, "setup"), "setup");
  const secretsFrom = parseSecretBindings("secrets_from", setting(document, "secrets_from"));
  const services = parseServices(setting(document, "services"));
  // Needs the parsed `env`, because a name that is set there may not be declared as a secret too.
  const secrets = parseSecrets(setting(document, "secrets"), "secrets", env);
  const excluded = parseExcluded(setting(document, "excluded"));
  const desktop = parseDesktop(setting(document, "desktop"));
  const apps = parseApps(setting(document, "apps"));
  // Compares secrets across scopes, so it can only run when the apps are parsed. It refuses a name
  // declared both at the top level and by an app.
  assertSecretScopes(secrets, apps);
  const ignored = ignoredSettings(document);
  const names = new Set(apps.map(({ name }) => name));
  const both = excluded.find(({ name }) => names.has(name));
  if (both)
    throw new AppsYamlError(
      `"${both.name}" is both an app and under excluded. Remove it from one.`,
      `excluded.${both.name}`,
    );

  // The optional keys are left out when there is nothing to tell, as spreading false adds nothing.
  // The desktop's own service and app are added last, so the check against `excluded` above sees
  // only the apps that the file declares.
  return withVirtualDesktop({
    tools,
    ...(rootCommands.length > 0 && { rootCommands }),
    languageServers,
    env,
    setup,
    secretsFrom,
    secrets,
    apps,
    services,
    ...(excluded.length > 0 && { excluded }),
    ...(desktop && { desktop }),
    ...(ignored.length > 0 && { ignored }),
  });
}

function parseApps(value: YamlValue): AppConfig[] {
  if (value === null) return [];
  if (!(value instanceof Map)) throw new AppsYamlError("apps must be a mapping of app names to settings.");
  return Array.from(value, ([name, settings]) => parseApp(name, settings));
}

function parseExcluded(value: YamlValue): ExcludedEntry[] {
  if (value === null) return [];
  if (!(value instanceof Map)) throw new AppsYamlError("excluded must be a mapping of names to { path, reason }.");
  return Array.from(value, ([name, entry]) => {
    const at = `excluded.${name}`;
    if (!NAME_RE.test(name))
      throw new AppsYamlError(`Invalid excluded name "${name}". Use letters, numbers, dashes, or underscores.`, at);
    if (!(entry instanceof Map))
      throw new AppsYamlError(`${at} must be a mapping with a reason (and optionally a path).`);
    // Unknown keys are refused here and not just reported as ignored: `{reason: a, port: 1}` fails
    // with "got port".
    const others = [...entry.keys()].filter((key) => key !== "path" && key !== "reason");
    if (others.length > 0) throw new AppsYamlError(`${at} supports only path and reason (got ${others.join(", ")}).`);
    const reason = setting(entry, "reason");
    if (!isFilledText(reason)) throw new AppsYamlError(`${at}.reason must say why the sandbox does not run it.`);
    return { name, path: excludedPath(setting(entry, "path"), `${at}.path`), reason: reason.trim() };
  });
}

/**
 * A missing path is fine and gives null. "./ios/" comes out as "ios", while "ios/../.." leaves the
 * repository and is refused.
 */
function excludedPath(value: YamlValue, path: string): string | null {
  if (value === null) return null;
  if (!isFilledText(value)) throw new AppsYamlError(`${path} must be a non-empty string.`);
  const normalized = repositoryPath(value);
  if (normalized === null) throw new AppsYamlError(`${path} must be a safe path relative to the repo root.`);
  return normalized;
}
