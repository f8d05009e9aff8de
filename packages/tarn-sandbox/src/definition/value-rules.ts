import { AppsYamlError } from "./apps-yaml-error.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";
import { writtenText } from "./yaml-document.ts";

/** Names of apps, services and excluded processes. */
export const NAME_RE = /^[A-Za-z0-9_-]+$/;
export const ENV_KEY_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;
/** Some images take settings under names that no shell could set. */
export const CONTAINER_ENV_KEY_RE = /^[A-Za-z_][A-Za-z0-9_.-]*$/;

/** The value of the first of the keys that has one; null counts as absent. */
export function setting(settings: YamlMapping, ...keys: string[]): YamlValue {
  for (const key of keys) {
    const value = settings.get(key) ?? null;
    if (value !== null) return value;
  }
  return null;
}

export function isFilledText(value: YamlValue): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** The number when it is a whole one. */
export function wholeNumber(value: YamlValue): number | null {
  if (typeof value !== "number" && typeof value !== "bigint") return null;
  const number = Number(value);
  return Number.isInteger(number) ? number : null;
}

export function environmentMap(value: YamlValue, path: string, keys = ENV_KEY_RE): Record<string, string> {
  if (value === null) return {};
  if (!(value instanceof Map)) throw new AppsYamlError(`${path} must be a mapping.`);
  return Object.fromEntries(
    Array.from(value, ([key, content]) => {
      if (!keys.test(key))
        throw new AppsYamlError(`${path}.${key} must be a valid environment variable name.`, `${path}.${key}`);
      if (content === null || typeof content === "object")
        throw new AppsYamlError(`${path}.${key} must be a string, number, or boolean.`);
      return [key, writtenText(value, key)];
    }),
  );
}

/** Shell commands, just as written. */
export function commandList(value: YamlValue, path: string): string[] {
  if (value === null) return [];
  const commands = Array.isArray(value) ? value : [value];
  if (!commands.every((command) => typeof command === "string"))
    throw new AppsYamlError(`${path} must be a string or a list of strings.`);
  return commands;
}

export function stringList(value: YamlValue, path: string): string[] {
  if (value === null) return [];
  if (Array.isArray(value))
    return value.map((item, index) => {
      if (!isTextOrNumber(item)) throw new AppsYamlError(`${path}[${index}] must be a string or number.`);
      return String(item);
    });
  if (!isTextOrNumber(value)) throw new AppsYamlError(`${path} must be a string or a list of strings.`);
  return [String(value)];
}

function isTextOrNumber(value: YamlValue): value is string | number | bigint {
  return typeof value === "string" || typeof value === "number" || typeof value === "bigint";
}

/** A path as people write it, without the "./" before it and the slashes behind it. */
export function plainPath(text: string): string {
  const path = text.trim().replace(/^\.\/+/, "");
  let end = path.length;
  while (path[end - 1] === "/") end--;
  return path.slice(0, end);
}

export function climbsOut(path: string): boolean {
  return path.split("/").includes("..");
}

/** The path when it stays in the repository, else null. */
export function repositoryPath(text: string): string | null {
  const path = plainPath(text);
  return path === "" || path.startsWith("/") || climbsOut(path) ? null : path;
}
