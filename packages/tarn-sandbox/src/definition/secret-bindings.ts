/*
 * Turns the value of a `secrets_from` key into typed bindings, or throws an AppsYamlError that
 * names the place at fault. Each binding's source picks its reader from a table, and that reader
 * checks the remaining keys, so another source needs its own reader and an entry there.
 */
import type { SecretBinding } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { isFilledText } from "./value-rules.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

/** The outside secret sources, each with what reads its bindings. */
const SOURCES = new Map<YamlValue, (binding: YamlMapping, at: string) => SecretBinding>([
  ["1password", parseOnePasswordBinding],
]);

/** Reads a `secrets_from` key, at the path that messages name. */
export function parseSecretBindings(path: string, value: YamlValue): SecretBinding[] {
  if (value === null) return [];
  // A lone mapping counts as a list of one, but its messages carry the bare path, without an index
  // such as "[0]".
  if (!Array.isArray(value)) return [parseBinding(value, path)];
  return value.map((binding, index) => parseBinding(binding, `${path}[${index}]`));
}

function parseBinding(binding: YamlValue, at: string): SecretBinding {
  if (!(binding instanceof Map)) throw new AppsYamlError(`${at} must be a mapping with a source.`);
  // A missing source becomes null, which is no key of the table, so it fails with the same message
  // as an unknown one.
  const parse = SOURCES.get(binding.get("source") ?? null);
  if (!parse) throw new AppsYamlError(`${at}.source must be one of: ${[...SOURCES.keys()].join(", ")}.`);
  return parse(binding, at);
}

function parseOnePasswordBinding(binding: YamlMapping, at: string): SecretBinding {
  // Unknown keys are looked for first, so a misspelt "itme" is reported by that name and not as a
  // missing item.
  const unknown = [...binding.keys()].find((key) => !["source", "item", "as"].includes(key));
  if (unknown !== undefined)
    throw new AppsYamlError(`${at}.${unknown} is not a setting of the 1password source (it takes: item, as).`);
  const item = binding.get("item") ?? null;
  if (!isFilledText(item)) throw new AppsYamlError(`${at}.item must be a non-empty string.`);
  const as = binding.get("as");
  if (as !== "note" && as !== "fields") throw new AppsYamlError(`${at}.as must be "note" or "fields".`);
  return { source: "1password", item: item.trim(), as };
}
