/*
 * Turns the `services` mapping of the YAML into a list of service configs, throwing an
 * AppsYamlError at the first setting that breaks a rule. Each entry takes one of two ways: with a
 * `preset` key it goes whole to the Supabase parser, otherwise its image, environment, ports,
 * health check and options are read one by one. Options pass through the limit checks, and last of
 * all the image may add data folders that the options leave open.
 */
import type { ServiceConfig, ServiceHealthcheck, ServiceOptions } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { defaultServiceDataPaths } from "./service-data-paths.ts";
import { checkedServiceCpus, checkedServiceMemory, parseServiceCapAdd } from "./service-limits.ts";
import { parseSupabaseConfig } from "./supabase-config.ts";
import {
  CONTAINER_ENV_KEY_RE,
  environmentMap,
  isFilledText,
  NAME_RE,
  setting,
  stringList,
  wholeNumber,
} from "./value-rules.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

/** Stands where other services name their image: the preset runs several. */
const SUPABASE_PRESET_IMAGE = "tarn-preset:supabase-v1";

/**
 * Wants a leading slash and no empty part, so "/" alone and "/data/" fail. Dots are allowed, which
 * lets "/data/.." through; parseDataPaths catches that separately.
 */
const DATA_PATH_RE = /^\/[a-zA-Z0-9_.-]+(?:\/[a-zA-Z0-9_.-]+)*$/;

/** Reads `services`. */
export function parseServices(value: YamlValue): ServiceConfig[] {
  if (value === null) return [];
  if (!(value instanceof Map)) throw new AppsYamlError("services must be a mapping of service names to settings.");
  return Array.from(value, ([name, settings]) => parseService(name, settings));
}

function parseService(name: string, value: YamlValue): ServiceConfig {
  if (name.trim() === "") throw new AppsYamlError("Service names under services must not be blank.", "services");
  const at = `services.${name}`;
  if (!NAME_RE.test(name))
    throw new AppsYamlError(`Invalid service name "${name}". Use letters, numbers, dashes, or underscores.`, at);
  if (!(value instanceof Map)) throw new AppsYamlError(`${at} must be a YAML mapping.`);
  // The key alone decides, whatever its value: an unknown or null preset is refused by the
  // Supabase schema instead of being read as a plain service.
  if (value.has("preset")) return supabaseService(name, value);

  const image = setting(value, "image");
  if (!isFilledText(image)) throw new AppsYamlError(`${at}.image must be a non-empty string.`);
  return {
    name,
    image: image.trim(),
    environment: environmentMap(setting(value, "environment"), `${at}.environment`, CONTAINER_ENV_KEY_RE),
    ports: stringList(setting(value, "ports"), `${at}.ports`),
    connectionEnv: environmentMap(setting(value, "connectionEnv", "connection_env"), `${at}.connectionEnv`),
    healthcheck: parseHealthcheck(setting(value, "healthcheck"), `${at}.healthcheck`),
    options: withDefaultDataPaths(image, parseOptions(setting(value, "options"), name)),
  };
}

/**
 * The fields of a plain service are filled with neutral values, so code that walks all services
 * needs no special case; the real settings sit in `supabase`.
 */
function supabaseService(name: string, settings: YamlMapping): ServiceConfig {
  return {
    name,
    image: SUPABASE_PRESET_IMAGE,
    environment: {},
    ports: [],
    connectionEnv: {},
    healthcheck: null,
    options: null,
    supabase: parseSupabaseConfig(name, settings),
  };
}

function parseHealthcheck(value: YamlValue, at: string): ServiceHealthcheck | null {
  if (value === null) return null;
  if (!(value instanceof Map)) throw new AppsYamlError(`${at} must be a mapping.`);
  const test = stringList(setting(value, "test"), `${at}.test`);
  if (test.length === 0) throw new AppsYamlError(`${at}.test must not be empty.`);
  const healthcheck: ServiceHealthcheck = { test };
  // Both spellings end up in `startPeriod`, and the camel-case one, read last, wins when both are
  // given. Only filled text is asked for here: a quoted "5" is kept, but serviceHealthcheckFlags
  // later drops it because it has no unit.
  for (const key of ["interval", "timeout", "start_period", "startPeriod"] as const) {
    const duration = setting(value, key);
    if (duration === null) continue;
    if (!isFilledText(duration))
      throw new AppsYamlError(`${at}.${key} must be a non-empty duration string (e.g. "5s").`);
    healthcheck[key === "start_period" ? "startPeriod" : key] = duration.trim();
  }
  const retries = setting(value, "retries");
  if (retries === null) return healthcheck;
  const count = wholeNumber(retries);
  // Zero is accepted and stored, though the flags and the wait time treat it like a missing count
  // and use Docker's default of 3.
  if (count === null || count < 0) throw new AppsYamlError(`${at}.retries must be a non-negative integer.`);
  return { ...healthcheck, retries: count };
}

function parseOptions(value: YamlValue, service: string): ServiceOptions | null {
  if (value === null) return null;
  const at = `services.${service}.options`;
  if (!(value instanceof Map)) throw new AppsYamlError(`${at} must be a mapping.`);
  const memory = textOption(setting(value, "memory"), `${at}.memory`);
  const cpus = textOption(setting(value, "cpus"), `${at}.cpus`);
  const shmSize = textOption(setting(value, "shmSize", "shm_size"), `${at}.shmSize`);

  // Unset options stay absent and never become null: serviceRunFlags fills in its defaults only
  // for undefined, so a null would end up among the flags.
  const options: ServiceOptions = {};
  if (memory !== null) options.memory = checkedServiceMemory(service, "memory", memory);
  if (cpus !== null) options.cpus = checkedServiceCpus(service, cpus);
  if (shmSize !== null) options.shmSize = checkedServiceMemory(service, "shmSize", shmSize);
  const ulimits = setting(value, "ulimits");
  if (ulimits !== null) options.ulimits = stringList(ulimits, `${at}.ulimits`);
  const dataPaths = setting(value, "dataPaths");
  if (dataPaths !== null) options.dataPaths = parseDataPaths(dataPaths, `${at}.dataPaths`);
  // Called even without a capAdd setting, because it also refuses `privileged: true`.
  const capAdd = parseServiceCapAdd(service, value);
  if (capAdd) options.capAdd = capAdd;
  return options;
}

function textOption(value: YamlValue, path: string): string | null {
  if (value === null) return null;
  if (!isFilledText(value)) throw new AppsYamlError(`${path} must be a non-empty string.`);
  return value.trim();
}

function parseDataPaths(value: YamlValue, path: string): string[] {
  const folders = stringList(value, path);
  // The second pattern finds "." and ".." only as whole parts: "/data/../etc" is refused,
  // "/data/..cache" is fine.
  if (!folders.every((folder) => DATA_PATH_RE.test(folder) && !/\/\.\.?(?:\/|$)/.test(folder)))
    throw new AppsYamlError(`${path} must contain absolute container directories without traversal.`);
  // Makes the result independent of order and repeats: "/b", "/a", "/b" becomes "/a", "/b".
  return [...new Set(folders)].sort();
}

/** An empty list of folders is a choice too. */
function withDefaultDataPaths(image: string, options: ServiceOptions | null): ServiceOptions | null {
  // An empty array is truthy, so it blocks the default. Without any options, "qdrant/qdrant:v1"
  // still gets an options object holding just "/qdrant/storage", since spreading null adds
  // nothing.
  const dataPaths = options?.dataPaths ? null : defaultServiceDataPaths(image);
  return dataPaths ? { ...options, dataPaths } : options;
}
